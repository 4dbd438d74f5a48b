import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { errorPageWrapper } from './error-page.ts'
import { createProtocolHandler } from './protocol.ts'

function pages() {
  const folder = temporaryFolder()
  const webRoot = join(folder, 'web')
  mkdirSync(join(webRoot, 'assets.v1', 'fonts'), { recursive: true })
  writeFileSync(join(webRoot, 'index.html'), 'entry')
  writeFileSync(join(webRoot, '图.PNG'), 'picture')
  writeFileSync(join(folder, 'web-secret'), 'secret')
  symlinkSync(join(folder, 'web-secret'), join(webRoot, 'out.html'))
  symlinkSync('图.PNG', join(webRoot, 'in.png'))
  symlinkSync('loop', join(webRoot, 'loop'))
  return createProtocolHandler({ webRoot, frames: ['https://player.test'], media: ['https://*.video.test'] })
}

test.for([
  ['app/', 200, 'entry'],
  ['app/permissions/files', 200, 'entry'],
  ['app/assets.v1/fonts', 200, 'entry'],
  ['app/in.png', 200, 'picture'],
  ['app/missing.js', 404, 'Not found'],
  ['app/assets.v1', 404, 'Not found'],
  ['other/index.html', 403, 'Forbidden'],
  ['app/index.html?x', 403, 'Forbidden'],
  ['app/..%2fweb-secret', 403, 'Forbidden'],
  ['app/out.html', 403, 'Forbidden'],
  ['app/a%00', 403, 'Forbidden'],
  ['app/%e4', 403, 'Forbidden'],
  ['app/index.html/below', 403, 'Forbidden'],
  ['app/loop', 403, 'Forbidden'],
] as const)('orvanel://%s answers %i', async ([address, status, body]) => {
  const response = await pages()(new Request(`orvanel://${address}`))
  expect([response.status, await response.text()]).toEqual([status, body])
})

test('a file goes out with its type and the policy, and only to GET', async () => {
  const serve = pages()
  const { headers } = await serve(new Request('orvanel://app/图.PNG'))
  expect(Object.fromEntries(headers)).toMatchObject({ 'content-type': 'image/png', 'cache-control': 'no-store' })
  expect(headers.get('content-security-policy')).toMatch(
    /script-src 'self';.* media-src [^;]* https:\/\/\*\.video\.test;.* frame-src [^;]* https:\/\/player\.test$/,
  )
  expect((await serve(new Request('orvanel://app/', { method: 'POST' }))).status).toBe(403)
})

test('without the pages everything is a miss', async () => {
  const serve = createProtocolHandler({ webRoot: join(temporaryFolder(), 'web') })
  for (const path of ['/', '/route']) expect((await serve(new Request(`orvanel://app${path}`))).status).toBe(404)
})

test.for([
  ['<b>"bold"</b>\r\nat line 2', '&lt;b&gt;&quot;bold&quot;&lt;/b&gt;'],
  ['', '未知原因'],
  ['长'.repeat(500), `${'长'.repeat(400)}…`],
  ['bad key sk-0123456789abcdefghij', 'bad key [redacted]'],
])('the error pages exist only after the failure (%#)', async ([message, shown]) => {
  const { promise: backend, reject } = Promise.withResolvers()
  const restart = vi.fn()
  const serve = errorPageWrapper(pages(), { backend, logPath: '/logs/desktop.log', restart })
  const read = async (path: string) => (await serve(new Request(`orvanel://app${path}`))).text()
  expect([await read('/__backend-error.html'), await read('/__backend-restart')]).toEqual(['Not found', 'entry'])

  reject(new Error(message))
  await backend.catch(() => {})
  expect(await read('/__backend-error.html')).toContain(`<p>原因：${shown}</p>`)
  expect(restart).not.toHaveBeenCalled()
  expect(await read('/__backend-restart')).toContain('正在重启…')
  await expect.poll(() => restart).toHaveBeenCalledOnce()
})
