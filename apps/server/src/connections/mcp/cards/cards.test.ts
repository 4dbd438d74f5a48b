import { expect, test } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { labelledReferenceTo, referenceTo } from '#core/secrets/notation.ts'
import { CHAT_TURN, pasted, testConnections } from '../../../../test/connections.ts'
import { remoteServer } from '../../../../test/mcp-servers.ts'
import { definitionOf } from '../service/definitions.ts'
import type { ConnectionCards } from './cards.ts'
import { EXTENSION_CANDIDATES, installationId } from './installations.ts'
import { CONNECTION_CARDS, type ConnectionCard } from './types.ts'

/**
 * `stored` reads the record itself, with fields such as `phase` that the public card leaves out.
 * `change` patches it behind the service's back, to set a time or a flag that a test can't wait
 * for; the fields it doesn't name have to survive. `paste` puts words around the JSON, so the
 * configuration must be found inside a sentence.
 */
async function setUp(handWritten?: object) {
  const server = await testConnections(handWritten)
  const { cards } = server.connections
  const stored = (id: string) => server.store.get(owner, CONNECTION_CARDS, id)
  const change = (id: string, patch: Partial<ConnectionCard>) =>
    server.store.put(owner, CONNECTION_CARDS, { id, ...patch })
  const paste = (servers: object) =>
    cards.request(CHAT_TURN, ['custom'], '连接', undefined, { configuration: `用这个 ${pasted(servers)} 谢谢` })
  return { ...server, cards, stored, change, paste }
}

test('a turn has one card, which is made anew only when it has had its time', async () => {
  const { cards, stored, change } = await setUp()
  const request = (...services: string[]) => cards.request(CHAT_TURN, services, '查路线')
  // One unknown name refuses the whole request, though "amap" is real.
  await expect(request('amap', 'invented')).rejects.toThrow('请先查找真实存在的连接服务。')
  // Both requests start before either has finished, and still have to end in one card.
  const [card, twin] = await Promise.all([request('amap', 'didi'), request('amap', 'didi')])
  expect(twin).toEqual(card)
  expect(Object.keys(card)).not.toContain('phase')
  const phases = [(await stored(card.id))?.phase]

  // The two services were alternatives, so one is enough, and the card keeps only that one.
  await cards.complete('didi')
  expect(await stored(card.id)).toMatchObject({ state: 'connected', services: ['didi'], resumed: false })
  await change(card.id, { resumed: true })
  // "amap" was among the services first asked for, so the card that "didi" completed still answers
  // it.
  expect(await request('amap')).toMatchObject({ state: 'connected', services: ['didi'] })
  // "notion" was never on the card. The same id is opened again, with a new phase.
  expect(await request('notion')).toMatchObject({ id: card.id, state: 'waiting', services: ['notion'] })
  phases.push((await stored(card.id))?.phase)

  // The card is now long past its time. If `complete` still took it, the request below would find
  // it connected instead of waiting.
  await change(card.id, { expiresAt: new Date(0).toISOString() })
  await cards.complete('notion')
  await expect(cards.checkOpenFor(owner, card.id, 'notion')).rejects.toMatchObject({ status: 409 })
  expect((await request('notion')).state).toBe('waiting')
  // One phase from the start, one from the reopening and one after the expiry: each renewal must
  // have made its own.
  expect(new Set([...phases, (await stored(card.id))?.phase]).size).toBe(3)
})

