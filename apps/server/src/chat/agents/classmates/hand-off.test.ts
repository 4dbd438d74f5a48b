/*
 * Runs whole hand-offs against a real store with scripted agents, and checks what the sender is
 * told at the end. A test builds a classroom with the turns that the receiver's thread will run in
 * order, sends one message, and then steers, stops, decides or restarts at a chosen moment. The
 * outcome is compared as a list: the final status, then the text of each result offered to the
 * queue, so a stopped hand-off gives the status alone. Moments are hit by promises that the test
 * holds open, and a kill is played by shutting a room down and opening another on its store.
 */
import { describe, expect, test, vi } from 'vitest'
import { DEFAULT_AGENT, DEFAULT_OWNER as OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../../test/actions.ts'
import {
  type Classroom,
  type ClassroomOptions,
  classroom,
  PARENT,
  RECEIVER,
  until,
} from '../../../../test/classmates.ts'
import { captureLog } from '../../../../test/log.ts'
import { failing, saying, scripted, stalling, text, toolCall, untilStopped } from '../../../../test/threads.ts'
import { ACTIONS, type ActionRecord } from '../../actions/types.ts'
import type { Agent, RunInput } from '../../engine/agent.ts'
import { TURNS } from '../../threads/types.ts'

/**
 * The receiver's name and the first message, as `runTitle` joins them for the sender.
 */
const TITLE = '小林：查航班'
/**
 * What `outcome()` gives after one successful delivery: the status, then the queued text.
 */
const done = (words: string) => ['done', zhCN.proactive.succeeded(TITLE, words)]
/**
 * The title can be replaced because a deleted agent has no name left, and its id stands there
 * instead.
 */
const failed = (words: string = zhCN.threads.runFailed, title = TITLE) => ['error', zhCN.proactive.failed(title, words)]

/**
 * A turn that ends on a tool result without a word about it, so the thread is owed another turn
 * that speaks.
 */
const owing = () => scripted(toolCall('look', { result: { found: 3 } }))
/**
 * Holds a step open for good, which leaves things as a kill at that point would leave them.
 */
const never = () => new Promise<never>(() => {})
/**
 * Everything with the role `user` that an agent was given over all its turns. Steers count, since
 * `steerMessage` gives them that role.
 */
const heard = ({ inputs }: { inputs: RunInput[] }) =>
  inputs.flatMap(({ messages }) => messages.filter(({ role }) => role === 'user').map(({ content }) => content))
/**
 * The hand-off passes only the steers to a later turn. The order in front of them comes from the
 * thread's history.
 */
const steered = (...words: string[]) => ['查航班', ...words.map(zhCN.agents.steerPrompt)]

/** A hand-off whose first turn has proposed an action and ended. `later` answer the turns after it. */
async function awaitingReview(later: Agent[], options?: ClassroomOptions) {
  // Resolved inside the turn, so the helper can hand out the action, with its id and hash, that
  // the receiver proposed.
  const proposed = Promise.withResolvers<ActionRecord>()
  const proposing: Agent = {
    async run({ threadId, runId }, { emit }) {
      // `room` is declared further down, which works because no turn runs before `send()`. The
      // `chat` ties the action to the hidden thread, where the hand-off looks for actions.
      const action = await room.actions.propose(OWNER, commandProposal, {
        agentId: RECEIVER,
        chat: { threadId, runId },
      })
      // The turn ends with words of its own, so only the open card keeps the hand-off from being
      // done. Once the card is withdrawn, these words are the result.
      for (const event of [...toolCall('buy', { result: { actionId: action.id } }), ...text('等你确认')]) emit(event)
      proposed.resolve(action)
    },
  }
  const room: Classroom = await classroom([proposing, ...later], options)
  await room.send()
  const action = await proposed.promise
  // Makes sure that the proposing turn is over and the hand-off is waiting, so a test doesn't act
  // in mid-turn.
  expect(await room.atRest()).toBe('running')
  return {
    ...room,
    action,
    carriedOut: zhCN.threads.approvalSettled(action.title, 'succeeded'),
    // The hash has to come back with the decision. The last parameter lets a test decide through
    // the room that was opened after a restart.
    decide: (decision: 'approve' | 'deny', { actions } = room) =>
      actions.decide(OWNER, action.id, action.hash, decision),
    card: () => room.store.get(OWNER, ACTIONS, action.id),
  }
}

/**
 * The next server shares nothing with the old one but the store, so whatever it knows of the
 * hand-off must have been written there. `turns` are the scripts for the turns still to come.
 */
function restart(room: Classroom, turns: Agent[] = [], options?: ClassroomOptions) {
  room.shutDown()
  return classroom(turns, { store: room.store, ...options })
}

describe('its result', () => {
  test('is the last reply, queued for the sender under a key of its own', async () => {
    // The spaces around the words must not reach the sender.
    const receiver = saying(' 九点有一班 ')
    const room = await classroom([receiver])
    const { id, threadId } = await room.send()

    expect(await room.outcome()).toEqual(done('九点有一班'))
    // One call is expected, not at least one. The key is made from the hand-off's id, so a
    // repeated delivery carries the same key.
    expect(room.enqueue.mock.calls).toMatchObject([
      [OWNER, PARENT.threadId, { key: `classmate:${id}`, taskId: id, agentId: PARENT.agentId, title: TITLE }],
    ])
    expect(await room.record()).toHaveProperty('endedAt')
    expect(heard(receiver)).toEqual(['查航班'])
    expect(room.threads.getThread(OWNER, threadId)).toMatchObject({ agentId: RECEIVER, name: '查航班' })
    // The thread exists and has a name, but it was made with `sent: true` and stays out of the
    // owner's list.
    expect(room.threads.listOwnerThreads(OWNER, { agentId: RECEIVER }).threads).toEqual([])
  })

  // Words spoken before a failure are not passed off as the result. An owed turn is waited for
  // once: when it ends without words too, the hand-off is done with the "no text" reply and the
  // third script goes unused.
  test.each([
    ['no words', () => [scripted([])], done(zhCN.agents.runNoText)],
    ['a failed turn', () => [failing(text('快好了'), new Error('down'))], failed()],
    ['the turn that was owed', () => [owing(), saying('三班')], done('三班')],
    ['an owed turn that owes again', () => [owing(), owing(), saying('没人要的')], done(zhCN.agents.runNoText)],
  ])('after %s', async (_, turns, outcome) => {
    captureLog()
    const room = await classroom(turns())
    await room.send()
    expect(await room.outcome()).toEqual(outcome)
  })

  test.each<[string, (room: Classroom) => unknown]>([
    ['the agent cannot be made', (room) => room.makeAgent.mockRejectedValue(new Error('no'))],
    ['the thread cannot be made', (room) => vi.spyOn(room.threads, 'ensureThread').mockRejectedValue(new Error('no'))],
    ['the turn comes to no run', (room) => vi.spyOn(room.threads.runs, 'head').mockRejectedValueOnce(new Error('no'))],
    ['the owed turn never comes', (room) => room.createConversationAgent.mockRejectedValue(new Error('no'))],
  ])('is an error when %s', async (_, sabotage) => {
    captureLog()
    // Only the last case needs the short times. A turn that is due and never comes sends no
    // notice, so the hand-off looks every 10 ms and gives up once 20 ms have passed.
    const room = await classroom([owing()], { patienceMs: 20, recheckMs: 10 })
    // Applied after the room is built and before the message goes out, so the failure hits the
    // hand-off and not the setup.
    sabotage(room)
    await room.send()
    expect(await room.outcome()).toEqual(failed())
  })

  test('once reported as failed, is not worked on by the owed turn', async () => {
    captureLog()
    const owed = saying('还是做了')
    const room = await classroom([failing(toolCall('look', { result: 1 }), new Error('down'))])
    // Keeps the owed turn from starting until the failure has been reported.
    const made = Promise.withResolvers<Agent>()
    room.createConversationAgent.mockReturnValue(made.promise)
    const { threadId } = await room.send()
    expect(await room.outcome()).toEqual(failed())

    made.resolve(owed)
    // Waits until the owed turn has been turned away. Without this the empty inputs below would
    // prove nothing, as the turn might still be on its way.
    await until(async () => (await room.runner.latestTurn(OWNER, threadId))?.outcome === 'stopped')
    expect(owed.inputs).toEqual([])
  })

  test('is offered again when the queue fails, and the hand-off ends once', async () => {
    captureLog()
    const room = await classroom([saying('好')], { recheckMs: 10 })
    room.enqueue.mockRejectedValueOnce(new Error('down'))
    await room.send()
    // Two texts with the same words: the refused attempt and the one after the recheck. The ending
    // was decided before the first attempt, so the second doesn't read the thread again.
    expect(await room.outcome()).toEqual([...done('好'), done('好')[1]])
    // Another start must not take up a hand-off whose record is no longer `running`, or the sender
    // would see it end twice.
    await room.classmates.start()
    expect(room.told.map(({ data }) => data.status)).toEqual(['running', 'done'])
  })

  test('needs no worker to end the hand-off', async () => {
    const room = await classroom([saying('好')], { worker: false })
    await room.send()
    expect(await room.outcome()).toEqual(done('好'))
  })
})

describe('an approval', () => {
  test.each(['approve', 'deny'] as const)('holds the result back until the turn after "%s"', async (decision) => {
    // The continuation itself leaves a result owed, so the hand-off has to wait through two more
    // turns after the decision.
    const room = await awaitingReview([owing(), saying('办完了')])
    await room.decide(decision)
    expect(await room.outcome()).toEqual(done('办完了'))
  })

  test('is waited for while it is carried out, however long', async () => {
    // With no patience at all, a turn counted as due would be given up at once. An action being
    // carried out isn't such a turn, so the hand-off goes on running.
    const room = await awaitingReview([saying('买好了')], { patienceMs: 0 })
    room.execute.mockImplementation(never)
    // Not awaited, because the execution never ends.
    void room.decide('approve')
    await until(() => room.execute.mock.calls.length)
    expect(await room.atRest()).toBe('running')
  })

  test('expires by itself, and the receiver has the last word', async () => {
    const room = await awaitingReview([saying('过期了，没买')])
    const expiresAt = new Date(Date.now() + 80).toISOString()
    await room.store.compareAndSwap(OWNER, ACTIONS, room.action.id, {}, { expiresAt })
    // The hand-off set its timer before the expiry was changed, so it has to look again to learn
    // of the new one.
    await room.classmates.start()
    expect(await room.outcome()).toEqual(done('过期了，没买'))
    // The expiry was stored and the chat continued. If it were only noticed, the receiver would
    // never get to say what became of the order.
    expect(await room.card()).toMatchObject({ status: 'expired', continuationStatus: 'succeeded' })
  })

  test('is no longer waited for once withdrawn', async () => {
    const room = await awaitingReview([])
    // A withdrawn card brings no further turn, so the words that came with the proposal stand as
    // the result.
    await room.actions.withdraw(OWNER, room.action.id, (await room.record()).threadId)
    expect(await room.outcome()).toEqual(done('等你确认'))
  })

  test.each(['fails', 'never starts'])('whose continuation %s is an error that says what was done', async (how) => {
    captureLog()
    // A continuation that fails ends the wait by itself. One that never starts gives no sign, so
    // only patience running out can end it.
    const waiting = how === 'fails' ? {} : { patienceMs: 20, recheckMs: 10 }
    const room = await awaitingReview([failing([], new Error('down')), failing([], new Error('down'))], waiting)
    if (how === 'never starts') room.createConversationAgent.mockRejectedValue(new Error('no'))
    await room.decide('approve')
    // The approved action was carried out although no turn could tell of it. The error therefore
    // adds the line about it below the general failure.
    expect(await room.outcome()).toEqual(failed(`${zhCN.threads.runFailed}\n${room.carriedOut}`))
  })

  test('is an error that warns of an order which may have been placed', async () => {
    captureLog()
    const room = await awaitingReview([failing([], new Error('down'))])
    // `outcomeUnknown` marks an error after which the far side may still have acted. The sender
    // gets a warning instead of a plain failure or a success.
    room.execute.mockRejectedValue(Object.assign(new Error('断了'), { outcomeUnknown: true }))
    await room.decide('approve')
    const warning = zhCN.agents.runMayHaveDone(room.action.title)
    expect(await room.outcome()).toEqual(failed(`${zhCN.threads.runFailed}\n${warning}`))
  })

  test('goes with its deleted agent, and the sender is told', async () => {
    const room = await awaitingReview([], { recheckMs: 10 })
    // The agent and its threads go together, while the sender's thread stays and can still receive
    // the result.
    await room.runner.deleteAgentThreads(OWNER, RECEIVER, (query) => room.agents.removeIn(query, OWNER, RECEIVER))
    expect(await room.outcome()).toEqual(failed(zhCN.agents.notFound, `${RECEIVER}：查航班`))
    // The hand-off must not start a turn for the missing agent, as a run would make the thread
    // anew.
    expect(room.threads.findThread((await room.record()).threadId)).toBeUndefined()
  })
})

describe('a steer', () => {
  test('interrupts the turn, and the next one has all that was added meanwhile', async () => {
    // The first turn is told to stop but lingers until `windDown` resolves, which leaves time for
    // a second steer before the next turn starts.
    const windDown = Promise.withResolvers<void>()
    const [first, second] = [scripted(text('在查'), () => windDown.promise), saying('直飞九点')]
    const room = await classroom([first, second])
    await room.send()
    await first.spoke

    expect(await room.steer('要直飞')).toEqual({ passed: true, to: '小林', receipt: zhCN.agents.steerReceipt('小林') })
    await room.steer('要上午的')
    windDown.resolve()

    expect(await room.outcome()).toEqual(done('直飞九点'))
    // Both steers arrive in one turn and in the order they were given, not in a turn each.
    expect(heard(second)).toEqual(steered('要直飞', '要上午的'))
    // The model reads the steer as a user message, while its kind keeps it apart from what the
    // user wrote.
    expect(second.inputs[0]?.messages.at(-1)?.metadata?.kind).toBe('system')
    // The stored steers are emptied once a turn has started with them, or a restart would pass
    // them on again.
    expect(await room.store.listByStatus(OWNER, 'classmate-runs', 'done')).toMatchObject([{ steers: [] }])
  })

  test('interrupts an owed turn too', async () => {
    // The owed turn isn't started by the hand-off, so it hasn't been given the steer and has to be
    // cut short as well.
    const [owed, last] = [untilStopped([]), saying('好')]
    const room = await classroom([owing(), owed, last])
    await room.send()
    await owed.spoke
    await room.steer('要直飞')
    expect(await room.outcome()).toEqual(done('好'))
    expect(heard(last)).toEqual(steered('要直飞'))
  })

  test('is heard at once while a card awaits review, which is still waited for', async () => {
    const second = saying('知道了')
    // Steers are looked at before the standing of the thread, so an open card doesn't delay them.
    // The turn they start doesn't settle the card, and its words are not yet the result.
    const room = await awaitingReview([second, saying('买好了')])
    await room.steer('要直飞')
    await second.spoke
    expect(await room.atRest()).toBe('running')
    await room.decide('approve')
    expect(await room.outcome()).toEqual(done('买好了'))
  })

  test('that comes while the result is being read is gone on with', async () => {
    const room = await classroom([saying('九点'), saying('直飞十点')])
    // Bound before the spy replaces the method, so the mock can still do the real read.
    const read = room.actions.chatActions.bind(room.actions)
    // The steer lands while the hand-off gathers the state of its thread. The steers are checked
    // after that read and before the ending is decided, so "九点" is dropped and a second turn runs.
    vi.spyOn(room.actions, 'chatActions').mockImplementationOnce(async (...args) => {
      await room.steer('要直飞')
      return read(...args)
    })
    await room.send()
    expect(await room.outcome()).toEqual(done('直飞十点'))
  })

  test('begins another hand-off once the result is on its way, which no stop reaches any more', async () => {
    const room = await classroom([saying('九点'), saying('直飞十点')])
    const queued = Promise.withResolvers<void>()
    // The ending is set but not yet stored, because the queue hasn't answered. This is the span in
    // which a steer comes too late for the old hand-off.
    room.enqueue.mockReturnValue(queued.promise)
    await room.send()
    await until(() => room.enqueue.mock.calls.length)

    // Awaited only after the stop has been tried and the queue let go.
    const steered = room.steer('要直飞')
    expect(await room.stop()).toEqual({ stopped: 0 })
    queued.resolve()
    expect(await steered).toHaveProperty('sent', true)
    // The status in front is left out, and the texts of both hand-offs follow in order.
    expect((await room.outcome()).slice(1)).toEqual([
      done('九点')[1],
      zhCN.proactive.succeeded('小林：要直飞', '直飞十点'),
    ])
  })
})

describe('work that is to be changed', () => {
  const poster = () => scripted([...toolCall('draw', { result: 1 }), ...text('海报好了')])

  test('goes on in its thread, once for each request, and shows only its own steps', async () => {
    const change = scripted([...toolCall('recolour', { result: 2 }), ...text('改红了')])
    const room = await classroom([poster(), change])
    const { id: first, threadId } = await room.send()
    await room.outcome()
    // Two equal requests at the same time must begin one hand-off, and both receipts name it.
    const receipts = await Promise.all([room.steer('标题改成红色'), room.steer('标题改成红色')])
    const second = await room.record()
    expect(receipts).toEqual(Array(2).fill(expect.objectContaining({ sent: true, to: '小林', runId: second.id })))

    expect((await room.outcome()).at(-1)).toBe(zhCN.proactive.succeeded('小林：标题改成红色', '改红了'))
    expect([second.threadId, second.id === first]).toEqual([threadId, false])
    expect(heard(change)).toEqual(steered('标题改成红色'))
    // Passes in the receipt that a finished send leaves in the sender's chat, and collects the ids
    // of the hidden tool calls shown for it. Both hand-offs use one thread, so a mix-up would show
    // `draw` and `recolour` together.
    const calls = async (runId: string) => {
      const receipt = {
        id: 'r',
        role: 'tool',
        toolCallId: 's',
        content: JSON.stringify({ sent: true, runId }),
      } as const
      const shown = await room.classmates.shown(OWNER, PARENT.threadId, [receipt])
      return shown.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id))
    }
    expect([await calls(first), await calls(second.id)]).toEqual([[`${first}:draw`], [`${second.id}:recolour`]])
  })

  test('is not reported as it was before when a kill comes before the change', async () => {
    const room = await classroom([poster()])
    await room.send()
    await room.outcome()
    room.makeAgent.mockImplementation(never)
    void room.steer('标题改成红色')
    // The first call made the agent for the poster, the second is for the change. At this point
    // the new hand-off has begun but its turn hasn't, and the last words in the thread are still
    // "海报好了".
    await until(() => room.makeAgent.mock.calls.length === 2)

    const next = await restart(room, [saying('改红了')])
    expect(await next.outcome()).toEqual(['done', zhCN.proactive.succeeded('小林：标题改成红色', '改红了')])
  })

  test('goes on in its thread also after a failure, or what had been sent would be sent again', async () => {
    captureLog()
    const retry = saying('发过了，做完了')
    // The tool result is in the thread before the turn fails. A retry in a fresh thread wouldn't
    // know that the post had gone out.
    const room = await classroom([failing(toolCall('post', { result: 'sent' }), new Error('断了')), retry])
    const { threadId } = await room.send()
    expect((await room.outcome())[0]).toBe('error')
    await room.steer('再试一次')
    expect((await room.outcome()).at(-1)).toBe(zhCN.proactive.succeeded('小林：再试一次', '发过了，做完了'))
    expect((await room.record()).threadId).toBe(threadId)
  })

  test('that another thread has handed on, or that was stopped, is refused', async () => {
    // The second turn never finishes by itself, so the change is still running when it is stopped.
    const room = await classroom([poster(), scripted([], never)])
    const refused = { error: zhCN.agents.notRunning('小林') }
    await room.send()
    await room.outcome()
    // The same agent asks, but from a thread that didn't hand the work on.
    expect(await room.steer('改红', { ...PARENT, threadId: 'other' })).toMatchObject(refused)
    await room.steer('改红')
    await room.stop()
    expect(await room.steer('改蓝')).toMatchObject(refused)
  })
})

