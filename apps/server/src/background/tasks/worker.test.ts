/*
 * Drives a `TaskWorker` against a store that is emptied before each test. Tasks are put straight
 * into it, a fake runner takes the place of the real work, and the outcome is read back from the
 * task, run and event records. A tick lasts until the runs it has begun are over, so tests whose
 * runner hangs start it with `void` and wait for the number of calls instead. Time is mostly moved
 * through the injected `now`, not by waiting.
 */
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { commandProposal, testActions } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { LostLeaseError, type TaskRunner } from './run.ts'
import { TASKS, type Task } from './types.ts'
import { TaskWorker, type TaskWorkerOptions } from './worker.ts'

const PAST = '2020-01-01T00:00:00.000Z'
const FUTURE = '2999-01-01T00:00:00.000Z'
/**
 * A limit for slow machines, not a delay: each wait ends as soon as its condition holds.
 */
const PATIENCE = { timeout: 120_000 }

let store: Store
beforeEach(async () => {
  store = await emptyStore()
})

/**
 * Stores just the members that the worker needs. Without an `agentId` the tasks all belong to the
 * default agent and share its limit of concurrent runs.
 */
const add = (id: string, task: Partial<Task> = {}, owner = 'me') =>
  store.put(owner, TASKS, { id, status: 'queued', attempts: 0, leaseId: null, leaseUntil: null, ...task })
const stored = (id: string) => store.get('me', TASKS, id)
const runStatuses = async () => (await store.list('me', 'runs')).map(({ status }) => status).sort()
const succeed: TaskRunner = async () => ({ status: 'succeeded' })

/**
 * The signal may have been aborted before the runner is called, and `once` would then wait for an
 * event that has passed. The error stands for whatever a real run throws when it is cut off.
 */
const untilAborted: TaskRunner = async (_owner, _task, { signal }) => {
  if (!signal.aborted) await once(signal, 'abort')
  throw new Error('cut off')
}

/**
 * Builds a worker that shares its database unless `options` say otherwise. `settled` is replaced
 * by a spy, so nothing that would follow from a finished task happens here.
 */
function workerWith(run: TaskRunner, options: Partial<TaskWorkerOptions> = {}) {
  const execute = vi.fn(run)
  const settled = vi.fn<TaskWorkerOptions['settled']>(async () => {})
  const { actions } = testActions(store)
  const worker = new TaskWorker({ store, actions, execute, settled, sharesDatabase: true, ...options })
  // Also runs when the test fails, so that hanging runs are aborted and don't reach into the next
  // test.
  onTestFinished(() => worker.stop())
  const ran = () => execute.mock.calls.map(([, { id }]) => id).sort()
  // Counts the runs begun, not those ended. The count must match exactly: if more begin than
  // expected, the wait runs into its timeout and the test fails.
  const begun = (count = 1) => vi.waitUntil(() => execute.mock.calls.length === count, PATIENCE)
  return { worker, execute, settled, ran, begun }
}