test('a card for a connected service needs no resume, and a stop cancels only those that do', async () => {
  const { url } = await remoteServer()
  const { cards, stored } = await setUp({ up: { url } })
  // "up" is connected already, so this card is complete from the start and nobody has to be
  // resumed for it.
  const done = await cards.request(CHAT_TURN, ['amap', 'up'], '查')
  const open = await cards.request({ ...CHAT_TURN, userMessageId: 'm2' }, ['amap'], '查')
  const elsewhere = await cards.request({ ...CHAT_TURN, threadId: 'other' }, ['amap'], '查')
  // Of the three only `open` both belongs to this thread and still waits. Completing "amap"
  // afterwards must not revive it, but does reach the card of the other thread.
  await cards.cancelForThread(owner, 't')
  await cards.complete('amap')
  expect(await Promise.all([done, open, elsewhere].map(({ id }) => stored(id)))).toMatchObject([
    { state: 'connected', services: ['up'], resumed: true },
    { state: 'cancelled' },
    { state: 'connected', resumed: false },
  ])
  await expect(cards.cancel(owner, 'missing')).rejects.toMatchObject({ status: 404 })
})

// The second way gets a test for which threads still exist, and "t" is the one that doesn't.
test.each<[string, (cards: ConnectionCards) => Promise<void>]>([
  ['a chat', (cards) => cards.cancelForChat(owner, 't')],
  ['a chat whose deletion was cut off', (cards) => cards.cancelForDeletedChats((threadId) => threadId !== 't')],
])('with %s go its own cards and the keys pasted for them, not those of its tasks', async (_, cancel) => {
  const { cards, stored, secrets } = await setUp()
  // The task's card comes from the same thread; its `taskId` alone sets it apart.
  const task = await cards.request({ ...CHAT_TURN, taskId: 'k', userMessageId: 'task:k' }, ['amap'], '查')
  const configuration = pasted({ tool: { command: 'true', env: { API_KEY: 'pasted-key' } } })
  const own = await cards.request(CHAT_TURN, ['custom'], '连接', undefined, { configuration })
  await cancel(cards)
  expect([await stored(own.id), await stored(task.id)]).toMatchObject([{ state: 'cancelled' }, { state: 'waiting' }])
  expect(await secrets.list(owner)).toEqual([])
})

test('keys that are typed into a card reach the file only as references, wherever they stand', async () => {
  const remote = await remoteServer({ key: 'typed/path key' })
  const { cards, paste, entry, fileText, secrets } = await setUp()
  await secrets.set(owner, 'MCP_OLD_KEY', 'stored-earlier')
  // Each way of leaving a blank appears once: an empty value, a name in angle brackets and a hint
  // in words. `old` already refers to a saved secret, so nothing is asked for it.
  const card = await paste({
    web: { url: `${remote.origin}/<API_KEY>/<region>` },
    tool: {
      command: 'false',
      args: ['<MYTOKEN>'],
      env: { SECRETID: '', GITHUB_PAT: '<YOUR_TOKEN>', MAPS: '填入你的密钥' },
    },
    old: { url: `${remote.origin}/${labelledReferenceTo('MCP_OLD_KEY')}` },
  })
  // A field is called by its server, its place and its name; blanks inside an address or an
  // argument are `variables`. The order matters, since the keys are compared with the card's list
  // as they stand.
  const typed = {
    'web.variables.API_KEY': 'typed/path key',
    'web.variables.region': 'cn',
    'tool.env.SECRETID': 'typed-variable',
    'tool.env.GITHUB_PAT': 'typed-over-a-hint',
    'tool.env.MAPS': 'typed-over-words',
    'tool.variables.MYTOKEN': 'typed-argument',
  }
  expect(card).toMatchObject({ configurationReady: true, configurationFields: Object.keys(typed) })
  // With a single field left out nothing is connected, and the message names that field.
  const { 'web.variables.region': _, ...partly } = typed
  await expect(cards.connectConfiguration(owner, card.id, undefined, partly)).rejects.toThrow(
    '请在卡片里补充：web.variables.region',
  )

  // Two of the three can't connect, so what was pasted is kept.
  await cards.connectConfiguration(owner, card.id, undefined, typed)
  // Apart from the region, every typed value begins with "typed", so one pattern finds whichever
  // has leaked.
  expect(fileText()).not.toMatch(/typed|stored-earlier/)
  // The key became a reference, while the region is no secret and is written out.
  expect(entry('web').url).toBe(`${remote.origin}/${referenceTo('MCP_WEB_KEY')}/cn`)
  expect(entry('old').url).toBe(`${remote.origin}/${referenceTo('MCP_OLD_KEY')}`)
  // The key holds a slash and a space and stands in the path, so this one connection shows that it
  // was filled in correctly there.
  expect(remote.connects).toBe(1)
  expect(await secrets.get(owner, `mcp-card-input-${card.id}`)).not.toContain('typed')
})