test('a model that only the user can mend is named as the reason', async () => {
  captureLog()
  // The model's own message is kept in the reason, where other errors give only the general
  // failure text.
  const room = await classroom([failing([], new Error('402 余额不足'))])
  await room.send()
  expect(await room.outcome()).toEqual(failed(zhCN.agents.runModelRefused('402 余额不足')))
})

describe('a stop', () => {
  test.each([
    ['a running turn', untilStopped],
    ['an agent that does not wind down', stalling],
  ])('ends %s, drops a steer, and tells the sender nothing', async (_, script) => {
    captureLog()
    const [first, second] = [script([]), untilStopped([])]
    const room = await classroom([first, second])
    await room.send()
    await first.spoke
    // The agent for the steered turn comes only after the stop was asked for. `#startTurn` then
    // finds the ending set and must not run it.
    room.makeAgent.mockImplementation(async () => {
      await until(() => stopping)
      return second
    })
    await room.steer('要直飞')
    const stopping = room.stop()

    // The stop counts from the moment it is asked for, even while the turn is still winding down.
    expect(await room.steer('还有')).toHaveProperty('error')
    expect(await stopping).toEqual({ stopped: 1 })
    expect((await room.record()).status).toBe('stopped')
    // The status alone: nothing was offered to the queue.
    expect(await room.outcome()).toEqual(['stopped'])
    expect(second.inputs).toEqual([])
  })

  test('before the first turn keeps it from running', async () => {
    const first = saying('好')
    const room = await classroom()
    const made = Promise.withResolvers<Agent>()
    room.makeAgent.mockReturnValue(made.promise)
    const sending = room.send()
    await until(() => room.makeAgent.mock.calls.length)
    const stopping = room.stop()
    made.resolve(first)
    // Awaited together, since the stop waits in the same queue behind the step that opens the
    // thread. That step can't end before the agent is made.
    await Promise.all([sending, stopping])
    expect(await room.outcome()).toEqual(['stopped'])
    expect(await room.store.list(OWNER, TURNS)).toEqual([])
  })

  test('withdraws the card that awaits review', async () => {
    const room = await awaitingReview([])
    await room.stop()
    expect(await room.outcome()).toEqual(['stopped'])
    // A late approval finds the card cancelled and runs nothing.
    expect(await room.decide('approve')).toMatchObject({ status: 'cancelled' })
    expect(room.execute).not.toHaveBeenCalled()
  })

  test.each(['the same server', 'the next one'])('holds when an action settles later, in %s', async (server) => {
    const continuation = saying('接着做')
    const room = await awaitingReview([continuation])
    const executed = Promise.withResolvers<string>()
    room.execute.mockReturnValue(executed.promise)
    void room.decide('approve')
    // Once it is executing, the action can't be withdrawn. The stop leaves it to finish and has to
    // keep its outcome from waking the receiver.
    await until(() => room.execute.mock.calls.length)
    await room.stop()

    if (server === 'the same server') executed.resolve('done')
    else {
      // The execution is lost with the old server, so the action left in `executing` is settled
      // from the store before the next one opens.
      await room.store.recoverInterruptedActions()
      await restart(room, [continuation])
    }
    // The continuation was considered and refused, which makes the empty inputs below meaningful.
    await until(async () => (await room.card())?.continuationStatus === 'cancelled')
    expect(continuation.inputs).toEqual([])
    expect(await room.outcome()).toEqual(['stopped'])
  })

  test('leaves the hand-offs of other threads and owners alone', async () => {
    const room = await awaitingReview([])
    expect(await room.classmates.stopSent(OWNER, 'other')).toEqual({ stopped: 0 })
    expect(await room.classmates.stopSent('stranger', PARENT.threadId)).toEqual({ stopped: 0 })
    // The id is a real one, so the refusal can only come from the owner being another.
    const steer = { runId: (await room.record()).id, message: '听我的', key: 'k' }
    expect(await room.classmates.steer('stranger', PARENT, steer)).toMatchObject({ error: zhCN.agents.notHandedOn })
    expect(await room.atRest()).toBe('running')
  })
})