test('runs what is due, and nothing else', async () => {
  const { actions } = testActions(store)
  const open = await actions.propose('me', commandProposal)
  const overdue = await actions.propose('me', commandProposal)
  await store.put('me', 'actions', { id: overdue.id, expiresAt: PAST })
  // The name tells what is expected: an id that starts with "due" must run in the one tick. In the
  // two cases of a clock that was ahead, `updatedAt` lies in the future as well, which shows that
  // the time beside it can't be relied on. `later` and `held` have the same future times without
  // that sign, and are left alone.
  const tasks: Record<string, Partial<Task>> = {
    'due: gone': { status: 'waiting_approval', actionId: 'deleted' },
    'due: expired': { status: 'waiting_approval', actionId: overdue.id },
    'due: queued': {},
    'due: scheduled': { status: 'scheduled', nextRunAt: PAST },
    'due: scheduled by a clock that was ahead': { status: 'scheduled', nextRunAt: FUTURE, updatedAt: FUTURE },
    'due: stalled': { status: 'running', leaseId: 'old', leaseUntil: PAST },
    'due: held by a clock that was ahead': {
      ...{ status: 'running', leaseId: 'old' },
      ...{ leaseUntil: FUTURE, updatedAt: FUTURE },
    },
    held: { status: 'running', leaseId: 'other', leaseUntil: FUTURE },
    later: { status: 'scheduled', nextRunAt: FUTURE },
    timeless: { status: 'scheduled' },
    reviewed: { status: 'waiting_approval', actionId: open.id },
    asking: { status: 'waiting_input' },
  }
  // Each task gets an agent of its own, or the limit for one agent would hold back some that are
  // due.
  for (const [id, task] of Object.entries(tasks)) await add(id, { ...task, agentId: id })

  const { worker, ran } = workerWith(succeed)
  await worker.tick()
  expect(ran()).toEqual(
    Object.keys(tasks)
      .filter((id) => id.startsWith('due'))
      .sort(),
  )
  expect(await stored('due: stalled')).toMatchObject({ status: 'succeeded', attempts: 1, leaseId: null })
  expect(await store.get('me', 'actions', overdue.id)).toMatchObject({ status: 'expired' })
})

test('an agent runs two tasks at a time, and holds up neither its reminders nor anybody else', async () => {
  for (const id of ['a', 'b', 'c']) await add(id)
  const { worker, ran, begun } = workerWith(untilAborted)
  void worker.tick()
  await begun(2)
  await add('of another agent', { agentId: 'bo' })
  await add('of another owner', {}, 'you')
  for (const number of [1, 2, 3, 4, 5]) await add(`reminder ${number}`, { routineId: 'r' })
  void worker.tick()
  // Two of the three plain tasks, one of the other agent, one of the other owner and four of the
  // five reminders make eight. Reminders have a limit of their own, so the two hanging tasks take
  // no place from them.
  await begun(8)
  // The plain tasks are the ones with ids of one letter: the third still waits after the second
  // tick.
  expect(ran().filter((id) => id.length === 1)).toHaveLength(2)
})

test('reminders pass by long reports, of which only so many go on at once', async () => {
  for (let number = 0; number < 12; number++) {
    for (const agentId of ['ann', 'bo']) await add(`${agentId} ${number}`, { agentId, routineId: 'r' })
  }
  let time = Date.now()
  const { worker, execute, begun } = workerWith(untilAborted, { now: () => time })
  void worker.tick()
  // Four reminders for each of the two agents.
  await begun(8)
  time += 19_000
  // Can be awaited although the runner hangs, because this tick begins nothing: after 19 seconds
  // the eight runs still take up their places.
  await worker.tick()
  expect(execute).toHaveBeenCalledTimes(8)
  // At 20 seconds the first eight count as long and make room for four more. Another 20 seconds
  // later nothing is added, so twelve is the most for these two agents. The reminder of a third
  // agent still starts, which shows that the ceiling isn't one for the whole worker.
  time += 1000
  void worker.tick()
  await begun(12)
  time += 20_000
  await worker.tick()
  expect(execute).toHaveBeenCalledTimes(12)
  await add('of another agent', { agentId: 'cy', routineId: 'r' })
  void worker.tick()
  await begun(13)
})

test('of two workers one runs the task, also when the other claims after that run has ended', async () => {
  await add('watch', { status: 'scheduled', nextRunAt: PAST })
  const reschedule: TaskRunner = async () => ({ status: 'scheduled', nextRunAt: FUTURE })
  const [quick, slow] = [workerWith(reschedule), workerWith(reschedule)]
  const scan = store.scanByStatus.bind(store)
  // Lets the slow worker hold an old list: before it sees the result of its scan, the quick one
  // claims the task, runs it and schedules it again. Status and lease then look just as they did
  // in that list, so a claim that compared only these two would run the task a second time.
  vi.spyOn(store, 'scanByStatus').mockImplementationOnce(async (kind, statuses) => {
    const seen = await scan(kind, statuses)
    await quick.worker.tick()
    return seen
  })
  await slow.worker.tick()
  expect([quick.ran(), slow.ran()]).toEqual([['watch'], []])
  expect(slow.settled).not.toHaveBeenCalled()
})

