/*
 * Puts ChatApprovals and ChatResume on one store and follows an action from its proposal in a
 * turn, through the decision, to the run that continues the chat. A settled action reaches
 * `notify`; it is only remembered until `boot()` or `approvals.start()`, so tests can settle
 * actions beforehand. `reasons()` lists the agent runs the server began itself: a list of action
 * ids for a continuation, otherwise the trigger, such as 'owed' or 'resume'. Turns begun with
 * `start` bring their own script and don't appear there. Tests wait with `quiet()` before they
 * look.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal, testActions } from '../../../test/actions.ts'
import { captureLog } from '../../../test/log.ts'
import { serverTurns } from '../../../test/server-turns.ts'
import { saying, scripted, text, toolCall } from '../../../test/threads.ts'
import type { ActionOrigin } from '../actions/service.ts'
import { ACTIONS, type ActionRecord } from '../actions/types.ts'
import { ChatApprovals } from './approvals.ts'
import { ChatResume } from './resume.ts'
import { approvalResume, turnContinuation } from './server-turns.ts'

/**
 * Given the store of an earlier server, this plays a restart: the pending chats of ChatApprovals
 * live in memory, so the new one has to find them again by its first scan.
 */
async function server(store?: Store) {
  const turns = await serverTurns(store)
  const { services } = turns
  const resume = approvalResume(services)
  const approvals = new ChatApprovals({ ...services, store: turns.store, resume })
  const chatResume = new ChatResume({ ...services, store: turns.store, continueTurn: turnContinuation(services) })
  const { actions, execute } = testActions(turns.store, { settled: (...settled) => approvals.notify(...settled) })
  // Registered for each server a test makes, and run after a failed assertion too, so that none
  // goes on continuing chats once its test is over.
  onTestFinished(async () => {
    chatResume.stop()
    await approvals.stop()
  })

  // `origin` is spread last and so replaces the default: `{ chat: undefined }` proposes without a
  // chat, while `{ taskId }` keeps the chat and adds the task.
  const propose = (origin: ActionOrigin = {}) =>
    actions.propose(owner, commandProposal, { chat: { threadId: 't', runId: 'r' }, ...origin })
  /** A whole turn that leaves a card behind. */
  async function proposeInTurn(threadId = 't') {
    // The thread has to be there before the action. An action dated before its thread counts as
    // left over from a deleted one, and would be given up instead of continued.
    await turns.threads.ensureThread({ id: threadId, owner, agentId: 'default' })
    const action = await propose({ chat: { threadId, runId: 'r' } })
    const waiting = toolCall(action.id, { result: { actionId: action.id, status: 'awaiting_review' } })
    await turns.start(`do ${action.id}`, scripted([...waiting, ...text('等你确认')]), { threadId }).done
    return action
  }
  return {
    ...turns,
    approvals,
    actions,
    execute,
    propose,
    proposeInTurn,
    boot() {
      approvals.start()
      chatResume.start()
    },
    decide: ({ id, hash }: ActionRecord, decision: 'approve' | 'deny' = 'approve') =>
      actions.decide(owner, id, hash, decision),
    stored: ({ id }: ActionRecord) => turns.store.get(owner, ACTIONS, id),
    /** Why the agent was run, turn by turn. */
    reasons: () => turns.inputs().map(({ forwardedProps }) => forwardedProps.approvalIds ?? forwardedProps.trigger),
  }
}

type Server = Awaited<ReturnType<typeof server>>

/**
 * The quoted path occurs in the update of `#mark` but not in the scan for owed actions, which
 * reads the field with `->>`. If that update is reworded, this must follow, or `replaceMark`
 * replaces nothing.
 */
const isMark = (sql: string) => sql.includes("'{chat,continuedAt}'")

/** Puts `instead` in the place of the statement that marks actions as continued. Answers the way back. */
function replaceMark(store: Store, instead: () => Promise<never>) {
  // Taken before the spy is in place, because `store.query` is the mock afterwards and would call
  // itself without end.
  const { query } = store
  const spy = vi
    .spyOn(store, 'query')
    .mockImplementation((sql, params) => (isMark(sql) ? instead() : query(sql, params)))
  return () => spy.mockRestore()
}

