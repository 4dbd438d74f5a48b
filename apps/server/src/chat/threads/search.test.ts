/*
 * Runs one set of tests against two database engines, so that the SQL of the search behaves alike
 * on both. Each test writes threads as stored runs through `say`, then asks either
 * `conversationSearch` directly or the tools an agent gets from `conversationTools`. The store is
 * opened once per engine and emptied before each test, and `Threads` is made anew after that, so
 * nothing remembered outlives its rows. The clock is shared too but goes on across tests, which is
 * why times are compared with it and not with fixed dates.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { createStore } from '#core/db/open.ts'
import type { Store } from '#core/db/store.ts'
import { localTimeZone } from '#core/util/time.ts'
import { dateAndTime } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { deleteAllRows, emptyStore, hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import type { Content } from '../messages/content.ts'
import type { ChatMessage, ToolCall } from '../messages/types.ts'
import { conversationSearch } from './search.ts'
import { conversationTools } from './search-tools.ts'
import { Threads } from './store.ts'

const said = (id: string, content: Content): ChatMessage => ({ id, role: 'user', content })
/**
 * The default id is the one that `call` gives, so a result here could belong to several calls and
 * only its place in the thread decides which.
 */
const result = (id: string, content: string, toolCallId = 'c'): ChatMessage => ({
  id,
  role: 'tool',
  toolCallId,
  content,
})
const call = (name: string): ToolCall => ({ id: 'c', type: 'function', function: { name, arguments: '{"q":1}' } })
const localTime = (time: number) => dateAndTime(new Date(time), localTimeZone())
const picture = (value: string) => ({ type: 'image', source: { type: 'data', value, mimeType: 'image/png' } }) as const
/**
 * A list of parts as a JSON string, the form that `search.ts` marks as packed. The bytes stand in
 * the same string as the words, so SQL alone can't tell a word from a chance match in a picture.
 */
const packed = (words: string, bytes = 'AAAA') => JSON.stringify([{ type: 'text', content: words }, picture(bytes)])

describe('on the embedded engine', () => searchContract(emptyStore))

describe.skipIf(!hasPostgres)('on a PostgreSQL server', () =>
  searchContract(async () => createStore({ databaseUrl: await newPostgresDatabase() })),
)

