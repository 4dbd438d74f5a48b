import { existsSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Task } from '#background/tasks/types.ts'
import type { PublicCard } from '#connections/mcp/cards/types.ts'
import type { ConnectorItem } from '#connections/mcp/library/directory.ts'
import { VORLIX_MODEL } from '#connections/vorlix/protocol.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { finishing, isForTask } from '../background.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { folderWith, serverProgram } from '../extensions.ts'
import { gatewayStandIn } from '../gateway.ts'
import { FILESYSTEM, isRunning, remoteServer } from '../mcp-servers.ts'
import {
  calling,
  DATABASES,
  eventually,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  shownIn,
  startAndSignIn,
  type User,
} from './user.ts'

/**
 * Goes into every installation here, since the tests depend on which requests reach the model and
 * in what order: one of them expects exactly nine.
 */
const QUIET = { MEMORY_EXTRACTION: 'false' }

const requesting = (service: string) => calling('request_connection', { services: [service], reason: '记笔记' })
const echoing = (service: string) => calling('call_tool', { service, tool: 'echo', args: {} })
const cardOf = (result: unknown) => (result as { card: PublicCard }).card

/** Everything that the user, a backup or a report could read. */
async function traces(user: User, threadId: string): Promise<string> {
  const file = readFileSync(join(user.server.dataDir, 'mcp.json'), 'utf8')
  return JSON.stringify([
    file,
    user.log,
    await user.messages(threadId),
    await user.call('GET', '/copilotkit/threads?agentId=default'),
  ])
}

test('a hand-written server is used, approved, switched, reconnected, and ended by the stop', SCENARIO, async () => {
  const folder = realpathSync(temporaryFolder())
  const [note, pids] = [join(folder, 'note.txt'), join(folder, 'pids')]
  const provider = await model([
    calling('mcp_files_list_directory', { path: folder }),
    calling('mcp_files_write_file', { path: note, content: '买牛奶' }),
    '请确认。',
    '写好了。',
  ])
  const installation = await newInstallation({ ...provider.env, ...QUIET })
  // The `sleep` stands for whatever a server starts beside itself.
  const script = 'sleep 600 & echo $$ $! >> "$0"; exec "$1" "$2" "$3"'
  // After `sh -c` and the script, the next argument becomes `$0`, so `pids` is the file written to
  // and the other three are the command to run. `exec` keeps the shell's process id, so `$$` is
  // the id of the real server and `$!` that of the `sleep`.
  const files = { command: 'sh', args: ['-c', script, pids, process.execPath, FILESYSTEM, folder] }
  writeFileSync(join(installation.dataDir, 'mcp.json'), pasted({ files }))
  // Each start appends two more ids and none is ever removed, so this counts the living ones. It
  // needs a first start, or there is no file to read.
  const running = () => readFileSync(pids, 'utf8').trim().split(/\s/).map(Number).filter(isRunning).length
  const user = await startAndSignIn(installation)
  const [events, page] = [await user.events(), user.page('t')]

  expect(await page.say('记一条')).toBe('finished')
  expect(page.resultOf('mcp_files_list_directory')).toEqual({ result: '[FILE] pids' })
  expect([page.resultOf('mcp_files_write_file'), existsSync(note)]).toMatchObject([
    { status: 'awaiting_review' },
    false,
  ])
  await events.sees('action.updated')
  const [proposed] = events.of('action.updated')
  const { id, hash } = Object(proposed?.patch)
  const approve = () => user.call('POST', `/actions/${id}/decide`, { hash, decision: 'approve' })
  await approve()
  await events.sees('proactive.message', { threadId: 't' })
  expect(readFileSync(note, 'utf8')).toBe('买牛奶')
  // Makes a second write visible: if the repeated approval ran the action again, the file would
  // say `买牛奶` once more. The approval itself must still be answered without an error, because
  // `call` throws on one.
  writeFileSync(note, '改过了')
  await approve()
  expect([readFileSync(note, 'utf8'), (await user.words('t')).at(-1)]).toEqual(['改过了', '写好了。'])

  const item = async () =>
    (await user.call<{ items: ConnectorItem[] }>('GET', '/connectors')).items.find((one) => one.id === 'service:files')
  await user.call('PUT', '/connections/files', { enabled: false })
  expect([await item(), running()]).toMatchObject([{ disabled: true }, 0])
  await user.call('POST', '/connectors/service:files/disconnect')
  expect(await item()).toMatchObject({ installed: true, configured: false, state: 'available' })
  // The empty body carries no command, so this works only if the disconnect has kept the
  // configuration that it took out of use.
  expect(await user.call('POST', '/connectors/service:files/connect', {})).toEqual({ state: 'connected' })
  await events.sees('connection.updated', { serviceId: 'files' })
  // By now the file lists the ids of the first start too, and those two must stay dead.
  expect(running()).toBe(2)
  await user.stopServer()
  expect(running()).toBe(0)
})

