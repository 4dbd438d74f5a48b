/*
 * Runs whole turns through the runner that `threadRunner` builds, with agents that play back given
 * events, and compares three views of each: the events that a page reads, the messages of the
 * thread, and what the store holds. A test waits for `run.done` when it needs a settled turn, and
 * for `agent.spoke` when it must step in while the agent is at work. Handing an earlier setup to
 * `threadRunner` gives a second runner over the same stored data, which shows what outlives the
 * first. Controlled promises and spies fix the order of events where a race is under test.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { EventType } from '@ag-ui/core'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { captureLog } from '../../../test/log.ts'
import {
  failing,
  readAsPage,
  saying,
  scripted,
  stalling,
  text,
  threadRunner,
  toolCall,
  untilStopped,
} from '../../../test/threads.ts'
import { type Agent, type AgentEvent, RunError } from '../engine/agent.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import { RESULT_OWED, TURNS } from '../threads/types.ts'

/**
 * Names no agent and no run. Tests that need another owner, agent or run spread it and override
 * that field.
 */
const thread = { owner, threadId: 't' }

beforeEach(() => {
  captureLog()
})
// Some tests spy on the store or on `threads.runs` and make them fail. The spies must not reach
// the next test.
afterEach(() => {
  vi.restoreAllMocks()
})

