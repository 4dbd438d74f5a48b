import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { codexBench, eventually } from '../../../test/codex-bench.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { lacks } from '../../../test/programs.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { codexRoutes } from './routes.ts'
import { CodexRuntime } from './runtime.ts'

const LOGIN = { loginId: 'l1', authUrl: 'https://sign-in.invalid/start' }

test('a kept program is lent to one user at a time, and closed after its cleanup once it is idle', async () => {
  const { runtime, home } = await codexBench()
  const client = await runtime.client(home)
  const { clients } = runtime
  // The request needs a running program, so a cleanup that resolves shows that it came before the
  // closing.
  const cleanup = vi.fn(async () => void (await client.request('still there', {})))
  clients.keep(client, cleanup)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())

  expect(clients.reclaim(client)).toBe(false)
  clients.release(client)
  // A second release of the same client must change nothing: it can still be reclaimed.
  clients.release(client)
  expect(clients.reclaim(client)).toBe(true)
  // An hour passes while the program is lent again, so reclaiming must have stopped the idle
  // countdown.
  vi.advanceTimersByTime(3_600_000)
  expect(cleanup).not.toHaveBeenCalled()

  clients.release(client)
  vi.advanceTimersByTime(300_000)
  await client.exited
  expect(cleanup).toHaveResolvedTimes(1)
  expect(clients.reclaim(client)).toBe(false)
})

test.skipIf(lacks('curl'))(
  'a command outlives its turn, is found by its owner only, and ends with its program when cancelled',
  async () => {
    const { chat, runtime, standIn } = await codexBench()
    await chat((turn) => {
      turn.begin({ id: 'c1', type: 'commandExecution', command: 'serve', cwd: '/' })()
      turn.complete()
      // Sent after the turn is complete, as output may still arrive then. Its 70,000 characters
      // get the output marked as truncated, yet the end, `listening`, must survive.
      turn.notify('item/commandExecution/outputDelta', { itemId: 'c1', delta: `${'x'.repeat(70_000)}listening` })
    }).succeeded()
    await eventually(async () =>
      expect(await runtime.command(owner, 'c1')).toMatchObject({ status: 'running', truncated: true }),
    )
    expect(await runtime.command('somebody', 'c1', true)).toBeUndefined()
    // It shares the store but has no running commands of its own, as after a restart, so the
    // stored command is answered as failed.
    const afterKill = new CodexRuntime(runtime.services)
    expect(await afterKill.command(owner, 'c1')).toMatchObject({
      status: 'failed',
      output: expect.stringContaining('无法确认'),
    })

    // The turn is already over, so no interrupt is sent: the command ends because its program is
    // retired.
    const cancelled = await runtime.command(owner, 'c1', true)
    expect(cancelled).toMatchObject({ status: 'cancelled', output: expect.stringContaining('listening\n') })
    await standIn.programs[0]?.ended
    expect(await runtime.command(owner, 'c1')).toEqual(cancelled)
    expect(await runtime.command('somebody', 'c1')).toBeUndefined()
  },
)

test('without the program the status says so, and a sign-in fails with 503', async () => {
  // With no `codex` on the path, starting it fails with ENOENT. `status` puts that into its
  // answer, while `login` throws it as a 503.
  const { runtime } = await codexBench({ env: { PATH: temporaryFolder() } })
  const { call } = mountRoutes('/api', codexRoutes({ codex: runtime }))
  const error = expect.stringContaining('没有找到 Codex')
  expect(await call('GET', '/api/codex')).toEqual({ status: 200, body: { available: false, signedIn: false, error } })
  expect(await call('POST', '/api/codex/login')).toMatchObject({ status: 503, body: { error } })
})

test('a sign-in keeps its program until it is cancelled, fails or succeeds', async () => {
  const { runtime, standIn } = await codexBench()
  const { call } = mountRoutes('/api', codexRoutes({ codex: runtime }))
  const status = async () => (await call('GET', '/api/codex')).body
  standIn.answers['account/read'] = () => ({ account: null })
  standIn.answers['account/login/start'] = () => LOGIN

  // Sign-ins of one owner run one after the other, so the second finds the first waiting and
  // answers the same login.
  const twice = await Promise.all([call('POST', '/api/codex/login'), call('POST', '/api/codex/login')])
  expect(twice.map(({ body }) => body)).toEqual([LOGIN, LOGIN])
  // Counted before `status()`, which starts a program of its own.
  expect(standIn.programs).toHaveLength(1)
  expect(await status()).toEqual({ available: true, signedIn: false, login: LOGIN })
  expect(runtime.loginCancel('somebody', 'l1')).toEqual({ cancelled: false })
  expect((await call('POST', '/api/codex/cancel', {})).status).toBe(422)
  expect((await call('POST', '/api/codex/cancel', { loginId: 'l1' })).body).toEqual({ cancelled: true })
  await standIn.programs[0]?.ended

  async function signIn(params: Record<string, unknown>) {
    await call('POST', '/api/codex/login')
    standIn.programs.at(-1)?.send({ method: 'account/login/completed', params })
    await standIn.programs.at(-1)?.ended
  }
  await signIn({ success: false, error: 'refused' })
  expect(await status()).toEqual({ available: true, signedIn: false, error: 'refused' })
  await signIn({ success: true })
  standIn.answers['account/read'] = () => ({ account: { email: 'li@example.com' } })
  expect(await status()).toEqual({ available: true, signedIn: true, email: 'li@example.com' })
})
