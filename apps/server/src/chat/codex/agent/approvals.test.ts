/*
 * Plays Codex turns against a bench and checks how a command that needs approval moves between the
 * hook, the user's card and the stored action. In a chat the hook's answer stays open until the
 * user decides, so a test starts the run, decides from outside and only then awaits `done`;
 * awaiting it first would never end. After approval the command runs in Codex, and its reported
 * item settles the action. The later tests cover runs that end too early, late reports, approvals
 * proposed by our own tools, and tasks, which don't wait but leave the card behind.
 */
import { test as anyTest, expect, onTestFinished, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../../test/actions.ts'
import { forever, type StandInTurn, type TurnScript } from '../../../../test/codex.ts'
import { codexBench, eventually, told } from '../../../../test/codex-bench.ts'
import { tool } from '../../../../test/model-turn.ts'
import { lacks } from '../../../../test/programs.ts'
import { confirmForTask } from '../../engine/confirm.ts'

// Codex reaches our safety check through curl.
const test = anyTest.skipIf(lacks('curl'))

const BUY = { id: 'c1', type: 'commandExecution', command: 'mas purchase 1', cwd: '/' }
/**
 * Compared with `toEqual`, so an allowed command carries no `permissionDecision` at all.
 */
const ALLOWED = { hookEventName: 'PreToolUse' }
const REFUSED = { permissionDecision: 'deny', permissionDecisionReason: '这项操作未获批准，没有执行。' }

/** Asks the hook, waits for the approval, and begins the command. */
async function buy(turn: StandInTurn) {
  // Resolves only after the user's decision. The function that `begin` returns is then used to
  // report the command's outcome.
  expect(await turn.askToRun(BUY.command, BUY.id)).toEqual(ALLOWED)
  return turn.begin(BUY)
}

// An exit code other than 0 is named in the error. A declined item has no exit code and gets the
// general message.
test.each([
  [
    { exitCode: 0, aggregatedOutput: 'bought' },
    { status: 'succeeded', result: expect.stringContaining('bought') },
  ],
  [{ exitCode: 3 }, { status: 'failed', error: 'Codex 命令退出码：3' }],
  [{ status: 'declined' }, { status: 'failed', error: 'Codex 命令执行失败' }],
])('an approved command runs in Codex, and its action takes the outcome %o', async (outcome, expected) => {
  const { chat, decide, storedActions, home } = await codexBench()
  const { done } = chat(async (turn) => {
    // The same item is asked about twice at once. Both must be allowed by one card, and the single
    // stored action below proves it.
    const [complete, again] = await Promise.all([buy(turn), turn.askToRun(BUY.command, BUY.id)])
    expect(again).toEqual(ALLOWED)
    // Codex may also ask by its own request for the item that the hook has let through. It is
    // accepted without another card.
    const { result } = await turn.program.ask('item/commandExecution/requestApproval', { itemId: 'c1', command: 'sh' })
    expect(result).toEqual({ decision: 'accept' })
    complete(outcome)
  })
  const { id } = await decide('approve')
  const { events, failure } = await done

  expect(failure).toBeUndefined()
  expect(await storedActions()).toMatchObject([
    {
      ...expected,
      data: { command: 'mas purchase 1', cwd: home, reason: '涉及付款或下单。' },
      chat: { continuedAt: expect.any(String) },
    },
  ])
  // One start and one result, although the hook was asked twice. The result seen in the chat is
  // that of the waiting card.
  expect(told(events).filter((line) => /^TOOL_(START|RESULT)/.test(line))).toEqual([
    'TOOL_START c1 run_command_background',
    `TOOL_RESULT c1 {"status":"waiting_approval","actionId":"${id}"}`,
  ])
})

test('so it does when an agent that Codex has started runs it', async () => {
  const { chat, decide } = await codexBench()
  const { done } = chat(async (turn) => {
    // `agent_id` names the thread under which the approval is filed. The item below must come with
    // the same thread id, or its outcome would not find the action.
    await turn.hook({ tool_input: { command: BUY.command }, tool_use_id: BUY.id, agent_id: 'its thread' })
    turn.notify('item/completed', { threadId: 'its thread', item: { ...BUY, status: 'completed', exitCode: 0 } })
  })
  expect(await decide('approve')).toMatchObject({ status: 'succeeded' })
  await done
})

/** A bench on which time limits run out only when the test says so. */
async function benchWithoutHaste() {
  const bench = await codexBench()
  // Only these two timers are faked, so time limits stand still while promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // The spy still calls the real method. Its first call is the sign that the wait for the user has
  // begun.
  const waiting = vi.spyOn(bench.actions, 'expireIfDue')
  return { ...bench, untilUserIsWaitedFor: () => expect.poll(() => waiting).toHaveBeenCalled() }
}

test('the wait for the user isn’t silence, and a denial refuses the command', async () => {
  const { chat, decide, untilUserIsWaitedFor } = await benchWithoutHaste()
  const { done } = chat(
    async (turn) => {
      const answer = turn.askToRun(BUY.command, BUY.id)
      await untilUserIsWaitedFor()
      // 900 ms is more than the idle limit of 700 ms, so the run would fail here if the wait
      // counted as silence. The time may only move once the wait has begun, hence the line before.
      vi.advanceTimersByTime(900)
      await decide('deny')
      expect(await answer).toMatchObject(REFUSED)
    },
    { idleTimeoutMs: 700 },
  )
  expect((await done).failure).toBeUndefined()
})

test('Codex waits for the user and for our tools longer than it would by itself', async () => {
  const { chat, decide, untilUserIsWaitedFor } = await benchWithoutHaste()
  const { done } = chat(
    async (turn) => {
      await turn.callTool('slow')
      const complete = await buy(turn)
      // Reached only after the approval below, when 100 seconds have passed inside the tool and
      // another 1000 while the user was waited for.
      complete({ exitCode: 0 })
    },
    { tools: [tool('slow', () => void vi.advanceTimersByTime(100_000))] },
  )
  await untilUserIsWaitedFor()
  vi.advanceTimersByTime(1_000_000)
  expect(await decide('approve')).toMatchObject({ status: 'succeeded' })
  expect((await done).failure).toBeUndefined()
})

test('an item id that comes again is asked about again', async () => {
  const { chat, decide, storedActions } = await codexBench()
  // `t1` twice is the same item in a later run of one thread, and `t2` is the same item in another
  // thread. The run id is part of the action's key, so the earlier approval is not reused and each
  // round needs its own decision.
  for (const threadId of ['t1', 't1', 't2']) {
    const { done } = chat(async (turn) => (await buy(turn))({ exitCode: 0 }), {}, { threadId })
    await decide('approve')
    await done
  }
  expect(await storedActions()).toMatchObject(Array(3).fill({ status: 'succeeded' }))
})

test.each(['the user', 'the server', 'Codex'])(
  'when %s ends the run, the card is taken back and the hook refuses',
  async (who) => {
    const { chat, card, storedActions, runtime } = await codexBench()
    // Hands the turn and the open answer out to the test, while the script itself stays in
    // `forever` and never ends the run.
    const asked = Promise.withResolvers<{ turn: StandInTurn; answer: Promise<unknown> }>()
    const run = chat((turn) => {
      asked.resolve({ turn, answer: turn.askToRun(BUY.command, BUY.id) })
      return forever()
    })
    const { data } = await card()
    const { turn, answer } = await asked.promise
    const nativeItemId = String(Object(data).nativeItemId)
    // Another owner can't use the permit, even while the card is open and the id is right.
    await expect(runtime.executeApproved('somebody', nativeItemId)).rejects.toMatchObject({ status: 409 })
    if (who === 'the user') run.stop()
    else if (who === 'the server') await runtime.close().then(run.stop)
    else turn.complete()

    await run.done
    expect(await storedActions()).toMatchObject([{ status: 'cancelled' }])
    // The hook must get an answer even though nobody decided; otherwise Codex would be left
    // waiting on it.
    expect(await answer).toMatchObject(REFUSED)
    // The permit went away with the run, so now its rightful owner is refused as well.
    await expect(runtime.executeApproved(owner, nativeItemId)).rejects.toMatchObject({ status: 409 })
  },
)

test('an outcome that comes after the run is unknown until it comes', async () => {
  const { chat, decide, storedActions } = await codexBench()
  const late = Promise.withResolvers<void>()
  const { done } = chat(async (turn) => {
    const complete = await buy(turn)
    // The turn ends while the command is still unreported, which makes the action
    // "outcome_unknown" instead of leaving it executing.
    turn.complete()
    await late.promise
    // Giving up doesn't forget the command, so this late report still finds its action and
    // corrects it to "succeeded".
    complete({ exitCode: 0, aggregatedOutput: 'bought' })
  })
  expect(await decide('approve')).toMatchObject({
    status: 'outcome_unknown',
    error: expect.stringContaining('会话已结束'),
  })
  await done
  await chat(async () => {
    late.resolve()
    // The report is recorded in the background, so the stored action has to be polled.
    await eventually(async () =>
      expect(await storedActions()).toMatchObject([{ status: 'succeeded', result: expect.stringContaining('bought') }]),
    )
  }).succeeded()
})

// Each name is also the text expected in the action's error, so the reason for the cut must reach
// the user.
test.each(['用户已停止', 'Codex 已断开'])(
  'an approved command that is cut off has an unknown outcome: %s',
  async (why) => {
    const { chat, decide } = await codexBench({ patienceMs: 100 })
    const script: TurnScript = async (turn) => {
      await buy(turn)
      // `run` is declared below, but this line is reached only after an approval, by which time it
      // has been assigned.
      if (why === '用户已停止') run.stop()
      else turn.program.crash()
      await forever()
    }
    const run = chat(script)
    expect(await decide('approve')).toMatchObject({ status: 'outcome_unknown', error: expect.stringContaining(why) })
    await run.done
  },
)

test('Codex may not end its turn over a tool’s open approval, and is sent back to its result', async () => {
  const { chat, actions, decide } = await codexBench()
  const origin = (runId: string) => ({ chat: { threadId: 't1', runId } })
  await chat(async (turn) => {
    await actions.propose(owner, commandProposal, origin('another run'))
    // An action of another run in the same thread must not hold this turn back.
    expect(await turn.hook({}, 'Stop')).toEqual({})

    await actions.propose(owner, commandProposal, origin('r1'))
    const waiting = vi.spyOn(actions, 'expireIfDue')
    const answer = turn.hook({}, 'Stop')
    // The approval has to wait for this. An action that settled before the hook looked for open
    // ones would not be found, and the turn would be let go.
    await eventually(() => expect(waiting).toHaveBeenCalled())
    await decide('approve')
    // "block" keeps the turn going, so that Codex can still take in the tool's result.
    expect(await answer).toMatchObject({ decision: 'block' })
  }).succeeded()
})

test('a task that has just begun to wait refuses another command, and does not fail over it', async () => {
  const { chat } = await codexBench()
  let waits = false
  // Acts as if another call had just made the task wait: from here on `shouldContinue` is false,
  // and so the error ends the run quietly. With `shouldContinue` still true it would be thrown on.
  async function confirm(): Promise<never> {
    waits = true
    throw new Error(zhCN.tasks.stopActing)
  }
  const answer = Promise.withResolvers<unknown>()
  const { failure } = await chat(
    async (turn) => {
      answer.resolve(await turn.askToRun(BUY.command, BUY.id))
      // The refusal also asks for the run to stop, and the script stays until that interruption
      // arrives.
      await turn.interrupted
    },
    { native: { owner, agentId: 'default', taskId: 'task', confirm }, shouldContinue: () => !waits },
  ).done
  expect(failure).toBeUndefined()
  expect(await answer.promise).toMatchObject({ permissionDecisionReason: zhCN.tasks.stopActing })
})

test('a task leaves its card for the server to run, and ends', async () => {
  const { chat, actions, storedActions, home } = await codexBench()
  const confirm = confirmForTask({
    prepare: (proposal, key) => actions.propose(owner, proposal, { key, taskId: 'task' }),
    waiting() {},
  })
  const answer = Promise.withResolvers<unknown>()
  const { events, failure } = await chat(
    async (turn) => {
      answer.resolve(await turn.askToRun(BUY.command, BUY.id))
      await turn.interrupted
    },
    { native: { owner, agentId: 'default', taskId: 'task', confirm } },
  ).done

  expect(failure).toBeUndefined()
  expect(await answer.promise).toMatchObject({ permissionDecisionReason: zhCN.tasks.stopActing })
  expect(told(events).at(-1)).toContain('waiting_approval')
  const [action] = await storedActions()
  // In a chat the end of the run cancels an open card. A task's card has to outlive it, since the
  // approval comes later.
  expect(action?.status).toBe('awaiting_review')
  // The exact match shows that there is no `nativeItemId`: no Codex turn is waiting to run this
  // command, so the data must hold all that the server needs.
  expect(action?.data).toEqual({
    command: 'mas purchase 1',
    cwd: home,
    reason: '涉及付款或下单。',
    agentId: 'default',
    taskId: 'task',
  })
})
