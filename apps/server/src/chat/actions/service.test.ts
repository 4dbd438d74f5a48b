/*
 * Takes actions through proposal, decision, execution and withdrawal, and compares the answer a
 * caller gets with what is stored, announced and settled. `beforeEach` renews the shared `store`,
 * and each test then calls `setUp` for a service over it, with a mocked executor and a clock that
 * moves only by hand. Races are made with `Promise.all`. Failures are made by the executor mock
 * or, for a lost database, by a spy on the store's `compareAndSwap`.
 */
import type { ProposalInput } from '@assistant/domain/proposals'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal, mailProposal, testActions, withoutGoogle } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'
import type { ActionWorkspace, GoogleConnection } from './service.ts'
import { ACTIONS, ACTIVITY, type ActionRecord } from './types.ts'

const owner = 'ann'
const chat = { threadId: 'thread', userMessageId: 'message', runId: 'run' }
/**
 * As long as the service's review time, 30 * 60_000 ms. Moving the clock by exactly this much
 * already counts as expired.
 */
const HALF_HOUR = 1_800_000

let store: Store
beforeEach(async () => {
  store = await emptyStore()
})

/**
 * To be called after `beforeEach` has set `store`, as the service keeps the store it is given. The
 * default workspace suits commands; mail and calendar tests pass one with a connection.
 */
function setUp(workspace: ActionWorkspace = withoutGoogle) {
  // An object, so that a test can move the time after the service was built: `now` reads the field
  // anew on each call.
  const clock = { now: Date.parse('2030-01-01T00:00:00Z') }
  const settled: string[] = []
  const built = testActions(store, {
    workspace,
    now: () => clock.now,
    settled: (_, { status }) => void settled.push(status),
  })
  // Subscribed before anything is proposed, so the first entry is the "awaiting_review" of the
  // proposal itself. Each patch is the whole record as it stood at that event.
  const announced: unknown[] = []
  built.events.subscribe(owner, ({ data }) => announced.push(data.patch))
  // Sends the hash of the record it is handed, so a test can present a foreign hash by spreading
  // one over the action.
  const decide = ({ id, hash }: ActionRecord, decision: 'approve' | 'deny') =>
    built.actions.decide(owner, id, hash, decision)
  return { ...built, clock, settled, announced, decide }
}

/**
 * Reads past the service, and so shows the status that is really stored, not an expiry worked out
 * from the clock.
 */
const stored = ({ id }: ActionRecord) => store.get(owner, ACTIONS, id)
/**
 * Sorted, because activity ids are random and the tests compare which texts were written, not
 * their order.
 */
const activity = async () => (await store.list(owner, ACTIVITY)).map(({ detail }) => detail).sort()
const refusal = (message: string, status = 409) => ({ message, status })

describe('proposing', () => {
  test('one key is one action, also in a race and after its decision; no key is a new one each time', async () => {
    const { actions, decide } = setUp()
    const propose = (key?: string) => actions.propose(owner, commandProposal, { key, chat, agentId: 'writer' })
    // Both calls may find no record under the key. `insertIfAbsent` then lets one in, and the
    // other answers with the record it reloads.
    const [first, second] = await Promise.all([propose('k'), propose('k')])
    expect(second).toEqual(first)
    expect(first).toMatchObject({
      id: sha256Hex('k'),
      status: 'awaiting_review',
      chat: { ...chat, continuedAt: null },
      expiresAt: '2030-01-01T00:30:00.000Z',
    })
    // One entry for two calls: only the call that created the record writes activity.
    expect(await activity()).toEqual([zhCN.server.readyForReview])

    await decide(first, 'deny')
    expect((await propose('k')).status).toBe('denied')
    // Without a key the id is a random UUID and no equal action is searched for, so even the same
    // content in the same chat gives two actions.
    expect((await propose()).id).not.toBe((await propose()).id)
  })

  test('a direct action runs once for its key and leaves only its result as activity', async () => {
    const { actions, execute } = setUp()
    const perform = () => actions.perform(owner, commandProposal, { key: 'k' })
    // One call wins the claim and runs. The other may answer while the action is still
    // "executing", so the finished record is checked only on the third call.
    await Promise.all([perform(), perform()])
    expect(await perform()).toMatchObject({ status: 'succeeded', result: 'done', direct: true })
    expect(execute).toHaveBeenCalledOnce()
    expect(await activity()).toEqual(['done'])
  })

  test.each([
    mailProposal,
    { kind: 'calendar.create' as const, data: { title: '例会', start: '2030-05-01', end: '2030-05-02', allDay: true } },
  ])('of direct actions that failed, a repeated call tries $kind again, once, but no command', async (proposal) => {
    // `connected` needs no override: only an approval asks for it, while `perform` just looks up
    // the connection.
    const { actions, execute } = setUp({
      ...withoutGoogle,
      connection: async () => ({ id: 'g', account: 'ann@example.com' }),
    })
    const perform = (proposal: ProposalInput) => actions.perform(owner, proposal, { key: proposal.kind })
    // One failure for each of the two first runs below. Runs after that succeed again.
    execute.mockRejectedValueOnce(new Error('offline')).mockRejectedValueOnce(new Error('offline'))
    for (const each of [proposal, commandProposal]) expect(await perform(each)).toMatchObject({ status: 'failed' })
    expect(await perform(commandProposal)).toMatchObject({ status: 'failed' })
    // The first call finds the failed record and goes on under a key made of the old key and that
    // record's id, which gives a new action that succeeds. The second call follows the same path
    // and finds that success.
    for (let call = 0; call < 2; call++) expect(await perform(proposal)).toMatchObject({ status: 'succeeded' })
    // Two failed first runs and one new try of the mail or event; the repeated command adds none.
    expect(execute).toHaveBeenCalledTimes(3)
  })
})

