/*
 * Exercises the confirm operations of a chat turn and of a task, and the wait behind them, on a
 * real action service over a store that is emptied for each test. A proposal goes in under a key,
 * an action comes back, and the test plays the user by deciding on that action by its id and hash.
 * The later state is then read from the store, because that is where the turns, the wait and the
 * decision meet. Expiry and the chat's having heard an outcome are set up by writing `expiresAt`
 * and `continuedAt` straight into the stored action.
 */
import type { ProposalInput } from '@assistant/domain/proposals'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { commandProposal, testActions } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'
import { ACTIONS, type ActionRecord } from '../actions/types.ts'
import { confirmAction, confirmForTask, nativeToolCall, waitForAction } from './confirm.ts'

const owner = 'ann'
const chat = { threadId: 'thread', userMessageId: 'message', runId: 'run' }

/**
 * Not reset between tests, so no two proposals built here carry the same numbers.
 */
let reading = 0
/** As a new run sees it, in its own numbers. */
function clickProposal(order?: string[]): ProposalInput {
  // The number goes into the title, the element's key, the run, the arguments and `at`. The first
  // call gives "(1) 结账" with element 1, the second "(2) 结账" with element 2. Label, address and
  // reason stay the same, so two such clicks can only be matched by what doesn't depend on the
  // numbering.
  const n = ++reading
  const seen = { title: `(${n}) 结账`, url: 'https://shop.example/pay', elements: { [n]: '立即支付' }, order, at: n }
  const step = { sessionId: 'writer', run: `run ${n}`, tool: 'browser_click', args: { n }, reason: '付款' }
  return { kind: 'computer.desktop', data: { ...step, seen } }
}

/** As the page asks it anew at each click. */
function dialogProposal(): ProposalInput {
  const dialog_id = `dialog ${++reading}`
  const seen = { title: '结账', url: 'https://shop.example/pay', elements: { [dialog_id]: 'confirm "付款？"' } }
  const args = { command: { type: 'tab_handle_js_dialog', dialog_id, action: 'accept' } }
  // Reads the counter that the first line has already raised, so run and dialog share one number.
  const step = { sessionId: 'writer', run: `run ${reading}`, tool: 'browser_call', args, reason: '付款' }
  return { kind: 'computer.desktop', data: { ...step, seen } }
}

let store: Store
beforeEach(async () => {
  store = await emptyStore()
})

/**
 * Everything returned works on the store of the current test, so it has to be called inside the
 * test, after `beforeEach`. `wait` is tied to `turn`: aborting that controller is how a test stops
 * the waiting turn.
 */
function setUp() {
  const { actions, events, execute } = testActions(store)
  const services = { actions, events, store, notify: vi.fn(async () => {}) }
  const turn = new AbortController()
  // Decides with the hash of the record that the test holds, as a click on that very card would.
  const approve = ({ id, hash }: ActionRecord) => actions.decide(owner, id, hash, 'approve')
  const wait = (action: ActionRecord) => waitForAction(services, owner, action, turn.signal)
  return { ...services, services, execute, turn, approve, wait }
}

/**
 * Reads the action anew, since a record returned earlier doesn't show what another call did to it
 * afterwards.
 */
const stored = ({ id }: ActionRecord) => store.get(owner, ACTIONS, id)

