import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { mountRoutes } from '../../../test/routes.ts'
import { type Sites, served, stalling, standInSites, X_POST, xSite } from '../../../test/sites.ts'
import { socialPostRoutes } from './routes.ts'

/**
 * Puts the owner in plain sight instead of a signature, so the tests can work out the expected
 * links themselves.
 */
const auth = { sign: (owner: string, path: string) => `${path}?owner=${owner}` }

/**
 * Links are compared as text, so the JSON needs `url` before `referer`, just as the routes write
 * it.
 */
function link(url: string, owner = 'ann', referer = 'https://x.com/') {
  return `/api/social-post/media/${Buffer.from(JSON.stringify({ url, referer })).toString('base64url')}?owner=${owner}`
}

/**
 * Also returns the bare routes, so that a test can mount the same instance, and with it the same
 * cache, for a second owner.
 */
async function setUp(sites: Sites = xSite) {
  const { fetch, requests } = await standInSites(sites)
  const routes = socialPostRoutes({ auth, mediaFetch: fetch })
  return { requests, routes, ...mountRoutes('/api', routes, 'ann') }
}

test('each reader of a cached post gets links of their own', async () => {
  const { routes, requests } = await setUp()
  for (const owner of ['ann', 'bo']) {
    const picture = (name: string) => link(`https://pbs.twimg.com/${name}.png`, owner)
    const { body } = await mountRoutes('/api', routes, owner).call('POST', '/api/social-post/read', { url: X_POST })
    expect(body).toMatchObject({
      author: { avatar: picture('ann'), affiliate: { avatar: picture('club') } },
      images: [picture('photo')],
      video: { url: link('https://video.twimg.com/large.mp4', owner), poster: picture('poster') },
    })
  }
  // The page and the metadata of the post, once for both owners: the second card came from the
  // cache and still had links for "bo".
  expect(requests).toHaveLength(2)
})

const xPage = { url: X_POST, social: { platform: 'X', author: 'Ann@ann', text: 'Hi' } }
const douyinPage = { url: 'https://www.douyin.com/video/7', social: { ...xPage.social, platform: '抖音' } }

// The first two rows report the same page, but "quick" skips the question to X and so gets no
// images. The last row has a relative picture address, which is resolved against the page.
test.each([
  ['', xPage, { images: [link('https://pbs.twimg.com/photo.png')] }],
  ['?quick=1', xPage, { images: [] }],
  ['', douyinPage, { video: { url: 'https://open.douyin.com/player/video?vid=7&autoplay=0', poster: '' } }],
  ['', { url: 'https://a.example/', meta: { 'og:image': 'a.png' } }, { image: 'https://a.example/a.png' }],
])('the card of a reported page%s (case %#)', async (query, page, card) => {
  const { call } = await setUp()
  expect((await call('POST', `/api/web-card/from-browser${query}`, page)).body).toMatchObject(card)
})