describe('deciding', () => {
  test('of racing decisions one counts: the others run nothing, write nothing and do not fail', async () => {
    const { actions, execute, decide, settled, announced } = setUp()
    const action = await actions.propose(owner, commandProposal)
    await Promise.all([decide(action, 'approve'), decide(action, 'approve'), decide(action, 'deny')])

    // A denial has fewer checks before its claim, so either side may win.
    const won = (await decide(action, 'approve')).status
    // `Promise.all` has waited for the winner, so this further approval only reads the final
    // status: "succeeded" or "denied".
    const approved = won === 'succeeded'
    expect(settled).toEqual([won])
    expect(execute).toHaveBeenCalledTimes(approved ? 1 : 0)
    // Approved: "awaiting_review", "executing", "succeeded". Denied: "awaiting_review", "denied".
    // Losers announce nothing.
    expect(announced).toHaveLength(approved ? 3 : 2)
  })

  test('two approvals run the action once', async () => {
    const { actions, execute, decide, announced } = setUp()
    const action = await actions.propose(owner, commandProposal)
    await Promise.all([decide(action, 'approve'), decide(action, 'approve')])
    // A command has neither a connection nor a target version, hence the two `undefined`.
    expect(execute.mock.calls).toEqual([[owner, commandProposal, undefined, undefined]])
    expect(announced).toMatchObject([{ status: 'awaiting_review' }, { status: 'executing' }, { status: 'succeeded' }])
    expect(await activity()).toEqual(['done', zhCN.server.approved, zhCN.server.readyForReview].sort())
  })

  test("another owner's action and another content's hash are refused, also after the decision", async () => {
    const { actions, decide } = setUp()
    const action = await actions.propose(owner, commandProposal)
    // A real hash of a proposal that differs only in `cwd`, since the hash covers the whole input.
    const { hash } = await actions.propose(owner, { ...commandProposal, data: { ...commandProposal.data, cwd: '/' } })
    const changed = refusal(zhCN.server.proposalChanged)

    await expect(actions.decide('bob', action.id, action.hash, 'approve')).rejects.toMatchObject({ status: 404 })
    await expect(decide({ ...action, hash }, 'approve')).rejects.toMatchObject(changed)
    await decide(action, 'approve')
    // The hash is compared before the status. Otherwise a decided action would be answered with
    // its record here.
    await expect(decide({ ...action, hash }, 'approve')).rejects.toMatchObject(changed)
  })

  test.each(['approve', 'deny'] as const)('the first late %s fails and stores the expiry', async (decision) => {
    const { actions, execute, decide, clock, settled } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    clock.now += HALF_HOUR
    // The list works out the expiry from the clock and writes nothing, so the stored status is
    // still open on the next line.
    expect(await actions.chatActions(owner, chat.threadId)).toMatchObject([{ status: 'expired' }])
    expect((await stored(action))?.status).toBe('awaiting_review')

    await expect(decide(action, decision)).rejects.toMatchObject(refusal(zhCN.server.reviewExpired))
    // The first late decision stored the expiry and failed. This one finds a decided action and
    // gets its record without an error.
    expect((await decide(action, decision)).status).toBe('expired')
    expect(settled).toEqual(['expired'])
    expect(execute).not.toHaveBeenCalled()
  })

  test("a paused task's action can be denied but not approved, even when the pause follows the claim", async () => {
    const { actions, execute, events, decide, announced } = setUp()
    const setTask = (status: string) => store.put(owner, 'tasks', { id: 'task', status })
    const action = await actions.propose(owner, commandProposal, { taskId: 'task' })
    await setTask('paused')
    await expect(decide(action, 'approve')).rejects.toMatchObject(refusal(zhCN.server.resumeTaskFirst))

    await setTask('waiting_approval')
    // "executing" is announced after the claim and before the task is checked a second time.
    // Pausing the task on that event hits just this gap.
    const stop = events.subscribe(owner, () => void setTask('paused'))
    await expect(decide(action, 'approve')).rejects.toMatchObject(refusal(zhCN.server.resumeTaskFirst))
    stop()
    // The pages had already heard "executing", so the return to review must be announced as well.
    expect(announced.slice(-2)).toMatchObject([{ status: 'executing' }, { status: 'awaiting_review' }])
    expect((await decide(action, 'deny')).status).toBe('denied')
    expect(execute).not.toHaveBeenCalled()
  })
})

