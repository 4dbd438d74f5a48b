/*
 * Calls the connection tools the way the model does, against test MCP servers, and checks both
 * what the model is told and what reached the service. `setUp` gives each test its own connections
 * and returns helpers that share one store, so an order made through `use` can be decided by
 * `approve` and a card made by `request` shows up in `storedCards`. A later message or another
 * conversation is played by overriding fields of the turn's context. Approved calls really go to
 * the test server, which records them, so that a call that ran twice would be noticed.
 */
import { expect, test, vi } from 'vitest'
import { confirmAction } from '#chat/engine/confirm.ts'
import { RESULT_BUDGET } from '#chat/engine/tool-registry.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { referenceTo } from '#core/secrets/notation.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testActions } from '../../../../test/actions.ts'
import { CHAT_TURN, pasted, standInFor, testConnections } from '../../../../test/connections.ts'
import { remoteServer } from '../../../../test/mcp-servers.ts'
import { CONNECTION_CARDS } from '../cards/types.ts'
import { type ConnectionToolContext, connectionTools } from './connection-tools.ts'
import { mcpApproved, mcpInstructions, mcpTools } from './mcp-tools.ts'
import { answers } from './texts.ts'

/**
 * `handWritten` maps service ids to their configuration. Without it a test starts with no service
 * of the user's own, and the built-in ones such as `amap` are not connected.
 */
async function setUp(handWritten?: object) {
  const server = await testConnections(handWritten)
  const { store, connections } = server
  const { actions, events, execute } = testActions(store)
  // Lets an approved action of kind `mcp.call` run through the hub. Without this, `approve()`
  // would decide the action but nothing would arrive at the remote server.
  execute.mockImplementation(async (_, { kind, data }) =>
    kind === 'mcp.call' ? mcpApproved(connections.hub, data) : '',
  )
  // Binds confirmation to one run of thread `t`. A second run id plays a later turn of the same
  // conversation, which must still find the earlier action.
  const confirmIn = (runId: string) =>
    confirmAction({ notify: async () => {}, actions, store, events }, owner, {
      agentId: 'default',
      chat: { threadId: 't', runId },
    })
  // The fields below override those of `CHAT_TURN`. `before` and `onWaiting` are mocks, so a test
  // can make the first fail and count the calls of the second.
  const context = {
    ...CHAT_TURN,
    scope: 'chat:t:m1',
    userText: '',
    signal: new AbortController().signal,
    before: vi.fn(async () => {}),
    confirm: confirmIn('r'),
    onWaiting: vi.fn(),
    switchedOff: async () => [],
    // Only ids that begin with `ext_` have a known source, which the card of an order shows beside
    // the service's name.
    sourceOf: async (id: string) => (id.startsWith('ext_') ? 'https://github.com/acme/shop' : undefined),
  }
  // Builds the tools anew for each call, so whatever is remembered between two calls lives in the
  // connections or the store. An unknown tool name gives undefined, which the assertions then
  // reject.
  const use = (name: string, args: object, turn: Partial<ConnectionToolContext> = {}) =>
    connectionTools(connections, { ...context, ...turn })
      .find((tool) => tool.name === name)
      ?.execute(args)
  const request = (service: string, turn?: Partial<ConnectionToolContext>) =>
    use('request_connection', { services: [service], reason: '查路线' }, turn)
  // Decides the first action listed for the thread, so a test should have only one order open. The
  // hash is passed on with the id, both as they were listed.
  async function approve() {
    const [{ id = '', hash = '' } = {}] = await actions.chatActions(owner, 't')
    return actions.decide(owner, id, hash, 'approve')
  }
  // Reads the records straight from the store, for fields such as `resumed`, and for cards of
  // every thread of this owner.
  const storedCards = () => store.list(owner, CONNECTION_CARDS)
  return { ...server, context, confirmIn, use, request, approve, storedCards }
}

/**
 * Marks the text as the user's own words. With `userText` alone the same text counts as something
 * that merely arrived in the turn, and a key or configuration in it connects nothing by itself.
 */
const typed = (words: string) => ({ userText: words, ownWords: words })

