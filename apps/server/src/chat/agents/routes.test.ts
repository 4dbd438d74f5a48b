/*
 * Sends requests through the mounted agent and main-thread routes and checks the answers together
 * with what is left in the store. `server` builds a fresh room for each test, in which the
 * receiver already has one answered thread, and lets the test override single services. The
 * deletion tests follow an agent through hiding, checks, transaction and release, and then through
 * what can stop it halfway. The main-thread tests call both the route and `mainThread` itself, to
 * show that the two agree on one thread per agent.
 */
import { describe, expect, test, vi } from 'vitest'
import { DEFAULT_AGENT, DEFAULT_OWNER as OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { classroom, RECEIVER } from '../../../test/classmates.ts'
import { captureLog } from '../../../test/log.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { saying, untilStopped } from '../../../test/threads.ts'
import { ClientPool } from '../codex/pool.ts'
import { chatHoldings } from '../holdings.ts'
import { mainThread } from './main-thread.ts'
import { type AgentsRoutesOptions, agentsRoutes, mainThreadRoutes } from './routes.ts'

const LIN = `/api/agents/${RECEIVER}`

/** The receiver has answered once, in the thread "lin-1". */
async function server(options: Partial<AgentsRoutesOptions> = {}) {
  // Tests get this same `holdings` object back from `server`, so a holding they add after the
  // routes are mounted still takes part in a deletion.
  const room = await classroom([untilStopped([])])
  await room.start('在吗', saying('在'), { threadId: 'lin-1', agentId: RECEIVER }).done
  const worker = { runsEnded: async () => true }
  room.holdings.chat = chatHoldings({ ...room, codex: { clients: new ClientPool(() => false) } })
  // With no tasks, ended runs and no commands as defaults, a deletion passes the busy checks
  // unless a test overrides one of them.
  const background = { activity: async () => ({ running: [], waiting: [], done: [] }) }
  // `options` is spread last so that an override wins. It reaches the agents routes only; the
  // main-thread route keeps the room's own services.
  const routes = mainThreadRoutes(room).route(
    '/agents',
    agentsRoutes({ ...room, background, worker, runningCommands: async () => 0, ...options }),
  )
  return { ...room, ...mountRoutes('/api', routes) }
}

test('agents are created, changed, cloned and listed with their last words', async () => {
  const { call } = await server()
  expect(await call('POST', '/api/agents', { name: '小王' })).toMatchObject({ status: 201, body: { persona: '' } })
  expect(await call('PATCH', LIN, { hidden: true })).toMatchObject({ status: 200, body: { hidden: true } })
  expect(await call('POST', `${LIN}/clone`)).toMatchObject({ status: 201, body: { name: '小林（副本）' } })
  // The match also compares the array's length: the two empty objects stand for the new agent and
  // the clone. The receiver was hidden above and is still listed.
  expect((await call('GET', '/api/agents')).body).toMatchObject({
    agents: [{ id: DEFAULT_AGENT, lastMessage: null }, { id: RECEIVER, lastMessage: { text: '在' } }, {}, {}],
  })
})

test('the list does without last words that cannot be read', async () => {
  captureLog()
  // Only the read of last messages fails here. The receiver did say something, so its `null` comes
  // from the failure and not from an empty thread.
  const { call } = await server({ threads: { lastMessages: () => Promise.reject(new Error('down')) } })
  expect((await call('GET', '/api/agents')).body).toMatchObject({ agents: [{}, { lastMessage: null }] })
})

// The body is parsed before the agent is looked up, so the 404 for PATCH needs a body that the
// schema accepts, and `{}` is one. The default agent exists but may not be deleted, hence 409 and
// not 404.
test.each([
  ['POST', '/api/agents', { name: ' ' }, 422],
  ['PATCH', LIN, { id: 'other' }, 422],
  ['PATCH', '/api/agents/nobody', {}, 404],
  ['GET', '/api/agents/nobody/activity', undefined, 404],
  ['DELETE', '/api/agents/nobody', undefined, 404],
  ['DELETE', '/api/agents/default', undefined, 409],
  ['GET', '/api/main-thread?agentId=nobody', undefined, 404],
])('%s %s with %j answers %i', async (method, path, body, status) => {
  expect(await (await server()).call(method, path, body)).toMatchObject({ status })
})

describe('deleting an agent', () => {
  // `done` holds a monitor in every case, so a successful deletion also shows that finished tasks
  // don't block.
  const tasks = (running: string[], waiting: string[]) => ({
    activity: async () => ({
      running: running.map((kind) => ({ kind })),
      waiting: waiting.map((kind) => ({ kind })),
      done: [{ kind: 'monitor' }],
    }),
  })

  test('hides it before the checks, and releases after the commit, again when that has failed', async () => {
    captureLog()
    const seen: unknown[] = []
    const room = await server({
      background: tasks([], []),
      // This is the last of the busy checks, so what it sees of the agent proves that the hiding
      // came before it.
      runningCommands: async () => {
        seen.push(await room.agents.get(OWNER, RECEIVER))
        return 0
      },
    })
    room.holdings.files = {
      removeIn: async () => ['chart'],
      async release({ threadIds }, ids) {
        // `push` returns the new length. The first entry comes from `runningCommands`, so length 2
        // is the first release: it is recorded and then fails, and the second release, at length
        // 3, goes through.
        if (seen.push([threadIds, ids, room.threads.findThread('lin-1')]) === 2) throw new Error('locked')
      },
    }
    // The failed release doesn't fail the request, since the agent is already gone from the
    // database by then.
    expect(await room.call('DELETE', LIN)).toEqual({ status: 200, body: { id: RECEIVER, removed: true } })
    // The first call repeats the failed release. The second must find nothing left to do, or
    // `seen` would have a fourth entry.
    await room.agents.finishRemovals()
    await room.agents.finishRemovals()
    // The `undefined` is the looked-up thread: it was already deleted when the release ran, the
    // first time too.
    const released = [['lin-1'], ['chart'], undefined]
    expect(seen).toEqual([undefined, released, released])
    expect(await room.call('GET', LIN)).toMatchObject({ status: 404 })
  })

  // The monitor row also has a running agent task, to show that the monitor's message takes
  // precedence. The last two rows pass the busy checks and are stopped later, while the threads
  // are being deleted.
  test.each([
    ['a waiting task', { background: tasks([], ['agent']) }, { error: zhCN.agents.busy }],
    ['a monitor', { background: tasks(['agent'], ['monitor']) }, { error: zhCN.agents.busyMonitor }],
    ['a cancelled task’s run', { worker: { runsEnded: async () => false } }, { error: zhCN.agents.busy }],
    ['a command', { runningCommands: async () => 1 }, { error: zhCN.agents.busyCommand }],
    ['a hand-off', {}, { error: zhCN.threads.running, code: 'OV-THREAD-409' }],
    ['a failure in the transaction', {}, { code: expect.stringMatching(/-50\d$/) }],
  ])('leaves all as it was with %s', async (obstacle, options, body) => {
    captureLog()
    const { call, send, stop, contents, holdings } = await server(options)
    if (obstacle.includes('failure')) holdings.broken = { removeIn: () => Promise.reject(new Error('down')) }
    if (obstacle === 'a hand-off') await send()
    expect(await call('DELETE', LIN)).toMatchObject({ body })
    // A refused agent must be visible again, so this fails if the hiding isn't undone.
    expect(await call('GET', LIN)).toMatchObject({ status: 200 })
    expect(await contents('lin-1')).toEqual(['在吗', '在'])
    await stop()
  })
})

describe('the main thread', () => {
  test('is one for each agent, also for first requests at once and after its deletion', async () => {
    const room = await server()
    const ask = async (query: string) => (await room.call('GET', `/api/main-thread${query}`)).body
    // The first three queries all mean the default agent, the empty `agentId` included. Sent
    // together, they compete to make the same thread and must get the same id.
    const answers = await Promise.all(['', '?agentId=', '?agentId=default', `?agentId=${RECEIVER}`].map(ask))
    const own = { threadId: await mainThread(room, OWNER, DEFAULT_AGENT), existing: true }
    const lins = { threadId: await mainThread(room, OWNER, RECEIVER), existing: true }
    expect(answers).toEqual([own, own, own, lins])

    await room.runner.deleteThread(OWNER, lins.threadId)
    // The thread is made again under the id it had before, so an id that a client has kept remains
    // valid.
    expect(await ask(`?agentId=${RECEIVER}`)).toEqual(lins)
    expect(room.threads.getThread(OWNER, lins.threadId)?.agentId).toBe(RECEIVER)
  })

  test('comes back from the archive, for a reminder has nowhere else to go', async () => {
    const room = await server()
    const threadId = await mainThread(room, OWNER, RECEIVER)
    await room.threads.updateThread(OWNER, threadId, { archived: true })
    expect(await mainThread(room, OWNER, RECEIVER)).toBe(threadId)
    expect(room.threads.getThread(OWNER, threadId)?.archived).toBe(false)
  })

  test('is not made for an agent that is being deleted at the same time', async () => {
    const { call, store } = await server()
    // Either request may win. If the thread is made first, the deletion must take it along; if the
    // deletion is first, no thread may be made.
    await Promise.all([call('GET', `/api/main-thread?agentId=${RECEIVER}`), call('DELETE', LIN)])
    expect((await store.query('select from threads where agent_id = $1', [RECEIVER])).rows).toEqual([])
    // The main thread's id is kept in these settings, so an entry left here would point to a
    // deleted thread.
    expect(await store.list(OWNER, 'conversation-settings')).toEqual([])
  })

  test('answers 503 when it cannot be made, and 404 when it is another owner’s', async () => {
    captureLog()
    const { call, threads, store } = await server()
    // It fails once only, so the direct call to `ensureThread` below is the real one.
    vi.spyOn(threads, 'ensureThread').mockRejectedValueOnce(new Error('down'))
    expect(await call('GET', '/api/main-thread')).toMatchObject({ status: 503, body: { code: 'OV-THREAD-503' } })

    await threads.ensureThread({ id: 'theirs', owner: 'stranger', agentId: DEFAULT_AGENT })
    // Points the owner's main-thread setting at a stranger's thread. The route must not hand out
    // that id merely because the setting names it.
    await store.put(OWNER, 'conversation-settings', { id: 'main', threadId: 'theirs' })
    expect(await call('GET', '/api/main-thread')).toMatchObject({ status: 404 })
  })
})