test.for(DATABASES)('pasted keys, cards and a sign-in across a kill (%s)', SCENARIO, async (database, context) => {
  const [shop, maps] = [await remoteServer({ key: 'pasted-shop-key' }), await remoteServer({ key: 'typed-maps-key' })]
  const notes = await remoteServer({ oauth: true })
  // Nine answers, in the order of the turns. The shop's turn takes three, as its configuration is
  // complete and the call can follow at once. The maps and notes turns take one each before the
  // kill, and two each after it, when their cards have been settled.
  const provider = await model([
    ...[requesting('custom'), echoing('shop'), '连好了。'],
    ...[requesting('custom'), requesting('notes')],
    ...[echoing('maps'), '查到了。', echoing('notes'), '记好了。'],
  ])
  const installation = await newInstallationOn(database, context, { ...provider.env, ...QUIET })
  const first = await startAndSignIn(installation)

  const complete = pasted({ shop: { url: shop.url, headers: { Authorization: 'Bearer pasted-shop-key' } } })
  expect(await first.page('shop').say(complete)).toBe('finished')
  expect(shownIn(provider.requests.at(-1))).not.toContain('pasted-shop-key')

  const [mapsPage, notesPage] = [first.page('maps'), first.page('notes')]
  // The placeholder makes this configuration incomplete, so its card has to wait for the user. Its
  // name comes back below as the last part of the field `maps.variables.API_KEY`.
  await mapsPage.say(pasted({ maps: { url: `${maps.origin}/<API_KEY>` } }))
  await first.call('POST', '/mcp', { config: pasted({ notes: { url: notes.url } }) })
  await notesPage.say('记到笔记里')
  const [mapsCard, notesCard] = [mapsPage, notesPage].map((page) => cardOf(page.resultOf('request_connection')))
  // Both cards are still open here. Their ids are used again after the next start, so the cards
  // must have been stored.
  await first.server.kill()

  const user = await startAndSignIn(installation)
  const events = await user.events()
  const fields = { 'maps.variables.API_KEY': 'typed-maps-key' }
  await user.call('POST', `/connections/cards/${mapsCard?.id}/configuration`, { fields })
  // Waiting for this message before the notes sign-in keeps the two threads from taking each
  // other's scripted answers.
  await events.sees('proactive.message', { threadId: 'maps' })
  const { url } = await user.call<{ url: string }>('POST', '/connections/notes/connect', { cardId: notesCard?.id })
  // Stands for the user's visit in a browser: `fetch` follows the redirects of the sign-in to its
  // end.
  expect((await fetch(url)).status).toBe(200)
  await events.sees('proactive.message', { threadId: 'notes' })

  for (const [threadId, answer] of Object.entries({ shop: '连好了。', maps: '查到了。', notes: '记好了。' })) {
    // The first entry is what the user wrote. Exactly one answer may follow it, so neither the
    // kill nor the second start may repeat one.
    expect((await user.words(threadId)).slice(1)).toEqual([answer])
    expect(await traces(user, threadId)).not.toMatch(
      new RegExp(`pasted-shop-key|typed-maps-key|${notes.authority?.accessToken}`),
    )
  }
  await user.stopServer()
  expect([shop, maps, notes].map(({ calls }) => calls.length)).toEqual([1, 1, 1])
  expect(provider.requests).toHaveLength(9)
})