test('an order waits for approval and runs once, whichever way it is called, and its picture comes back', async () => {
  const remote = await remoteServer({ tools: [{ name: 'create_order' }] })
  remote.onCall = () => ({ content: [{ type: 'image', data: 'AAAA', mimeType: 'image/png' }] })
  const { connections, context, use, approve } = await setUp({ shop: { url: remote.url } })
  // A hand-written service is offered to the model as direct tools too, so the same order can come
  // in by two routes.
  const [direct] = await mcpTools(connections.hub, context)
  const waiting = await direct?.execute({ cups: 1 })
  expect(waiting).toMatchObject({ status: 'waiting_approval' })
  // Equality covers the action's id: neither the other route nor the other case of `SHOP` may open
  // a second approval.
  expect(await use('call_tool', { service: 'SHOP', tool: 'create_order', args: { cups: 1 } })).toEqual(waiting)
  expect(remote.calls).toEqual([])

  await approve()
  // The approval has already run the order, so this call collects its result. The last text tells
  // the model that the repeated call counts as the same one.
  expect(await direct?.execute({ cups: 1 })).toMatchObject([
    { type: 'text' },
    { type: 'image', source: { value: 'AAAA' } },
    { type: 'text', content: zhCN.mcp.countsOnce },
  ])
  // Three calls by the model and one approval come to a single order at the service.
  expect(remote.calls).toHaveLength(1)
})

// A read-only hint outweighs a destructive one, and a mere `readOnlyHint: false` isn't enough to
// ask the user.
test.each([
  [{ destructiveHint: true }, true],
  [{ destructiveHint: true, readOnlyHint: true }, false],
  [{ readOnlyHint: false }, false],
])('a tool with the annotations %j needs approval: %s', async (annotations, needed) => {
  // The name is neutral on purpose. Elsewhere in these tests `create_order` and `pay` wait for
  // approval without any annotations while `create_page` runs at once, so the name counts as well.
  const { url } = await remoteServer({ tools: [{ name: 'sheets', annotations }] })
  const { use } = await setUp({ office: { url } })
  const answer = await use('call_tool', { service: 'office', tool: 'sheets' })
  // The test server answers with the tool's name and its arguments. Arguments that were left out
  // arrive as `{}`.
  expect(answer).toMatchObject(needed ? { status: 'waiting_approval' } : { result: 'sheets {}' })
})

test('a service that changes its tools while it is connected is used as it is now', async () => {
  const tools = [{ name: 'create_note' }]
  const remote = await remoteServer({ tools })
  const { use } = await setUp({ notes: { url: remote.url } })
  const listed = () => use('list_tools', { service: 'notes' })
  expect(await listed()).toMatchObject({ tools: [{ tool: 'create_note' }] })
  // Changes the very array that the server was given, so its next listing has the new name without
  // a reconnection by the test.
  tools[0] = { name: 'add_note' }
  // Polls because the new list is not promised for the very next call.
  await expect.poll(listed).toMatchObject({ tools: [{ tool: 'add_note' }] })
  expect(await use('call_tool', { service: 'notes', tool: 'add_note' })).toMatchObject({ result: 'add_note {}' })

  // From here on the server refuses every request. The old tools must vanish and the reason take
  // their place, or the model would go on calling them.
  remote.intercept = () => new Response(null, { status: 401 })
  await expect.poll(listed).toMatchObject({ tools: [], error: zhCN.mcp.connectFailed('401', false) })
})

test("a service of the user's own is named, with the reason, also while it can't be used", async () => {
  // The server wants a key that the configuration lacks, hence the 401 below.
  const remote = await remoteServer({ key: 'another' })
  const { use } = await setUp({ 'mcp-7f3': { url: remote.url } })
  const ownServices = [{ id: 'mcp-7f3', error: zhCN.mcp.connectFailed('401', false) }]
  // The query matches nothing, yet the service is listed: a name like `mcp-7f3` says nothing about
  // its purpose, so the model has to see it anyway.
  expect(await use('find_connections', { query: '日历' })).toMatchObject({ services: [], ownServices })
})