function searchContract(open: () => Promise<Store>) {
  let store: Store
  let threads: Threads
  let clock = Date.now()
  beforeAll(async () => {
    store = await open()
  })
  afterAll(() => store.close())
  beforeEach(async () => {
    await deleteAllRows(store)
    threads = await Threads.create(store)
  })

  /** Adds a run to the thread, later than all before it. */
  async function say(
    threadId: string,
    added: ChatMessage[],
    { owner = 'me', agentId = 'default', draft = false } = {},
  ) {
    // The thread must exist before its head is read. The new list repeats the messages of the
    // head, since a run carries the whole conversation and not just what was added.
    await threads.ensureThread({ id: threadId, owner, agentId })
    const base = await threads.runs.head(threadId)
    // One minute for each run: it makes the run ids unique and lets a test tell the age of a
    // message in whole minutes.
    clock += 60_000
    const messages = [...base.messages, ...added]
    const run = { threadId, runId: `r${clock}`, base, events: [], messages, createdAt: new Date(clock).toISOString() }
    await (draft ? threads.runs.writeDraft(run) : threads.runs.persist(run))
  }

  // No agent is given here, so threads of all the owner's agents are searched, but hand-offs are
  // left out.
  const hits = (query: string, limit?: number) =>
    conversationSearch(store).searchConversations('me', query.split(' '), { limit })
  const found = async (query: string, limit?: number) => (await hits(query, limit)).map(({ messageId }) => messageId)

  function use(name: string, args: object) {
    // Without a `threadId` in the context there is no current thread, so reading needs one among
    // the arguments.
    const tools = conversationTools({ owner: 'me', agentId: 'default', search: conversationSearch(store) })
    return tools.find((tool) => tool.name === name)?.execute(args)
  }
  const read = (messageId: string, more = {}) => use('read_conversation_message', { threadId: 't', messageId, ...more })

  // The signs `%`, `_` and the backslash are to be found as they stand, not taken as patterns.
  // `bytes` and `image/png` occur only in picture parts: the packed row comes back as a candidate
  // and is dropped once its words are taken out. `雪` is stored as an escape, which no pattern in
  // SQL matches, so the row comes back for its backslash and is decided after parsing. `broken`
  // can't be parsed, so its raw text counts.
  test.each<[string, string[]]>([
    ['游泳 周六 pool', ['both']],
    ['游泳', ['one', 'both']],
    ['ÉCOLE', ['one']],
    ['%', ['signs']],
    ['a_c', ['signs']],
    ['c:\\', ['signs']],
    ['看图 猫', ['parts']],
    ['截图', ['packed']],
    ['1月30', ['day', 'other day']],
    ['1 月 30', ['day', 'other day']],
    ['"quoted"', ['packed']],
    ['雪', ['escaped']],
    ['bytes', []],
    ['image/png', []],
    ['broken', ['broken']],
    ['"type":"row"', ['list']],
    ['hidden', []],
    [' ', []],
  ])('%j finds %j', async (query, ids) => {
    await say('t', [
      said('both', '周六去 POOL 游泳'),
      { id: 'one', role: 'assistant', content: '游泳 abc École' },
      said('signs', '100% a_c C:\\tmp'),
      said('parts', [{ type: 'text', text: '看图' }, picture('bytes'), { type: 'text', content: '猫' }]),
      result('packed', ` ${packed('截图 "quoted"', 'bytes')}`),
      result('escaped', '[{"type": "text", "text": "\\u96ea"}]'),
      result('broken', '[{"type": broken'),
      said('other day', '期满是1月30日'),
      result('day', packed('期满是 1 月 30 日')),
      result('list', '[{"type":"row"}]'),
      { id: 'call', role: 'assistant', toolCalls: [call('hidden')] },
      { id: 'thought', role: 'reasoning', content: 'hidden' },
      { ...said('notice', 'hidden'), metadata: { kind: 'system' } },
    ])
    // Everything was said in one run, so the order comes from the place in the list, later ones
    // first: `one` stands before `both`.
    expect(await found(query)).toEqual(ids)
  })

  test('newest first, each message once, with what a running turn has said and behind a summary', async () => {
    await say('a', [said('a1', 'x')])
    await say('b', [said('b1', 'x')])
    await say('a', [said('a2', 'x')])
    await say('b', [said('b2', 'x')], { draft: true })
    await threads.saveSummary('a', { throughMessageId: 'a1', content: 'x', folded: 1 })
    const times = (await hits('x')).map(({ messageId, updatedAt }) => [
      messageId,
      (Date.parse(updatedAt) - clock) / 60_000,
    ])
    // Minutes before the last run. Thread `a` leads although `b2` is the newest message, because
    // hits are ordered by thread first and by place within it. `a1` is found behind the summary,
    // whose own `x` gives no hit.
    expect(times).toEqual([
      ['a2', -1],
      ['a1', -3],
      ['b2', 0],
      ['b1', -2],
    ])
  })

  test("a picture that holds the word by chance doesn't use up the limit", async () => {
    // The three newest results hold `cat` only in the picture's bytes. They are fetched but fail
    // the check of their words, so the limit of 2 has to be filled from the older `m3` and `m2`.
    // Those differ in wording, or they would count as one repeated result.
    const chance = [1, 2, 3].map((number) => result(`p${number}`, packed('a screen', 'QQcatQQ')))
    await say('t', [result('m1', 'cat 1'), result('m2', 'cat 2'), result('m3', packed('cat')), ...chance])
    expect(await found('cat', 2)).toEqual(['m3', 'm2'])
  })

  test('reminders and what tools have answered leave room for what the user has said', async () => {
    await say('old', [said('told', '妈妈的药换了')])
    const listings = [1, 2, 3].map((day) => result(`d${day}`, '{"path":"妈妈/药单.docx"}'))
    await say('t', [{ id: 'reminder', role: 'assistant', content: '妈妈该吃药了' }, ...listings])
    // The three listings read alike, so only the newest, `d3`, is left. With a limit of 2 the tool
    // result goes first, with 1 the agent's reminder too. What remains keeps the order of threads,
    // not that of weight.
    expect(await found('妈妈 药')).toEqual(['d3', 'reminder', 'told'])
    expect(await found('妈妈 药', 2)).toEqual(['reminder', 'told'])
    expect(await found('妈妈 药', 1)).toEqual(['told'])

    await say('old', [result('letter', '妈妈，药单.docx 是我改的')])
    // Two tool results both count here, because their excerpts differ. The new run has also made
    // `old` the latest thread, so `letter` comes first.
    expect(await found('药单', 2)).toEqual(['letter', 'd3'])
  })

  // Up to 60 characters are kept before the match, and 120 after it. `İ` grows when lowercased, so
  // a place found in lowercased text would be wrong in the original. An emoji takes two units: of
  // the 60 before the word one is the dot, and the other 59 hold 29 whole emoji and a half, which
  // is dropped.
  test.each([
    [`${'a'.repeat(500)}游泳${'b'.repeat(498)}`, `…${'a'.repeat(60)}游泳${'b'.repeat(120)}…`],
    [' 去\n\n 游泳 ', '去 游泳'],
    [`${'İ'.repeat(200)}游泳`, `…${'İ'.repeat(60)}游泳`],
    [`${'😀'.repeat(40)}.游泳.${'😀'.repeat(70)}`, `…${'😀'.repeat(29)}.游泳.${'😀'.repeat(59)}…`],
  ])('the excerpt stands around the first word (%#)', async (text, excerpt) => {
    await say('t', [said('m', text)])
    expect(await hits('游泳')).toMatchObject([{ excerpt }])
  })

  test("an agent finds its own threads, archived ones and hand-offs too, and nobody else's", async () => {
    // The other owner's `default` agent has a name, which must not show up on this owner's
    // `default`. That one has no row and gets the default name.
    await store.query(`insert into agents (owner, id, name) values ('me', 'bo', '小波'), ('you', 'default', 'Theirs')`)
    // This record is what makes `sent` a hand-off: its user messages are then told as the
    // sender's.
    await store.put('me', 'classmate-runs', { id: 'h1', threadId: 'sent' })
    await say('sent', [said('m', 'x')])
    await say('yours', [said('m', 'x')], { owner: 'you' })
    await say('bos', [said('m', 'x')], { agentId: 'bo' })
    await say('t', [said('m', 'x y')])
    await threads.updateThread('me', 't', { archived: true })

    // Searching without an agent finds `t` and `bos`, but neither the hand-off nor the other
    // owner's thread. The tool below searches as `default`, and so finds `sent` and not `bos`.
    expect((await hits('x')).map(({ agentName }) => agentName)).toEqual([zhCN.agents.defaultName, '小波'])
    const sent = { threadId: 'sent', from: zhCN.history.sender }
    expect(await use('search_conversations', { query: 'x' })).toEqual({
      hits: [
        {
          threadId: 't',
          messageId: 'm',
          title: 'x y',
          agent: zhCN.agents.defaultName,
          agentId: 'default',
          archived: true,
          updatedAt: localTime(clock),
          from: '用户',
          excerpt: 'x y',
        },
        expect.objectContaining(sent),
      ],
    })
    expect(await read('m', { threadId: 'sent' })).toMatchObject(sent)
    const none = { hits: [], note: zhCN.chatTools.searchConversationsNone }
    expect(await use('search_conversations', { query: 'x\tz' })).toEqual(none)
    // Another owner's thread, another agent's thread and an unknown message get the same answer.
    // Since each thread has a message `m`, the thread is what keeps the first two apart from those
    // that may be read.
    for (const elsewhere of [{ threadId: 'yours' }, { threadId: 'bos' }, { messageId: 'gone' }]) {
      expect(await read('m', elsewhere)).toEqual({ note: zhCN.chatTools.readConversationMessageNone })
    }
  })

  test('of another conversation the user’s next words are told too, whatever they are', async () => {
    await store.put('me', 'classmate-runs', { id: 'h1', threadId: 'sent' })
    const answer = (id: string): ChatMessage => ({ id, role: 'assistant', content: '好' })
    await say('sent', [said('s1', '青岛的海报'), said('s2', '换成蓝色')])
    await say('old', [said('o1', '青岛'), answer('o2'), said('o3', '青岛，初三走')])
    await say('old', [answer('o4'), { ...said('o5', '通知'), metadata: { kind: 'system' } }, said('o6', '改厦门')])
    await say('now', [said('n1', '青岛'), said('n2', '初四')])
    await say('now', [said('asked', '青岛去几天')])

    const search = conversationSearch(store)
    const context = { owner: 'me', agentId: 'default', threadId: 'now', userMessageId: 'asked', search }
    const [find, readMessage] = conversationTools(context)
    const later = expect.stringMatching(/^2.+ 改厦门$/)
    // Only `o3` is told with later words. `n1` is in the current thread, `o1` isn't the newest hit
    // of its thread, and what follows `s1` was said by the sender and not the user. After `o3` the
    // answer `o4` and the system notice `o5` are passed over. The message `asked` holds the word
    // too, but is left out as the one being answered.
    const found = [
      ['n1', undefined],
      ['o3', [later]],
      ['o1', undefined],
      ['s1', undefined],
    ]
    async function hitsNow() {
      const { hits } = Object(await find?.execute({ query: '青岛' }))
      return hits.map((hit: Record<string, unknown>) => [hit.messageId, hit.userSaidLater])
    }
    expect(await hitsNow()).toEqual(found)

    // What these tools have answered isn't found again.
    const copies = [await find?.execute({ query: '青岛' }), await readMessage?.execute({ messageId: 'n1' })]
    // A copy is known by its `threadId`, its `messageId` and the key that follows them, in this
    // order and within the first 500 characters. Another order of keys in what the tools return
    // would make these copies hits. The line in front shows that a copy needn't begin the text.
    await say(
      'now',
      copies.map((copy, index) => result(`copy${index}`, `注意\n${JSON.stringify(copy)}`)),
    )
    expect(copies[1]).toMatchObject({ threadId: 'now', text: '青岛' })
    expect(await hitsNow()).toEqual(found)
  })

  test('a list that ends early says so', async () => {
    const many = (count: number) =>
      Array.from({ length: count }, (_, index) => said(`${count}-${index}`, `跑步${count}`))
    // All 41 are the user's, so equal words aren't taken for repetitions. The tool asks for one
    // more than `MAX_HITS`: 20 matches bring no note, while a 21st is cut off and brings it.
    await say('t', [...many(20), ...many(21)])
    expect(await use('search_conversations', { query: '跑步20' })).not.toHaveProperty('note')
    const { hits, note } = Object(await use('search_conversations', { query: '跑步21' }))
    expect([hits.length, note]).toEqual([20, zhCN.chatTools.searchConversationsMore])
  })

  test('a message is read with its calls, a result with the name of its tool', async () => {
    await say('t', [
      { id: 'a1', role: 'assistant', content: '我看看', toolCalls: [call('look'), call('listen')] },
      { id: 'a2', role: 'assistant', toolCalls: [call('screenshot')] },
      result('r2', packed('一张截图')),
      { id: 'a3', role: 'assistant', toolCalls: [call('later')] },
    ])
    expect(await read('a1')).toMatchObject({
      from: '同学',
      text: '我看看\n调用 look：{"q":1}\n调用 listen：{"q":1}',
      nextMessageId: 'a2',
    })
    expect(await read('a2')).toMatchObject({ text: '调用 screenshot：{"q":1}', nextMessageId: 'a3' })
    // All calls share one id. `a2` and `a3` are equally near to the result, but an earlier call
    // goes before a later one, so the tool is `screenshot`. The length of 4 is that of the words
    // alone, without the picture.
    expect(await read('r2')).toEqual({
      threadId: 't',
      messageId: 'r2',
      updatedAt: localTime(clock),
      from: '工具结果',
      tool: 'screenshot',
      note: zhCN.chatTools.readConversationMessagePast,
      text: '一张截图',
      length: 4,
      nextMessageId: 'a3',
    })
    expect(await read('a3')).not.toHaveProperty('nextMessageId')
  })

  test('a long message is read in pieces that cut no emoji', async () => {
    // The emoji takes the units 31,999 and 32,000, so the second piece of 16,000 would end in its
    // middle. It stops one short, and `next` is 31,999, where the last piece begins with the whole
    // emoji. In all there are 31,999 + 2 + 7,999 = 40,000.
    const text = `${'a'.repeat(31_999)}😀${'b'.repeat(7999)}`
    await say('t', [said('m', text)])
    expect(await read('m')).toMatchObject({ text: text.slice(0, 16_000), length: 40_000, next: 16_000 })
    expect(await read('m', { from: 16_000 })).toMatchObject({ text: 'a'.repeat(15_999), next: 31_999 })
    const last = await read('m', { from: 31_999 })
    expect(last).toMatchObject({ text: text.slice(31_999) })
    expect(last).not.toHaveProperty('next')
  })
}