test('a decision continues the chat once: the agent sees the receipt, and the user hears of the answer', async () => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  let markSeenByAgent: unknown
  // Reads the record from inside the agent's run, since a check after the run couldn't tell
  // whether the mark came before the agent or after it.
  s.answer.mockImplementationOnce(async (input, run) => {
    markSeenByAgent = (await s.stored(action))?.chat?.continuedAt
    await saying('买好了').run(input, run)
  })
  // The same decision twice at once, as from a double click. It may lead to one run only.
  await Promise.all([s.decide(action), s.decide(action)])
  await s.quiet()

  expect(s.reasons()).toEqual([[action.id]])
  const [input] = s.inputs()
  // The turn that proposed the action stored 'awaiting_review' as the tool result. The agent must
  // now find the outcome in its place.
  expect(input?.messages.find(({ role }) => role === 'tool')?.content).toContain('"result":"done"')
  expect(input?.context.map(({ value }) => JSON.parse(value))).toEqual([[{ actionId: action.id, status: 'succeeded' }]])
  expect(markSeenByAgent).toEqual(expect.any(String))
  expect(await s.stored(action)).toMatchObject({
    continuationStatus: 'succeeded',
    chat: { continuedAt: markSeenByAgent },
  })
  const messageId = (await s.threads.messages(owner, 't')).at(-1)?.id
  expect(s.announced).toMatchObject([{ threadId: 't', messageId, taskIds: [] }])
  expect(s.services.notifier.notify.mock.calls).toMatchObject([[owner, { body: '买好了', messageId }]])
})

test('what settles during a reply is continued by one turn after it, and holds up no other thread', async () => {
  const s = await server()
  s.boot()
  const [first, second, elsewhere] = [await s.proposeInTurn(), await s.proposeInTurn(), await s.proposeInTurn('u')]
  const reply = Promise.withResolvers<void>()
  // Not awaited: the reply keeps thread 't' taken until `reply` resolves, while 'u' stays free.
  s.start(
    'meanwhile',
    scripted(text('嗯'), () => reply.promise),
  )
  await s.decide(first)
  // A denial is an outcome like any other, so the agent hears of it as well.
  await s.decide(second, 'deny')
  await s.decide(elsewhere)
  await s.quiet('u')
  expect(s.reasons()).toEqual([[elsewhere.id]])

  reply.resolve()
  await s.quiet()
  // Both ids travel in one turn, in the order in which they settled: `#stillOwed` sorts by the
  // order of insertion into the chat's set.
  expect(s.reasons()).toEqual([[elsewhere.id], [first.id, second.id]])
})

test('a thread that is held by something other than a turn is continued when that lets go', async () => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  const shown = Promise.withResolvers<void>()
  // Keeps the appended message from being finished, and the thread with it. The later wake-up has
  // to come from the release of the thread, not from a turn that the user began.
  s.runner.showWith((_owner, _threadId, messages) => shown.promise.then(() => messages))
  void s.runner.appendAssistantMessage(owner, 't', '提醒')
  await s.decide(action)
  // Lets an attempt pass first. Without it the empty list below could merely mean that nothing had
  // been tried yet.
  await s.approvals.flush()
  expect(s.reasons()).toEqual([])

  shown.resolve()
  await s.quiet()
  expect(s.reasons()).toEqual([[action.id]])
})