describe('a turn', () => {
  test('is stored and its thread free when its last event comes, and then announced', async () => {
    const { store, bus, runner, start } = await threadRunner()
    const heard: string[] = []
    bus.subscribe(owner, ({ type }) => heard.push(type))
    // Registered ahead of the listener that records the outcome, so its rejection would show if it
    // kept later listeners from being called.
    runner.onSettled(() => Promise.reject(new Error('a listener fails')))
    runner.onSettled(({ outcome }) => heard.push(outcome))

    const run = start('问', scripted([...toolCall('c', { result: 1 }), ...text('答')]))
    for await (const event of run.events) {
      if (event.type !== EventType.RUN_FINISHED) continue
      // Checked inside the loop, at the very moment the page gets the last event. After the loop
      // the turn could have settled late without anyone noticing.
      expect(runner.activity('t')).toEqual({ running: false })
      expect((await store.query('select id from runs')).rows).toEqual([{ id: run.runId }])
    }

    // A second reading of the same `events` starts from the beginning again, although the loop
    // above has used them up once.
    const page = await readAsPage(run.events)
    // `undefined` is the assistant message that holds just the tool call and has no text. `'1'` is
    // the result of that call as a string.
    expect(page.contents).toEqual(['问', undefined, '1', '答'])
    expect(page.types.slice(-2)).toEqual(['MESSAGES_SNAPSHOT', 'RUN_FINISHED'])
    expect(await run.done).toMatchObject({ runId: run.runId, trigger: 'user', outcome: 'normal', owed: false })
    expect(heard).toEqual(['run.started', 'run.finished', 'normal'])
  })

  test('keeps the time at which it was asked, which its agent knows already', async () => {
    const { threads, start } = await threadRunner()
    let given: unknown
    const agent: Agent = {
      async run({ messages }, { emit }) {
        given = messages[0]?.metadata?.at
        // Sets the question and the answer apart in time. If the question were stamped when the
        // turn is saved, the two times would nearly coincide. The check below asks for 15 ms, not
        // 20, to leave room for an imprecise timer.
        await sleep(20)
        for (const event of text('答')) emit(event)
      },
    }
    await start('问', agent).done
    const [asked, answered] = (await threads.messages(owner, 't')).map(({ metadata }) => String(metadata?.at))
    expect(asked).toBe(given)
    expect(Date.parse(answered ?? '') - Date.parse(asked ?? '')).toBeGreaterThanOrEqual(15)
  })

  test('is refused on a busy thread and on that of another owner or agent, without a trace', async () => {
    const { store, runner, start } = await threadRunner()
    const first = start('问', saying('答'))
    // Nothing is awaited since the first `start`, so the thread must be taken synchronously, and
    // the refusal is a throw and not a rejected promise.
    expect(() => start('二', saying('二'))).toThrow(ThreadBusyError)
    expect(await runner.stop({ owner: 'other', threadId: 't' })).toBe(false)
    await first.done
    expect(() => start('三', saying('三'), { owner: 'other' })).toThrow(ThreadNotFoundError)
    expect(() => start('四', saying('四'), { agentId: 'other' })).toThrow(ThreadNotFoundError)
    // The one record is that of the first turn. The three refused starts have added none.
    expect(await store.scan(TURNS)).toHaveLength(1)
  })

  test('goes on when a reader leaves, and lets go of one that is waiting', async () => {
    const { runner, start, contents } = await threadRunner()
    const end = Promise.withResolvers<void>()
    const run = start(
      '问',
      scripted([], () => end.promise),
    )
    // Both ways to read a turn are tried: the run's own stream, and the one that a page gets when
    // it connects.
    for (const stream of [run.events, runner.connect(thread)]) {
      const reader = stream[Symbol.asyncIterator]()
      await reader.next()
      // Left pending on purpose, as the agent says nothing until `end` resolves. A plain async
      // generator would queue `return` behind this `next`, and the test would hang here.
      const waiting = reader.next()
      await reader.return?.()
      expect(await waiting).toMatchObject({ done: true })
    }
    end.resolve()
    expect(await run.done).toMatchObject({ outcome: 'normal' })
    expect(await contents()).toEqual(['问'])
  })

  test('drops the steps of classmates, and what its agent says after it has settled', async () => {
    const { runner, start, contents } = await threadRunner()
    // Takes over the run's `emit`, so that the step listener can go on emitting through it after
    // the agent's `run` has returned.
    let emit = (_: AgentEvent) => {}
    runner.onStep(() => text('迟').map(emit))
    const classmate = { runId: 'r', agentId: 'a', name: 'n' }
    const agent: Agent = {
      async run(_, run) {
        emit = run.emit
      },
    }
    // The step has the role `user` and an id that the thread doesn't know. Without the filter in
    // `runTurn`, `turnHistory` would append it as a new user message.
    const run = start(undefined, agent, {
      messages: [{ id: 's', role: 'user', content: '步', metadata: { classmate } }],
    })
    expect((await readAsPage(run.events)).types).toEqual(['RUN_STARTED', 'MESSAGES_SNAPSHOT', 'RUN_FINISHED'])
    expect(await contents()).toEqual([])
  })

  test('that fails tells only message, code and category, without keys', async () => {
    const { store, threads, start } = await threadRunner()
    const key = 'sk-abcdefghijklmnopqrstuvwxyz123456'
    // The key sits in the message and in an extra field. The first has to be redacted, and the
    // second must not travel at all, which the exact `toEqual` on the event checks.
    const error = Object.assign(new RunError(`401 bad key ${key}`, 'OV-MODEL-KEY'), { body: key })
    // Without its last event the text is still open when the agent fails. The half sentence must
    // be kept all the same, ahead of the error message.
    const run = start('问', failing([...toolCall('c', { result: 1 }), ...text('半句').slice(0, -1)], error))

    const { events } = await readAsPage(run.events)
    const message = expect.stringContaining('401 bad key')
    expect(events.at(-1)).toEqual({ type: 'RUN_ERROR', message, code: 'OV-MODEL-KEY', category: 'auth' })
    expect(JSON.stringify([events, await store.query('select * from runs')])).not.toContain(key)
    expect((await threads.messages(owner, 't')).slice(-2)).toMatchObject([
      { content: '半句' },
      { content: zhCN.threads.runFailed, metadata: { kind: 'error', category: 'auth', detail: message } },
    ])
    expect(await run.done).toMatchObject({ outcome: 'error' })
  })

  test('that fails with a text of any length keeps its beginning, and blocks nobody', async () => {
    const { threads, start } = await threadRunner()
    // The text has 7 × 131,072 = 917,504 characters. Anything that handles it in more than roughly
    // linear time would run into the test's time limit, and less than 2000 characters may be
    // stored.
    await start('问', failing([], new Error('invalid'.repeat(2 ** 17)))).done
    const { detail = '' } = (await threads.messages(owner, 't')).at(-1)?.metadata ?? {}
    expect(detail).toMatch(/^invalid/)
    expect(detail.length).toBeLessThan(2000)
  })

  test('that fails for the length of a text says in the chat what helps', async () => {
    const { threads, start } = await threadRunner()
    await start('问', failing([], new RunError(zhCN.models.tooLong, 'OV-MODEL-BAD_REQUEST', 'bad_request'))).done
    // The message shows the error's own text here, where other failures show the general
    // `runFailed` and keep the text in `detail`.
    expect((await threads.messages(owner, 't')).at(-1)).toMatchObject({ content: zhCN.models.tooLong })
  })

  test('calls `onStarted` once it would outlive a crash, and fails with it', async () => {
    const { store, start } = await threadRunner()
    const agent = saying('答')
    let found: unknown
    // Looks into the store from within the callback: the turn's record and the run with its
    // question must be there already. Then it throws, which has to end the turn before the agent
    // gets any input.
    const onStarted = async () => {
      found = [(await store.scan(TURNS)).length, (await store.query('select messages from runs')).rows]
      throw new Error('too late')
    }
    expect(await start('问', agent, { onStarted }).done).toMatchObject({ outcome: 'error' })
    expect(found).toMatchObject([1, [{ messages: [{ content: '问' }] }]])
    expect(agent.inputs).toEqual([])
  })

  test('is on record only together with the words that it answers, and only then begins for a page', async () => {
    const { store, start } = await threadRunner()
    // One statement counts all three, so the numbers belong to the same moment. Separate queries
    // could mix two states and report a half-written turn that was never there.
    const counts = async () => {
      const { rows } = await store.query(
        `select (select count(*) from threads) threads, (select count(*) from runs) drafts,
           (select count(*) from records where kind = '${TURNS}') records`,
      )
      return Object.values(rows[0] ?? {}).join()
    }
    const seen = new Set<string>()
    let begun = false
    const run = start('问', stalling([]))
    // Polls the store beside the starting turn until its first event arrives, to catch any state
    // in between.
    const watching = (async () => {
      while (!begun) seen.add(await counts())
    })()
    for await (const event of run.events) {
      begun = true
      expect([event.type, await counts()]).toEqual([EventType.RUN_STARTED, '1,1,1'])
      break
    }
    await watching
    // Before `1,1,1` nothing but `0,0,0` may be seen. A state such as `1,0,0` would mean that a
    // crash could leave a thread without the words that opened it.
    expect([...seen].filter((state) => state !== '1,1,1')).toEqual(['0,0,0'])
  })

  test('that ends on a tool result owes it', async () => {
    const { store, start } = await threadRunner()
    // The agent ends right after the tool's result, without a word about it, so the user is still
    // owed an answer. The turn below speaks, and that settles the debt.
    expect(await start('问', scripted(toolCall('c', { result: 1 }))).done).toMatchObject({ owed: true })
    expect(await store.get(owner, RESULT_OWED, 't')).toMatchObject({ owed: true })
    await start(undefined, saying('答'), { forwardedProps: { trigger: 'owed' } }).done
    expect(await store.get(owner, RESULT_OWED, 't')).toMatchObject({ owed: false })
  })

  test('leaves the call of a page tool open, and the next one takes the result from the page', async () => {
    const { start, contents } = await threadRunner()
    const tools = [{ name: 'open_workspace', description: '', parameters: {} }]
    // `a` comes with a result, while `b` has none and calls a tool that the page offers in
    // `tools`. It is therefore left open and not closed as a call that didn't run.
    const agent = scripted([...toolCall('a', { result: 1 }), ...toolCall('b', { name: 'open_workspace' })])
    expect(await start('问', agent, { tools }).done).toMatchObject({ owed: false })
    // `turnHistory` accepts this message because `b` is open in the stored history. The agent's
    // answer then follows the result.
    await start(undefined, saying('好'), { messages: [{ id: 'r', role: 'tool', toolCallId: 'b', content: '开了' }] })
      .done
    expect(await contents()).toEqual(['问', undefined, '1', undefined, '开了', '好'])
  })

  test('continues approvals: receipts, notes and their status', async () => {
    const { store, threads, start } = await threadRunner()
    const action = { kind: 'email.send', title: '发信', status: 'awaiting_review', chat: { threadId: 't' } }
    await store.put(owner, 'actions', { ...action, id: 'a' })
    // Belongs to thread `x`. Naming it in a turn of thread `t` must not give it a continuation
    // status, as the last check shows.
    await store.put(owner, 'actions', { ...action, id: 'elsewhere', chat: { threadId: 'x' } })
    await start('问', scripted(toolCall('c', { result: { actionId: 'a' } }))).done
    // Gives the status alone. The note expected below still has the title `发信`, so the fields that
    // were put before must stay.
    await store.put(owner, 'actions', { id: 'a', status: 'succeeded' })

    const status = async (id: string) => (await store.get(owner, 'actions', id))?.continuationStatus
    let during: unknown
    // Reads the status while the agent is running, since `running` is gone again once the turn is
    // done.
    const agent = scripted(text('发了'), async () => {
      during = await status('a')
    })
    // No action has the id `gone`, so it gets no note and doesn't hold up the one for `a`.
    const run = start(undefined, agent, { forwardedProps: { approvalIds: ['a', 'gone'] } })
    expect(await run.done).toMatchObject({ trigger: 'approval' })
    // Skips the question and the call. What remains is the tool's result, brought up to date with
    // the new status, and the note that `settledNote` writes.
    expect(agent.inputs[0]?.messages.slice(2)).toMatchObject([
      { content: expect.stringContaining('"succeeded"'), kind: 'approval' },
      { content: '发信：已执行。', metadata: { kind: 'approval', actionId: 'a', outcome: 'succeeded' } },
    ])
    expect(await threads.messages(owner, 't')).toHaveLength(5)

    await start(undefined, saying('好'), { forwardedProps: { approvalIds: ['elsewhere'] } }).done
    expect([during, await status('a'), await status('elsewhere')]).toEqual(['running', 'succeeded', undefined])
  })

  test('whose history can’t be read leaves nothing', async () => {
    const before = await threadRunner()
    await before.start('一', saying('1')).done
    // The new runner has to load the thread from the store. The failure below hits that load.
    const { store, threads, runner, start } = await threadRunner(before)
    vi.spyOn(threads.runs, 'head').mockRejectedValueOnce(new Error('disk'))
    const run = start('二', saying('2'))
    const joined = readAsPage(runner.connect(thread))
    expect((await readAsPage(run.events)).events).toMatchObject([{ code: 'HISTORY_UNAVAILABLE' }])
    expect((await joined).types.slice(-2)).toEqual(['RUN_STARTED', 'RUN_ERROR'])
    // A turn that couldn't begin has no outcome, so `done` resolves to `undefined` and doesn't
    // reject.
    expect(await run.done).toBeUndefined()
    expect(await store.scan(TURNS)).toHaveLength(1)
  })

  test('that can’t be stored stays in the conversation, and is saved with the next', async () => {
    const first = await threadRunner()
    await first.start('一', saying('1')).done
    // Makes every transaction fail until `mockRestore`. The turn still ends as `normal`, because a
    // failing store doesn't change what the agent did.
    const transaction = vi.spyOn(first.store, 'transaction').mockRejectedValue(new Error('disk'))
    expect(await first.start('二', scripted(toolCall('c'))).done).toMatchObject({ outcome: 'normal' })
    expect(transaction).toHaveBeenCalledTimes(4)
    transaction.mockRestore()
    await first.start('三', saying('3')).done
    // The call of the second turn came without a result. It was closed with a `didNotRun` result,
    // so that the conversation has no open call when the third turn goes on.
    const said = ['一', '1', '二', undefined, expect.stringContaining(zhCN.threads.didNotRun), '三', '3']
    expect(await first.contents()).toEqual(said)
    // `first` could answer from memory. A second runner shows that the turn really reached the
    // store along with the third.
    expect(await (await threadRunner(first)).contents()).toEqual(said)
  })
})

