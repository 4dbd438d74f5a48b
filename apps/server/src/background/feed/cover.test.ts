import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { coverImage } from './cover.ts'

/** The test's site stands in for a public one. */
const onlyTheSite = { allows: (address: string) => address === '127.0.0.1' }
const HTML = { 'content-type': 'text/html; charset=utf-8' }

async function site(answer: RequestListener) {
  const asked = vi.fn(answer)
  const server = createServer(asked)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // `close` alone leaves active connections open, and one of the answers below never ends.
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return { url: `http://127.0.0.1:${port}`, port, asked }
}

// The first case takes the earlier of two tags, decodes `&amp;`, and resolves the relative address
// against /new/page, where the redirect led. The late tag starts after 200,000 characters and is
// not reached. The deep one follows 39,000 × 5 = 195,000 characters, so it still fits. The
// repeated `<meta ` is one tag that is never closed.
test.each([
  [
    `<META content='c.png?a=1&amp;b=2' NAME='Twitter:Image'><meta property="og:image" content="/no">`,
    '/new/c.png?a=1&b=2',
  ],
  ['<!-- <meta property="og:image" content="/no"> --><meta property="og:image:width" content="5">', undefined],
  ['<meta property="og:image" content="data:image/png;base64,AAAA">', undefined],
  [`${'x'.repeat(200_000)}<meta property="og:image" content="/late">`, undefined],
  ['<meta '.repeat(40_000), undefined],
  [`${'<div>'.repeat(39_000)}<meta property="og:image" content="/deep">`, '/deep'],
])('the cover of a page that has moved (case %#)', async (page, path) => {
  const { url } = await site((request, response) => {
    if (request.url === '/old') response.writeHead(302, { location: '/new/page' }).end()
    // It never ends: the reader has to stop by itself.
    else response.writeHead(200, HTML).write(page.padEnd(200_000))
  })
  expect(await coverImage(`${url}/old`, onlyTheSite)).toBe(path && url + path)
})

// Both answers carry a valid cover tag, so only the status or the content type can be what rules
// them out.
test.each([
  [404, HTML],
  [200, { 'content-type': 'text/plain' }],
])('status %i with %j is no page', async (status, headers) => {
  const { url } = await site((_, response) =>
    response.writeHead(status, headers).end('<meta property="og:image" content="/c.png">'),
  )
  expect(await coverImage(url, onlyTheSite)).toBeUndefined()
})

test('nothing is sent to this computer, however it is named, nor after a redirect', async () => {
  const { url, port, asked } = await site((_, response) =>
    response.writeHead(302, { location: `http://127.0.0.2:${port}/` }).end(),
  )
  for (const host of ['127.0.0.1', 'localhost', '2130706433', '0.0.0.0', '[::1]', '[::ffff:127.0.0.1]']) {
    await expect(coverImage(`http://${host}:${port}/`)).rejects.toThrow('Not a public address')
  }
  expect(asked).not.toHaveBeenCalled()
  await expect(coverImage(url, onlyTheSite)).rejects.toThrow('Not a public address')
  expect(asked).toHaveBeenCalledOnce()
})
