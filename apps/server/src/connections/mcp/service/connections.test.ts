/*
 * Runs the connections service against test servers and looks at what it answers and what it
 * leaves behind. A test builds the service with `testConnections`, often with entries for its
 * file, then connects, saves or disconnects, and checks the outcome, the saved entry, the file's
 * text or the secrets. `standInFor` puts a test server behind a built-in service's public origin.
 * An `intercept` answers a request itself, or returns undefined to leave it to the test server.
 * Many tests call `connect` repeatedly, since its outcome depends on what earlier calls saved.
 */
import { expect, test } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { referenceTo } from '#core/secrets/notation.ts'
import { CHAT_TURN, pasted, standInFor, testConnections } from '../../../../test/connections.ts'
import { remoteServer } from '../../../../test/mcp-servers.ts'
import { readMcpEntry } from '../config/entries.ts'

test('the built-in services come first, then the own ones with their state', async () => {
  const remote = await remoteServer()
  const { connections } = await testConnections({
    up: { url: remote.url },
    down: { command: 'no-such-program' },
    off: { command: 'x', disabled: true },
  })
  const items = await connections.list(owner)
  expect(items.map(({ id }) => id).join(' ')).toBe(
    'linear notion amap tencent_docs didi luckin mcdonalds custom up down off',
  )
  expect(items.slice(-3)).toMatchObject([
    { state: 'connected', tools: 1, configured: true, authentication: 'auto' },
    { state: 'error', error: '本机找不到启动这个服务的程序。' },
    { state: 'available', disabled: true },
  ])
  // Blanks separate the words and each may match another service; case and extra blanks don't
  // matter.
  expect((await connections.find(owner, ' NOTION  叫车')).map(({ id }) => id)).toEqual(['notion', 'didi'])
  // Further words written right after a service's name, without a blank, don't keep it from being
  // found.
  expect((await connections.find(owner, '高德地图导航')).map(({ id }) => id)).toEqual(['amap'])
  expect((await connections.find(owner, 'Notion笔记')).map(({ id }) => id)).toEqual(['notion'])
  for (const [query, id] of [
    ['打车', 'didi'],
    ['叫个滴滴', 'didi'],
    ['点咖啡', 'luckin'],
  ] as const) {
    expect((await connections.find(owner, query)).map((item) => item.id)).toEqual([id])
  }
  expect((await connections.findInstallable(owner, '查火车票')).map(({ name }) => name)).toEqual(['12306 火车票'])
  expect(await connections.findInstallable(owner, 'email')).toEqual([])
  expect(await connections.findInstallable(owner)).toEqual([])
  const found = await connections.findInstallable(owner, '开发 pdf')
  expect([found.length, found[0]?.name]).toEqual([8, 'pdf'])
  await expect(connections.list('somebody')).rejects.toMatchObject({ status: 403 })
})

// Without a key and an entry, `connect` returns before it saves anything. With a key it saves
// first and tries then, so a refused key ends in 422 and the next key replaces it.
test('a key service asks for its key, refuses a wrong one, and keeps the right one out of the file', async () => {
  standInFor('https://mcp.amap.com', await remoteServer({ key: 'right+amap/key' }))
  const { connections, entry, fileText, listed } = await testConnections()
  expect(await connections.connect(owner, 'amap')).toEqual({ state: 'waiting', needsKey: true })
  expect(entry('amap')).toBeUndefined()

  const refused = { status: 422, message: '密钥不正确或没有访问权限，请检查后重新连接。' }
  await expect(connections.connect(owner, 'amap', { key: 'wrong-amap-key' })).rejects.toMatchObject(refused)
  expect(await connections.connect(owner, 'amap', { key: 'right+amap/key' })).toEqual({ state: 'connected' })
  expect(entry('amap').url).toMatch(/\?key=\$\{MCP_AMAP_KEY\w*\}$/)
  // Looks only for the part before the plus sign, which reads the same whether or not the key was
  // percent-encoded.
  expect(fileText()).not.toContain('right')
  expect(await listed('amap')).toMatchObject({ state: 'connected', keyLabel: 'Web 服务 Key' })
  await connections.disconnect(owner, 'amap')
  // Asks again although the old key is still among the secrets: `disconnect` keeps no
  // configuration for a built-in service, so there is no entry to bring back.
  expect(await connections.connect(owner, 'amap')).toEqual({ state: 'waiting', needsKey: true })
})