describe('running', () => {
  // A thrown value that is no `Error` has no message to show and gets the fixed text. Either mark,
  // `outcomeUnknown` or the code, is enough for "outcome_unknown".
  test.each([
    [new Error('refused'), 'failed', 'refused'],
    ['no error', 'failed', zhCN.server.executionFailed],
    [Object.assign(new Error('cut off'), { outcomeUnknown: true }), 'outcome_unknown', 'cut off'],
    [Object.assign(new Error('timed out'), { code: 'outcome_unknown' }), 'outcome_unknown', 'timed out'],
  ])('%s ends as %s and is not tried again', async (failure, status, error) => {
    const { actions, execute, decide } = setUp()
    // Rejects every call, not just one, so a second run would show up in the call count rather
    // than as a success.
    execute.mockRejectedValue(failure)
    const action = await actions.propose(owner, commandProposal)
    expect(await decide(action, 'approve')).toMatchObject({ status, error })
    expect(await decide(action, 'approve')).toMatchObject({ status, error })
    expect(execute).toHaveBeenCalledOnce()
  })

  test('an action that was deleted while it ran stays deleted', async () => {
    const { actions, execute, decide, settled } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    // With the record gone, the outcome's conditional write matches nothing. The caller still gets
    // the result, but nothing is stored or settled.
    execute.mockImplementation(() => store.remove(owner, ACTIONS, action.id).then(() => 'done'))
    expect((await decide(action, 'approve')).status).toBe('succeeded')
    expect(await stored(action)).toBeUndefined()
    expect(settled).toEqual([])
  })

  test('what was done is told though the database was away, also when only its answer was lost', async () => {
    const { actions, execute, settled, decide } = setUp()
    const action = await actions.propose(owner, commandProposal)
    // Bound before the spy is set, so the second try below can really write.
    const swap = store.compareAndSwap.bind(store)
    // The spy starts only inside the run, so that the two failures fall on the tries to store the
    // outcome.
    execute.mockImplementationOnce(async () => {
      const away = vi.spyOn(store, 'compareAndSwap')
      onTestFinished(() => away.mockRestore())
      // The first try writes nothing; the second writes, then loses its answer. The third no
      // longer finds "executing", reads the record and recognises its own outcome by the status.
      // The pauses before it are 250 and 500 ms.
      away.mockRejectedValueOnce(new Error('away')).mockImplementationOnce(async (...change) => {
        await swap(...change)
        throw new Error('connection lost')
      })
      return 'done'
    })
    expect(await decide(action, 'approve')).toMatchObject({ status: 'succeeded', result: 'done' })
    expect([execute.mock.calls.length, settled]).toEqual([1, ['succeeded']])
  })

  // The success row expects an empty `error`: the late report must also clear the "lost" of the
  // failed run.
  test.each([
    [{ result: 'ok' }, { status: 'succeeded', result: 'ok', error: '' }],
    [{ error: 'exit 1' }, { status: 'failed', error: 'exit 1' }],
  ])("Codex's late report %j completes only its own unknown outcome, once", async (outcome, expected) => {
    const { actions, execute, decide } = setUp()
    execute.mockRejectedValue(Object.assign(new Error('lost'), { outcomeUnknown: true }))
    const action = await actions.propose(owner, {
      ...commandProposal,
      data: { ...commandProposal.data, nativeItemId: 'item' },
    })
    // Too early: the action still awaits review, and a report is taken only for "outcome_unknown".
    await actions.recordNativeResult(owner, action.id, 'item', { result: 'early' })
    await decide(action, 'approve')
    await actions.recordNativeResult(owner, action.id, 'other', { result: 'foreign' })
    await actions.recordNativeResult(owner, action.id, 'item', outcome)
    // The report before has ended the unknown state, so this one matches nothing and changes
    // nothing.
    await actions.recordNativeResult(owner, action.id, 'item', { result: 'again' })
    expect(await stored(action)).toMatchObject(expected)
  })
})