test('a run whose lease has been taken over can no longer write', async () => {
  await add('t')
  // By the heir's clock, 61 seconds ahead, the lease of the first run has expired, so its tick
  // takes the task over while that run is still going on.
  const heir = workerWith(async () => ({ status: 'succeeded', result: 'heir' }), { now: () => Date.now() + 61_000 })
  const { worker } = workerWith(async (_owner, _task, context) => {
    await heir.worker.tick()
    await expect(context.guard()).rejects.toThrow(LostLeaseError)
    await expect(context.event('step', 'late')).rejects.toThrow(LostLeaseError)
    // The outcome of the first run comes too late and is dropped: the stored result stays that of
    // the heir, and no event of the late run reaches the timeline.
    return { status: 'succeeded', result: 'late' }
  })
  await worker.tick()
  expect(await stored('t')).toMatchObject({ result: 'heir', attempts: 2 })
  expect(await runStatuses()).toEqual(['failed', 'succeeded'])
  expect(await store.list('me', 'run-events')).toEqual([])
})

test('the lease is renewed, and a pause through another server aborts the run', async () => {
  await add('t')
  const { worker, execute, settled, begun } = workerWith(untilAborted, { leaseMs: 60 })
  const tick = worker.tick()
  await begun()
  // The runner was given the task as claimed. Once the stored `leaseUntil` differs from that copy,
  // the lease has been renewed at least once.
  await vi.waitUntil(async () => (await stored('t'))?.leaseUntil !== execute.mock.lastCall?.[1].leaseUntil, PATIENCE)
  // Written past the worker, as another server would do it, without a call of `abort`. The worker
  // has to find out from the record that its lease is gone.
  await store.compareAndSwap('me', TASKS, 't', {}, { status: 'paused', leaseId: null })
  await tick
  expect(await runStatuses()).toEqual(['interrupted'])
  // The runner throws when it is aborted, yet the task is settled as paused and not as failed.
  expect(settled.mock.calls).toMatchObject([['me', { status: 'paused' }]])
})

test('a failure is stored without its secrets, and not tried again', async () => {
  const log = captureLog()
  await add('t')
  const { worker, ran, settled } = workerWith(() =>
    Promise.reject(new Error('Bearer abcdefghijklmnopqrstuvwxyz refused')),
  )
  await worker.tick()
  // A second tick would pick the task up again if a failure left it due.
  await worker.tick()
  expect(ran()).toEqual(['t'])
  const error = '[redacted] refused'
  expect(settled.mock.calls).toMatchObject([['me', { status: 'failed', error, leaseId: null }]])
  expect(await store.list('me', 'run-events')).toMatchObject([{ kind: 'error', detail: error }])
  expect(log.lines()).toMatchObject([{ message: 'task failed', taskId: 't' }])
})

