/*
 * Runs the backend's start against real loopback servers and temporary folders, then the two steps
 * a client takes after it: reading the access key and opening a session. The start is made to fail
 * on purpose, so one run shows both the answers given meanwhile and the cleanup.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { lockDataFolder } from '@assistant/server/core/db/folder-lock'
import type { Environment } from '@assistant/server/core/env-file'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { prepareDatabaseFolder } from '../../../server/test/database.ts'
import { site } from '../../test/site.ts'
import { startBackend } from './host.ts'
import { openSession, readAccessKey } from './session.ts'

test('answers on the next free port while it starts, and frees everything when it fails', async () => {
  const dataDir = temporaryFolder()
  await prepareDatabaseFolder(join(dataDir, 'postgres'))
  const { port: taken } = await site(() => {})
  // The blank entry is dropped and the spaces are trimmed. The shell's own origin is already
  // listed, so it isn't added a second time.
  const env: Environment = { ALLOWED_ORIGINS: ' https://a.test ,, orvanel://app' }
  const globals = [Request, Response]
  const cu = { list: vi.fn(), call: vi.fn(), endRun: vi.fn() }
  const starting = startBackend({ dataDir, cu, safeStorage: {}, env, firstPort: taken, failProbe: true })
  // Attached before the waiting below, so that the rejection already has a handler whenever it
  // comes.
  const failure = expect(starting).rejects.toThrow('测试探针')

  // `configure` writes PORT only once the server listens. The placeholder answer is never replaced
  // in this run, as the probe fails first.
  await vi.waitUntil(() => env.PORT, { timeout: 120_000, interval: 1 })
  const health = `http://127.0.0.1:${env.PORT}/api/health`
  const early = await fetch(health)
  expect([early.status, await early.text()]).toEqual([503, '后端还在启动'])
  expect(Number(env.PORT)).toBeGreaterThan(taken)
  // Without PUBLIC_API_URL, which a relaunch would inherit.
  expect(env).toEqual({
    ALLOWED_ORIGINS: 'https://a.test,orvanel://app',
    DATA_DIR: dataDir,
    HOST: '127.0.0.1',
    PORT: env.PORT,
  })
  expect([Request, Response]).toEqual(globals)

  await failure
  await expect(fetch(health)).rejects.toThrow()
  lockDataFolder(dataDir).release()
})

test("the environment's access key comes before the file's, and a blank one is none", async () => {
  const dataDir = temporaryFolder()
  expect(await readAccessKey(dataDir, {})).toBeUndefined()
  writeFileSync(join(dataDir, 'access-key'), 'stored\n')
  expect(await readAccessKey(dataDir, { KELVARN_ACCESS_KEY: ' ' })).toBe('stored')
  expect(await readAccessKey(dataDir, { KELVARN_ACCESS_KEY: ' given ' })).toBe('given')
})

// An error text in the JSON body is shown; otherwise the status is. An empty token fails even with
// status 200.
test.for([
  [401, '{"error":"密钥不对"}', '没能打开会话:密钥不对'],
  [503, '后端还在启动', '没能打开会话:HTTP 503'],
  [200, '{"token":""}', '没能打开会话:HTTP 200'],
] as const)('%i %s is no session', async ([status, body, message]) => {
  const { url } = await site((_request, response) => response.writeHead(status).end(body))
  await expect(openSession({ apiUrl: url })).rejects.toThrow(message)
})
