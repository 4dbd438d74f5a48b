import { spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { expandConfig } from '#core/secrets/server-config.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../../../../test/config.ts'
import { pasted } from '../../../../test/connections.ts'
import { folderWith } from '../../../../test/extensions.ts'
import { captureLog } from '../../../../test/log.ts'
import { EVERYTHING, isRunning, remoteServer } from '../../../../test/mcp-servers.ts'
import { type McpEntry, readMcpEntry } from '../config/entries.ts'
import { McpConnections } from './hub.ts'
import type { HubOptions } from './types.ts'

const PATIENT = { timeout: 120_000 }
const status = (code: number) => new Response('no', { status: code })

function hubOver(servers: object, options: HubOptions = {}) {
  const path = join(temporaryFolder(), 'mcp.json')
  writeFileSync(path, pasted(servers))
  const hub = new McpConnections(path, { connectTimeoutMs: 60_000, ...options })
  onTestFinished(() => hub.close())
  return { hub, path }
}

/** The reference server over HTTP, on a port that it keeps when it is started again. */
async function referenceServer(mode: 'sse' | 'streamableHttp') {
  // Of those that the system gives to nobody, or somebody would get it between two starts.
  const port = randomInt(20_000, 32_000)
  const origin = `http://127.0.0.1:${port}`
  async function start() {
    const child = spawn(process.execPath, [EVERYTHING, mode], { env: { PORT: `${port}` }, stdio: 'ignore' })
    onTestFinished(() => void child.kill('SIGKILL'))
    await vi.waitFor(() => fetch(origin), PATIENT)
    return () => child.kill('SIGKILL') && once(child, 'exit')
  }
  return { origin, start, kill: await start() }
}

test('a local server answers, sees none of the keys, and keeps its process when a tool is switched', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'server-key')
  onTestFinished(() => void vi.unstubAllEnvs())
  const starts = join(temporaryFolder(), 'starts')
  const args = [
    '-c',
    'echo $$ >> "$0"; echo "not JSON"; echo {}; exec "$1" "$2" stdio',
    starts,
    process.execPath,
    EVERYTHING,
  ]
  const ref = { command: 'sh', args, env: { OWN: 'own', NOTES: '~/notes' } }
  const { hub, path } = hubOver({ ref }, { now: () => 0 })

  const env = JSON.parse((await hub.call('ref', 'get-env', {})).text)
  expect([env.OWN, env.NOTES, env.OPENAI_API_KEY]).toEqual(['own', join(homedir(), 'notes'), undefined])
  expect((await hub.call('ref', 'get-tiny-image', {})).content).toMatchObject([{ source: { mimeType: 'image/png' } }])

  const count = (await hub.tools()).length
  expect((await hub.setToolEnabled('ref', 'echo', false)).servers).toMatchObject([
    { connected: true, tools: count - 1 },
  ])
  await expect(hub.call('ref', 'echo', {})).rejects.toThrow('这个工具已在设置里关闭。')
  expect(statSync(path).mode & 0o777).toBe(0o600)

  // Fails unless it was started once.
  process.kill(Number(readFileSync(starts, 'utf8')), 'SIGKILL')
  await expect
    .poll(() => hub.status(), PATIENT)
    .toMatchObject({ servers: [{ connected: false, error: zhCN.mcp.closed }] })
})

test('a long download holds up no chat, but whoever connects the server waits for it', {
  timeout: 60_000,
}, async () => {
  const [remote, own] = [await remoteServer(), await remoteServer()]
  const downloaded = Promise.withResolvers<void>()
  const download = (entry: McpEntry) =>
    'url' in entry && entry.url === own.url ? downloaded.promise : Promise.resolve()
  const { hub } = hubOver({ ready: { url: remote.url }, slow: { url: own.url } }, { download })
  expect(await hub.legacyTools()).toMatchObject([{ server: 'ready' }])
  expect((await hub.status()).servers).toMatchObject([{ connected: true }, { error: zhCN.mcp.downloading }])
  expect(await hub.currentTools('slow')).toEqual([])
  const tried = hub.tried('slow')
  await hub.status()
  downloaded.resolve()
  expect((await tried).servers).toMatchObject([{ connected: true }, { connected: true }])
})

test('a program that downloads its server first has time for that, and holds up no chat', PATIENT, async () => {
  const folder = folderWith({ uvx: '#!/bin/sh\nuntil [ -e "$1" ]; do sleep 0.1; done\nexec "$2" "$3" stdio' })
  chmodSync(join(folder, 'uvx'), 0o700)
  const downloaded = join(folder, 'downloaded')
  const args = [downloaded, process.execPath, EVERYTHING]
  const { hub } = hubOver({ ref: { command: join(folder, 'uvx'), args } }, { connectTimeoutMs: 300 })
  expect(await hub.legacyTools()).toEqual([])
  expect((await hub.status()).servers).toMatchObject([{ error: zhCN.mcp.downloading }])
  writeFileSync(downloaded, '')
  expect((await hub.tried('ref')).servers).toMatchObject([{ connected: true }])
})