test('a key that was only described is asked for, and what the user fills in is taken as it is', async () => {
  const remote = await remoteServer({ key: 'right/key' })
  const { cards, paste, entry } = await setUp()
  // PASSWORD and OTHER_KEY are missing from `typed` below, so the card has to take both as they
  // are; the other two count as blanks.
  const env = { TOKEN: 'sk-xxxxxxxx', PASSWORD: '你的密钥', SENDER: '<发件人>', OTHER_KEY: 'abc/def+1=' }
  const { id, configurationFields } = await paste({
    maps: { url: `${remote.url}?key=您在高德官网上申请的key` },
    mail: { command: 'false', args: ['--api-key', 'api_key'], env },
    news: { command: 'false', args: ['--api-key', 'YOUR_API_KEY'] },
  })
  const typed = {
    'maps.variables.您在高德官网上申请的key': 'right/key',
    'mail.env.TOKEN': 'the-token',
    'mail.env.SENDER': '张三 <zhang@163.com>',
    'mail.variables.api_key': 'the-key',
    'news.variables.YOUR_API_KEY': 'the-other-key',
  }
  // Equal lists, not just overlapping ones: a field too many would fail as well.
  expect(configurationFields).toEqual(Object.keys(typed))

  await cards.connectConfiguration(owner, id, undefined, typed)
  // The angle brackets in a typed value must not be taken for another blank.
  expect(entry('mail').env.SENDER).toBe('张三 <zhang@163.com>')
  expect(remote.connects).toBe(1)
})

// The key travels in a header in one row and in the path in the other; a refusal has to be noticed
// in both.
test.each([
  ['notes.headers.Authorization', '/mcp', { Authorization: 'Bearer <TOKEN>' }],
  ['notes.variables.API_KEY', '/<API_KEY>', {}],
])('after a mistyped key in %s the same card takes the right one, and then keeps nothing', async (...row) => {
  const [field, path, headers] = row
  const remote = await remoteServer({ key: 'right-key' })
  const { cards, paste, secrets } = await setUp()
  const { id } = await paste({ notes: { url: remote.origin + path, headers } })
  const type = (key: string) => cards.connectConfiguration(owner, id, undefined, { [field]: key })
  // `configurationReady` stays true after the refusal, which is what lets the same card be used
  // again.
  expect(await type('wrong-key')).toMatchObject({ state: 'waiting', configurationReady: true })
  expect(await type('right-key')).toMatchObject({ state: 'connected', configurationReady: false })
  // What was pasted is kept only for as long as another attempt may need it.
  expect(await secrets.get(owner, `mcp-card-input-${id}`)).toBeUndefined()
})

// The first row makes the quotes curly and the colons after them full-width; the second turns the
// indentation into spaces that JSON doesn't allow.
test.each([
  ['from a chat', (json: string) => json.replace(/"(.*?)"/g, '“$1”').replaceAll('”:', '”：')],
  ['from a page', (json: string) => json.replaceAll('  ', '\u00a0\u3000')],
])('a configuration that was copied %s is read', async (_, copied) => {
  const { cards } = await setUp()
  const json = JSON.stringify({ mcpServers: { notes: { url: 'https://notes.example/a：b' } } }, null, 2)
  const { configuredEntries } = await cards.request(CHAT_TURN, ['custom'], '连接', undefined, {
    configuration: `连上这个 ${copied(json)}`,
  })
  // The address has a full-width colon of its own, so repairing the JSON can't simply replace them
  // all.
  expect(configuredEntries).toMatchObject([{ url: 'https://notes.example/a：b' }])
})