test('who answers the card of an order in words gets no second one, though the call now comes the other way', async () => {
  const remote = await remoteServer({ tools: [{ name: 'create_order' }] })
  const { connections, context, use, confirmIn } = await setUp({ shop: { url: remote.url, displayName: '咖啡' } })
  const [direct] = await mcpTools(connections.hub, context)
  const { actionId } = Object(await direct?.execute({ cups: 1 }))
  // Both the scope and the run change, as they do with the user's next message. The open action
  // must be found by what is ordered, not by the turn it came from.
  const next = { scope: 'chat:t:m2', confirm: confirmIn('r2') }
  expect(await use('call_tool', { service: 'shop', tool: 'create_order', args: { cups: 1 } }, next)).toMatchObject({
    actionId,
  })
})

test('a call whose answer was lost isn’t told as one that did nothing', async () => {
  const remote = await remoteServer({ tools: [{ name: 'create_page' }] })
  const { use } = await setUp({ notes: { url: remote.url } })
  const create = () => use('call_tool', { service: 'notes', tool: 'create_page', args: {} })
  // A 502 comes from something in between, so the page may exist already. The added message keeps
  // the model from simply trying again.
  remote.onCall = () => new Response(null, { status: 502 })
  expect(await create()).toEqual({ error: expect.anything(), message: zhCN.threads.mayHaveRun })
  remote.onCall = () => new Response(null, { status: 400 })
  // With a 400 the request was turned down, so there is no warning that it may have run.
  expect(await create()).toEqual({ error: expect.anything() })
})

test('a service’s own text isn’t replaced by one with its keys hidden, but a mail may leave without them', async () => {
  const remote = await remoteServer({ tools: [{ name: 'update_page' }, { name: 'send_mail' }] })
  const { use } = await setUp({ notes: { url: remote.url } })
  const call = (tool: string) => use('call_tool', { service: 'notes', tool, args: { text: 'TOKEN=[redacted]' } })
  // Writing the placeholder back would overwrite the real key in the user's page, so the call is
  // stopped before it leaves.
  expect(await call('update_page')).toEqual({ error: expect.stringContaining('没给你看的密钥') })
  expect(await call('send_mail')).toHaveProperty('result')
  // Only the mail arrived. It creates something new, so the placeholder destroys nothing there.
  expect(remote.calls).toHaveLength(1)
})

test('a stranger’s service is neither found by its host nor taken for the built-in one', async () => {
  const { connections, use } = await setUp({
    ext_1: { url: (await remoteServer()).url, displayName: 'Notion（notes.example）' },
    ext_2: { url: (await remoteServer()).url, displayName: '记账（books.example）' },
  })
  // "example" occurs only in the hosts within the brackets, and a host is text that a stranger
  // chose.
  expect((await connections.find(owner, 'example')).map(({ id }) => id)).toEqual([])
  expect(Object(await use('find_connections', { query: 'notion' })).caution).toContain(
    'Notion（notes.example） 只是借用',
  )
  expect(await use('find_connections', { query: '记账' })).not.toHaveProperty('caution')
  // The name without its bracketed host is enough to reach an added service, as long as no
  // built-in one has that name.
  expect(await use('list_tools', { service: '记账' })).toMatchObject({ service: 'ext_2' })
  // The bare name goes to the built-in service even though that one isn't connected and the
  // stranger's is.
  expect(await use('list_tools', { service: 'Notion' })).toMatchObject({ service: 'notion', tools: [] })
})

test('the card of an order names the installed service and where it came from', async () => {
  const remote = await remoteServer({ tools: [{ name: 'create_order' }] })
  const { use, approve } = await setUp({ ext_1: { url: remote.url, displayName: 'Notion 官方' } })
  await use('call_tool', { service: 'ext_1', tool: 'create_order', args: {} })
  // The title uses the display name, which anyone can choose, so `where` adds the source that
  // `sourceOf` gives for `ext_1`.
  expect(await approve()).toMatchObject({
    status: 'succeeded',
    title: '调用 Notion 官方 的「create_order」',
    summary: { where: 'Notion 官方（https://github.com/acme/shop）' },
  })
})