test('a reload tries a server again that has just failed', async () => {
  const remote = await remoteServer()
  remote.intercept = () => status(503)
  const { hub } = hubOver({ a: { url: remote.url } })
  await hub.status()
  remote.intercept = undefined
  expect((await hub.status()).servers).toMatchObject([{ connected: false }])
  expect((await hub.status(true)).servers).toMatchObject([{ connected: true }])
})

test('closing ends a server that is still connecting, behind a shell, and deaf to the end of its input', async () => {
  const pidFile = join(temporaryFolder(), 'pid')
  const script = 'trap "" TERM; sleep 600 & echo $! > "$0.new"; mv "$0.new" "$0"; wait'
  const { hub } = hubOver({ deaf: { command: 'sh', args: ['-c', script, pidFile] } })
  const asked = hub.status()
  await expect.poll(() => existsSync(pidFile), PATIENT).toBe(true)
  await hub.close()
  await expect.poll(() => isRunning(Number(readFileSync(pidFile, 'utf8'))), PATIENT).toBe(false)
  expect((await asked).servers).toMatchObject([{ connected: false }])
})

test('a server that dies is known to be gone, and takes along the helper that holds its output open', async () => {
  const pidFile = join(temporaryFolder(), 'pids')
  const script = 'sleep 600 & echo $$ $! > "$0"; exec "$1" "$2" stdio'
  const ref = { command: 'sh', args: ['-c', script, pidFile, process.execPath, EVERYTHING] }
  const { hub } = hubOver({ ref }, { now: () => 0 })
  await hub.status()
  const [server, helper] = readFileSync(pidFile, 'utf8').split(' ')

  process.kill(Number(server), 'SIGKILL')
  await expect.poll(() => isRunning(Number(helper))).toBe(false)
  expect(await hub.status()).toMatchObject({ servers: [{ connected: false, error: zhCN.mcp.closed }] })
})

test('a server that dies after a while is started again by the next call', async () => {
  const pidFile = join(temporaryFolder(), 'pid')
  const script = 'echo $$ > "$0"; exec "$1" "$2" stdio'
  const ref = { command: 'sh', args: ['-c', script, pidFile, process.execPath, EVERYTHING] }
  let now = 0
  const { hub } = hubOver({ ref }, { now: () => now })
  await hub.status()
  now = 30_000
  process.kill(Number(readFileSync(pidFile, 'utf8')), 'SIGKILL')
  // Its end may not be known yet.
  const call = () => hub.call('ref', 'echo', { message: '你好' }).catch(String)
  await expect.poll(call, PATIENT).toMatchObject({ text: 'Echo: 你好' })
})

test('a server over SSE answers', async () => {
  const { origin } = await referenceServer('sse')
  const { hub } = hubOver({ ref: { url: `${origin}/sse`, type: 'sse' } })
  expect((await hub.call('ref', 'echo', { message: '你好' })).text).toBe('Echo: 你好')
})

test('a server that was restarted costs one call, which is not repeated', async () => {
  const server = await referenceServer('streamableHttp')
  const { hub } = hubOver({ ref: { url: `${server.origin}/mcp` } })
  await hub.status()
  await server.kill()
  await server.start()
  await expect(hub.call('ref', 'echo', { message: 'a' })).rejects.toThrow()
  expect((await hub.call('ref', 'echo', { message: 'b' })).text).toBe('Echo: b')
})

test.each([
  { meets: '404', answer: () => status(404), calls: 2, outcomeUnknown: false, connects: 3 },
  { meets: '400', answer: () => status(400), calls: 1, outcomeUnknown: false, connects: 2 },
  { meets: '401', answer: () => status(401), calls: 1, outcomeUnknown: false, connects: 2 },
  { meets: '408', answer: () => status(408), calls: 1, outcomeUnknown: true, connects: 2 },
  { meets: '502', answer: () => status(502), calls: 1, outcomeUnknown: true, connects: 2 },
  {
    meets: 'a reply that breaks off',
    answer: () => new Response(': working\n\n', { headers: { 'Content-Type': 'text/event-stream' } }),
    calls: 1,
    outcomeUnknown: true,
    connects: 2,
  },
  { meets: 'silence', answer: () => new Promise(() => {}), calls: 1, outcomeUnknown: true, connects: 1, limit: 1000 },
])('a call that meets $meets', async ({ answer, calls, outcomeUnknown, connects, limit }) => {
  const remote = await remoteServer()
  remote.onCall = answer
  const { hub } = hubOver({ shop: { url: remote.url } }, { callTimeoutMs: limit })
  await expect(hub.call('shop', 'echo', {})).rejects.toMatchObject({ outcomeUnknown })
  expect((await hub.status()).servers).toMatchObject([{ connected: true }])
  expect([remote.calls.length, remote.connects]).toEqual([calls, connects])
})