describe('a result turn', () => {
  const forwardedProps = { trigger: 'result' as const, taskIds: ['k'], title: '查票' }

  test('says only what it sends', async () => {
    const { store, threads, start } = await threadRunner()
    // The thread's agent needs a row of its own, or there would be nothing on which the `unread`
    // mark could be checked.
    await store.query(`insert into agents (owner, id, name) values ($1, 'default', 'n')`, [owner])
    await start('问', saying('去查')).done
    const send = toolCall('c', { name: 'send_message', args: { message: '有票' }, result: 'ok' })
    // The plain text is what the model says to itself. In a result turn the user gets just what
    // goes through `send_message`, so the text must not reach the page even as a stream.
    const page = await readAsPage(start(undefined, scripted([...text('心里话'), ...send]), { forwardedProps }).events)

    expect(page.types).not.toContain('TEXT_MESSAGE_CONTENT')
    expect(page.contents).not.toContain('心里话')
    expect(page.contents).toContain('去查')
    expect((await threads.messages(owner, 't')).at(-1)).toMatchObject({ content: '有票', taskIds: ['k'] })
    expect((await store.query('select unread from agents')).rows).toEqual([{ unread: true }])
  })

  test('owes the user no word about what it finds, but leaves an older debt standing', async () => {
    const { start } = await threadRunner()
    const looking = () => scripted(toolCall('c', { result: '晴' }))
    await start('问', saying('好')).done
    // The second round starts on a thread that already ends with a looked-up result of an earlier
    // result turn. That one mustn't count as a debt either.
    for (const _turn of [1, 2]) {
      expect(await start(undefined, looking(), { forwardedProps }).done).toMatchObject({ owed: false })
    }
    // A user's turn with the same agent does leave a debt. The result turn after it says nothing
    // to the user, so it must hand the debt on and not clear it.
    await start('查', looking()).done
    expect(await start(undefined, looking(), { forwardedProps }).done).toMatchObject({ owed: true })
  })

  // Another agent's task is told here when it was begun in a hand-off.
  test.each(['default', 'lin'])(
    'never runs for a paused task, and stops when that of %s is cancelled',
    async (agentId) => {
      const { store, bus, start } = await threadRunner()
      const agent = untilStopped([])
      const running = start(undefined, agent, { forwardedProps })
      await agent.spoke
      const task = { id: 'k', status: 'cancelled', title: '', agentId, patch: {} }
      // The empty `patch` names no thread, so `watchTasks` can stop the turn through `taskIds`
      // alone. That is why the agent id makes no difference here.
      bus.publish(owner, 'task.updated', task)
      expect(await running.done).toMatchObject({ outcome: 'stopped' })

      // Now the task is called off before the turn begins, where no event will come. The stored
      // status has to be looked up, and the agent's inputs stay at the one from before.
      await store.put(owner, 'tasks', { id: 'k', status: 'paused' })
      const page = await readAsPage(start(undefined, agent, { forwardedProps }).events)
      expect(page.types).toEqual(['RUN_STARTED', 'MESSAGES_SNAPSHOT', 'RUN_FINISHED'])
      expect(agent.inputs).toHaveLength(1)
    },
  )
})

