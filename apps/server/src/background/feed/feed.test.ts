/*
 * Runs the feed on a store that is emptied before each test, with the model, the search and the
 * cover lookup replaced by mocks. `feedWith` wires them up, and its `run` starts a digest or a
 * round of ideas and waits until the feed is idle. Scripted replies are used up in order, one for
 * each call of the model, so they must follow the steps of a run: a digest first asks for queries,
 * then for posts if the search found articles that are new.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Complete } from '#chat/engine/model-loop/index.ts'
import type { Store } from '#core/db/store.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { scriptedProvider } from '../../../test/provider.ts'
import { Memories } from '../memory/store.ts'
import type { KnownMemory } from './ask.ts'
import { Feed, type FeedServices } from './feed.ts'
import { type FeedRecord, writeFeed } from './state.ts'
import { planGoal } from './suggestions.ts'

/**
 * Parsing has to find the JSON inside the fence, drop 7 and the blank query, and trim the other,
 * which leaves 猫 alone.
 */
const QUERIES = '```json\n{"topics":"猜的","queries":[" 猫 ",7,""]}\n```'
const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
const article = (name: string) => ({
  url: `https://www.${name}.example/`,
  title: name,
  excerpts: [name],
  publish_date: null,
})
const postsOn = (...names: string[]) =>
  JSON.stringify({ posts: names.map((name) => ({ title: name, body: '要点', url: article(name).url })) })

let store: Store
beforeEach(async () => {
  store = await emptyStore()
})

async function feedWith(replies: string[], services: Partial<FeedServices> = {}) {
  // The provider is disposed of when this function returns, before a run starts. Model calls go to
  // the mock `complete` instead.
  await using provider = await scriptedProvider([])
  const complete = vi.fn<Complete>(async () => replies.shift() ?? '')
  const search = vi.fn<FeedServices['search']>(async () => ({ results: [article('a'), article('b')] }))
  // Covers fail unless a test says otherwise. A digest takes that for an article without a picture
  // and posts it all the same.
  const coverImage = vi.fn<FeedServices['coverImage']>(() => Promise.reject(new Error('unreachable')))
  const all: FeedServices = {
    store,
    events: new MemoryEventBus(),
    models: { resolve: async () => provider.model() },
    usage: { record: async () => {} },
    memories: { visibleTo: async () => [] },
    context: async () => ({ tasks: [], goals: [] }),
    canLookUp: async () => true,
    complete,
    search,
    coverImage,
    ...services,
  }
  const feed = new Feed(all)
  // The async callback unwraps the promise at its end, so this yields the state itself, read once
  // more after neither kind was running.
  const idle = () =>
    vi.waitUntil(async () => {
      const state = await feed.state('me')
      return !state.digestRunning && !state.ideasRunning && feed.state('me')
    }, 120_000)
  // A run that is still going would otherwise write to the store after its test.
  onTestFinished(async () => void (await idle()))
  const run = (kind: 'digest' | 'ideas') => {
    feed.start('me', kind)
    return idle()
  }
  return { feed, services: all, complete, search, coverImage, idle, run }
}

// The first run posts a without a cover and ignores the invented address. The second, with covers
// working, adds the one that a lacks and posts b. The third finds both complete and stops after
// its search.
test('a digest posts only articles that were found, each once, and fills in covers later', async () => {
  const { feed, run, search, complete, coverImage } = await feedWith([
    QUERIES,
    postsOn('a', 'invented'),
    QUERIES,
    postsOn('a', 'b'),
    QUERIES,
  ])
  expect(await run('digest')).toMatchObject({ topics: '猜的', topicsGuessed: true, digestError: '' })
  expect(search.mock.lastCall?.[0]).toEqual({ objective: '猜的', search_queries: ['猫'] })
  const [first, ...others] = await feed.posts('me')
  expect([first?.source, first?.image, others]).toEqual(['a.example', undefined, []])

  await feed.dismiss('me', String(first?.id))
  coverImage.mockImplementation(async (url) => `${url}cover`)
  await run('digest')
  // The last prompt is the one for writing posts. It leaves out a, which has a post already, even
  // though that was dismissed.
  expect(complete.mock.lastCall?.[1].prompt).not.toContain('a.example')
  expect(await feed.posts('me')).toMatchObject([{ title: 'b', image: 'https://www.b.example/cover' }])
  // Filling in the cover must not bring a dismissed post back.
  expect(await store.get('me', 'digest', String(first?.id))).toMatchObject({
    status: 'dismissed',
    image: 'https://www.a.example/cover',
  })

  await run('digest')
  // The model was asked 2 + 2 + 1 times, and covers were looked up 2 + 2 + 0 times.
  expect([complete.mock.calls.length, coverImage.mock.calls.length]).toEqual([5, 4])
})

