import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { OWN_GROUP } from '#core/util/process-group.ts'
import { codexStandIn, forever } from '../../../test/codex.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { captureLog } from '../../../test/log.ts'
import { CodexClient, codexEnvironment } from './client.ts'

/**
 * The handshake uses up request id 1, so a test's own requests start at 2. Closing is registered
 * before `initialize`, so a failed handshake still ends the process.
 */
async function connected() {
  const standIn = await codexStandIn()
  const client = new CodexClient('codex', temporaryFolder(), { PATH: standIn.path })
  onTestFinished(() => client.close())
  await client.initialize()
  return { standIn, client, program: standIn.programs[0] ?? expect.fail('No program') }
}

/**
 * The caller has to close the client unless the script exits by itself. The environment derives
 * from the real one because the scripts call `cat` and `sleep`.
 */
function script(source: string): CodexClient {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'program'), `#!/bin/sh\n${source}`, { mode: 0o755 })
  return new CodexClient(join(folder, 'program'), folder, codexEnvironment(process.env))
}

test('the program gets none of the server’s secrets', () => {
  // PATH is in both, and the added one wins. CODEX_HOME is picked from the server last, so
  // `/other` loses to `/c`.
  const server = { PATH: '/bin', HOME: '/h', LANG: 'C', CODEX_HOME: '/c', OPENAI_API_KEY: 'k', DATA_DIR: '/d' }
  const network = { HTTPS_PROXY: 'p', PATH: '/net', CODEX_HOME: '/other' }
  expect(codexEnvironment(server, network)).toEqual({
    PATH: '/net',
    HOME: '/h',
    LANG: 'C',
    HTTPS_PROXY: 'p',
    CODEX_HOME: '/c',
  })
})

test.runIf(OWN_GROUP)('a Ctrl-C for the server doesn’t reach the program', async () => {
  // `$$` is the shell's own process id, and `cat` keeps the shell alive until its input ends.
  const client = script('echo "{\\"method\\":\\"started\\",\\"params\\":$$}"; cat')
  onTestFinished(() => client.close())
  const pid = await new Promise((resolve) => client.on('started', resolve))
  // A negative id addresses a process group and signal 0 only probes it, so this throws unless the
  // shell leads a group of its own.
  expect(process.kill(-Number(pid), 0)).toBe(true)
})

test('answers find their requests in any order, also while the program uses the same id', async () => {
  const { standIn, client, program } = await connected()
  client.handle('double', (params) => [params, params])
  client.handle('broken', () => Promise.reject(new Error('no')))
  const slow = Promise.withResolvers()
  standIn.answers.slow = () => slow.promise
  standIn.answers.refused = () => Promise.reject(new Error('not now'))

  // This request gets id 2 and stays open while the program asks `double` under its own id 2. That
  // message has a method, so it is served and must not settle this one.
  const second = client.request('slow', {})
  await expect(client.request('refused', {})).rejects.toMatchObject({ name: 'CodexRefusal', message: 'not now' })
  program.send({ id: 99, result: 'nobody asked' })
  expect(await program.ask('unknown', {})).toEqual({
    id: 1,
    error: { code: -32601, message: '未接入的 Codex 请求：unknown' },
  })
  expect(await program.ask('double', { a: 1 })).toEqual({ id: 2, result: [{ a: 1 }, { a: 1 }] })
  expect(await program.ask('broken', {})).toEqual({ id: 3, error: { code: -32603, message: 'no' } })
  slow.resolve('late')
  expect(await second).toBe('late')
  expect(program.start?.args).toEqual(['app-server'])
  expect(program.messages[1]).toEqual({ method: 'initialized' })
})

test('lines end at the line feed only, characters may span chunks, and other output is skipped', async () => {
  const { lines } = captureLog()
  const { client, program } = await connected()
  const heard = new Promise((resolve) => client.on('note', resolve))
  const bytes = Buffer.from('Welcome!\r\n{"method":"note","params":"墨\u2028萤"}\r\n')
  // `墨` takes three bytes in UTF-8, so the cut falls after its first byte.
  const middle = bytes.indexOf('墨') + 1
  program.write(bytes.subarray(0, middle))
  // Gives the first part time to arrive as a chunk of its own.
  await sleep(30)
  program.write(bytes.subarray(middle))
  expect(await heard).toBe('墨\u2028萤')
  // `Welcome!` has 8 characters, so the carriage return is not counted.
  expect(lines()).toMatchObject([{ level: 'warn', message: 'Codex 输出了非协议内容', length: 8 }])
})

test('a notification handler that fails is reported', async () => {
  captureLog()
  const { client, program } = await connected()
  const failure = new Promise((resolve) => (client.onFailure = resolve))
  client.on('note', () => Promise.reject(new Error('unreadable')))
  program.send({ method: 'note' })
  expect(await failure).toMatchObject({ message: 'unreadable' })
})

test.each(['1', 'SIGTERM'])('a program that ends by %s fails every request and is reported once', async (cause) => {
  const { standIn, client, program } = await connected()
  client.onFailure = vi.fn()
  standIn.answers.last = () => {
    if (cause === '1') program.crash()
    else if (program.start) process.kill(program.start.pid, cause)
    // Leaves the request unanswered, so only the broken connection can settle it.
    return forever()
  }
  await expect(client.request('last', {})).rejects.toThrow(`Codex 已断开（${cause}）`)
  // Rejected at once with the stored error, since nothing is written after the break.
  await expect(client.request('later', {})).rejects.toThrow(`Codex 已断开（${cause}）`)
  expect(client.onFailure).toHaveBeenCalledOnce()
})

test('a program that ignores the end of its input and SIGTERM is killed, without a report', async () => {
  const client = script(
    `trap 'echo "{\\"method\\":\\"term\\"}"' TERM; echo '{"method":"ready"}'; while :; do sleep 0.05; done`,
  )
  client.onFailure = expect.fail.bind(undefined, 'reported')
  await new Promise((resolve) => client.on('ready', resolve))
  const terminated = new Promise((resolve) => client.on('term', resolve))
  // The rejection is caught right here, because it comes while the test is still waiting for
  // `close`.
  const pending = client.request('anything', {}).catch((error: unknown) => error)

  // Faked before `close` sets its timers for 2000 and 4000 ms. Pipes and signals stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const closed = client.close()
  vi.advanceTimersByTime(2000)
  // The trap has to answer before time moves on, or SIGKILL could end the shell before it shows
  // that it survived SIGTERM.
  await terminated
  vi.advanceTimersByTime(2000)
  await closed
  expect(await pending).toMatchObject({ message: 'Codex 已断开（SIGKILL）' })
})

test('a command that the program leaves behind doesn’t hide its end', async () => {
  // `read` holds the exit back until the `initialize` request has arrived. The loop in the
  // background inherits the pipes, so "close" comes only because the client destroys its ends 500
  // ms after the exit.
  const client = script('read request; (while echo >&2; do sleep 0.1; done) & exit 3')
  await expect(client.initialize()).rejects.toThrow('Codex 已断开（3）')
})
