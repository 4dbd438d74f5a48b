import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { type Sites, served, stalling, standInSites } from '../../../test/sites.ts'
import { downloadAudio } from './download.ts'

const video = (content: string | ReadableStream) => served(content, 'video/mp4')
const redirect = (Location: string) => new Response(null, { status: 302, headers: { Location } })

/**
 * `/hops?3` redirects to `?2`, `?1` and `?0` before the file arrives: three redirects.
 */
const SITES: Sites = {
  'a.example/good': () => video('good'),
  'a.example/page': () => served('Sign in', 'text/html'),
  'a.example/busy': () => new Response(null, { status: 503 }),
  'a.example/to': ({ search }) => redirect(search.slice(1)),
  'a.example/hops': ({ search }) => (search === '?0' ? video('arrived') : redirect(`?${Number(search.slice(1)) - 1}`)),
}

async function download(
  paths: string[],
  { sites = SITES, mirrors = false, idleMs = 60_000, stop = new AbortController() } = {},
) {
  const { fetch, requests } = await standInSites(sites)
  const path = join(temporaryFolder(), 'media')
  const source = {
    urls: paths.map((one) => new URL(one, 'https://a.example').href),
    referer: 'https://site.example/',
    mirrors,
  }
  await downloadAudio(source, path, { fetch, signal: stop.signal }, idleMs)
  return { content: readFileSync(path, 'utf8'), requests }
}

// Three redirects are the limit. With `?4` the fourth one is returned as the answer, which is no
// file, so the next address is tried. `/page` has status 200 and is refused for its content type.
test.each([
  ['/hops?3', 'arrived'],
  ['/hops?4', 'good'],
  ['/page', 'good'],
])('with %s first, the file is the %s one', async (first, content) => {
  expect(await download([first, '/good'])).toMatchObject({ content })
})

test('nothing local is asked, neither at once nor after a redirect', async () => {
  const local = [
    'localhost',
    'localhost.',
    'a.localhost',
    'nas',
    'nas.',
    '10.0.0.1',
    '0x7f.1',
    '[::1]',
    '[::ffff:1.2.3.4]',
    'u@a.example',
  ]
  const blocked = [...local.map((host) => `https://${host}/good`), 'http://a.example/good']
  // Each blocked address is tried directly and as the target of a redirect. `/good` comes last, so
  // all the others have been through by then.
  const { requests } = await download([...blocked, ...blocked.map((url) => `/to?${url}`), '/good'])
  expect(requests.filter(({ url }) => !url.includes('/to?')).map(({ url }) => url)).toEqual(['https://a.example/good'])
  expect(requests.at(-1)?.headers.get('Referer')).toBe('https://site.example/')
})

// The beginning is already on disk when the idle timer fires, so the second attempt must replace
// it rather than append.
test('a download that stalls is given up and overwritten', async () => {
  const sites = { ...SITES, 'a.example/stalls': () => video(stalling('a long beginning')) }
  expect(await download(['/stalls', '/good'], { sites, idleMs: 2000 })).toMatchObject({ content: 'good' })
})

test('the mirror whose probe ends first delivers, and a probe reads no more than it asked for', async () => {
  const probed = Promise.withResolvers()
  // `/slow` answers only once the probe of `/fast` has been aborted, so the order doesn't hang on
  // timing. `/hops?1` is listed first but drops behind, since a probe doesn't follow redirects.
  const sites: Sites = {
    ...SITES,
    'a.example/slow': () => probed.promise.then(() => video('slow')),
    'a.example/fast': (_url, { headers, signal }) => {
      // The probe asks for the first 256 KiB, bytes 0 to 262143. Its body is longer and then
      // stalls, so waiting for the end would never finish. The real download sends no `Range`.
      if (headers.get('Range') !== 'bytes=0-262143') return video('fast')
      signal.addEventListener('abort', probed.resolve)
      return video(stalling('a'.repeat(300_000)))
    },
  }
  expect(await download(['/hops?1', '/slow', '/fast'], { sites, mirrors: true })).toMatchObject({ content: 'fast' })
})

test('the last answer says whether the file is gone, and an abort is neither', async () => {
  await expect(download(['/busy', '/gone', 'https://nas/'])).rejects.toThrow('平台不再提供这条视频的文件')
  await expect(download(['/gone', '/busy'])).rejects.toThrow('视频文件没下载下来')

  const stop = new AbortController()
  function stopping() {
    stop.abort(new Error('stopped'))
    return video(stalling('a'))
  }
  await expect(download(['/good'], { sites: { 'a.example/good': stopping }, stop })).rejects.toThrow('stopped')
})