test.each([
  ['the owed turn', (id: string) => ['owed', [id]]],
  ['the continuation', (id: string) => [[id]]],
])('when %s wins the race for the thread, the approval is continued exactly once', async (winner, expected) => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  const end = Promise.withResolvers<void>()
  // A turn that ends on a tool result without any text leaves the thread owing an answer, so an
  // owed turn and the continuation both want the thread as soon as this one ends.
  s.start(
    'look',
    scripted(toolCall('c', { result: 'seen' }), () => end.promise),
  )
  await s.decide(action)
  await s.approvals.flush()

  // The owed turn reads nothing before it builds its agent, so it arrives first.
  const arrivals = Promise.all([s.holdNextTurn(), s.holdNextTurn()])
  // Both holds are in place before the thread is freed, so neither turn can slip past.
  end.resolve()
  const [owed, continuation] = await arrivals
  const [first, second] = winner === 'the owed turn' ? [owed, continuation] : [continuation, owed]
  // The loser is let go only once the winner's agent is running, so it is sure to find the thread
  // taken. The round trip to the store gives it time to do so before the winner ends.
  s.answer.mockImplementationOnce(async (input, run) => {
    second()
    await s.store.query('select')
    await saying('好了').run(input, run)
  })
  first()
  await s.quiet()
  // If the owed turn wins, the continuation follows it. If the continuation wins, its answer also
  // settles what was owed, and no 'owed' run appears.
  expect(s.reasons()).toEqual(expected(action.id))
})

test('the first scan continues what earlier processes left owed, and nothing else', async () => {
  const before = await server()
  before.boot()
  const continued = await before.proposeInTurn()
  await before.decide(continued)
  await before.quiet()
  // From here on decisions reach the store but are continued by nobody, as if they had been made
  // just before the process ended.
  await before.approvals.stop()

  const [approved, expired, interrupted] = [await before.propose(), await before.propose(), await before.propose()]
  await before.decide(approved)
  // Written past the action service, so `notify` never hears of it and only the scan can find it.
  // The explicit null counts as unset, because `->>` turns a JSON null into an SQL null.
  await before.store.compareAndSwap(
    owner,
    ACTIONS,
    expired.id,
    {},
    { status: 'expired', chat: { threadId: 't', runId: 'r', continuedAt: null } },
  )
  // Caught in the middle of its execution. `recoverInterruptedActions` below settles it, and that
  // makes it owed.
  await before.store.compareAndSwap(owner, ACTIONS, interrupted.id, {}, { status: 'executing' })
  // None of the next four is owed: one still waits for its decision, one is withdrawn, one belongs
  // to a task, which its own worker wakes, and one has no chat.
  await before.propose()
  await before.actions.withdraw(owner, (await before.propose()).id, 't')
  await before.decide(await before.propose({ taskId: 'task' }), 'deny')
  await before.decide(await before.propose({ chat: undefined }))
  await before.store.recoverInterruptedActions()

  // Two restarts in a row: the first continues all three actions in a single turn, the second
  // finds them marked and runs nothing. Ids are sorted because only the set matters here.
  for (const expected of [[[approved.id, expired.id, interrupted.id].sort()], []]) {
    const after = await server(before.store)
    after.boot()
    await after.quiet()
    expect(after.inputs().map(({ forwardedProps }) => forwardedProps.approvalIds?.toSorted())).toEqual(expected)
  }
})

// Each row installs the point of death and answers how to remove it. Only the replaced mark needs
// removing, because it sits on the store that is handed to the next server.
test.each<[string, (s: Server, killed: () => Promise<never>) => () => void]>([
  [
    'before its first draft',
    (s, killed) => {
      vi.spyOn(s.threads.runs, 'writeDraft').mockImplementation(killed)
      return () => {}
    },
  ],
  ['between its first draft and the mark', (s, killed) => replaceMark(s.store, killed)],
  [
    'just after the mark',
    (s, killed) => {
      s.answer.mockImplementation(killed)
      return () => {}
    },
  ],
])('a continuation killed %s is taken up by exactly one turn', async (_, killAt) => {
  const before = await server()
  before.boot()
  const action = await before.proposeInTurn()
  const dead = Promise.withResolvers<void>()
  // The call never returns, as in a killed process. A rejection would instead set off the error
  // handling, which a dead process doesn't get to run.
  const repair = killAt(before, () => new Promise(() => dead.resolve()))
  await before.decide(action)
  await dead.promise
  repair()

  const after = await server(before.store)
  after.boot()
  await after.quiet()
  // The cut-off turn is resumed and no continuation joins it. Where the mark is still missing,
  // `#load` finds the ids on that turn and marks them instead of running the chat a second time.
  expect(after.reasons()).toEqual(['resume'])
  expect(after.inputs()[0]?.messages.find(({ role }) => role === 'tool')?.content).toContain('"result":"done"')
  expect((await after.stored(action))?.chat?.continuedAt).toEqual(expect.any(String))

  const later = await server(before.store)
  later.boot()
  await later.quiet()
  expect(later.reasons()).toEqual([])
})