test('a text names no other saved key for a built-in service than its own', async () => {
  const { connections, secrets } = await testConnections()
  for (const name of ['MCP_AMAP_KEY', 'OPENAI_API_KEY']) await secrets.set(owner, name, `the ${name}`)
  // `messageKey` looks up only names that begin with `MCP_AMAP_` for this service, so the
  // reference to the other key yields undefined although that secret exists.
  const keyIn = (name: string) => connections.messageKey(owner, 'amap', `key: ${referenceTo(name)}`)
  expect([await keyIn('MCP_AMAP_KEY'), await keyIn('OPENAI_API_KEY')]).toEqual(['the MCP_AMAP_KEY', undefined])
})

test('a built-in service with a sign-in gets its entry on the first connect', async () => {
  const remote = await remoteServer({ oauth: true })
  // The resource is the public address that the entry holds, while the sign-in itself is handled
  // by the test server's authority.
  const metadata = { resource: 'https://mcp.notion.com/mcp', authorization_servers: [remote.authority?.origin] }
  remote.intercept = ({ url }) => (url.endsWith('/metadata') ? Response.json(metadata) : undefined)
  standInFor('https://mcp.notion.com', remote)
  const { connections, entry } = await testConnections()
  expect(await connections.connect(owner, 'notion')).toEqual({
    state: 'waiting',
    url: expect.stringContaining('/authorize?'),
  })
  // The entry is written before the user has signed in; only the sign-in is still waiting.
  expect(entry('notion')).toMatchObject({ oauth: true, managed: true, displayName: 'Notion' })
})

// The entry has an Authorization header and isn't managed, so `#saveKey` returns without using the
// new key. The old header is sent, refused, and reported with 422.
test('a wrong key of a pasted server is called wrong, and its entry stays as it is', async () => {
  const { url } = await remoteServer({ key: 'right-key' })
  const { connections, fileText } = await testConnections({ own: { url, headers: { Authorization: 'Bearer wrong' } } })
  const written = fileText()
  await expect(connections.connect(owner, 'own', { key: 'right-key' })).rejects.toMatchObject({
    status: 422,
    message: '密钥不正确或没有访问权限，请检查后重新连接。',
  })
  expect(fileText()).toBe(written)
})

test('a server without a sign-in asks for its key, and takes another after a wrong one', async () => {
  const remote = await remoteServer({ key: 'right-key-of-notes' })
  // With 404 for all but the server's own path, the search for a sign-in finds nothing, and
  // `connect` falls back to asking for a key.
  remote.intercept = ({ url }) => (url.endsWith('/mcp') ? undefined : new Response(null, { status: 404 }))
  const { connections, fileText, listed } = await testConnections({ notes: { url: remote.url } })
  // The first attempt saves the entry with `oauth: true`. The second starts from that entry and
  // must still ask for a key.
  for (const _ of ['the first time', 'again']) {
    expect(await connections.connect(owner, 'notes')).toEqual({ state: 'waiting', needsKey: true })
  }
  const withKey = (key: string) => connections.connect(owner, 'notes', { key })
  await expect(withKey('wrong-key-of-notes')).rejects.toMatchObject({ status: 422 })
  // The typed "Bearer " is cut off before the key is saved, else the header would read "Bearer
  // Bearer right-key-of-notes".
  expect(await withKey('Bearer right-key-of-notes')).toEqual({ state: 'connected' })
  expect(fileText()).not.toContain('right-key')
  expect(await listed('notes')).toMatchObject({ state: 'connected', error: undefined })
})