describe('confirming', () => {
  test('a chat gets the card at once, and the user is notified only while it awaits review', async () => {
    const { services, notify, approve } = setUp()
    const confirm = confirmAction(services, owner, { agentId: 'writer', chat })
    const action = await confirm(commandProposal, 'key')
    expect(action).toMatchObject({ status: 'awaiting_review', agentId: 'writer', chat })

    await approve(action)
    // The same key finds the approved action, which no longer awaits review, so no second notice
    // goes out. `continuedAt` is still null because this turn gave no signal: nobody waited, and
    // the chat has yet to be told.
    expect(await confirm(commandProposal, 'key')).toMatchObject({ status: 'succeeded', chat: { continuedAt: null } })
    expect(notify.mock.calls).toEqual([
      [owner, { title: '等你审批', body: action.summary.what, key: `review:${action.id}`, agentId: 'writer' }],
    ])
  })

  // Unless a third argument is given, the key is the run's id too, so each new key is also a new
  // turn. Thread and user message stay the same.
  const inTurns = ({ services }: Pick<ReturnType<typeof setUp>, 'services'>) => {
    return (key: string, proposal: ProposalInput, runId = key) =>
      confirmAction(services, owner, { agentId: 'writer', chat: { ...chat, runId } })(proposal, key)
  }

  test('who answers a card with words gets no second one, though the words give the call another key', async () => {
    const { services, actions, approve } = setUp()
    const ask = inTurns({ services })
    const buy = await ask('buy', commandProposal)
    const other = await ask('yes', { ...commandProposal, data: { ...commandProposal.data, command: 'mas purchase 2' } })
    const inOtherThread = { agentId: 'writer', chat: { ...chat, threadId: 'other' } }
    // An action has the `kind` and `data` of a proposal, so `buy` itself can be proposed again.
    // Three different ids show that neither another command nor another thread shares the card.
    expect(new Set([buy.id, other.id, (await confirmAction(services, owner, inOtherThread)(buy, 'x')).id]).size).toBe(3)

    expect((await ask('yes please', commandProposal)).id).toBe(buy.id)
    // They click all the same while the next turn is thinking, whose chat hasn't heard of it.
    await approve(buy)
    expect(await ask('hurry up', commandProposal)).toMatchObject({ id: buy.id, status: 'succeeded' })
    // Stands for the chat having been told the outcome. From here on an equal command under a new
    // key is a new wish, while a key that already led to `buy` still does.
    await store.compareAndSwap(owner, ACTIONS, buy.id, {}, { chat: { ...chat, ...buy.chat, continuedAt: 'now' } })
    expect((await ask('hurry up', commandProposal, 'continuation')).id).toBe(buy.id)
    expect(await ask('another one', commandProposal)).toMatchObject({ status: 'awaiting_review' })
    // These are `buy`, `other` and the card of "another one". The card in the other thread doesn't
    // count, and the repeated requests added none.
    expect(await actions.chatActions(owner, chat.threadId)).toHaveLength(3)
  })

  test('an expired card that is answered with words gives way to one new card', async () => {
    const { services } = setUp()
    const ask = inTurns({ services })
    const expired = await ask('buy', commandProposal)
    // Only the time is moved into the past; the stored status still says that the card awaits
    // review. The next turn has to notice the expiry itself.
    await store.compareAndSwap(owner, ACTIONS, expired.id, {}, { expiresAt: '2020-01-01T00:00:00Z' })
    const next = await ask('yes', commandProposal)
    expect([next.id === expired.id, next.status]).toEqual([false, 'awaiting_review'])
    // The first repeats the key within its run, the second is a new key in a new run. Both must
    // end at the replacement and not at the expired card or a third one.
    expect([(await ask('yes', commandProposal)).id, (await ask('go on', commandProposal)).id]).toEqual([
      next.id,
      next.id,
    ])
    expect((await ask('yes', commandProposal, 'continuation')).id).toBe(next.id)
  })

  // Button, page and reason are equal, and only `order` tells the payments apart. If it were
  // ignored, the second card would displace the first, and one payment would be lost.
  test('of two payments with one button both wait, and each is made once', async () => {
    const { services, approve } = setUp()
    const ask = inTurns({ services })
    const first = await ask('50 to 王五', clickProposal(['王五', '50']))
    const second = await ask('and 50 to 赵六', clickProposal(['赵六', '50']))
    expect((await ask('hurry up', clickProposal(['王五', '50']))).status).toBe('awaiting_review')
    // The repeated order for 王五 got a fresh card and cancelled its own predecessor, but left the
    // one for 赵六 alone.
    expect([(await stored(first))?.status, (await stored(second))?.status]).toEqual(['cancelled', 'awaiting_review'])
    await approve(second)
    // Once approved, an equal click leads back to the action already made, although its numbers
    // are new. A new card here could pay twice.
    expect((await ask('and?', clickProposal(['赵六', '50']))).id).toBe(second.id)
  })

  test.each([
    ['clicks', () => clickProposal()],
    ['answers to a dialog', dialogProposal],
  ])('of equal %s the latest one is asked for, since the user may have had the order changed', async (_, proposal) => {
    const { services, approve } = setUp()
    const ask = inTurns({ services })
    const size42 = await ask('buy', proposal())
    const size43 = await ask('rather 43', proposal())
    // The replaced card counts as continued, so its cancellation doesn't start a turn of its own.
    expect(await stored(size42)).toMatchObject({ status: 'cancelled', chat: { continuedAt: expect.any(String) } })
    // A click on the replaced card comes too late: it answers with the cancelled action and
    // carries out nothing.
    expect(await approve(size42)).toMatchObject({ status: 'cancelled' })
    expect(await approve(size43)).toMatchObject({ status: 'succeeded' })
    expect(await ask('hurry up', proposal())).toMatchObject({ id: size43.id, status: 'succeeded' })
  })

  test.each([
    ['was made', 'outcome_unknown', false],
    ['was not made', 'failed', true],
  ] as const)('an approved click that perhaps %s', async (_what, status, again) => {
    const { services, execute, approve } = setUp()
    const confirm = confirmAction(services, owner, { agentId: 'writer', chat })
    const first = await confirm(clickProposal(), 'click')
    // In the first row `again` is false, so the error says the outcome is unknown and the status
    // becomes `outcome_unknown`. In the second it is true, the click surely didn't happen, and the
    // status is `failed`.
    execute.mockRejectedValue(Object.assign(new Error('covered'), { outcomeUnknown: !again }))
    expect((await approve(first)).status).toBe(status)
    const next = await confirm(clickProposal(), 'click')
    // Both requests come from one run, where an existing action is normally returned as it is.
    // Only `failed` is exempt, so the second row gets a new card, whereas a click that may have
    // happened isn't offered again.
    expect([next.id !== first.id, next.status]).toEqual([again, again ? 'awaiting_review' : status])
  })

  const later = { chat: { ...chat, runId: 'later' } }
  test.each([
    ['gets another card in a later turn', 'approve', later, 'awaiting_review'],
    ['that nobody has clicked gets another card in a later turn', undefined, later, 'awaiting_review'],
    ['gets none once the user has refused it', 'deny', later, 'expired'],
    ['gets none in its own turn', 'approve', {}, 'expired'],
    ['gets none in a hand-off', 'approve', { ...later, sent: true }, 'expired'],
  ] as const)('what has expired %s', async (_what, lateClick, context, status) => {
    const { services, actions } = setUp()
    const ask = (change: object = {}) =>
      confirmAction(services, owner, { agentId: 'writer', chat, ...change })(commandProposal, 'key')
    const first = await ask()
    // Due from this moment on, so the click that follows is already too late.
    await store.compareAndSwap(owner, ACTIONS, first.id, {}, { expiresAt: new Date().toISOString() })
    // A late click is refused whichever way it went, but a refusal by the user still counts: an
    // action that was declined gets no successor.
    if (lateClick) await expect(actions.decide(owner, first.id, first.hash, lateClick)).rejects.toThrow()

    const next = await ask(context)
    expect([next.status, next.id === first.id]).toEqual([status, status === 'expired'])
    // Asking once more must neither add a card nor change the one just returned.
    expect(await ask(context)).toEqual(next)
    // The turn that has the new card needs no other for the old one's sake.
    expect(Boolean((await stored(first))?.chat?.continuedAt)).toBe(status === 'awaiting_review')
  })

  test('a Codex turn waits for the outcome, which then starts no second turn', async () => {
    const { services, turn, approve } = setUp()
    const confirm = confirmAction(services, owner, { agentId: 'writer', chat }, turn.signal)
    // `confirm` answers only after the decision, so the card has to be learned by another way: the
    // function held in `nativeToolCall` is called with it before the wait begins.
    const proposed = Promise.withResolvers<ActionRecord>()
    const outcome = nativeToolCall.run(proposed.resolve, () => confirm(commandProposal, 'key'))

    // Must come before `outcome` is awaited, or the test would wait for a decision that it makes
    // only afterwards.
    await approve(await proposed.promise)
    expect(await outcome).toMatchObject({ status: 'succeeded', chat: { continuedAt: expect.any(String) } })
    expect(await stored(await outcome)).toEqual(await outcome)

    // A command with a `nativeItemId` is waited for by Codex itself, so `confirm` returns the
    // undecided card at once despite the signal.
    const native = { ...commandProposal, data: { ...commandProposal.data, nativeItemId: 'item' } }
    expect((await confirm(native, 'codex:item')).status).toBe('awaiting_review')
  })

  test('a task is told to wait until its action has succeeded', async () => {
    const { actions, approve } = setUp()
    await store.put(owner, 'tasks', { id: 'task', status: 'running' })
    const waiting = vi.fn()
    const confirm = confirmForTask({
      prepare: (proposal, key) => actions.propose(owner, proposal, { key, taskId: 'task' }),
      waiting,
    })
    const told = vi.fn()
    const action = await nativeToolCall.run(told, () => confirm(commandProposal, 'key'))
    await approve(action)
    await confirm(commandProposal, 'key')
    // `confirmForTask` hashes the key once, and the action's id is the hash of that result. There
    // is one call only, as the second `confirm` found the action succeeded.
    expect(waiting.mock.calls).toEqual([[sha256Hex(sha256Hex('key'))]])
    // The second `confirm` ran outside `nativeToolCall.run`, so there was nobody to tell.
    expect(told.mock.calls).toEqual([[action]])
  })
})