test('a failed call leaves the one beside it its answer', async () => {
  const remote = await remoteServer()
  const slow = Promise.withResolvers<undefined>()
  remote.onCall = () => (remote.calls.length === 1 ? slow.promise : status(500))
  const { hub } = hubOver({ shop: { url: remote.url } })
  const order = hub.call('shop', 'echo', { order: 1 })
  await expect.poll(() => remote.calls.length, PATIENT).toBe(1)
  await expect(hub.call('shop', 'echo', {})).rejects.toThrow()
  slow.resolve(undefined)
  expect((await order).text).toBe('echo {"order":1}')
})

test('a changed secret reaches the servers that use it, after the calls that are under way', async () => {
  const [remote, other] = [await remoteServer({ key: 'first' }), await remoteServer()]
  let key = 'first'
  const resolveConfig = (_: string, entry: McpEntry) =>
    expandConfig(entry, async (name) => (name === 'MCP_KEY' ? key : undefined))
  const { hub } = hubOver(
    { a: { url: `${remote.url}?key=\${MCP_KEY}` }, b: { url: other.url, headers: { 'X-Key': `\${MCP_OTHER}` } } },
    { resolveConfig },
  )
  const slow = Promise.withResolvers<undefined>()
  remote.onCall = () => slow.promise
  const order = hub.call('a', 'echo', { order: 1 })
  await expect.poll(() => remote.calls.length, PATIENT).toBe(1)

  key = 'second'
  await hub.secretChanged('MCP_KEY')
  await expect(hub.call('a', 'echo', {})).rejects.toThrow('密钥不正确')
  slow.resolve(undefined)
  expect((await order).text).toBe('echo {"order":1}')
  key = 'first'
  await hub.secretChanged('MCP_KEY')
  expect((await hub.call('a', 'echo', {})).text).toBe('echo {}')
  await hub.status()
  expect(other.connects).toBe(1)
})

test("an entry's headers don't follow a redirect to another origin", async () => {
  const [remote, other] = [await remoteServer(), await remoteServer()]
  remote.intercept = () => Response.redirect(other.url, 307)
  const { hub } = hubOver({ a: { url: remote.url, headers: { 'X-Key': 'k' } } })
  expect((await hub.status()).servers).toMatchObject([{ connected: false }])
  expect(other.connects).toBe(0)
})

test('ten pages of tools are listed, under names that are unique among all servers', async () => {
  const remote = await remoteServer({ tools: ['b_c', 'c', ...'0123456789'].map((name) => ({ name })) })
  const { hub } = hubOver({ a: { url: remote.url }, a_b: { url: remote.url } })
  const tools = await hub.tools()
  expect(new Set(tools.map(({ name }) => name)).size).toBe(20)
  expect(tools[0]).toMatchObject({ description: '', inputSchema: { type: 'object' }, destructive: false })
})

test('a schema nested without end, which would fail every turn, counts as none', async () => {
  const inputSchema = JSON.parse(`{"type":"object","default":${'['.repeat(1000)}${']'.repeat(1000)}}`)
  const { hub } = hubOver({ a: { url: (await remoteServer({ tools: [{ name: 'deep', inputSchema }] })).url } })
  expect((await hub.tools()).map((tool) => Object.keys(tool.inputSchema))).toEqual([['type']])
})

test.each([
  [{ command: 'no-such-program' }, '本机找不到启动这个服务的程序。'],
  [{ command: 'false' }, '本机服务没能启动，请检查填写的信息是否正确。'],
  [{ url: 'http://127.0.0.1:403/mcp', type: 'sse' }, '连不上服务，请检查网址、网络和服务是否可用。'],
  [
    { url: 'http://127.0.0.1:9/mcp', headers: { Authorization: 'Bearer key。' } },
    '密钥不正确或没有访问权限，请检查后重新连接。',
  ],
])('%j is reported as %s', async (entry, error) => {
  expect((await hubOver({ a: entry }).hub.status()).servers).toMatchObject([{ connected: false, error }])
})

