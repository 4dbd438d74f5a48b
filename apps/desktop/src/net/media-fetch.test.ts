/*
 * Runs the media fetch against small servers that the tests set up themselves. What the server
 * sees is checked along with the answer: which addresses were asked for, what was sent, and
 * whether the connection was closed.
 */
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { net } from '../../test/chromium/net.ts'
import { site } from '../../test/site.ts'
import { createMediaFetch } from './media-fetch.ts'

const mediaFetch = createMediaFetch(net)
const manual = { redirect: 'manual' } as const

test('stops at a redirect only when told to', async () => {
  const { url, asked } = await site(({ url }, response) =>
    url === '/short'
      ? response.writeHead(302, { location: '/long', link: ['a', 'b'] }).end('moved')
      : response.end('long'),
  )
  const { status, body, headers } = await mediaFetch(`${url}/short`, manual)
  // The body is null although the server sent one, the location has become absolute, and the two
  // link headers are joined.
  expect([status, body, headers.get('location'), headers.get('link')]).toEqual([302, null, `${url}/long`, 'a, b'])
  expect(asked).toEqual(['/short'])
  expect(await (await mediaFetch(new URL('/short', url))).text()).toBe('long')
})

test("sends the caller's headers and body", async () => {
  const { url } = await site((request, response) => {
    const { range, referer } = request.headers
    // The server echoes what it received. Without a body it answers 204, for which a Response may
    // have no body at all.
    void text(request).then((body) => response.writeHead(body ? 206 : 204).end(`${range} ${referer} ${body}`))
  })
  const headers = { range: 'bytes=0-9', referer: 'https://site.test/' }
  const response = await mediaFetch(url, { ...manual, method: 'POST', headers, body: 'sent' })
  expect([response.status, await response.text()]).toEqual([206, 'bytes=0-9 https://site.test/ sent'])
  expect(await mediaFetch(url, manual)).toMatchObject({ status: 204, body: null })
})

test.for(['an abort before the answer', 'an abort in the body', 'a cancelled body'])('%s hangs up', async (when) => {
  // Only the cases with a body get a first piece. No answer is ever ended, so just the caller can
  // finish the exchange.
  const { url, server } = await site((_request, response) => when.includes('body') && response.write('start'))
  const stop = new AbortController()
  const answer = mediaFetch(url, { ...manual, signal: stop.signal })
  const [, serverSide] = await once(server, 'request')
  // Listened for before the abort, or the event could pass unnoticed.
  const hungUp = once(serverSide, 'close')

  if (when === 'a cancelled body') {
    await (await answer).body?.cancel()
  } else {
    const reading = answer.then((response) => response.text())
    // Waits for the headers, so that the abort strikes while the body is being read.
    if (when.includes('body')) await answer
    stop.abort(new Error('enough'))
    await expect(reading).rejects.toThrow('enough')
  }
  await hungUp
})

test('a body that breaks off fails, and an aborted caller sends nothing', async () => {
  const { url, asked } = await site((_request, response) => response.write('start', () => response.destroy()))
  await expect(mediaFetch(url, manual).then((response) => response.text())).rejects.toThrow()
  await expect(mediaFetch(url, { ...manual, signal: AbortSignal.abort() })).rejects.toMatchObject({
    name: 'AbortError',
  })
  // The one request is that of the broken body.
  expect(asked).toHaveLength(1)
})