describe('a computer that sleeps', () => {
  // `advance` makes the clock jump without real time passing, which is how a computer's sleep
  // looks to the worker.
  function clock() {
    let time = Date.now()
    const advance = (ms: number) => {
      time += ms
    }
    return { now: () => time, advance }
  }

  // The network error may come right after waking, or once a renewal has stored a new
  // `leaseUntil`. In the second case the lease looks valid again, and the worker must still know
  // that the run was cut off.
  test.each([
    ['before', async () => {}],
    [
      'after',
      ({ leaseUntil }: Task) => vi.waitUntil(async () => (await stored('t'))?.leaseUntil !== leaseUntil, PATIENCE),
    ],
  ])('a run that it cuts off begins again, also when it fails %s the lease is renewed', async (_, fails) => {
    captureLog()
    const { now, advance } = clock()
    await add('t')
    const { worker } = workerWith(
      async (_owner, task) => {
        // Just the first run is slept through, for ten minutes. The second throws the same error
        // with no jump of the clock, so it counts as a real failure.
        if (task.attempts === 1) {
          advance(600_000)
          await fails(task)
        }
        throw new Error('read ECONNRESET')
      },
      { now, leaseMs: 300 },
    )
    await worker.tick()
    // Begins nothing: the task is scheduled for later, and its attempts stay at 1 until the clock
    // has moved on by 15 seconds.
    await worker.tick()
    expect(await stored('t')).toMatchObject({ status: 'scheduled', attempts: 1 })
    advance(15_000)
    await worker.tick()
    expect(await stored('t')).toMatchObject({ status: 'failed', error: 'read ECONNRESET' })
    expect(await runStatuses()).toEqual(['failed', 'interrupted'])
  })

  test('begins nothing before its network is back', async () => {
    const { now, advance } = clock()
    const { worker, execute, begun } = workerWith(succeed, { now, pollMs: 5 })
    worker.start()
    advance(600_000)
    await add('t')
    const onceBack = vi.fn()
    const waiting = worker.networkIsBack(new AbortController().signal).then(onceBack)
    // Forty times the poll interval, so the worker has had many chances to begin. That nothing ran
    // is due to the wait for the network.
    await sleep(200)
    expect([execute.mock.calls, onceBack.mock.calls]).toEqual([[], []])
    advance(15_000)
    await begun()
    await waiting
  })
})

test('a stop puts running tasks back into the queue, also one whose claim is under way', async () => {
  await add('running')
  const { worker, ran, begun } = workerWith(untilAborted)
  void worker.tick()
  await begun()
  await add('claimed')
  const stopped = Promise.withResolvers<void>()
  const swap = store.compareAndSwap.bind(store)
  // Stops the worker at the narrowest point: the claim is in the database, but the worker hasn't
  // heard of it. The stop isn't awaited in here, since it may itself wait for this claim.
  // `resolve` takes on its promise, so `stopped.promise` ends when the stop does.
  vi.spyOn(store, 'compareAndSwap').mockImplementationOnce(async (...args) => {
    const claimed = await swap(...args)
    stopped.resolve(worker.stop())
    return claimed
  })
  void worker.tick()
  await stopped.promise
  // The claimed task was never handed to the runner, and still its lease has to be given back.
  expect(ran()).toEqual(['running'])
  for (const id of ['running', 'claimed']) expect(await stored(id)).toMatchObject({ status: 'queued', leaseId: null })
})

test('a started worker is seen by other servers, and takes new work without waiting for its poll', async () => {
  // With a poll once an hour, whatever begins after the start must come from `wake`.
  const { worker, begun } = workerWith(succeed, { pollMs: 3_600_000 })
  const other = workerWith(succeed).worker
  expect(await other.status()).toEqual({ running: false })
  worker.start()
  await vi.waitUntil(async () => (await other.status()).running, PATIENCE)
  for (const id of ['a', 'b', 'c']) await add(id)
  worker.wake()
  // All three belong to one agent, which runs two at a time. So the third has to follow when a
  // place becomes free, again without a poll.
  await begun(3)
})

test('a worker that has the database to itself writes nothing while it idles, and is still seen running', async () => {
  await store.put('system', 'worker-status', { id: 'tasks', lastTickAt: PAST })
  // The worker's clock and the stored tick lie far apart, so the two can be told from each other:
  // `FUTURE` in the status must come from the worker itself, and `PAST` still in the record at the
  // end shows that neither start nor stop wrote to it.
  const { worker } = workerWith(succeed, { sharesDatabase: false, now: () => Date.parse(FUTURE) })
  worker.start()
  expect(await worker.status()).toEqual({ running: true, lastTickAt: FUTURE })
  await worker.stop()
  expect(await worker.status()).toMatchObject({ running: false })
  expect(await store.get('system', 'worker-status', 'tasks')).toMatchObject({ lastTickAt: PAST })
})