describe('with a deleted chat', () => {
  /** The receiver has answered, and has handed on a part itself. Another chat's hand-off has its thread too. */
  async function handedOn() {
    const room = await classroom([saying('九点'), saying('三号口')])
    const { threadId } = await room.send()
    await room.outcome()
    const part = { agentId: DEFAULT_AGENT, message: '查登机口', key: 'part' }
    // The receiver's hidden thread is the sender here, which makes a chain of two hand-offs below
    // the chat.
    await room.classmates.dispatch(OWNER, { threadId, agentId: RECEIVER }, part)
    await until(() => room.classmates.running(OWNER, RECEIVER).length === 0)
    await room.threads.ensureThread({ id: 'other', owner: OWNER, agentId: RECEIVER })
    // Read from the table, because hidden threads don't appear in the owner's list.
    const left = async () => (await room.store.query<{ id: string }>('select id from threads')).rows.map(({ id }) => id)
    // The chat itself, the receiver's thread, the thread of the part handed on, and "other".
    expect(await left()).toHaveLength(4)
    await room.runner.deleteThread(OWNER, PARENT.threadId)
    return { room, threadId, left }
  }

  test('go the hidden threads of its hand-offs, and those begun from these', async () => {
    const { room, left } = await handedOn()
    await room.classmates.removeSent(OWNER, PARENT.threadId)
    expect(await left()).toEqual(['other'])
  })

  test('go at the next start those that were busy, or that a kill has left', async () => {
    const { room, threadId, left } = await handedOn()
    const busy = untilStopped([])
    room.start('还有吗', busy, { threadId, agentId: RECEIVER })
    await busy.spoke
    await room.classmates.removeSent(OWNER, PARENT.threadId)
    // Only the chat is gone. The busy thread stays, and so does the one begun from it.
    expect(await left()).toHaveLength(3)

    // With the worker off, the interrupted turn isn't resumed and can't keep its thread busy.
    const next = await restart(room, [], { worker: false })
    await next.classmates.finishRemovals()
    expect(await left()).toEqual(['other'])
  })
})

