/*
 * These tests drive `connectionResumes` against the store, threads and runner that `serverTurns`
 * supplies. Each puts connection cards straight into the store, has them picked up through
 * `start()` or `flush()`, and reads `resumed` back from the record. What reached the agent is
 * checked through `inputs()`, and what reached a task through the `resumeTask` mock. Several hold
 * a promise open to keep a thread or turn in the middle of its work, so the order of putting,
 * flushing and releasing is what they test.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { connectionResume } from '#chat/triggers/connection-turns.ts'
import type { Store } from '#core/db/store.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { CHAT_TURN } from '../../../../test/connections.ts'
import { captureLog } from '../../../../test/log.ts'
import { serverTurns } from '../../../../test/server-turns.ts'
import { saying } from '../../../../test/threads.ts'
import { connectionResumes } from './resumes.ts'
import { CONNECTION_CARDS, type ConnectionCard } from './types.ts'

async function setUp(earlier?: Store) {
  const server = await serverTurns(earlier)
  const { store, threads, runner } = server
  await threads.ensureThread({ id: 't', owner, agentId: CHAT_TURN.agentId })
  const resumeTask = vi.fn(async () => true)
  // Announces nothing, so putting a card starts no pass by itself: a test has to call `flush()` or
  // `start()`.
  const connections = { onChanged() {} }
  const resume = connectionResume(server.services)
  const resumes = connectionResumes({ store, connections, threads, runner, resume, resumeTask })
  onTestFinished(() => resumes.stop())

  const card = (change: Partial<ConnectionCard> = {}) => {
    const stamps = { createdAt: '', expiresAt: '' }
    const connected = { ...CHAT_TURN, ...stamps, id: 'c', phase: 'p', services: ['amap'], reason: '', resumed: false }
    // `change` is spread last so that it can override the state too. Without an `id` in it, a
    // second call writes to the same record `c`.
    return store.put(owner, CONNECTION_CARDS, { ...connected, state: 'connected', ...change })
  }
  // A card that isn't there gives `undefined`, so expecting `false` also proves that the record
  // exists.
  const resumed = async (id = 'c') => (await store.get(owner, CONNECTION_CARDS, id))?.resumed
  return { ...server, resumes, resumeTask, card, resumed }
}

test('a card waits for its busy thread, and is resumed once', async () => {
  const { runner, resumes, card, resumed, inputs, quiet } = await setUp()
  const reply = Promise.withResolvers<void>()
  const input = { threadId: 't', messages: [], tools: [], context: [], state: {}, forwardedProps: {} }
  // This turn stays open until `reply` resolves, which keeps thread `t` busy during the first
  // flush.
  runner.run({
    owner,
    agentId: CHAT_TURN.agentId,
    input,
    agent: { run: (...turn) => reply.promise.then(() => saying('稍等').run(...turn)) },
  })
  await card()
  resumes.start()
  await resumes.flush()
  expect(await resumed()).toBe(false)

  reply.resolve()
  // Polled, since no call here asks for the resumption: it follows from the thread becoming free.
  await expect.poll(() => resumed()).toBe(true)
  await quiet()
  // A second pass over the same card. It is marked resumed by now, so `isDue` drops it and
  // `inputs()` still holds a single turn.
  await resumes.flush()
  expect(inputs()).toMatchObject([{ forwardedProps: { trigger: 'resume' } }])
})

test('a long resumed turn holds up no other work', async () => {
  const { threads, resumes, card, resumed, resumeTask, answer, inputs, quiet } = await setUp()
  await threads.ensureThread({ id: 'u', owner, agentId: CHAT_TURN.agentId })
  const end = Promise.withResolvers<void>()
  // Only the first turn hangs; the next one gets the usual answer.
  answer.mockImplementationOnce(() => end.promise)
  await card()
  await card({ id: 'other', threadId: 'u' })
  await card({ id: 'of a task', taskId: 'k' })
  // This returns although the first turn is still open, because the claim calls `begun()` as the
  // turn starts. If flushing waited for the turn's end, the test would hang here.
  await resumes.flush()
  expect([await resumed(), await resumed('other'), await resumed('of a task')]).toEqual([true, true, true])
  // Two chat cards make two agent inputs; the card with a `taskId` goes to `resumeTask` instead.
  expect([resumeTask.mock.calls.length, inputs().length]).toEqual([1, 2])
  end.resolve()
  await quiet()
})

test('a card whose thread is held by a message being appended is resumed after it', async () => {
  const { runner, resumes, card, resumed } = await setUp()
  const stored = Promise.withResolvers<void>()
  runner.showWith((_owner, _threadId, messages) => stored.promise.then(() => messages))
  // Not awaited: it can't finish before `stored` resolves, and until then it holds the thread.
  void runner.appendAssistantMessage(owner, 't', '最后画面')
  await card()
  resumes.start()
  await resumes.flush()
  expect(await resumed()).toBe(false)

  stored.resolve()
  await expect.poll(() => resumed()).toBe(true)
})

test('a card lets a turn that a restart cut off go first', async () => {
  const killed = await setUp()
  await killed.cutOff(undefined, [], { forwardedProps: { trigger: 'result', taskIds: ['k'] } })
  // The second set-up gets the first one's store, and with it the record of the turn that was cut
  // off.
  const { runner, resumes, card, resumed, start } = await setUp(killed.store)
  await card()
  resumes.start()
  await resumes.flush()
  expect(runner.unfinishedTurns()).toMatchObject([{ taskIds: ['k'] }])

  await start(undefined, saying('好'), { forwardedProps: { trigger: 'resume', taskIds: ['k'] } }).done
  await expect.poll(() => resumed()).toBe(true)
})

// In each case `resumeChat` finds no usable thread: it is missing, archived, or belongs to another
// agent. The card is still marked resumed, or every later pass would pick it up again.
test.each([{ threadId: 'gone' }, { threadId: 'archived' }, { agentId: 'another' }])(
  'with %j there is nothing to resume',
  async (change) => {
    const { threads, resumes, card, resumed, inputs } = await setUp()
    await threads.ensureThread({ id: 'archived', owner, agentId: CHAT_TURN.agentId })
    await threads.updateThread(owner, 'archived', { archived: true })
    await card(change)
    await resumes.flush()
    expect([await resumed(), inputs()]).toEqual([true, []])
  },
)

test.each([{ state: 'cancelled' }, { phase: 'new' }] as const)(
  'a card that became %j at the last moment starts no agent',
  async (change) => {
    captureLog()
    const { resumes, card, resumed, inputs, holdNextTurn } = await setUp()
    await card()
    // Has to be set before the flush starts, and `pass` may only be awaited after `release()`, or
    // both would wait for each other.
    const held = holdNextTurn()
    const pass = resumes.flush()
    const release = await held
    // Lands after `resumeChat` has read the card and before the claim. The swap expects state
    // `connected` and phase `p`, so either change makes `markResumed` answer `false`, and the
    // claim throws.
    await card(change)
    release()
    await pass
    expect([await resumed(), inputs()]).toEqual([false, []])
  },
)

test("a task's card is kept until the task has taken it, and one that fails holds up no other", async () => {
  captureLog()
  const { resumes, card, resumed, resumeTask } = await setUp()
  await card({ id: 'failing', taskId: 'a' })
  await card({ taskId: 'b' })
  // The first call rejects and the second answers `false`; later calls fall back to the `true`
  // from `setUp`. So both cards stay due after one pass and are done after the next.
  resumeTask.mockRejectedValueOnce(new Error('no')).mockResolvedValueOnce(false)
  await resumes.flush()
  expect([await resumed('failing'), await resumed(), resumeTask.mock.calls.length]).toEqual([false, false, 2])
  await resumes.flush()
  expect([await resumed('failing'), await resumed()]).toEqual([true, true])
})