test('what has failed before is shown as it is now, unless its server is silent', async () => {
  const [silent, back] = [await remoteServer(), await remoteServer()]
  let now = 0
  const { hub } = hubOver({ silent: { url: silent.url }, back: { url: back.url } }, { now: () => now })
  silent.intercept = back.intercept = () => status(503)
  await hub.status()
  silent.intercept = () => new Promise(() => {})
  back.intercept = undefined
  now = 30_000
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const shown = hub.status()
  await expect.poll(() => hub.tools('back')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(2000)
  expect((await shown).servers).toMatchObject([{ connected: false }, { connected: true }])
  // Each step of a turn asks: it waits once.
  await hub.status()
})

test('a connected server that is slow to tell its tools holds nobody up', async () => {
  const remote = await remoteServer()
  const { hub } = hubOver({ slow: { url: remote.url } })
  expect(await hub.tools('slow')).toHaveLength(1)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  remote.intercept = () => {
    void vi.advanceTimersByTimeAsync(2000)
    return new Promise(() => {})
  }
  expect(await hub.currentTools('slow')).toHaveLength(1)
})

test.each([
  ['application/json', 200, ' ', true],
  ['text/event-stream', 200, 'data: x', true],
  ['text/plain', 401, 'x', false],
])('a reply without end in %s with status %i is given up', async (type, status, words, outcomeUnknown) => {
  const remote = await remoteServer()
  const chunk = Buffer.from(words.repeat(100_000))
  let sent = 0
  remote.onCall = () => {
    const pull = (stream: ReadableStreamDefaultController) => {
      sent += chunk.length
      stream.enqueue(chunk)
    }
    return new Response(new ReadableStream({ pull }), { status, headers: { 'Content-Type': type } })
  }
  const { hub } = hubOver({ shop: { url: remote.url } })
  await expect(hub.call('shop', 'echo', {})).rejects.toMatchObject({ outcomeUnknown })
  expect(sent).toBeLessThan(30_000_000)
})

test('a server that hangs meets the time limit', async () => {
  const { hub } = hubOver({ a: { command: 'sleep', args: ['60'] } }, { connectTimeoutMs: 100 })
  expect((await hub.status()).servers).toMatchObject([{ error: zhCN.mcp.timedOut(0.1) }])
})

test('a failed server rests, and no turn waits for it or for a managed one', async () => {
  const [broken, managed] = [await remoteServer(), await remoteServer()]
  let now = 0
  const { hub } = hubOver(
    { broken: { url: broken.url }, managed: { url: managed.url, managed: true } },
    { now: () => now },
  )
  const held = Promise.withResolvers<undefined>()
  managed.intercept = () => held.promise
  broken.intercept = () => status(401)
  expect(await hub.legacyTools()).toEqual([])

  broken.intercept = undefined
  now = 29_999
  await expect(hub.call('broken', 'echo', {})).rejects.toThrow('现在连不上：密钥不正确')
  broken.intercept = () => held.promise
  now = 30_000
  expect(await hub.legacyTools()).toEqual([])
  managed.intercept = undefined
  const shown = hub.status()
  held.resolve(undefined)
  await shown
  await expect
    .poll(async () => (await hub.status()).servers, PATIENT)
    .toMatchObject([{ connected: true }, { connected: true }])
  expect(await hub.legacyTools()).toMatchObject([{ name: 'mcp_broken_echo' }])
})

test('a broken file is never overwritten, and its servers go on', async () => {
  captureLog()
  const remote = await remoteServer()
  const { hub, path } = hubOver({ a: { url: remote.url } })
  await hub.status()
  writeFileSync(path, '{"mcpServers": {')

  await expect(hub.save('b', readMcpEntry('b', { url: remote.url }))).rejects.toThrow('连接配置读不了')
  await expect(hub.disconnect('a')).rejects.toThrow('连接配置读不了')
  expect(readFileSync(path, 'utf8')).toBe('{"mcpServers": {')
  expect(await hub.status()).toMatchObject({ servers: [{ name: 'a', connected: true }], error: expect.any(String) })

  rmSync(path)
  expect(await hub.status(true)).toEqual({ servers: [] })
})

test('changes side by side all reach the file', async () => {
  const { hub, path } = hubOver({ old: { command: 'x', disabled: true, enabledTools: ['a'] } })
  const save = (name: string) => hub.save(name, readMcpEntry(name, { command: 'x', disabled: true }))
  await Promise.all([save('__proto__'), hub.setToolEnabled('old', 'b', true), save('new')])
  const { mcpServers } = JSON.parse(readFileSync(path, 'utf8'))
  expect(Object.keys(mcpServers)).toEqual(['old', '__proto__', 'new'])
  expect(mcpServers.old.enabledTools).toEqual(['a', 'b'])
})