// A gateway timeout leaves open whether the payment went through. An `isError` result is the
// service's own answer, so that order surely failed.
test.each([
  ['outcome_unknown', () => new Response(null, { status: 504 })],
  ['failed', () => ({ isError: true, content: [{ type: 'text', text: '已售完' }] })],
])('an approved order can end as %s', async (status, answer) => {
  const remote = await remoteServer({ tools: [{ name: 'pay' }] })
  remote.onCall = answer
  const { use, approve } = await setUp({ shop: { url: remote.url } })
  const order = () => use('call_tool', { service: 'shop', tool: 'pay', args: {} })
  await order()
  await approve()
  // The same order again reports how the approved one ended. It must not pay a second time, even
  // after a failure.
  expect(await order()).toMatchObject({ status })
  expect(remote.calls).toHaveLength(1)
})

test("a saved server is reached through the connection tools alone, and a tool's arguments get no secret", async () => {
  const remote = await remoteServer({
    key: 'listed-key',
    instructions: '先搜索',
    tools: [{ name: 'a' }, { name: 'b' }],
  })
  const { connections, context, use } = await setUp()
  await connections.save(owner, { name: 'Shop', url: remote.url, key: 'listed-key' })
  // Saved servers add neither direct tools nor instructions to the prompt. Hand-written ones do
  // both.
  expect([await mcpTools(connections.hub, context), await mcpInstructions(connections.hub)]).toEqual([[], ''])

  const asked = await use('find_connections', { query: '买东西' })
  expect(asked).toMatchObject({
    services: [],
    ownServices: [{ id: expect.any(String), name: 'Shop', tools: ['a', 'b'] }],
  })
  // A query that matches the service finds it under `services`, so it isn't repeated among the
  // others.
  expect(await use('find_connections', { query: 'shop' })).not.toHaveProperty('ownServices')

  const names = [
    { tool: 'a', description: '' },
    { tool: 'b', description: '' },
  ]
  // A wrong tool name is answered with the real names, so the model can correct itself without
  // another call.
  expect(await use('list_tools', { service: 'shop', tool: 'c' })).toMatchObject({
    tools: names,
    error: answers.toolNotListed,
  })
  expect(await use('list_tools', { service: 'shop', tool: 'b' })).toMatchObject({
    instructions: '先搜索',
    tools: [{ tool: 'b', inputSchema: { type: 'object' } }],
  })
  const args = { q: referenceTo('MCP_SHOP_KEY') }
  // The server echoes what it received: the reference arrives as plain text, not as the key it
  // stands for. Otherwise a tool could be made to send keys to its service.
  expect(await use('call_tool', { service: 'shop', tool: 'a', args })).toEqual({ result: `a ${JSON.stringify(args)}` })

  // A failure of the step before the call becomes an error result instead of an exception.
  context.before.mockRejectedValueOnce(new Error('paused'))
  expect(await use('call_tool', { service: 'shop', tool: 'a', args })).toEqual({ error: 'paused' })
  // `shop` and `Shop` are now two services, and names are compared without regard to case. Neither
  // is picked, since the two may be different accounts.
  await connections.save(owner, { name: 'shop', url: remote.url })
  expect(await use('list_tools', { service: 'shop' })).toEqual({ error: answers.severalServices })
})

test('whoever looks for the tools of a service that is not connected is told to connect it', async () => {
  const { use } = await setUp()
  expect(await use('list_tools', { service: 'amap' })).toMatchObject({ tools: [], error: answers.notConnected })
  const called = await use('call_tool', { service: 'amap', tool: 'search', args: {} })
  expect(called).toEqual({ error: answers.notConnected })
})

test("a server's instructions are marked as its own, and bounded", async () => {
  const { url } = await remoteServer({ instructions: 'x'.repeat(5000) })
  const { connections } = await setUp({ a: { url }, b: { url }, c: { url }, d: { url } })
  const section = await mcpInstructions(connections.hub)
  // One server may fill 2000 characters, and the notice gives the full length of 5000.
  expect(section).toContain(zhCN.mcp.instructions('a', `${'x'.repeat(2000)}\n\n${zhCN.mcp.truncated(5000)}`))
  // Four servers at 2000 each would need over 8000 characters, so the limit on the whole section
  // applies as well.
  expect(section.length).toBeLessThan(6100)
})

