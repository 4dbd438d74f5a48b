/** The connection and its registration, against an extension that says what a test wants. */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { dirname, join } from 'node:path'
import { NativeBridge } from '@assistant/browser-cu'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { PATIENTLY } from '../../test/user-chrome.ts'
import { EXTENSION_ID, HOST_NAME, VERSION } from './channel.ts'
import { type BrowserOptions, TamskBrowserCU } from './cu-runtime.ts'
import { EXTENSION_SOURCE } from './extension-files.ts'
import { browserSetup } from './setup.ts'

/**
 * A handshake that is accepted as it stands. Tests spread it and change one field to get a second
 * browser or another protocol.
 */
const CURRENT = { extensionId: EXTENSION_ID, version: VERSION, protocol: 1, browserInstanceId: 'one' }

/**
 * `options` is spread last, so a test can replace any default. Closing is registered before the
 * first `status()`, so a failure there still cleans up.
 */
async function started(options: Partial<BrowserOptions> = {}) {
  const [dataDir, chromeRoot, bridge] = [temporaryFolder(), temporaryFolder(), new NativeBridge()]
  const log: string[] = []
  const runtime = new TamskBrowserCU({ dataDir, chromeRoot, bridge, log: (line) => log.push(line), ...options })
  onTestFinished(() => runtime.close())
  await runtime.status()

  /** Answers each method as `replies` has it, and stays silent on any other. */
  function extension(info: object = CURRENT, replies: Record<string, object> = { 'runtime.info': info }) {
    const socket = connect(bridge.socketPath).on('error', () => {})
    const send = (message: object) => {
      const body = Buffer.from(JSON.stringify(message))
      // A frame is a four-byte length, low byte first, and then the JSON. A body of 300 bytes
      // starts with 44, 1, 0, 0. Two bytes are computed, so a body must stay below 65536 bytes.
      socket.write(Uint8Array.from([body.length % 256, body.length >> 8, 0, 0, ...body]))
    }
    socket.on('data', (frames) => {
      // Searches the raw text instead of decoding frames, which relies on `id` standing directly
      // before `method`. Several requests in one chunk are each answered.
      for (const [, id, method = ''] of String(frames).matchAll(/"id":(\d+),"method":"(.+?)"/g)) {
        if (replies[method]) send({ id: Number(id), result: replies[method] })
      }
    })
    send({ method: 'ready', params: info })
    return socket
  }
  // Polls because the runtime notices a change on the socket some time after the test makes it.
  const reaches = (status: object) => expect.poll(() => runtime.status(), PATIENTLY).toMatchObject(status)
  return { runtime, bridge, log, extension, reaches, dataDir, chromeRoot }
}

/** The setup of a Mac whose Chrome runs, and whose helper may click. */
function mac(printed: Record<string, object>) {
  const complete = vi.fn(async () => {})
  const answers: typeof printed = { probe: { installed: true, running: true, pid: 7, accessibility: true }, ...printed }
  // Looks the answer up at each call, so a test can change `answers` midway. A command without an
  // answer prints `{}`.
  const execute = async (_: string, [command = '']: string[]) => JSON.stringify(answers[command] ?? {})
  return { answers, complete, setup: browserSetup({ chromeRoot: temporaryFolder(), execute, complete }) }
}

test('the extension’s manifest yields the id and the version that the app expects', () => {
  const { key, version } = JSON.parse(readFileSync(join(EXTENSION_SOURCE, 'manifest.json'), 'utf8'))
  // Chrome derives an id from the SHA-256 of the public key: the first 32 hex digits, with 0 to f
  // written as a to p. The digits `0a3f` would give `akdp`.
  const digits = createHash('sha256').update(Buffer.from(key, 'base64')).digest('hex').slice(0, 32)
  const id = [...digits].map((digit) => 'abcdefghijklmnop'[Number.parseInt(digit, 16)]).join('')
  expect({ id, version }).toEqual({ id: EXTENSION_ID, version: VERSION })
})

test('only this user can reach the socket and the files, and the status notices what becomes of them', async () => {
  const { runtime, bridge, reaches, dataDir, chromeRoot } = await started()
  const launcher = join(dataDir, 'browser-native/host.command')
  const manifest = join(chromeRoot, `NativeMessagingHosts/${HOST_NAME}.json`)
  // The mask drops the file type bits, so a regular file's 0o100600 compares as 0o600.
  const modes = [dirname(bridge.socketPath), launcher, manifest].map((path) => statSync(path).mode & 0o777)
  expect(modes).toEqual([0o700, 0o700, 0o600])

  writeFileSync(manifest, '{"path":"/another/copy"}')
  await reaches({ state: 'disconnected', reason: 'host_changed' })
  rmSync(launcher)
  await reaches({ reason: 'host_error' })
  // There is no setup here, so the call is rejected, yet the status afterwards gives no reason any
  // more.
  await expect(runtime.prepareExtension()).rejects.toThrow('当前环境没有本地浏览器安装助手。')
  await reaches({ reason: undefined, label: '浏览器未连接' })
})