describe('a stop', () => {
  test('closes what is open and says which tools may have run', async () => {
    const { runner, start, contents } = await threadRunner()
    // Leaves one of each kind open: a step, a tool call that was started, one whose events break
    // off before the last, a reasoning and a text.
    const agent = untilStopped([
      { type: EventType.STEP_STARTED, stepName: 's' },
      ...toolCall('sent', { started: true }),
      ...toolCall('unsent').slice(0, -1),
      { type: EventType.REASONING_START, messageId: 'r' },
      { type: EventType.REASONING_MESSAGE_START, messageId: 'r', role: 'reasoning' },
      ...text('半').slice(0, -1),
    ])
    const run = start('问', agent)
    await agent.spoke
    expect(await runner.stop({ ...thread, runId: 'another' })).toBe(false)
    const stopping = runner.stop(thread)
    // Read before the stop is awaited. The turn no longer counts as running for `isRunning`, yet
    // `activity` reports the thread as in use until the agent has wound down.
    expect([runner.isRunning(thread), runner.activity('t').running]).toEqual([false, true])
    // One stop succeeds. A second one that arrives while the first is under way answers `false`.
    expect([await runner.stop(thread), await stopping]).toEqual([false, true])

    expect((await readAsPage(run.events)).types.at(-1)).toBe('RUN_FINISHED')
    expect(await run.done).toMatchObject({ outcome: 'stopped', owed: false })
    const closed = (ran: boolean, message: string) => JSON.stringify({ status: 'stopped', ran, message })
    const results = [closed(true, zhCN.threads.mayHaveRun), closed(false, zhCN.threads.didNotRun)]
    // Each result stands right behind its call, as a model expects them in pairs. The empty text
    // is the reasoning, which was begun without content.
    expect(await contents()).toEqual(['问', undefined, results[0], undefined, results[1], '', '半'])
  })

  test('by the user, even before the agent runs, is told to the next turn only', async () => {
    const { store, threads, runner, start, contents } = await threadRunner()
    const agent = saying('不该说')
    const { runId } = start('一', agent)
    // Called right after `start` with nothing awaited between, so the agent hasn't run yet. The
    // plain stop beside it must not add a second note or hide that it was the user who stopped.
    await Promise.all([runner.stoppedByUser(owner, 't'), runner.stop(thread)])
    await start('二', saying('2')).done
    await start('三', saying('3')).done
    expect(await contents()).toEqual(['一', zhCN.threads.stoppedByUser(true), '二', '2', '三', '3'])
    expect((await threads.messages(owner, 't'))[1]?.metadata).toMatchObject({ kind: 'system', stopped: true })
    expect(await store.get(owner, TURNS, runId)).toMatchObject({ outcome: 'interjected', stoppedByUser: true })
  })

  test('stores the turn without an agent that doesn’t wind down', async () => {
    // The agent below doesn't react to the stop. After 10 ms the runner gives up waiting for it
    // and stores what has been said so far.
    const { runner, start, contents } = await threadRunner({ stopReleaseMs: 10 })
    const agent = stalling(text('半').slice(0, -1))
    const run = start('问', agent)
    await agent.spoke
    await runner.stop(thread)
    expect(runner.activity('t').running).toBe(false)
    expect((await readAsPage(run.events)).types.at(-1)).toBe('RUN_FINISHED')
    expect(await contents()).toEqual(['问', '半'])
  })

  test('frees the thread of a turn that hangs elsewhere, which wipes nothing when it ends late', async () => {
    const { store, runner, start, contents } = await threadRunner({ stopReleaseMs: 10 })
    await start('一', saying('1')).done
    const hang = Promise.withResolvers<void>()
    // Holds up the turn outside its agent: the agent obeys the stop, but the messages don't come
    // through until `hang` resolves.
    runner.showWith((_owner, _thread, messages) => hang.promise.then(() => messages))
    const agent = untilStopped(text('2'))
    const late = start('二', agent)
    await agent.spoke
    await runner.stop(thread)
    expect((await readAsPage(late.events)).types.at(-1)).toBe('RUN_ERROR')

    runner.showWith(async (_owner, _thread, messages) => messages)
    await start('三', scripted(toolCall('c', { result: 3 }))).done
    // Listens before `hang` is resolved, so that the late settling can't be missed.
    const settled = new Promise((resolve) => runner.onSettled(resolve))
    hang.resolve()
    expect(await settled).toMatchObject({ runId: late.runId, outcome: 'stopped' })
    // The late messages stand where the turn was begun, before those of the third turn, even
    // though they arrived after them.
    expect(await contents()).toEqual(['一', '1', '二', '2', '三', undefined, '3'])
    // The debt is the third turn's. The second one settles later and has none, but it mustn't
    // overwrite the newer state.
    expect(await store.get(owner, RESULT_OWED, 't')).toMatchObject({ owed: true })
    expect((await store.query(`select id from runs where messages <> '[]'`)).rows).toEqual([{ id: late.runId }])
  })
})

