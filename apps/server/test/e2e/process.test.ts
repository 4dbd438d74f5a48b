/** The server as a process: who gets in, when it refuses to start, how it stops, and what a kill leaves. */
import { once } from 'node:events'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { macHome, onMac } from '../mac/index.ts'
import { lacks } from '../programs.ts'
import { Hold } from '../provider.ts'
import type { ServerOptions } from '../server-process.ts'
import {
  DATABASES,
  eventually,
  HOSTS,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  start,
  startAndSignIn,
  User,
} from './user.ts'

test.for(HOSTS)('under $host only the access key signs in, until its session is ended', SCENARIO, async (host) => {
  const { dataDir } = await newInstallation()
  const first = await start({ dataDir, ...host })
  const status = async (...request: Parameters<typeof first.request>) => (await first.request(...request)).status

  // No model is set up in this installation, which is also why the run further down answers 503.
  expect(await (await first.request('GET', '/api/health')).json()).toMatchObject({ ok: true, agentConfigured: false })
  expect(await status('GET', '/api/agents')).toBe(401)
  expect(await status('GET', '/api/agents', undefined, { Authorization: 'Bearer made-up' })).toBe(401)
  expect(await status('POST', '/api/session', {})).toBe(401)
  expect(await status('POST', '/api/session', { accessKey: 'x'.repeat(43) })).toBe(401)

  await first.signIn()
  // The session is valid in both requests, so the origin alone makes the difference between 200
  // and 403.
  expect(await status('GET', '/api/agents', undefined, { Origin: 'http://localhost:8081' })).toBe(200)
  expect(await status('GET', '/api/agents', undefined, { Origin: 'https://evil.example' })).toBe(403)
  // A browser asks this before it sends the token, or the id of the last event when it reconnects
  // to the stream.
  const preflight = await first.request('OPTIONS', '/api/events', undefined, { Origin: 'http://localhost:8081' })
  expect(preflight.headers.get('Access-Control-Allow-Headers')).toMatch(/Authorization.*Last-Event-ID/)
  expect(await status('GET', '/api/nothing')).toBe(404)
  expect(await status('POST', '/api/copilotkit/agent/default/run', { threadId: 't', messages: [] })).toBe(503)
  expect(await first.stop()).toBe(0)

  // The first server has ended by now, as a data folder takes one server at a time. Its token
  // still works here, so sessions outlive a restart until they are deleted.
  const second = await start({ dataDir, ...host })
  second.token = first.token
  const user = new User(second)
  await user.call('DELETE', '/session')
  await expect(user.call('GET', '/agents')).rejects.toThrow('401')

  await second.signIn()
  const answers = await Promise.all(Array.from({ length: 125 }, () => second.request('GET', '/api/agents')))
  // Comparing sets asks for both: some requests get through, some are turned away for being too
  // many, and none ends in another way.
  expect(new Set(answers.map((answer) => answer.status))).toEqual(new Set([200, 429]))

  const written = user.log + first.output + second.output
  // Shows that requests do get logged, without which the two checks below would pass on an empty
  // log.
  expect(written).toContain('/api/session')
  expect(written).not.toContain(readFileSync(join(dataDir, 'access-key'), 'utf8'))
  expect(written).not.toContain(first.token)
})

test.skipIf(lacks('unshare'))(
  'whoever signs in to a sample workspace can start and write nothing, spend no key, and not come back to the live one',
  SCENARIO,
  async () => {
    const { home, at } = macHome()
    // An MCP server whose command creates a file named after it in the home folder, so that any
    // start leaves a trace.
    const touch = (name: string) => ({ [name]: { command: 'touch', args: [at(name)] } })
    // `env` is split off because each start below gets its own: the first adds the sample mode,
    // the later ones leave it out.
    const { env, ...installation } = onMac(await newInstallation({ OPENAI_API_KEY: 'sk-of-the-shell' }), home)
    // Written before the sample starts, to cover a server that was configured earlier as well as
    // one saved during the session.
    writeFileSync(join(installation.dataDir, 'mcp.json'), pasted(touch('earlier')))
    const sample = new User(await start({ ...installation, env: { ...env, WORKSPACE_MODE: 'sample' } }))
    await sample.server.signIn('')

    const profile = { id: 'mine', kind: 'openai-compatible', baseUrl: 'https://mine.example/v1', model: 'any' }
    // The profile refers to the key in the server's environment, so accepting it would let a
    // visitor spend that key.
    const profiles = [{ ...profile, apiKeyRef: 'env:OPENAI_API_KEY', vision: false, thinking: false }]
    const models = { profiles, roles: { chat: 'mine', task: 'mine', summary: 'mine' } }
    for (const [method, path, body] of [
      ['POST', '/mcp', { config: pasted(touch('saved')) }],
      ['POST', '/computer/commands', { command: 'touch ~/command', operationId: 'touch' }],
      ['POST', '/extensions/inspect', { source: home }],
      ['POST', '/codex/login', {}],
      ['PUT', '/models', models],
      ['POST', '/export', { path: at('backup.zip') }],
    ] as const) {
      // The path is given as the message, so a failure names the route that let the request
      // through.
      await expect(sample.call(method, path, body), path).rejects.toThrow(/ answered (403|503)/)
    }
    expect(await sample.call('GET', '/mcp')).toMatchObject({ servers: [{ error: zhCN.mcp.remoteOnly }] })
    // Any command that had run, or a backup that was written, would appear here beside the trash.
    expect(readdirSync(home)).toEqual(['.Trash'])
    await sample.server.stop()

    await expect(start({ ...installation, env })).rejects.toThrow('演示模式')
    // The folder stays marked by this file, and a live start is refused until it is gone. Removing
    // it throws if it isn't there.
    rmSync(join(installation.dataDir, 'sample-workspace'))
    const live = await start({ ...installation, env })
    // The session given out by the sample must not open the live workspace, though both use the
    // same data folder.
    live.token = sample.server.token
    expect((await live.request('GET', '/api/agents')).status).toBe(401)
  },
)