test('after a restart the turn that was cut off goes first, then what was decided while it ran', async () => {
  const before = await server()
  const action = await before.proposeInTurn()
  await before.cutOff('more', text('我看看'))
  await before.decide(action)

  const after = await server(before.store)
  // With the first turn held, a continuation that didn't wait for it would run during the next
  // `quiet()` and come first in the list.
  const held = after.holdNextTurn()
  after.boot()
  const release = await held
  await after.quiet()
  release()
  await after.quiet()
  expect(after.reasons()).toEqual(['resume', [action.id]])
})

test('a continuation that cannot be marked runs no agent, does not spin, and is tried again later', async () => {
  const { lines } = captureLog()
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  // The thread owes a result throughout: each failed continuation is followed by an owed turn, which settles too.
  s.answer.mockResolvedValue()
  await s.start('look', scripted(toolCall('c', { result: 'seen' }))).done
  await s.quiet()
  // Forgets the runs so far but keeps the implementation, so the agent goes on answering nothing.
  s.answer.mockClear()

  let marks = 0
  const repair = replaceMark(s.store, () => Promise.reject(new Error(`disk full ${++marks}`)))
  await s.decide(action)
  await s.quiet()
  // The failed continuation is followed by an owed turn. Were its end taken as a reason to retry,
  // the two would set each other off for ever; `#settled` ignores that trigger, so `marks` stays
  // at 1.
  expect([marks, s.reasons()]).toEqual([1, ['owed']])
  expect(lines()).toContainEqual(expect.objectContaining({ context: { phase: 'approval continuation' } }))
  expect((await s.stored(action))?.chat?.continuedAt).toBeNull()

  repair()
  // A turn of the user's is a reason to try again: its end clears `failed`.
  await s.start('hello?', saying('在')).done
  await s.quiet()
  expect(s.reasons()).toEqual(['owed', [action.id]])
})

test('a chat whose agent cannot be built holds up no other, and is tried again when any action settles', async () => {
  captureLog()
  const s = await server()
  const [stuck, other, later] = [await s.proposeInTurn(), await s.proposeInTurn('u'), await s.proposeInTurn('u')]
  await s.decide(stuck)
  await s.decide(other)
  // Meets the stuck chat, because chats are tried in the order in which their actions settled.
  s.services.createConversationAgent.mockRejectedValueOnce(new Error('no agent'))
  s.boot()
  await s.quiet('u')
  expect(s.reasons()).toEqual([[other.id]])

  // A withdrawal in 'u' isn't continued itself, but `notify` clears `failed` on every pending
  // chat, and so 't' gets its second try.
  await s.actions.withdraw(owner, later.id, 'u')
  await s.quiet()
  expect(s.reasons()).toEqual([[other.id], [stuck.id]])
})

const unavailable = zhCN.threads.continuationUnavailable