describe('a page that connects', () => {
  test('gets runs of every ending in an order it accepts, then the running turn from its start', async () => {
    const before = await threadRunner()
    const pruned = before.start('一', saying('1'))
    await pruned.done
    await before.start('二', failing([], new Error('坏了'))).done
    await before.cutOff('三', text('3').slice(0, -1))
    // Empties the events of the first run, so its messages must come from what the thread has
    // stored. The other two runs are a failed one and one that was cut off halfway through its
    // text.
    await before.store.query(`update runs set events = '[]' where id = $1`, [pruned.runId])
    const { runner, start } = await threadRunner(before)
    await runner.appendAssistantMessage(owner, 't', '通知')
    const agent = untilStopped(text('4'))
    start('四', agent)
    await agent.spoke

    const joined = runner.connect(thread)[Symbol.asyncIterator]()
    // Reads one event by hand, to be sure that the page has joined before the turn is stopped.
    const first = await joined.next()
    await runner.stop(thread)
    // Puts the event that was already read back in front of the rest, since `readAsPage` needs the
    // stream from its start.
    const page = await readAsPage(
      (async function* () {
        yield first.value
        yield* { [Symbol.asyncIterator]: () => joined }
      })(),
    )
    expect(page.contents).toEqual(['一', '1', '二', zhCN.threads.runFailed, '三', '3', '通知', '四', '4'])
    // Just the running turn's text arrives as a stream. A second start would mean that an earlier
    // answer was streamed as well, or this one twice.
    expect(page.types.filter((type) => type === 'TEXT_MESSAGE_START')).toHaveLength(1)
  })

  test('gets the messages of a thread whose events are all pruned, but nothing of another owner or agent', async () => {
    const before = await threadRunner()
    await before.start('问', saying('答')).done
    await before.store.query(`update runs set events = '[]'`)
    const { runner } = await threadRunner(before)
    expect((await readAsPage(runner.connect(thread))).contents).toEqual(['问', '答'])
    expect((await readAsPage(runner.connect({ ...thread, owner: 'other' }))).events).toEqual([])
    expect((await readAsPage(runner.connect({ ...thread, agentId: 'other' }))).events).toEqual([])
  })

  test.each(['before', 'after'])('gets the answer once when the turn ends just %s the runs are read', async (when) => {
    const { threads, runner, start } = await threadRunner()
    const end = Promise.withResolvers<void>()
    const agent = scripted(text('答'), () => end.promise)
    const run = start('问', agent)
    await agent.spoke
    const loadRuns = threads.runs.loadRuns.bind(threads.runs)
    // Ends the turn at a chosen point of the load. With `before`, the runs that are read already
    // contain it. With `after`, they are from a moment when it was still running. The page could
    // otherwise get the answer twice, or not at all.
    vi.spyOn(threads.runs, 'loadRuns').mockImplementation(async (threadId) => {
      const early = when === 'after' ? await loadRuns(threadId) : undefined
      end.resolve()
      await run.done
      return early ?? loadRuns(threadId)
    })
    const page = await readAsPage(runner.connect(thread))
    expect(page.contents).toEqual(['问', '答'])
    expect(page.types.filter((type) => type === 'RUN_STARTED')).toHaveLength(1)
  })
})