describe('waiting', () => {
  test('a decision from before the wait is not missed', async () => {
    const { actions, approve, wait } = setUp()
    const action = await actions.propose(owner, commandProposal)
    // Its event is gone before anyone subscribes, so the wait must read the action before it first
    // goes to sleep.
    await approve(action)
    expect((await wait(action)).status).toBe('succeeded')
  })

  test('the wait ends when the review expires, and no earlier for an event that settles nothing', async () => {
    const { actions, events, wait } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    await store.compareAndSwap(owner, ACTIONS, action.id, {}, { expiresAt: new Date(Date.now() + 100).toISOString() })
    const outcome = wait(action)
    // The wait has subscribed by now, since it runs up to its first read before it returns. The
    // event makes it read again, find the card undecided and go on waiting.
    events.publish(owner, 'action.updated', { id: action.id, threadId: chat.threadId, agentId: 'default' })
    expect((await outcome).status).toBe('expired')
    expect(await stored(action)).toMatchObject({ status: 'expired', chat: { continuedAt: expect.any(String) } })
  })

  // A chat's card is withdrawn, and one without a chat is denied. With a task it depends on the
  // task: cancelled, the card is denied; paused, it stays for when the task goes on.
  test.each([
    [{ chat }, undefined, 'cancelled'],
    [{}, undefined, 'denied'],
    [{ taskId: 'task' }, 'cancelled', 'denied'],
    [{ taskId: 'task' }, 'paused', 'awaiting_review'],
  ])('an aborted wait for an action of %j (task %s) leaves it %s', async (origin, taskStatus, status) => {
    const { actions, turn, wait } = setUp()
    await store.put(owner, 'tasks', { id: 'task', status: taskStatus })
    const action = await actions.propose(owner, commandProposal, origin)
    const outcome = wait(action)
    turn.abort('stopped')
    await expect(outcome).rejects.toBe('stopped')
    expect((await stored(action))?.status).toBe(status)
  })

  test('an action that is running when the turn stops finishes, and its chat is still owed the outcome', async () => {
    const { actions, execute, turn, approve, wait } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    const outcome = wait(action)
    execute.mockImplementation(() => {
      // Stops the turn while the action is under way, then has the action wait for the waiting
      // turn to give up. If the wait held on until the action was done, both would hang.
      turn.abort('stopped')
      return outcome.then(String, (reason) => `after ${reason}`)
    })
    // The wait ended without receiving an outcome, so it didn't mark the chat as continued, and
    // `continuedAt` stays null.
    expect(await approve(action)).toMatchObject({ result: 'after stopped', chat: { continuedAt: null } })
  })
})