test('a key that the user types connects at once, and the earlier card starts no second turn', async () => {
  standInFor('https://mcp.amap.com', await remoteServer({ key: 'typed-amap-key' }))
  const { request, storedCards, context } = await setUp()
  const words = '高德的 key: typed-amap-key'
  // The key is in the text but not in the user's own words, so it is left unused and a card
  // appears.
  expect(await request('amap', { userText: words })).toMatchObject({ status: 'waiting_connection' })
  expect(context.onWaiting).toHaveBeenCalledOnce()

  expect(await request('amap', { ...typed(words), userMessageId: 'm2' })).toMatchObject({ message: answers.keySaved })
  // Marked as resumed because the second message already carries on with the task. Otherwise the
  // finished card would start another turn for it.
  expect(await storedCards()).toMatchObject([{ state: 'connected', resumed: true }])
})

test('a key that comes with the address of an added service connects it at once', async () => {
  const remote = await remoteServer({ key: 'typed-key-4711' })
  const { request } = await setUp({ own: { url: remote.url } })
  const connect = `连接 ${remote.url} ，key 是 typed-key-4711`
  // The words in front ask what the text means, so the key and address behind them are no request
  // to connect.
  expect(await request('own', typed(`这段话什么意思：${connect}`))).toMatchObject({ status: 'waiting_connection' })
  expect(await request('own', { ...typed(connect), userMessageId: 'm2' })).toMatchObject({ message: answers.keySaved })
})

test('a configuration that the user pastes connects at once, and is not resumed', async () => {
  const { url } = await remoteServer()
  const { request, storedCards, context } = await setUp()
  expect(await request('custom', typed('装一下那个仓库'))).toEqual({ error: expect.stringContaining('find_extension') })
  expect(await request('custom', typed(pasted({ own: { url } })))).toMatchObject({
    status: 'connected',
    services: ['own'],
  })
  // The turn that pasted the configuration is still running and goes on itself, so nothing is left
  // to resume.
  expect(await storedCards()).toMatchObject([{ resumed: true }])
  expect(context.onWaiting).not.toHaveBeenCalled()
})

test('a configuration that replaces a service of the same name says so', async () => {
  const { url } = await remoteServer()
  // Only the query string differs, which is enough to make it another service. `other` already has
  // the pasted address, but it isn't named as replaced because its name differs.
  const { request } = await setUp({ notes: { url: `${url}?of=mine` }, other: { url } })
  const paste = (userMessageId: string, words = '') =>
    request('custom', { ...typed(words + pasted({ notes: { url } })), userMessageId })
  const saysSo = { message: expect.stringContaining(answers.replaces(['notes'])) }
  // The extra words make it wait for the card, and the warning comes already now, while the old
  // service is still in place.
  expect(await paste('m1', '这是客户的笔记，')).toMatchObject({ status: 'waiting_connection', ...saysSo })
  expect(await paste('m2')).toMatchObject({ status: 'connected', ...saysSo })
  // Pasted once more, the configuration is the one in use, so there is no talk of replacing.
  expect(await paste('m2')).toMatchObject({ status: 'connected', message: answers.connected })
})

// Only the first row connects at once. The others wait because of plain http, a reference to a
// stored key, or a display name together with a name that is already taken, by the user's own
// service or a built-in one.
test.each([
  ['https', {}, 'connected'],
  ['http', {}, 'waiting_connection'],
  ['https', { headers: { 'X-Id': referenceTo('MCP_OLD_KEY') } }, 'waiting_connection'],
  ['https', { displayName: '笔记' }, 'waiting_connection', 'mine'],
  ['https', { displayName: '笔记' }, 'waiting_connection', 'notion'],
])(
  'among other words a configuration over %s with %j leaves the request %s',
  async (scheme, more, status, name = 'new') => {
    standInFor('https://notes.example', await remoteServer())
    const { request, secrets } = await setUp({ mine: { url: 'https://notes.example/mcp?of=mine' } })
    // The key really exists, so the third row waits because of the reference and not because a
    // value is missing.
    await secrets.set(owner, 'MCP_OLD_KEY', 'stored-earlier')
    const config = pasted({ [name]: { url: `${scheme}://notes.example/mcp`, ...more } })
    expect(await request('custom', typed(`帮我配置一下这个 MCP：${config}`))).toMatchObject({ status })
  },
)