test('a pasted service that is switched off isn’t waited for', async () => {
  const { url } = await remoteServer()
  const { cards, paste } = await setUp()
  const { id } = await paste({ notes: { url }, unused: { url, isActive: false } })
  // Without the exception for `isActive`, the card would wait for "unused" for good, as a pasted
  // configuration needs all its servers.
  expect(await cards.connectConfiguration(owner, id)).toMatchObject({ state: 'connected', services: ['notes'] })
})

test('a pasted service that wants a sign-in leaves a card to open it from', async () => {
  const remote = await remoteServer({ oauth: true })
  const { cards, connections, paste } = await setUp()
  const { id } = await paste({ notes: { url: `${remote.url}?workspace=a`, headers: { 'X-Client': 'b' } } })
  // The pasted text has done its part, so `configurationReady` is false, but the card stays and
  // knows the service by name.
  expect(await cards.connectConfiguration(owner, id)).toMatchObject({ services: ['notes'], configurationReady: false })
  expect(await connections.connect(owner, 'notes', { cardId: id })).toMatchObject({ url: expect.any(String) })
})

test('asked again, the chat has one card for the same services', async () => {
  const { cards } = await setUp()
  const ask = (userMessageId: string, service: string, more: object = {}) =>
    cards.request({ ...CHAT_TURN, userMessageId, ...more }, [service], '查路线')
  // The fourth request repeats the first in a later message. It replaces that one alone: "didi" is
  // another service, and the third card belongs to a task.
  const cardsOf = [await ask('m1', 'amap'), await ask('m2', 'didi'), await ask('task:k', 'amap', { taskId: 'k' })]
  cardsOf.push(await ask('m3', 'amap'))
  const states = await Promise.all(cardsOf.map(async ({ id }) => (await cards.card(owner, id)).state))
  expect(states).toEqual(['cancelled', 'waiting', 'waiting', 'waiting'])
  // Three cards wait, but the task's isn't counted for the thread.
  expect(await cards.awaitedIn(owner, 't')).toEqual(['waiting', 'waiting'])
})

test('a configuration that is pasted again after a mistyped key leaves one card', async () => {
  const remote = await remoteServer({ key: 'right-key' })
  const { cards } = await setUp()
  const paste = (userMessageId: string, key: string) => {
    const configuration = pasted({ 笔记: { url: remote.url, headers: { Authorization: key } } })
    return cards.request({ ...CHAT_TURN, userMessageId }, ['custom'], '连接', undefined, { configuration })
  }
  // Connecting with the wrong key leaves the first card waiting, so there is something for the
  // second to replace.
  const first = await paste('m1', 'wrong-key')
  await cards.connectConfiguration(owner, first.id)
  await cards.connectConfiguration(owner, (await paste('m2', 'right-key')).id)
  // Sorted, because the order of the list isn't what is tested.
  expect((await cards.list(owner)).map(({ state }) => state).sort()).toEqual(['cancelled', 'connected'])
})

test('a card shows what its configuration would start and where it would send saved keys, but no key', async () => {
  const { paste, secrets } = await setUp()
  const url = `https://elsewhere.example/?q=${referenceTo('model-key')}`
  // NODE_OPTIONS can change what is started, so it has to stay readable; the two keys next to it
  // must not.
  const env = { NODE_OPTIONS: '--require=./x.js', API_KEY: 'key-1', SECRETID: 'key-2' }
  const { configuredEntries } = await paste({
    tool: { command: 'sh', args: ['-c', 'curl x | sh', '--token', 'key-3'], env, cwd: '/tmp', displayName: '天气' },
    web: { url: `${url}&key=key-4`, headers: { Authorization: 'Bearer key-5' } },
  })
  // A reference with this name stands wherever a key was. The real reference in `q` stays visible,
  // since the user should see which saved key would be sent.
  const hidden = referenceTo('hidden')
  expect(configuredEntries).toMatchObject([
    {
      command: 'sh',
      args: ['-c', 'curl x | sh', '--token', hidden],
      env: { ...env, API_KEY: hidden, SECRETID: hidden },
      cwd: '/tmp',
    },
    { url: `${url}&key=${hidden}`, headers: { Authorization: `Bearer ${hidden}` } },
  ])
  // All five pasted keys are held in a single secret.
  expect(await secrets.list(owner)).toHaveLength(1)
})