describe('after a kill', () => {
  async function midTurn() {
    const room = await classroom([stalling(toolCall('look', { result: 1 }))])
    await room.send()
    // A step has been reported, so the turn is under way and its tool call is out.
    await until(() => room.told.some(({ data }) => data.step))
    return room
  }

  test('before the first turn it is an error', async () => {
    const room = await classroom()
    room.makeAgent.mockImplementation(never)
    void room.send()
    await until(() => room.makeAgent.mock.calls.length)
    expect(await (await restart(room)).outcome()).toEqual(failed())
  })

  test('before the order was stored it is an error, whatever a resumed turn says', async () => {
    const room = await midTurn()
    // Leaves the thread as a kill before the first write would. Without the order in it, the words
    // of a resumed turn answer nothing and must not count as a result.
    await room.store.query('delete from runs')
    expect(await (await restart(room, [saying('你好，有什么事？')])).outcome()).toEqual(failed())
  })

  test('in mid-turn it waits until it is resumed', async () => {
    // Nobody resumes the turn while the worker is off. The hand-off must neither fail nor start a
    // turn of its own, and the next server with a worker finishes it.
    const unresumed = await restart(await midTurn(), [], { worker: false })
    expect(await unresumed.atRest()).toBe('running')
    expect(await (await restart(unresumed, [saying('九点')])).outcome()).toEqual(done('九点'))
  })

  test('before a steer was passed on, the receiver still hears it', async () => {
    const first = untilStopped([])
    const room = await classroom([first])
    await room.send()
    await first.spoke
    room.makeAgent.mockImplementation(never)
    await room.steer('要直飞')
    // The first turn has been interrupted and the next one hangs before its start, so the steer
    // exists only in the record.
    await until(() => room.makeAgent.mock.calls.length === 2)

    const second = saying('直飞九点')
    expect(await (await restart(room, [second])).outcome()).toEqual(done('直飞九点'))
    expect(heard(second)).toEqual(steered('要直飞'))
  })

  test('in the middle of a stop it stays stopped, even with a steer waiting', async () => {
    const room = await midTurn()
    // `#halt` marks the turn as stopped by the user and stops the runner side by side. With the
    // runner's part hanging, the kill falls after the mark and before the record is written.
    vi.spyOn(room.runner, 'stop').mockImplementation(never)
    await room.steer('要直飞')
    void room.stop()
    await until(async () => (await room.store.list(OWNER, TURNS))[0]?.stoppedByUser)

    const resumed = saying('接着做')
    // The mark is looked at before the steers, or the waiting one would start the work again.
    expect(await (await restart(room, [resumed])).outcome()).toEqual(['stopped'])
    expect(resumed.inputs).toEqual([])
  })

  test('just after its sender’s thread was deleted it is stopped, and its card withdrawn', async () => {
    const room = await awaitingReview([])
    // Deletes the thread through the runner alone, as if the kill came before its hand-offs were
    // stopped. The next start finds the sender's thread missing and stops by itself.
    await room.runner.deleteThread(OWNER, PARENT.threadId)
    expect(await (await restart(room)).outcome()).toEqual(['stopped'])
    expect(await room.card()).toMatchObject({ status: 'cancelled' })
  })

  test('before the owed turn it waits for that', async () => {
    // With the worker off the owed turn doesn't come, so the kill falls between the two turns.
    const room = await classroom([owing()], { worker: false })
    await room.send()
    expect(await room.atRest()).toBe('running')
    expect(await (await restart(room, [saying('三班')])).outcome()).toEqual(done('三班'))
  })

  test('during a review it still waits for the decision', async () => {
    const room = await awaitingReview([])
    const next = await restart(room, [saying('买好了')])
    expect(await next.atRest()).toBe('running')
    expect(await next.classmates.roster(OWNER, PARENT)).toContain('在等用户点审批卡')
    // Decided through the new server, whose hand-off is the one that waits.
    await room.decide('approve', next)
    expect(await next.outcome()).toEqual(done('买好了'))
  })

  test('during the delivery the same result is offered under the same key', async () => {
    const room = await classroom([saying('九点')])
    // The result is offered but never confirmed, so the record still says `running` and the next
    // start comes to the same end.
    room.enqueue.mockImplementation(never)
    await room.send()
    await until(() => room.enqueue.mock.calls.length)

    const next = await restart(room)
    expect(await next.outcome()).toEqual(done('九点'))
    // Key, title and text are all equal, so the queue can tell that it is one result offered
    // twice.
    expect(next.enqueue.mock.calls).toEqual(room.enqueue.mock.calls)
  })

  test('it can be stopped with the worker off, and is then not resumed', async () => {
    const next = await restart(await midTurn(), [], { worker: false })
    expect(await next.stop()).toEqual({ stopped: 1 })
    // No turn was running in the server that stopped it, so the stop has to be stored with the
    // unfinished turn. Otherwise a later server would take that turn up again.
    expect((await restart(next, [], { worker: false })).runner.unfinishedTurns()).toEqual([])
    expect(await next.outcome()).toEqual(['stopped'])
  })
})