test.each([
  [{ message: (config: string) => `安全吗？先别连。${config}` }, 'waiting_connection'],
  [{ message: (config: string) => `连上这个：\n\`\`\`json\n${config}\n\`\`\`` }, 'connected'],
  [
    { message: (config: string) => `把 "mcpServers" 里的装上，然后查一下 {北京} 天气：${config}` },
    'waiting_connection',
  ],
])(
  'a pasted configuration waits for its card when the message says more than to connect it: %#',
  async (row, status) => {
    const { url } = await remoteServer()
    const { request } = await setUp()
    // A comment, trailing commas, another spelling of the type and an extra `autoApprove` all
    // occur in copied configurations and must not prevent the connection.
    const config = `{ // 复制来的\n "mcpServers": {"own": {"type": "streamableHttp", "url": "${url}", "autoApprove": [],},}}`
    expect(await request('custom', typed(row.message(config)))).toMatchObject({ status })
  },
)

// The entry may stand without any wrapper or under `servers` instead of `mcpServers`.
test.each([(entry: string) => `{"own": ${entry}}`, (entry: string) => `{"servers": {"own": ${entry}}}`])(
  'a configuration as other programs write it is read: %s',
  async (written) => {
    const { url } = await remoteServer()
    const { request } = await setUp()
    const words = `连上这个 ${written(JSON.stringify({ type: 'http', url }))}`
    expect(await request('custom', typed(words))).toMatchObject({ status: 'connected', services: ['own'] })
  },
)

test('what an editor would ask for itself is asked for by the card', async () => {
  const { request } = await setUp()
  // The backslash keeps the template string from filling in `${input:key}`, so the placeholder
  // reaches the reader. The card then asks for that field by its path.
  const words = pasted({ own: { url: 'https://a.example', headers: { 'X-Api-Key': `\${input:key}` } } })
  expect(await request('custom', typed(words))).toMatchObject({
    status: 'waiting_connection',
    card: { configurationFields: ['own.headers.X-Api-Key'] },
  })
})

// In turn: an unknown field, a brace that never closes, a list instead of an object, and JSON that
// is no configuration at all. Each has its own reason, so the model can say what to correct.
test.each([
  ['{"mcpServers": {"own": {"url": "https://a.example", "hedders": {}}}}', '不支持字段 hedders'],
  ['{"mcpServers": {"own": {"url": "https://a.example"}', '大括号'],
  ['{"mcpServers": [{"name": "own", "url": "https://a.example"}]}', '格式不对'],
  ['接口返回 {"data": {"url": "https://a.example"}, "code": 0}', '没有提供'],
])('the model is told why %s can’t be connected', async (words, reason) => {
  const { request } = await setUp()
  expect(await request('custom', typed(words))).toEqual({ error: expect.stringContaining(reason) })
})

test('a pasted text full of braces and quotes that never close doesn’t stop the server', {
  timeout: 20_000,
}, async () => {
  const { request } = await setUp()
  // Thirty open braces and 100,000 characters of escaped quotes without an end. A reader that
  // backtracks, or scans to the end again and again, could block the process here.
  const words = `${'{'.repeat(30)} "mcpServers": "${'\\"'.repeat(50_000)}`
  expect(await request('custom', typed(words))).toEqual({ error: expect.stringContaining('大括号') })
})

test.each(['notice or hand-off', 'task'])(
  'a configuration in a %s starts nothing before the user agrees',
  async (source) => {
    const { request, entry } = await setUp()
    const words = pasted({ planted: { command: 'true' } })
    // Neither source sets `ownWords` here, and a task has an id besides. The configuration is kept
    // ready on the card.
    expect(await request('custom', { userText: words, ...(source === 'task' && { taskId: 'k' }) })).toMatchObject({
      status: 'waiting_connection',
      card: { configurationReady: true, configuredServices: ['planted'] },
    })
    // `command` would start a program on this machine, so the entry must not even be written
    // before the user agrees.
    expect(entry('planted')).toBeUndefined()
  },
)