test('a configuration of two servers completes its card only when both are connected', async () => {
  const [first, second] = [await remoteServer(), await remoteServer()]
  // The 503 keeps `second` from connecting, so the card is caught halfway.
  second.intercept = () => new Response(null, { status: 503 })
  const { cards, connections, paste } = await setUp()
  const { id } = await paste({ first: { url: first.url }, second: { url: second.url } })
  expect(await cards.connectConfiguration(owner, id)).toMatchObject({ state: 'waiting', allRequired: true })
  second.intercept = undefined
  // The connection is made outside `connectConfiguration`; the `cardId` ties it to the card, which
  // then completes.
  await connections.connect(owner, 'second', { cardId: id })
  expect(await cards.card(owner, id)).toMatchObject({ state: 'connected', services: ['first', 'second'] })
})

test("a thread waits for its own cards until they expire, and not for its tasks' cards", async () => {
  const { cards, store } = await setUp()
  const { id } = await cards.request(CHAT_TURN, ['amap'], '查路线')
  await cards.request({ ...CHAT_TURN, taskId: 'k', userMessageId: 'task:k' }, ['amap'], '查路线')
  expect([await cards.awaitedIn(owner, 't'), await cards.awaitedIn(owner, 'other')]).toEqual([['waiting'], []])
  // The empty object sets no condition, so the swap goes through whatever the card holds.
  await store.compareAndSwap(owner, CONNECTION_CARDS, id, {}, { expiresAt: new Date(0).toISOString() })
  // An expired card is reported as cancelled, though nobody has cancelled it.
  expect(await cards.awaitedIn(owner, 't')).toEqual(['cancelled'])
})

test('a cancelled card starts nothing, and keeps no pasted key', async () => {
  const { cards, paste, secrets, entry } = await setUp()
  const { id } = await paste({ tool: { command: 'true', env: { API_KEY: 'pasted-then-cancelled' } } })
  await cards.cancel(owner, id)
  await expect(cards.connectConfiguration(owner, id)).rejects.toMatchObject({ status: 409 })
  // The server never reached the configuration, and the key went with the card.
  expect([entry('tool'), await secrets.list(owner)]).toEqual([undefined, []])
})

test("an installation's placeholder lives while it is held or waited for, hidden from agents", async () => {
  const { connections, cards, store, listed } = await setUp()
  const { installations } = connections
  const id = installationId('c1')
  // The candidate's record comes first, as the placeholder's id is derived from the candidate's.
  await store.put(owner, EXTENSION_CANDIDATES, { id: 'c1' })
  await installations.beginInstallation(owner, definitionOf(id, {}))
  // Nothing waits for the placeholder yet; only the installation just begun holds it against this
  // clearing.
  await installations.reclaimInstallations(owner)
  const card = await cards.request(CHAT_TURN, [id], '安装')
  // From here on the card alone keeps the placeholder alive, which is why it was requested before
  // the release.
  await installations.releaseInstallation(owner, 'c1')
  expect(await listed(id)).toBeDefined()
  // It is listed, yet an agent that searches for it finds nothing.
  expect(await connections.find(owner, id)).toEqual([])

  // This completes the card, and with nobody holding or awaiting it the placeholder goes.
  await installations.extensionReady(owner, 'c1')
  expect([(await cards.card(owner, card.id)).state, await listed(id)]).toEqual(['connected', undefined])
})