describe('other work on a thread', () => {
  test('an appended message waits for the turn, and is no turn itself', async () => {
    const { store, threads, runner, start, contents } = await threadRunner()
    // Not awaited, so both messages are appended while the turn holds the thread. They have to
    // queue up behind the answer and keep their order.
    start('问', saying('答'))
    const metadata = { kind: 'delivery' as const, source: 'task', taskIds: ['k'] }
    await Promise.all(['一', '二'].map((words) => runner.appendAssistantMessage(owner, 't', words, metadata)))
    expect(await contents()).toEqual(['问', '答', '一', '二'])
    expect((await threads.messages(owner, 't')).at(-1)).toMatchObject({ kind: 'delivery', taskIds: ['k'] })
    expect(await store.scan(TURNS)).toHaveLength(1)
    await expect(runner.appendAssistantMessage(owner, 't', ' ')).rejects.toMatchObject({ status: 400 })
    await expect(runner.appendAssistantMessage('other', 't', '三')).rejects.toThrow(ThreadNotFoundError)
  })

  test.each(['thread', 'agent'])('deleting by %s is refused during a turn, and refuses turns meanwhile', async (by) => {
    const { store, threads, runner, start } = await threadRunner()
    const remove = () =>
      by === 'thread' ? runner.deleteThread(owner, 't') : runner.deleteAgentThreads(owner, 'default', async () => {})
    // A thread of another agent, which both ways of deleting must leave alone.
    await start('留', saying('着'), { threadId: 'kept', agentId: 'other' }).done
    const agent = untilStopped([])
    start('问', agent)
    await agent.spoke
    await expect(remove()).rejects.toThrow(ThreadBusyError)
    await runner.stop(thread)

    // Held as a promise, so that the next `start` falls into the middle of the deletion. It would
    // otherwise write to a thread that is about to vanish.
    const removing = remove()
    expect(() => start('又问', saying('答'))).toThrow(ThreadBusyError)
    expect(await removing).toBeTruthy()
    expect(threads.getThread(owner, 't')).toBeUndefined()
    expect((await store.query('select thread_id from runs')).rows).toEqual([{ thread_id: 'kept' }])
    expect((await store.query('select id from records')).rows).toHaveLength(2)
    expect(await runner.deleteThread('other', 'kept')).toBe(false)
  })

  test('deleting an agent keeps its threads when the rest of the transaction fails', async () => {
    const { runner, start, contents } = await threadRunner()
    await start('一', saying('1')).done
    // The callback takes part in the transaction that deletes the threads. When it rejects, the
    // deletion is undone, and the thread has to be free for the next turn too.
    await expect(runner.deleteAgentThreads(owner, 'default', () => Promise.reject(new Error('no')))).rejects.toThrow()
    await start('二', saying('2')).done
    expect(await contents()).toEqual(['一', '1', '二', '2'])
  })

  test('a credential saved in mid-turn leaves the page, the replay and the stored run', async () => {
    const { store, runner, start } = await threadRunner()
    const agent = untilStopped(text('hunter2'))
    const run = start('密码 hunter2', agent)
    await agent.spoke
    // Set after the agent has spoken, so the password is already in the run's events and messages.
    // Going through JSON replaces it at any depth of the value.
    store.setRecordRedactor((_, value) => JSON.parse(JSON.stringify(value).replaceAll('hunter2', '***')))
    // The redactor covers what passes through the store. What the runner holds in memory for the
    // running turn has to be cleaned by this call.
    await runner.scrubCredentialCaches(owner)
    expect(runner.liveMessages(owner, 't')).toMatchObject([{ content: '密码 ***' }, { content: '***' }])
    await runner.stop(thread)

    const page = await readAsPage(run.events)
    expect(page.types.filter((type) => type === 'MESSAGES_SNAPSHOT')).toHaveLength(2)
    const stored = await store.query('select events, messages, name from runs, threads')
    expect(JSON.stringify([page.events, stored.rows])).not.toContain('hunter2')
  })
})