test('a missing host program fails the registration', async () => {
  const { reaches } = await started({ hostExecutable: '/no/such/program', setup: mac({}).setup })
  await reaches({ reason: 'host_error', diagnostic: expect.stringContaining('/no/such/program') })
})

test('a second browser is refused until the first has gone', async () => {
  const { extension, reaches, log, bridge } = await started()
  const first = extension()
  await reaches({ state: 'connected' })
  // `once` rejects if the socket emits an error before it closes, and a refused socket may do so.
  // The log line below is what proves the refusal.
  await once(extension({ ...CURRENT, browserInstanceId: 'two' }), 'close').catch(() => {})
  expect(log).toContain('浏览器连接：已有浏览器连着，拒绝了另一个浏览器的连接')
  expect(bridge.info?.browserInstanceId).toBe('one')

  // The second browser must wait for the status to change, since `accept` refuses sockets as long
  // as the first connection stands.
  first.destroy()
  await reaches({ state: 'disconnected' })
  extension({ ...CURRENT, browserInstanceId: 'two' })
  await reaches({ state: 'connected' })
})

test('an extension that stops answering is let go, and one of another protocol is not reloaded', async () => {
  const { runtime, extension, reaches } = await started()
  // It shakes hands but leaves `runtime.info` unanswered, so the probe times out and the runtime
  // destroys the socket.
  const silent = extension(CURRENT, {})
  await reaches({ state: 'disconnected', label: '浏览器连接无响应，任务已暂停' })
  await expect.poll(() => silent.closed, PATIENTLY).toBe(true)

  extension({ ...CURRENT, protocol: 2 })
  await reaches({ protocol: 2 })
  await expect(runtime.prepareExtension()).rejects.toThrow('扩展协议不兼容')
})

test('a run that ends while the extension is away is stopped when it is back, and no reload takes a live one', async () => {
  const { runtime, extension, reaches } = await started()
  // Enough for a run to start a session and list its tabs. `session.stop` is left out, as the
  // first extension is gone before the run ends.
  const replies = { 'runtime.info': CURRENT, 'session.start': CURRENT, 'tab.list': { tabs: [] } }
  const first = extension(CURRENT, replies)
  await runtime.call('agent', 'browser_tabs', undefined, 'run')
  await expect(runtime.prepareExtension({ reload: true })).rejects.toThrow('扩展仍有浏览器任务')
  first.destroy()
  await reaches({ state: 'disconnected' })
  // The stop can't be delivered without a connection, so the run ends with an error that says its
  // cleanup is still due.
  await expect(runtime.endRun('agent', 'run')).rejects.toMatchObject({
    code: 'browser_cleanup_incomplete',
    message: '浏览器任务已停止，但清理尚未完成：native_not_connected',
  })

  // No call is made after this, so a `session.stop` in the first data shows that the runtime sends
  // the overdue stop by itself.
  const second = extension(CURRENT, { ...replies, 'session.stop': { errors: [] } })
  expect(String(await once(second, 'data'))).toContain('session.stop')
})

test('an installation waits for the user’s confirmation, and ends with the handshake', async () => {
  const waiting = { state: 'awaiting_confirmation', pid: 7, path: '/x' }
  const { setup, answers, complete } = mac({
    prepare: waiting,
    pending: { pending: true },
    install: { message: '没点到' },
  })
  const { runtime, extension, reaches } = await started({ setup })
  await reaches({ reason: 'extension_missing' })
  await expect(runtime.prepareExtension({ install: true })).rejects.toThrow('没点到')
  // Without `install`, the helper's `prepare` answer comes back as it is. The status says
  // `confirmation` while `pending` is true, and goes back to `extension_missing` after it turns
  // false.
  expect(await runtime.prepareExtension()).toEqual(waiting)
  await reaches({ reason: 'confirmation' })
  answers.pending = { pending: false }
  await reaches({ reason: 'extension_missing' })

  answers.install = { state: 'awaiting_connection' }
  // Not awaited yet, because it settles only after the handshake that `extension()` makes below.
  // `complete` is counted once although an earlier installation failed.
  const installing = runtime.prepareExtension({ install: true })
  await reaches({ reason: 'connecting' })
  extension()
  expect(await installing).toEqual({ state: 'connected' })
  expect(complete).toHaveBeenCalledOnce()
})
