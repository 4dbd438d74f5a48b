/*
 * Checks what the overview shows of seeded background work, partly through the HTTP routes and
 * partly by calling its methods. Tests set up their own bench, and those about lists fill it
 * through routes or straight into the store, where status and time of change can be chosen freely.
 * The expected lengths follow from the caps in `overview.ts`: 500 listed tasks and twenty finished
 * ones.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { backgroundBench, owner } from '../../../test/background.ts'
import type { Overview } from './overview.ts'

type Snapshot = Awaited<ReturnType<Overview['snapshot']>>

test('a snapshot shows everything, or what is one agent’s; the check-in only that of the default agent', async () => {
  // Away from midnight, but today: the shared engine would keep a timer for a far date after the clock is put back.
  vi.setSystemTime(new Date().setHours(12))
  // Registered before anything can fail, so that the changed clock doesn't last into later tests.
  onTestFinished(() => void vi.useRealTimers())
  const { call, post, alter, agents, notifications } = await backgroundBench()
  const bo = await agents.create(owner, { name: 'Bo' })
  await alter(await post('/tasks', { prompt: 'p' }), { routineId: 'daily-check-in', status: 'succeeded', result: '早' })
  await post('/monitors', { title: 't', url: 'sample://availability', agentId: bo.id })
  await post('/goals', { title: 'g', milestones: ['m'], agentId: bo.id })
  await notifications.notify(owner, { title: 't', body: 'b' })
  await post('/identity', { name: '小墨', tone: 'concise', avatar: 'sky' })
  // Sent without an avatar: the stored 'sky' has to survive while name and tone are replaced.
  await post('/identity', { name: '小萤', tone: 'warm' })

  // Boils a snapshot down to the text of the check-in and the lengths of four lists.
  const seen = async (query: string) => {
    const { checkIn, tasks, monitors, goals, notifications } = (await call<Snapshot>('GET', query)).body
    return [checkIn, ...[tasks, monitors, goals, notifications].map(({ length }) => length)]
  }
  // One task is the check-in. The other is Bo's and came with the monitor or the goal, as no other
  // is posted.
  expect(await seen('')).toEqual(['早', 2, 1, 1, 1])
  expect(await seen('?agentId=default')).toEqual(['早', 1, 0, 0, 1])
  // The notification names no agent, so it counts for the default agent and not for Bo.
  expect(await seen(`?agentId=${bo.id}`)).toEqual([undefined, 1, 1, 1, 0])
  expect((await call('GET', '')).body).toMatchObject({
    identity: { name: '小萤', avatar: 'sky' },
    feed: { topics: '' },
    worker: { running: false },
  })
})

test('what is open is listed however old it is', async () => {
  const { store, overview } = await backgroundBench()
  const finished = { status: 'succeeded', updatedAt: new Date().toISOString() }
  await store.put(owner, 'tasks', { id: 'open', status: 'paused', updatedAt: new Date(0).toISOString() })
  // One more than the cap of 500. All share one `updatedAt` in their data, so only the column
  // `updated_at` can tell them apart.
  await store.query(
    `insert into records (owner, kind, id, data, updated_at)
     select $1, 'tasks', n::text, $2::jsonb || jsonb_build_object('id', n::text), now() + n * interval '1 second'
     from generate_series(1, 501) n`,
    [owner, JSON.stringify(finished)],
  )
  const tasks = await overview.tasks(owner)
  // The 500 latest are 501 down to 2. Task 1 falls out, and 'open' is added at the end, which
  // makes 501 again.
  expect([tasks.length, tasks[0]?.id, tasks.at(-1)?.id]).toEqual([501, '501', 'open'])
})

test('an agent’s activity has its open tasks and its twenty latest finished ones', async () => {
  const { store, overview } = await backgroundBench()
  const add = (id: string, status: string, minute: number, agentId?: string) =>
    store.put(owner, 'tasks', { id, status, agentId, updatedAt: new Date(minute * 60_000).toISOString() })
  // Written with the latest change first, so an order by time of writing would come out reversed.
  // Odd minutes fail: both ways of ending count as finished.
  for (let minute = 25; minute > 0; minute--) await add(`${minute}`, minute % 2 ? 'failed' : 'succeeded', minute)
  await add('newer', 'queued', 2)
  await add('older', 'running', 1)
  await add('watch', 'scheduled', 1)
  await add('theirs', 'paused', 1, 'bo')
  const { running, waiting, done } = await overview.activity(owner, 'default')
  expect([running, waiting].map((tasks) => tasks.map(({ id }) => id))).toEqual([['newer', 'older'], ['watch']])
  // Minutes 25 down to 6.
  expect(done.map(({ id }) => Number(id))).toEqual(Array.from({ length: 20 }, (_, index) => 25 - index))
})

test('an agent’s latest finished tasks are found without sorting all of them', async () => {
  const { store, overview } = await backgroundBench()
  const asked = vi.spyOn(store, 'query')
  await overview.activity(owner, 'default')
  // The statement is taken from the real call, so the plan is that of the query in use and not of
  // a copy.
  const [sql, params] = asked.mock.calls.find(([sql]) => sql.includes('updatedAt')) ?? []
  asked.mockRestore()
  const { rows: plan } = await store.transaction(async (query) => {
    // With so few tasks sorting would be cheapest.
    await query('set local enable_sort = off')
    // The setting doesn't forbid sorting, it only makes it look very dear. A sort that is still in
    // the plan means that no index gives the order. It holds until the transaction ends, so
    // `explain` must run in the same one.
    return query(`explain ${sql}`, params)
  })
  expect(JSON.stringify(plan)).not.toContain('Sort')
})

test('a notification is marked as read', async () => {
  const { call, notifications, notified } = await backgroundBench()
  await notifications.notify(owner, { title: 't', body: 'b' })
  await call('POST', `/notifications/${(await notified())[0]?.id}/read`)
  expect((await call('GET', '/notifications')).body).toMatchObject([{ read: true }])
  expect((await call('POST', '/notifications/none/read')).status).toBe(404)
})