test('topics that were guessed are guessed anew each time, and are never shown as the user’s', async () => {
  const { run, complete } = await feedWith([
    '{"topics":"跑步","queries":["跑步"]}',
    postsOn(),
    '{"topics":"养猫","queries":["猫粮"]}',
    postsOn(),
    '{"topics":"","queries":[]}',
  ])
  await run('digest')
  expect(await run('digest')).toMatchObject({ topics: '养猫', topicsGuessed: true })
  // Each run takes two replies, so call 2 is the second run's request for queries. The guess
  // stored by the first run must not appear in it as something the user said.
  expect(complete.mock.calls[2]?.[1].prompt).not.toContain('跑步')
  expect(await run('digest')).toMatchObject({ topics: '', topicsGuessed: false })
})

// An empty list of queries is a valid reply that leaves nothing to search. A list whose items all
// fail to fit is a bad reply, as is one without JSON.
test.each([
  ['{"topics":"","queries":[]}', zhCN.feed.digest.nothingToSearch],
  ['{"queries":[1," "]}', zhCN.feed.badReply],
  ['我不知道', zhCN.feed.badReply],
])('the reply %s fails the digest', async (reply, digestError) => {
  const state = await (await feedWith([reply])).run('digest')
  expect(state).toMatchObject({ digestError, digestTriedAt: expect.any(String) })
  expect(state.digestAt).toBeUndefined()
})

test('while no search succeeds, the model isn’t asked again for what to look for', async () => {
  const { feed, run, idle, complete, search } = await feedWith([
    QUERIES,
    '{"topics":"","queries":["狗粮"]}',
    postsOn('a'),
  ])
  search.mockRejectedValueOnce(new Error('off')).mockRejectedValueOnce(new Error('off'))
  await run('digest')
  expect(await run('digest')).toMatchObject({ topics: '猜的', digestError: 'off' })
  // The second run takes over the plan of the first, since its prompt would be the same, and goes
  // straight to the search.
  expect([complete.mock.calls.length, search.mock.calls.length]).toEqual([1, 2])

  // Setting topics starts a run by itself, hence `idle` and not `run`. The changed prompt makes
  // the kept plan useless, so the model is asked again.
  await feed.setTopics('me', '狗')
  await idle()
  expect(search.mock.lastCall?.[0].search_queries).toEqual(['狗粮'])
})

test('with nothing to look for, the model is asked again once more is known of the user', async () => {
  const facts: (typeof fact)[] = []
  const replies = ['{"topics":"","queries":[]}', QUERIES, postsOn('a')]
  const { run, complete } = await feedWith(replies, { memories: { visibleTo: async () => facts } })
  await run('digest')
  expect(await run('digest')).toMatchObject({ digestError: zhCN.feed.digest.nothingToSearch })
  // The plan is kept even when it has no queries, so the second run fails without a call.
  expect(complete).toHaveBeenCalledOnce()
  // The mock returns this same array, so the next run sees the fact and its prompt differs.
  facts.push(fact)
  expect(await run('digest')).toMatchObject({ digestError: '' })
})

test('topics that are set during a run beat its guess, and one more run follows however often it is asked for', async () => {
  const { feed, run, complete } = await feedWith([])
  // While the model is still answering, topics are set twice and a run is asked for: three
  // requests, but only one more run. The guess is then not written, because the stored topics are
  // no longer those that the run had read.
  complete.mockImplementationOnce(async () => {
    for (const topics of ['狗', ' 鸟 ']) await feed.setTopics('me', topics)
    feed.start('me', 'digest')
    return '{"topics":"猜的","queries":[]}'
  })
  expect(await run('digest')).toMatchObject({ topics: '鸟', topicsGuessed: false })
  expect(complete).toHaveBeenCalledTimes(2)
  expect(complete.mock.lastCall?.[1].prompt).toContain('"鸟"')

  // Clearing the topics starts no run.
  await feed.setTopics('me', ' ')
  expect((await feed.state('me')).digestRunning).toBe(false)
})