describe('withdrawing', () => {
  test('only its own thread withdraws an action, which then neither runs nor continues the chat', async () => {
    const { actions, execute, decide } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    // From the same thread, yet it belongs to a task. That alone keeps it from being withdrawn
    // here and out of `chatActions` below.
    const ofTask = await actions.propose(owner, commandProposal, { chat, taskId: 'task' })
    await expect(actions.withdraw(owner, action.id, 'other')).rejects.toMatchObject({ status: 404 })
    await expect(actions.withdraw(owner, ofTask.id, chat.threadId)).rejects.toMatchObject({ status: 404 })

    const withdrawn = await actions.withdraw(owner, action.id, chat.threadId)
    // `continuedAt` is set in the same write as the status, so the chat isn't continued for a
    // withdrawal it already knows of.
    expect(withdrawn).toMatchObject({ status: 'cancelled', chat: { continuedAt: '2030-01-01T00:00:00.000Z' } })
    expect(await decide(action, 'approve')).toEqual(withdrawn)
    expect(execute).not.toHaveBeenCalled()
    expect(await actions.chatActions(owner, chat.threadId)).toEqual([withdrawn])
    expect(await actions.chatActions(owner, 'other')).toEqual([])
  })

  test('a running action is not withdrawn, a finished one is answered as it is', async () => {
    const { actions, execute, decide } = setUp()
    const action = await actions.propose(owner, commandProposal, { chat })
    const withdraw = () => actions.withdraw(owner, action.id, chat.threadId)
    // Withdraws from within the run, while the status is "executing". The refusal becomes the
    // action's result, where the test can read it.
    execute.mockImplementation(() => withdraw().then(String, (error) => `refused with ${error.status}`))
    const finished = await decide(action, 'approve')
    expect(finished).toMatchObject({ status: 'succeeded', result: 'refused with 409' })
    expect(await withdraw()).toEqual(finished)
  })
})

describe('mail and calendar', () => {
  const account = { id: 'first', account: 'ann@example.com' }
  const deletion = (title: string) =>
    ({ kind: 'calendar.delete', data: { calendarId: 'c', eventId: 'e', title } }) as const

  function withGoogle() {
    // A holder rather than a plain value: the workspace reads it on each call, so a test can
    // change the account between proposal and approval.
    const google: { connection?: GoogleConnection } = { connection: account }
    const built = setUp({
      connected: async () => google.connection !== undefined,
      connection: async () => google.connection,
      // Answers with another title than was proposed, as if the event had been read anew. This
      // shows which of the two is stored, displayed and run.
      prepare: async () => ({ input: deletion('董事会'), target: { id: 'e' }, targetVersion: 'etag' }),
    })
    return { ...built, google }
  }

  test('nothing is proposed without a connection', async () => {
    const { actions } = setUp()
    await expect(actions.propose(owner, mailProposal)).rejects.toMatchObject(refusal(zhCN.server.connectGoogleFirst))
  })

  test('the user approves the event as it was read, and the executor gets that version', async () => {
    const { actions, execute, decide } = withGoogle()
    const action = await actions.propose(owner, deletion('垃圾日程'))
    expect(action).toMatchObject({ title: '删除「董事会」', summary: { where: account.account }, target: { id: 'e' } })
    await decide(action, 'approve')
    // The executor gets the prepared input, the id of the connection it was prepared with and the
    // version read then.
    expect(execute.mock.calls).toEqual([[owner, deletion('董事会'), 'first', 'etag']])
  })

  // No connection, another id with the same account, and the same id with another account: id and
  // account must both still match.
  test.each([
    [undefined, zhCN.server.googleDisconnectedApprove],
    [{ ...account, id: 'second' }, zhCN.server.googleAccountChangedApprove],
    [{ ...account, account: 'bob@example.com' }, zhCN.server.googleAccountChangedApprove],
  ])('with the connection now %j only a denial is taken', async (connection, message) => {
    const { actions, google, decide } = withGoogle()
    const action = await actions.propose(owner, deletion('周会'))
    google.connection = connection
    await expect(decide(action, 'approve')).rejects.toMatchObject(refusal(message))
    // A denial sends nothing out, so it skips the connection check.
    expect((await decide(action, 'deny')).status).toBe('denied')
  })
})