test.each([
  ['a header of another name', '', { 'X-Api-Key': 'old-key', 'X-Project': 'p' }],
  ['the address', '?key=old-key&city=a', {}],
])('a refused key is asked for, and the new one takes its place in %s', async (_, query, headers) => {
  const remote = await remoteServer()
  // Accepts the new key in either place and refuses all else with 401, the search for a sign-in
  // included, so that `connect` ends by asking for a key.
  remote.intercept = ({ url, headers }) =>
    [headers.get('x-api-key'), new URL(url).searchParams.get('key')].includes('right-key')
      ? undefined
      : new Response(null, { status: 401 })
  const { connections, entry } = await testConnections()
  await connections.save(owner, { config: pasted({ own: { url: remote.url + query, headers } }) })
  expect(await connections.connect(owner, 'own')).toEqual({ state: 'waiting', needsKey: true })
  expect(await connections.connect(owner, 'own', { key: 'right-key' })).toEqual({ state: 'connected' })
  // The entry holds a single reference and no Authorization header, so the new key takes that
  // reference's place. Added as a bearer token, it would show up here as one more header name.
  expect(Object.keys(entry('own').headers ?? {})).toEqual(Object.keys(headers))
})

// Two saved references leave open which one the new key replaces, so `withKey` leaves both alone
// and adds an Authorization header.
test('a new key is put in the place of neither of two old ones', async () => {
  const remote = await remoteServer()
  const secrets: (string | null)[] = []
  remote.intercept = ({ headers }) => {
    secrets.push(headers.get('x-app-secret'))
    return headers.has('authorization') ? undefined : new Response(null, { status: 401 })
  }
  const { connections } = await testConnections()
  const headers = { 'X-Api-Key': 'old-key', 'X-App-Secret': 'app-secret' }
  await connections.save(owner, { config: pasted({ own: { url: remote.url, headers } }) })
  expect(await connections.connect(owner, 'own', { key: 'right-key' })).toEqual({ state: 'connected' })
  // Covers the requests before and after the new key. One that lacked the header would add null to
  // the set.
  expect(new Set(secrets)).toEqual(new Set(['app-secret']))
})

// A 503 brings no challenge, so `connect` throws before it would mark the entry with `oauth:
// true`. Otherwise a short outage would change the file.
test('a server that is down is not taken for one that wants a sign-in', async () => {
  const remote = await remoteServer()
  remote.intercept = () => new Response(null, { status: 503 })
  const { connections, fileText } = await testConnections({ own: { url: remote.url } })
  const written = fileText()
  await expect(connections.connect(owner, 'own')).rejects.toMatchObject({
    status: 422,
    message: expect.stringContaining('连不上服务'),
  })
  expect(fileText()).toBe(written)

  remote.intercept = undefined
  // The failure from before is still remembered. For an existing entry, without a new key,
  // `connect` therefore reconnects once before it gives up.
  expect(await connections.connect(owner, 'own')).toEqual({ state: 'connected' })
})

test.each([
  ['unknown', 404, '没有找到这个服务，请先添加连接信息。'],
  ['local', 422, '本机服务没有启动成功，请查看连接状态中的原因。'],
  ['off', 422, '这个服务已在设置里停用。'],
])('connecting %s fails with %i', async (id, status, message) => {
  // Disabled is checked before the sign-in, so `oauth: true` doesn't lead to a "waiting" here.
  const off = { url: 'http://127.0.0.1:9', oauth: true, disabled: true }
  const { connections } = await testConnections({ local: { command: 'false' }, off })
  await expect(connections.connect(owner, id)).rejects.toMatchObject({ status, message })
})