// The last column is the final message expected in 't', or undefined where the thread must not
// exist at the end.
test.each<[string, (s: Server) => Promise<unknown>, string | undefined]>([
  ['deleted', (s) => s.runner.deleteThread(owner, 't'), unavailable],
  ['archived', (s) => s.threads.updateThread(owner, 't', { archived: true }), unavailable],
  [
    "now another agent's",
    async (s) => {
      // The thread's id now belongs to a conversation with another agent, which must not receive
      // the notice.
      await s.runner.deleteThread(owner, 't')
      await s.start('hi', saying('你好'), { agentId: 'other' }).done
    },
    '你好',
  ],
  [
    'gone with its agent',
    (s) => s.runner.deleteAgentThreads(owner, 'default', async () => {}).then(() => s.profiles.clear()),
    undefined,
  ],
  [
    'deleted, with its agent about to follow',
    async (s) => {
      await s.runner.deleteThread(owner, 't')
      // The argument is read before the profiles are cleared, so the next lookup still finds the
      // agent and the one after doesn't. `#giveUp` thus makes the thread anew, looks again and has
      // to delete it.
      s.services.agents.get.mockResolvedValueOnce(s.profiles.get('default'))
      s.profiles.clear()
    },
    undefined,
  ],
])('a chat whose thread is %s is not continued', async (_, change, lastWords) => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  await change(s)
  await s.decide(action)
  await s.quiet()

  expect(s.reasons()).toEqual([])
  expect(await s.stored(action)).toMatchObject({
    continuationStatus: 'failed',
    chat: { continuedAt: expect.any(String) },
  })
  expect((await s.contents()).at(-1)).toBe(lastWords)
  expect(s.threads.findThread('t') !== undefined).toBe(lastWords !== undefined)
})

test('a thread that was deleted and is back continues what is its own, and nothing from before', async () => {
  const s = await server()
  s.boot()
  const [first, second] = [await s.proposeInTurn(), await s.proposeInTurn()]
  await s.runner.deleteThread(owner, 't')
  // Gives up in a thread that no longer exists, which brings 't' back with only the notice in it.
  await s.decide(first)
  await s.quiet()
  const own = await s.proposeInTurn()
  const reply = Promise.withResolvers<void>()
  s.start(
    'meanwhile',
    scripted(text('嗯'), () => reply.promise),
  )
  // Both settle while the reply holds the thread, so one pass meets an action older than the
  // thread next to one of its own. It gives up the older and leaves the other for the next pass.
  await s.decide(second)
  await s.decide(own)
  reply.resolve()
  await s.quiet()

  expect(s.reasons()).toEqual([[own.id]])
  expect((await s.contents()).filter((content) => content === unavailable)).toHaveLength(2)
  expect(await s.stored(second)).toMatchObject({ continuationStatus: 'failed' })
})

test('a thread that is deleted while its continuation is being prepared gets no turn', async () => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  // Stops the continuation after `#continue` has found the thread usable, so the deletion falls
  // between that check and the turn.
  const held = s.holdNextTurn()
  await s.decide(action)
  const release = await held
  await s.runner.deleteThread(owner, 't')
  release()
  await s.quiet()
  expect([s.reasons(), await s.contents()]).toEqual([[], [unavailable]])
})

test('a thread that has outlived its agent says so, once', async () => {
  const s = await server()
  s.boot()
  const action = await s.proposeInTurn()
  // The thread itself still passes the check in `#continue`, so this notice comes from the resume
  // function and not from `#giveUp`.
  s.profiles.clear()
  await s.decide(action)
  await s.quiet()
  expect((await s.threads.messages(owner, 't')).filter(({ kind }) => kind === 'error')).toMatchObject([
    { content: unavailable, metadata: { category: 'unknown' } },
  ])
  expect((await s.stored(action))?.chat?.continuedAt).toEqual(expect.any(String))
})

test('a long continuation holds up neither other chats nor a stop, after which no other begins', async () => {
  const s = await server()
  const [long, next, late] = [await s.proposeInTurn(), await s.proposeInTurn('u'), await s.proposeInTurn('v')]
  const end = Promise.withResolvers<void>()
  s.answer.mockImplementationOnce(scripted([], () => end.promise).run)
  await s.decide(long)
  await s.decide(next)
  s.approvals.start()
  await s.quiet('u')
  expect(s.reasons()).toEqual([[long.id], [next.id]])

  // Would hang here if `stop` waited for the long run, which ends only with the next line.
  await s.approvals.stop()
  end.resolve()
  await s.decide(late)
  await s.quiet('v')
  expect(s.reasons()).toHaveLength(2)

  // Starting again after a stop has to work: `late` was remembered in the meantime and is
  // continued now.
  s.approvals.start()
  await s.quiet('v')
  expect(s.reasons()[2]).toEqual([late.id])
})