test("a configuration in a task's prompt waits for the user, and the task then goes on", SCENARIO, async () => {
  const shop = await remoteServer()
  const steps = [requesting('custom'), echoing('shop'), finishing('买好了')]
  // Only the task's own requests use up a step. Other requests, and those after the last step, get
  // the plain answer, so they can't disturb the script.
  const provider = await model((request) => (isForTask(request) && steps.shift()) || '好。')
  const user = await startAndSignIn(await newInstallation({ ...provider.env, ...QUIET }))
  const events = await user.events()

  const { id } = await user.call<Task>('POST', '/agent/tasks', { prompt: pasted({ shop: { url: shop.url } }) })
  await events.sees('task.updated', { id, status: 'waiting_input' })
  await events.sees('proactive.message')
  const [card] = (await user.call<{ cards: PublicCard[] }>('GET', '/connections/cards')).cards
  const waiting = { taskId: id, state: 'waiting', configurationReady: true, configuredEntries: [{ url: shop.url }] }
  // The card is ready, yet the server hasn't been contacted: a configuration in a prompt must not
  // connect before the user agrees.
  expect([card, shop.connects]).toMatchObject([waiting, 0])

  await user.call('POST', `/connections/cards/${card?.id}/configuration`, {})
  await events.sees('task.updated', { id, status: 'succeeded' })
  expect(shop.calls).toHaveLength(1)
  await user.stopServer()
})

test('a task whose call the stop cuts off takes that for no failure of the service', SCENARIO, async () => {
  // It doesn't hear the end of its input, so ending it takes a while.
  const hang = `fs.writeFileSync('called', ''), Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 60_000)`
  // The condition lets the handshake through and blocks on the tool call. That first leaves the
  // file `called` as a sign, then halts the program's only thread for up to a minute.
  const program = `const fs = require('node:fs');${serverProgram(`method === 'tools/call' && (${hang})`)}`
  const cwd = folderWith({ 's.cjs': program })
  // The second step must stay unused. If the cut-off call were reported to the model as a failure,
  // the task would ask again, and the count at the end would be two.
  const steps = [calling('mcp_slow_report', {}), finishing('服务坏了')]
  const provider = await model((request) => (isForTask(request) && steps.shift()) || '好。')
  const installation = await newInstallation({ ...provider.env, ...QUIET })
  writeFileSync(join(installation.dataDir, 'mcp.json'), pasted({ slow: { command: 'node', args: ['s.cjs'], cwd } }))
  const user = await startAndSignIn(installation)

  await user.call('POST', '/agent/tasks', { prompt: '查一下' })
  // The stop has to fall into the middle of the call, and the file shows that the call has
  // arrived.
  await eventually(() => expect(existsSync(join(cwd, 'called'))).toBe(true))
  await user.stopServer()
  expect(provider.requests.filter(isForTask)).toHaveLength(1)
})

test('one gateway sign-in moves the model calls over, and a disconnect brings them back', SCENARIO, async () => {
  const [own, managed] = [await model(() => '自己的模型'), await model(() => '鹭桥的模型')]
  const gateway = await gatewayStandIn(managed)
  const user = await startAndSignIn(await newInstallation({ ...own.env, ...QUIET, VORLIX_ORIGIN: gateway.origin }))
  const [page, settings] = [user.page('t'), await user.call('GET', '/models')]

  const { authorizationUrl } = await user.call<{ authorizationUrl: string }>('POST', '/vorlix/connect')
  expect((await fetch(authorizationUrl)).status).toBe(200)
  await page.say('你是谁')
  // The page streams the managed model's answer, and the user's own provider has had no request at
  // all up to here.
  expect([page.streamed, managed.requests[0]?.body.model, own.requests]).toEqual(['鹭桥的模型', VORLIX_MODEL, []])
  expect(gateway.requests.at(-1)?.headers.get('X-Session-ID')).toBe(sha256Hex('t'))
  expect(await user.call('GET', '/vorlix/status?refresh=1')).toMatchObject({ source: 'vorlix', balance: 1.5 })
  // The same settings as before the sign-in: the gateway takes over the calls without rewriting
  // the user's profiles, which is why the disconnect can bring them back.
  expect(await user.call('GET', '/models')).toEqual(settings)

  await user.call('POST', '/vorlix/disconnect')
  await page.say('现在呢')
  expect(page.streamed).toBe('自己的模型')
  await user.stopServer()
  expect(user.log).not.toContain(gateway.key)
})