test('the digest knows what all classmates may, an idea also what the default one may, and a plan what its own may', async () => {
  const memories = new Memories({ store })
  await memories.keep('me', { content: '在谈收购' })
  await memories.keep('me', { content: '在备孕' }, { scope: 'agent:default', agentId: 'default' })
  await memories.keep('me', { content: '买方是凯斯特' }, { scope: 'agent:lin', agentId: 'lin' })
  const { run, complete, services } = await feedWith([], { memories })
  // Finds the prompt's line of known facts by the one that all may know, and parses it as JSON. A
  // set is compared, so their order doesn't matter.
  const told = () => {
    const facts = complete.mock.lastCall?.[1].prompt.split('\n').find((line) => line.includes('在谈收购'))
    return new Set(JSON.parse(facts ?? ''))
  }
  await run('digest')
  expect(told()).toEqual(new Set(['在谈收购']))
  await run('ideas')
  expect(told()).toEqual(new Set(['在谈收购', '在备孕']))
  const goal = { agentId: 'lin', id: 'g', title: 'g', description: '', category: '', milestones: [], createdAt: '' }
  // No reply is scripted, so the plan fails, but its prompt has been recorded by then.
  await expect(planGoal(services, 'me', { ...goal, status: 'active' })).rejects.toThrow(zhCN.feed.badReply)
  expect(told()).toEqual(new Set(['在谈收购', '买方是凯斯特']))
})

test('what was forgotten since a search failed is not searched for again', async () => {
  const memories = new Memories({ store })
  const { memory } = await memories.keep('me', { content: '养猫' })
  await memories.keep('me', { content: '养狗' })
  const { run, search } = await feedWith([QUERIES, '{"topics":"狗","queries":["狗粮"]}', postsOn('a')], { memories })
  search.mockRejectedValueOnce(new Error('off'))
  await run('digest')
  // Forgetting 养猫 changes the prompt, so the queries kept from the failed search, which came from
  // it, are dropped.
  await memories.remove('me', memory.id)
  await run('digest')
  expect(search.mock.lastCall?.[0]).toEqual({ objective: '狗', search_queries: ['狗粮'] })
})

test('an idea that was dismissed is not proposed again', async () => {
  const reply = (...titles: string[]) =>
    JSON.stringify({ ideas: titles.map((title) => ({ title, reason: 'r', prompt: 'p' })) })
  const { run } = await feedWith([reply('一'), reply('一', '二', '三', '四')])
  await run('ideas')
  await store.query(`update records set data = data || '{"status":"dismissed"}' where kind = 'ideas'`)
  await run('ideas')
  // 一 stays dismissed, and 四 isn't stored either: not every idea of a long reply is kept.
  expect((await store.listByStatus('me', 'ideas', 'new')).map(({ title }) => title).sort()).toEqual(['三', '二'])
})

const fact: KnownMemory = { content: '养猫', enabled: true, kind: 'fact', scope: 'user' }
// A lesson or a disabled memory counts for nothing, and one that only an agent may know counts for
// ideas alone. After a success a kind rests for a day: 23 hours are too few, 25 enough. After a
// failure it is due again sooner: two hours are enough, half an hour isn't.
test.each<[string, Partial<FeedRecord>, (typeof fact)[], string[]]>([
  [
    'nothing is known',
    {},
    [
      { ...fact, kind: 'lesson' },
      { ...fact, enabled: false },
    ],
    [],
  ],
  ['there are only topics', { topics: '猫' }, [], ['digest']],
  ['there is a memory', {}, [fact], ['digest', 'ideas']],
  ['all that is known is a secret', {}, [{ ...fact, scope: 'agent:default' }], ['ideas']],
  ['one succeeded a day ago', { digestAt: hoursAgo(23), ideasAt: hoursAgo(25) }, [fact], ['ideas']],
  [
    'one failed an hour ago',
    {
      digestError: 'x',
      digestAt: hoursAgo(3),
      digestTriedAt: hoursAgo(2),
      ideasError: 'x',
      ideasTriedAt: hoursAgo(0.5),
    },
    [fact],
    ['digest'],
  ],
])('what is due when %s', async (_, record, memories, started) => {
  const { feed } = await feedWith([], { memories: { visibleTo: async () => memories } })
  await writeFeed(store, 'me', record)
  // Replaced so that nothing runs and only the kinds chosen are recorded.
  const start = vi.spyOn(feed, 'start').mockReturnValue()
  await feed.startDue('me')
  expect(start.mock.calls.map(([, kind]) => kind)).toEqual(started)
})