test('the sample page makes an article, and the media of sample posts pass the check of hosts', async () => {
  const { call } = await setUp()
  const { body: page } = await call('GET', '/api/web-card/browser-sample')
  const { body: card } = await call('POST', '/api/web-card/from-browser', page)
  expect(card).toMatchObject({ kind: 'article', title: '用视图过渡让页面切换更顺滑', site: '浏览器开发者' })

  for (const source of ['douyin', 'xiaohongshu', 'bilibili']) {
    const post = JSON.stringify((await call('GET', `/api/social-post/browser-sample/${source}`)).body)
    const links = post.match(/\/api\/social-post\/media\/[^"]+/g) ?? []
    expect(links.length).toBeGreaterThan(1)
    // A 502 means that the address passed the check of hosts and failed only at the host, which
    // doesn't exist here. A domain missing from the list would give 422.
    for (const path of links) expect((await call('GET', path)).status).toBe(502)
  }
})

// An address that is no URL, a report without its fields, and a source for which there is no
// sample.
test.each([
  ['POST', '/api/social-post/read', { url: 'nowhere' }],
  ['POST', '/api/web-card/from-browser', {}],
  ['GET', '/api/social-post/browser-sample/weibo', undefined],
])('%s %s refuses what does not fit', async (method, path, body) => {
  expect((await (await setUp()).call(method, path, body)).status).toBe(422)
})

const FILE = 'https://video.twimg.com/file'
const hosting = (answer: Sites[string]) => setUp({ 'video.twimg.com/file': answer })

test('a range of a video is streamed, and the host is let go when the page leaves', async () => {
  // Resolves once the request to the host is aborted. If the page's leaving weren't passed on, the
  // last line of the test would wait until the time limit.
  const hungUp = Promise.withResolvers()
  // The cookie is there to be dropped: the exact comparison of headers below would show it.
  const headers = { 'Content-Range': 'bytes 0-9/99', 'Accept-Ranges': 'bytes', 'Set-Cookie': 'a=b' }
  const { app, requests } = await hosting((_url, { signal }) => {
    signal.addEventListener('abort', hungUp.resolve)
    return served(stalling('begin'), 'Video/MP4', { status: 206, headers })
  })
  const leave = new AbortController()
  const path = link(FILE, 'ann', 'https://x.com/ann?secret')
  const response = await app.request(path, { headers: { Range: 'bytes=0-9' }, signal: leave.signal })
  expect([response.status, Object.fromEntries(response.headers)]).toEqual([
    206,
    {
      'content-type': 'video/mp4',
      'content-range': 'bytes 0-9/99',
      'accept-ranges': 'bytes',
      'cache-control': 'no-store',
    },
  ])
  // The range reaches the host as the page sent it, but of the referer only the origin does,
  // without "/ann?secret".
  expect(Object.fromEntries(requests[0]?.headers ?? [])).toMatchObject({
    range: 'bytes=0-9',
    referer: 'https://x.com/',
  })
  // The first bytes arrive while the host is still sending, so the body can't have been collected
  // before it was passed on.
  expect((await response.body?.getReader().read())?.value).toEqual(new TextEncoder().encode('begin'))
  leave.abort()
  await hungUp.promise
})

test('a picture is never a page, and never has the length of its packed form', async () => {
  // A thousand equal letters pack into far fewer bytes, so a browser that was told the packed
  // length would cut the picture short.
  const picture = 'a'.repeat(1000)
  const packed = gzipSync(picture)
  const headers = { 'Content-Encoding': 'gzip', 'Content-Length': `${packed.length}` }
  const { app } = await hosting(() => served(packed, 'image/png; a=b, text/html', { headers }))
  const response = await app.request(link(FILE))
  expect(Object.fromEntries(response.headers)).toEqual({ 'content-type': 'image/png', 'cache-control': 'no-store' })
  expect(await response.text()).toBe(picture)
})

// The first three answers arrive and are rejected for their type or status. The redirect makes
// `fetch` itself fail, because it is called with `redirect: 'error'`, hence the other message.
test.each([
  ['a page', () => served('<p>', 'text/html'), '原帖没有返回支持的图片或视频'],
  ['a drawing with scripts', () => served('<svg/>', 'image/svg+xml'), '原帖没有返回支持的图片或视频'],
  ['a refusal', () => served('', 'image/png', { status: 403 }), '原帖没有返回支持的图片或视频'],
  [
    'a redirect',
    () => served('', 'image/png', { status: 302, headers: { Location: '/https%3A%2F%2Fa' } }),
    '原帖媒体暂时不可用',
  ],
])('%s is no media', async (_what, answer, error) => {
  expect(await (await hosting(answer)).call('GET', link(FILE))).toMatchObject({ status: 502, body: { error } })
})

test('only media hosts are asked', async () => {
  const { call, requests } = await setUp()
  // Each breaks one rule: no HTTPS, a name that only ends in the same letters, the domain as a
  // mere prefix, a port, and a user name.
  const addresses = [
    'http://twimg.com/',
    'https://nottwimg.com/',
    'https://twimg.com.example/',
    'https://twimg.com:8/',
    'https://a@twimg.com/',
  ]
  for (const url of addresses) {
    expect(await call('GET', link(url))).toMatchObject({
      status: 422,
      body: { error: '只支持平台公开媒体的 HTTPS 地址' },
    })
  }
  // "abc" doesn't decode to a resource at all, so it fails before there is an address to check.
  expect(await call('GET', '/api/social-post/media/abc')).toMatchObject({
    status: 422,
    body: { error: '无效的帖子媒体链接' },
  })
  expect(requests).toEqual([])
})