test('a start that can’t work says why and ends, and the server that runs is not disturbed', SCENARIO, async () => {
  const { dataDir } = await newInstallation()
  const user = await startAndSignIn({ dataDir })
  const { port } = new URL(user.server.url)
  // Each call makes a new folder, so these starts fail for their setting and not for a folder in
  // use.
  const given = (env: ServerOptions['env']) => ({ dataDir: temporaryFolder(), env })

  // The first shares the running server's folder and the second only its port, so each meets one
  // conflict.
  const failures: [ServerOptions, RegExp][] = [
    [{ dataDir }, /Another server is using the data folder/],
    [await newInstallation({ PORT: port }), new RegExp(`Port ${port} is already in use`)],
    [given({ WORKSPACE_MODE: 'demo' }), /WORKSPACE_MODE must be sample or live/],
    [given({ DATABASE_URL: 'postgresql://localhost:1/none' }), /ECONNREFUSED/],
  ]
  await Promise.all(
    failures.map(([options, words]) =>
      expect(start(options)).rejects.toMatchObject({ exitCode: 1, output: expect.stringMatching(words) }),
    ),
  )

  // A write after all the failed starts shows that the running server still has its data folder.
  await user.call('PUT', '/settings/window', { width: 800 })
  await user.stopServer()
})

test('it goes on when nobody reads its output any more', SCENARIO, async () => {
  const user = await startAndSignIn(await newInstallation())
  user.server.abandonOutput()
  // A failure that nobody expects goes to the console.
  const unwritable = { path: `/${'x'.repeat(300)}.zip` }
  // Repeated so that the server has to outlive more than one write to the closed output.
  for (let warning = 0; warning < 5; warning++) {
    expect((await user.server.request('POST', '/api/export', unwritable)).status).toBe(502)
  }
  expect(await user.server.stop()).toBe(0)
})

/**
 * Looks for the loopback address `::1`, without which the stranger below couldn't listen.
 */
const hasIPv6 = Object.values(networkInterfaces()).some((addresses) =>
  addresses?.some(({ address }) => address === '::1'),
)

test.skipIf(!hasIPv6)('no start gives out "localhost" while a stranger is there on IPv6', SCENARIO, async () => {
  // Port 0 lets the system choose a free port. It is taken on `::1` alone, so on IPv4 the same
  // number may be free, and a server that looked only there would start while `localhost` could
  // lead to the stranger.
  const stranger = createServer().listen(0, '::1')
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const { port } = stranger.address() as AddressInfo
  const failure = { exitCode: 1, output: expect.stringContaining(`Port ${port} is already in use at ::1`) }
  await expect(start(await newInstallation({ PORT: `${port}` }))).rejects.toMatchObject(failure)
})

test(
  'several signals stop it cleanly, with streams open and a turn under way that then goes on',
  SCENARIO,
  async () => {
    // The first answer halts after a few words to keep the turn open. The second is for the
    // request made after the restart.
    const provider = await model([{ text: ['让我想想', new Hold()] }, '想好了。'])
    const options = await newInstallation(provider.env)
    const user = await startAndSignIn(options)
    const events = await user.events()
    const page = user.page('t')
    const turn = page.say('在吗？')
    await page.sees('让我想想')

    void user.server.stop('SIGINT')
    // Once connections are refused the stop is under way, so the next signals arrive in the middle
    // of it.
    await eventually(() => expect(user.server.request('GET', '/api/health')).rejects.toThrow())
    void user.server.stop('SIGINT')
    void user.server.stop('SIGHUP')
    await user.stopServer()
    await events.ended
    expect(await turn).toBe('cut off')

    const back = await startAndSignIn(options)
    await (await back.events()).sees('run.finished')
    // The turn is answered anew, and the words cut off by the stop are not kept in the thread.
    expect(await back.words('t')).toEqual(['在吗？', '想好了。'])
  },
)

test.for(DATABASES)('kill -9 while it writes loses nothing saved: %s', SCENARIO, async (database, context) => {
  const options = await newInstallationOn(database, context)
  const { server } = await startAndSignIn(options)
  // A draft gets in here only after the server has answered, so these are exactly the ones it must
  // not lose.
  const saved: unknown[] = []
  // Has no end of its own: the first call that fails after the kill ends it, which is why the
  // writers are awaited with `allSettled`.
  async function write() {
    for (;;) {
      const draft = { to: ['li@example.com'], subject: '周报', body: '见附件' }
      saved.push(await new User(server).call('POST', '/drafts', draft))
      // The length grows by one with each push, so it is 60 just once and one kill is sent. It
      // isn't awaited, so the other writers are still busy when it strikes.
      if (saved.length === 60) void server.kill()
    }
  }
  await Promise.allSettled(Array.from({ length: 8 }, write))
  // Without this, writers that all failed early would leave an almost empty list that proves
  // nothing.
  expect(saved.length).toBeGreaterThanOrEqual(60)
  await server.exited

  const back = await startAndSignIn(options)
  // The server may hold more than this list: a draft can be stored and its answer still be lost in
  // the kill.
  expect(await back.call('GET', '/drafts')).toEqual(expect.arrayContaining(saved))
})