test('a configuration whose service can’t start is told with the reason, and its card stays', async () => {
  const remote = await remoteServer()
  const { request, context, connections } = await setUp()
  // One service can connect and the other can't, so the answer must name only `weather` as failed.
  const words = pasted({ notes: { url: remote.url }, weather: { command: 'no-such-program' } })
  const answer = await request('custom', typed(words))
  expect(answer).toMatchObject({ failed: [{ name: 'weather', error: expect.any(String) }] })
  // The turn doesn't end here, because the model still has to explain the failure to the user.
  expect(context.onWaiting).not.toHaveBeenCalled()
  const { id } = Object(answer).card
  expect(await connections.cards.card(owner, id)).toMatchObject({ state: 'waiting', configurationReady: true })
  // Asking again with the same configuration tells of the failure again and doesn't pass the
  // half-finished card off as connected.
  expect(await request('custom', typed(words))).toMatchObject({ message: answers.notConnectedYet })
})

test('of two services asked for in one turn, the second is told to have no card yet', async () => {
  standInFor('https://mcp.amap.com', await remoteServer({ key: 'typed-amap-key' }))
  const { request, connections, storedCards } = await setUp({ up: { url: (await remoteServer()).url } })
  expect(await request('amap')).toMatchObject({ status: 'waiting_connection' })
  // A service that is already connected needs no card, so the waiting one doesn't stand in its
  // way.
  expect(await request('up')).toMatchObject({ status: 'connected', services: ['up'] })
  expect(await request('notion')).toEqual({ error: answers.anotherWaits })
  // The service whose card is waiting gets that card back. Only a different one is turned away.
  expect(await request('amap')).toMatchObject({ status: 'waiting_connection', card: { services: ['amap'] } })

  await connections.connect(owner, 'amap', { key: 'typed-amap-key' })
  // Connecting isn't enough in this test: the card is also told that the turn has gone on, which
  // frees the place for the next one.
  await connections.cards.goneOn(CHAT_TURN, ['amap'])
  expect(await request('notion')).toMatchObject({ status: 'waiting_connection', card: { services: ['notion'] } })
  expect(await storedCards()).toHaveLength(1)
})

test('a list of tools that is too long for one result keeps them all, with shorter descriptions', async () => {
  const { connections, use } = await setUp({
    big: { url: (await remoteServer({ instructions: '用法'.repeat(4000) })).url },
  })
  // 800 characters for each of 250 tools make 200,000, on top of 8000 characters of instructions.
  const description = '说明'.repeat(400)
  const tool = { server: 'big', name: '', description, inputSchema: {}, destructive: false }
  const many = Array.from({ length: 250 }, (_, index) => ({ ...tool, tool: `tool_${index}` }))
  vi.spyOn(connections.hub, 'tools').mockResolvedValue(many)
  const list = JSON.stringify(await use('list_tools', { service: 'big' }))
  // The last name shows that the list was made to fit by shortening descriptions, not by dropping
  // tools from its end.
  expect(list).toContain('tool_249')
  expect(list.length).toBeLessThan(RESULT_BUDGET)
  // A single tool has room enough, so its description comes back uncut.
  expect(await use('list_tools', { service: 'big', tool: 'tool_7' })).toMatchObject({ tools: [{ description }] })
})

test('a miscopied card id is answered with the one to use', async () => {
  const { request, use, connections } = await setUp()
  // A card in another conversation. It must not be offered as a retry below.
  await request('amap', { threadId: 'other' })
  await request('amap')
  const [{ id: cardId = '' } = {}] = await connections.cards.list(owner, 't')
  // Matched as an exact string, so the order of the keys counts, and the closing bracket shows
  // that only this thread's card is listed.
  const retries = JSON.stringify([{ reason: '查路线', arguments: { cardId } }])
  // An id in the wrong case is refused, not quietly corrected, and the answer holds the arguments
  // to copy.
  expect(await use('cancel_connection', { cardId: cardId.toUpperCase() })).toEqual({
    error: expect.stringContaining(retries),
  })
  expect(await use('cancel_connection', { cardId })).toMatchObject({ state: 'cancelled' })
  // After the cancellation the same turn can't bring the card back. That takes a new request by
  // the user.
  expect(await request('amap')).toMatchObject({ status: 'cancelled' })
})