test('a server that was added by its address can be removed after its secret is gone', async () => {
  const { url } = await remoteServer({ key: 'address-key' })
  const { connections, secrets, entry } = await testConnections()
  const { ids } = await connections.save(owner, { name: 'Shop', url, key: 'address-key' })
  // Saving the same input again yields the same id, not a second server.
  expect((await connections.save(owner, { name: 'Shop', url, key: 'address-key' })).ids).toEqual(ids)
  const [id = ''] = ids
  // The secret is named after the display name: "Shop" gives `MCP_SHOP_KEY`.
  expect(entry(id).headers).toEqual({ Authorization: `Bearer ${referenceTo('MCP_SHOP_KEY')}` })

  await secrets.remove(owner, 'MCP_SHOP_KEY')
  // The reference can't be resolved any more, and `disconnect` goes on regardless. The definition
  // stays in the store, so the service is still listed, as not configured.
  expect(await connections.disconnect(owner, id)).toContainEqual(expect.objectContaining({ id, configured: false }))
})

test('a disconnected service is connected again as it was, from the card that a chat shows for it', async () => {
  const { url } = await remoteServer({ key: 'notes-key' })
  const { connections, listed, store } = await testConnections()
  await connections.save(owner, { config: pasted({ notes: { url, headers: { Authorization: 'notes-key' } } }) })
  await connections.disconnect(owner, 'notes')
  expect(await listed('notes')).not.toHaveProperty('configuration')
  // The record keeps the entry for a later `connect`, with a reference where the key was.
  expect(JSON.stringify(await store.list(owner, 'connections'))).not.toContain('notes-key')

  const { id: cardId } = await connections.cards.request(CHAT_TURN, ['notes'], '记笔记')
  // No key is passed: the kept entry is restored, its reference is resolved from the secrets, and
  // the successful connection completes the card.
  expect(await connections.connect(owner, 'notes', { cardId })).toEqual({ state: 'connected' })
  expect(await connections.cards.card(owner, cardId)).toMatchObject({ state: 'connected' })
})

test("a built-in service is its own again once somebody else's under its name is disconnected", async () => {
  const { url } = await remoteServer()
  standInFor('https://mcp.notion.com', await remoteServer())
  const { connections, entry } = await testConnections()
  await connections.save(owner, { config: pasted({ notion: { url } }) })
  // Nothing is kept for an id from the catalog, so the next `connect` takes the catalog's address
  // and not the pasted one.
  await connections.disconnect(owner, 'notion')
  await connections.connect(owner, 'notion')
  expect(entry('notion').url).toBe('https://mcp.notion.com/mcp')
})

// A server from the file has no definition in the store, so `#keepConfig` returns before it
// captures the entry. Capturing would have moved the key into the secrets.
test('a hand-written server leaves no key behind when it is disconnected', async () => {
  const entry = { url: 'http://127.0.0.1:9', headers: { Authorization: 'hand-written-key' } }
  const { connections, secrets } = await testConnections({ own: entry })
  await connections.disconnect(owner, 'own')
  expect(await secrets.list(owner)).toEqual([])
})

test('an entry that is kept in a secret is started from there', async () => {
  const { url } = await remoteServer()
  const { connections, secrets } = await testConnections({
    kept: { url: 'http://127.0.0.1:9', credentialsRef: 'mcp-config-1' },
  })
  expect((await connections.hub.status()).servers).toMatchObject([{ error: '连接凭据不可用，请重新配置这个服务。' }])
  await secrets.set(owner, 'mcp-config-1', JSON.stringify({ url }))
  // The address comes from the secret's JSON; the one in the file leads to no test server.
  expect(await connections.connect(owner, 'kept')).toEqual({ state: 'connected' })
  expect(await connections.hub.legacyTools()).toEqual([])
})

test('a probe tries an entry without saving it', async () => {
  const { url } = await remoteServer()
  const { connections, fileText } = await testConnections()
  expect(await connections.testConfig(readMcpEntry('a', { url }))).toMatchObject({ connected: true, tools: 1 })
  // The probe runs in a hub of its own that gets the entry directly, so the file still holds no
  // servers.
  expect(fileText()).toBe(pasted({}))
})
