import { setTimeout as sleep } from 'node:timers/promises'
import { test as anyTest, describe, expect, onTestFinished, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Answer, forever, type StandInTurn } from '../../../../test/codex.ts'
import { codexBench, eventually, told } from '../../../../test/codex-bench.ts'
import { lacks } from '../../../../test/programs.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { CODEX_THREADS } from '../../threads/types.ts'

// Codex reaches our safety check through curl.
const test = anyTest.skipIf(lacks('curl'))

/**
 * It has no `changes`, so that key drops out of the JSON that the page gets as the call's
 * arguments.
 */
const COMMAND = { id: 'c1', type: 'commandExecution', command: 'make', cwd: '/' }
const history: ChatMessage[] = [
  { id: 'u0', role: 'user', content: 'Long ago' },
  { id: 'u1', role: 'user', content: 'Hello' },
]

test('a turn is told as texts and calls, and its usage is reported', async () => {
  const { chat, standIn, runtime, model } = await codexBench()
  // Works on the JSON of a whole value. The '***' expected below, in both the input and the
  // context, shows that each passes through here before it is sent.
  model.redactCredentials = (value) => JSON.parse(JSON.stringify(value).replace(/kind\.|Hello/g, '***'))
  const onUsage = vi.fn()
  const chatTurn = { resultOwed: true }
  const { events, failure } = await chat(
    (turn) => {
      turn.notify('item/agentMessage/delta', { itemId: 'm1', delta: 'On it' })
      turn.useTokens(10, 1)
      turn.begin(COMMAND)({ exitCode: 2, aggregatedOutput: 'key sk-0123456789abcdef' })
      // A search is never announced, so its result finds no open call and the page hears nothing
      // of it. The odd `result` and `status` must do no harm either.
      turn.begin({ id: 'w1', type: 'webSearch', result: 'another shape', status: 7 })()
      turn.begin({ id: 'f1', type: 'fileChange', changes: [] })()
      turn.useTokens(20, 2)
    },
    { onUsage, chatTurn },
    { context: [{ description: 'Page', value: 'Notes' }] },
  ).done

  expect(failure).toBeUndefined()
  // Nothing ends m1 explicitly: announcing c1 closes every open text first. The key in the output
  // is masked before it gets into the result.
  expect(told(events)).toEqual([
    'TEXT_START m1',
    'TEXT_CONTENT m1 On it',
    'TEXT_END m1',
    'TOOL_START c1 run_command_background',
    'TOOL_ARGS c1 {"command":"make","cwd":"/"}',
    'CUSTOM tool-started',
    'TOOL_END c1',
    expect.stringMatching(/^TOOL_RESULT c1 .*"status":"failed".*"output":"key \[redacted]".*"exitCode":2/),
    'TOOL_START f1 apply_patch',
    'TOOL_ARGS f1 {"changes":[]}',
    'CUSTOM tool-started',
    'TOOL_END f1',
    expect.stringMatching(/^TOOL_RESULT f1 .*"status":"completed"/),
  ])
  // Both reports of the turn are added up, 10 + 20 and 1 + 2, and handed over in a single call.
  expect(onUsage.mock.calls).toEqual([[{ promptTokens: 30, completionTokens: 3 }]])
  expect(await runtime.command(owner, 'c1')).toMatchObject({ status: 'failed', exitCode: 2 })
  // The order is that of `applicationContext`: the prompt, each context item under its
  // description, then the reminder that `resultOwed` calls for.
  const value = 'Be ***\nPage:\nNotes\n上一轮工具运行后还没把结果告诉用户，先把结果补上。'
  expect(standIn.received('turn/start')).toMatchObject([
    { model: 'test-model', input: [{ text: '***' }], additionalContext: { orvanel: { kind: 'application', value } } },
  ])
})

test('other turns and threads neither speak in a turn nor end it', async () => {
  const { chat } = await codexBench()
  const { events, failure } = await chat(async (turn) => {
    turn.notify('item/agentMessage/delta', { turnId: 'old', itemId: 'm0', delta: 'Stale' })
    turn.notify('turn/completed', { turnId: undefined, turn: { id: 'old', status: 'failed' } })
    // The mirror image of the line above it: here the turn's id is right and the thread is wrong.
    // Neither match alone may end the turn.
    turn.notify('turn/completed', { threadId: 'other', turn: { id: turn.id, status: 'failed' } })
    // Waits for a round trip, so that the foreign notifications have been heard while this turn is
    // still open. Otherwise the turn might be over before they could do any harm.
    await turn.program.ask('has all that arrived', {})
    turn.say('Mine', 'm1')
  }).done
  expect(failure).toBeUndefined()
  expect(told(events)).toEqual(['TEXT_START m1', 'TEXT_CONTENT m1 Mine', 'TEXT_END m1'])
})

describe('the Codex thread', () => {
  test('is started once, trusts only our hooks, and is then sent what it hasn’t seen', async () => {
    const { chat, standIn, home } = await codexBench()
    await chat((turn) => turn.say('Hi', 'm1'), {}, { messages: history }).succeeded()
    const later: ChatMessage[] = [
      { id: 'm1', role: 'assistant', content: 'Hi' },
      { id: 'p1', role: 'assistant', content: 'Meanwhile' },
      { id: 'u2', role: 'user', content: 'Next' },
    ]
    await chat(() => {}, {}, { messages: [...history, ...later] }).succeeded()

    const [first, second] = standIn.received('turn/start')
    expect(first?.input).toMatchObject([{ text: 'Hello' }, { text: expect.stringContaining('Long ago') }])
    // A dot matches no line break, so the pattern allows the heading and exactly one line. 'Hi'
    // would add a second one: Codex said it itself as m1, and the history is cut after that.
    expect(second?.input).toMatchObject([{ text: 'Next' }, { text: expect.stringMatching(/^.*\n.*Meanwhile$/) }])
    expect(standIn.programs).toHaveLength(1)
    expect(standIn.received('thread/resume')).toEqual([{ cwd: home, threadId: first?.threadId }])
    // Ephemeral threads are left out, so this is the one that the chat goes on with.
    const [started] = standIn.received('thread/start').filter(({ ephemeral }) => !ephemeral)
    expect(started).toHaveProperty('config.hooks.state.Stop.trusted_hash', 'hash of Stop')
    expect(started).not.toHaveProperty('config.hooks.state.foreign')
    // Every user of the computer can read a hook's arguments.
    expect(JSON.stringify(Object(started?.config).hooks)).not.toMatch(/127\.0\.0\.1|localhost/)
  })

  test('gets the hook again when a new program resumes it', async () => {
    const { chat, store, standIn } = await codexBench()
    await store.put(owner, CODEX_THREADS, { id: 't1', nativeId: 'earlier', lastMessageId: 'u0' })
    await chat(async (turn) => expect(await turn.hook({}, 'Stop')).toEqual({}), {}, { messages: history }).succeeded()
    // The array must match in length too. With 'u0' already seen, nothing but the question is
    // left, so there is one item and no history.
    expect(standIn.received('turn/start')).toMatchObject([{ threadId: 'earlier', input: [{ text: 'Hello' }] }])
  })

  test('is replaced, with the whole history, when Codex refuses to resume it', async () => {
    const { chat, store, standIn } = await codexBench()
    await store.put(owner, CODEX_THREADS, { id: 't1', nativeId: 'lost', lastMessageId: 'u0' })
    standIn.answers['thread/resume'] = () => Promise.reject(new Error('no such thread'))
    // This message is the question of the turn, but its id lasts for this turn only. The binding
    // expected below therefore names 'u1', the newest message that a later turn can still find.
    const messages = [...history, { id: 'context-r1', role: 'user', content: 'Now' } as const]
    expect((await chat(() => {}, {}, { messages }).done).failure).toBeUndefined()

    const [turn] = standIn.received('turn/start')
    // The stored 'u0' belonged to the lost thread. Had it still counted, 'Long ago' would be
    // missing here.
    expect(turn?.input).toMatchObject([{ text: 'Now' }, { text: expect.stringContaining('Long ago') }])
    expect(await store.get(owner, CODEX_THREADS, 't1')).toEqual({
      id: 't1',
      nativeId: turn?.threadId,
      lastMessageId: 'u1',
    })
  })

  test('still gets the history when its first turn never started', async () => {
    const { chat, standIn } = await codexBench()
    standIn.answers['turn/start'] = () => Promise.reject(new Error('busy'))
    expect((await chat(() => {}, {}, { messages: history }).done).failure).toMatchObject({ message: 'busy' })
    delete standIn.answers['turn/start']
    await chat(() => {}, {}, { messages: history }).succeeded()
    // Two items are the question and the history. If the failed attempt had recorded 'u1' as seen,
    // that id would not be found among the other messages, and the question would go out alone.
    expect(standIn.received('turn/start')[1]?.input).toHaveLength(2)
  })
})

describe('a failure', () => {
  // Never answers, so the failure can come only from the lost connection and not from a reply.
  const die: Answer = (_params, program) => {
    program.crash()
    return forever()
  }

  // Lists the Stop hook just as our last `thread/start` configured it, but no other. The run must
  // then refuse to go on, because the hook that checks commands is not confirmed.
  const onlyStopHook: Answer = (_params, program) => {
    const { config } = Object(program.received('thread/start').at(-1))
    return { data: [{ hooks: [{ key: 'Stop', ...config.hooks.Stop[0].hooks[0], currentHash: 'h' }] }] }
  }

  test.each<[string, Answer, string]>([
    ['initialize', die, 'Codex 已断开（1）'],
    ['thread/resume', die, 'Codex 已断开（1）'],
    ['hooks/list', onlyStopHook, '安全检查'],
  ])('at %s fails the run before any turn, and keeps the thread', async (method, answer, message) => {
    const { chat, standIn, store } = await codexBench()
    const binding = await store.put(owner, CODEX_THREADS, { id: 't1', nativeId: 'earlier' })
    standIn.answers[method] = answer
    expect((await chat(() => {}).done).failure).toMatchObject({
      name: 'RunError',
      message: expect.stringContaining(message),
    })
    expect(standIn.received('turn/start')).toEqual([])
    // Unlike a refusal to resume, which replaces the thread, these failures say nothing about the
    // thread itself, so its binding stays as it was.
    expect(await store.get(owner, CODEX_THREADS, 't1')).toEqual(binding)
  })

  test('of the turn rejects, redacted, after its text is closed', async () => {
    const { chat } = await codexBench()
    // The text is left open on purpose: the run has to close it before it rejects, or the page
    // would keep an unfinished message.
    const { events, failure } = await chat((turn) => {
      turn.notify('item/agentMessage/delta', { itemId: 'm1', delta: 'Half' })
      turn.complete({ status: 'failed', error: { message: 'bad key sk-0123456789abcdef' } })
    }).done
    expect(failure).toMatchObject({ message: 'bad key [redacted]' })
    expect(told(events).at(-1)).toBe('TEXT_END m1')
  })

  test('of the program marks its commands, and the next run gets a new one', async () => {
    const { chat, standIn } = await codexBench()
    const { events, failure } = await chat((turn) => {
      turn.begin(COMMAND)
      turn.notify('item/commandExecution/outputDelta', { itemId: 'c1', delta: 'building' })
      turn.program.crash()
    }).done
    expect(failure).toMatchObject({ message: 'Codex 已断开（1）' })
    // No completion ever came for the command. Its result is taken from the command's record,
    // which holds the output so far and the note about the lost connection.
    expect(told(events).at(-1)).toMatch(
      /"status":"failed".*building\\nCodex 连接已断开，命令的执行结果无法确认：Codex 已断开（1）/,
    )
    expect((await chat(() => {}).done).failure).toBeUndefined()
    expect(standIn.programs).toHaveLength(2)
  })

  test('is silence, but not while a command runs', async () => {
    const { chat, standIn } = await codexBench()
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const { events, failure } = await chat(
      async (turn) => {
        const complete = turn.begin(COMMAND)
        // The command must have been reported before the clock moves, since its start is what puts
        // the idle timer on hold.
        await turn.program.ask('has all that arrived', {})
        // 900 is beyond the limit of 600, yet nothing happens, because the command holds the
        // timer. Its completion releases it, and the next 600 of silence use up the limit.
        vi.advanceTimersByTime(900)
        complete({ exitCode: 0 })
        await turn.program.ask('has all that arrived', {})
        vi.advanceTimersByTime(600)
        await turn.interrupted
      },
      { idleTimeoutMs: 600 },
    ).done
    expect(told(events).at(-1)).toContain('"status":"succeeded"')
    expect(failure).toMatchObject({ message: zhCN.chat.modelIdleTimeout })
    expect(standIn.received('turn/interrupt')).toHaveLength(1)
  })
})

test('the server’s stop ends the program and the loopback server, and starts no other', async () => {
  const { chat, runtime, standIn, home } = await codexBench()
  const running = Promise.withResolvers<StandInTurn>()
  chat((turn) => {
    running.resolve(turn)
    return forever()
  })
  const turn = await running.promise
  await runtime.close()
  await expect(fetch(turn.bridgeUrl)).rejects.toThrow()
  // A program that outlives the server finds nobody who could allow anything.
  expect(await turn.askToRun('ls')).toMatchObject({ permissionDecision: 'deny' })
  expect(await turn.hook({}, 'Stop')).toEqual({})
  await standIn.programs[0]?.ended
  await expect(runtime.client(home)).rejects.toThrow('正在关闭')
})

describe('a stop', () => {
  test('interrupts the turn, cancels its command and refuses all else; the next run waits for that', async () => {
    // Long enough that Codex can wind down in its own time. With a short patience the program
    // would be given up, as in the next test.
    const { chat, standIn, runtime } = await codexBench({ patienceMs: 20_000 })
    const order: string[] = []
    const first = chat(async (turn) => {
      const complete = turn.begin(COMMAND)
      await turn.interrupted
      expect(await turn.askToRun('ls', 'c2')).toMatchObject({ permissionDecisionReason: '用户已停止。' })
      expect(await turn.hook({}, 'Stop')).toEqual({ continue: false })
      order.push('wound down')
      complete({ exitCode: 130 })
    })
    // Stops only once the command is on record, so that there is something to cancel.
    await eventually(async () => expect(await runtime.command(owner, 'c1')).toBeDefined())
    first.stop()
    const second = await chat((turn) => {
      order.push('next')
      turn.say('Next', 'm2')
    }).done

    const { events, failure } = await first.done
    expect(failure).toBeUndefined()
    expect(told(events).at(-1)).toContain('"status":"cancelled"')
    // The second run was asked for while the first was still winding down. This order shows that
    // it waited, and the single program below that it could use the same one.
    expect(order).toEqual(['wound down', 'next'])
    expect(told(second.events)).toEqual(['TEXT_START m2', 'TEXT_CONTENT m2 Next', 'TEXT_END m2'])
    expect(standIn.programs).toHaveLength(1)
  })

  test('that Codex doesn’t answer costs it its program, and the next run takes a new one', async () => {
    const { chat, standIn } = await codexBench({ patienceMs: 100 })
    standIn.answers['turn/interrupt'] = forever
    const first = chat(forever)
    // Without this the stop could come before there is a turn to interrupt, which is another case.
    await eventually(() => expect(standIn.received('turn/start')).toHaveLength(1))
    first.stop()
    const second = await chat((turn) => turn.say('Next')).done
    expect([(await first.done).failure, second.failure]).toEqual([undefined, undefined])
    expect(standIn.programs).toHaveLength(2)
    await standIn.programs[0]?.ended
  })

  test('ends the agents that Codex has started, with their program', async () => {
    const { chat, standIn } = await codexBench({ patienceMs: 20_000 })
    const begun = Promise.withResolvers<void>()
    const run = chat(async (turn) => {
      for (const threadId of ['done', 'busy']) turn.notify('item/started', { threadId, item: COMMAND })
      // One of the two agents ends its turn and the other doesn't, so 'busy' is the one still at
      // work when the user stops.
      turn.notify('turn/completed', { threadId: 'done', turn: { id: 'its own', status: 'completed' } })
      turn.say('They are at it')
      begun.resolve()
      await turn.interrupted
    })
    await begun.promise
    run.stop()
    await run.done
    // The limit is half the patience of 20,000, so the program has to be ended for the agent's
    // sake and not because the patience ran out.
    expect(await settlesWithin(Promise.all(standIn.programs.map(({ ended }) => ended)), 10_000)).toBe(true)
  })

  test('before the turn has an id interrupts it when the id comes', async () => {
    const { chat, standIn } = await codexBench({ patienceMs: 20_000 })
    const run = chat(() => {})
    // Set after `chat` because it needs `run`; the request for the turn comes later. The stop
    // falls between that request and its reply, when nobody knows yet which turn to interrupt.
    standIn.answers['turn/start'] = async () => {
      run.stop()
      await sleep(20)
      return { turn: { id: 'late' } }
    }
    await run.done
    expect(standIn.received('turn/interrupt')).toMatchObject([{ turnId: 'late' }])
  })

  test('while the program starts ends at once and leaves no program', async () => {
    const { chat, standIn } = await codexBench()
    const run = chat(() => {})
    // The reply never comes, so the run can end only by giving up the start. It counts as stopped,
    // with neither events nor a failure.
    standIn.answers.initialize = () => {
      run.stop()
      return forever()
    }
    expect(await run.done).toEqual({ events: [], failure: undefined })
    await standIn.programs[0]?.ended
  })
})

test('Codex is told once that its plain words reach nobody', async () => {
  const { chat } = await codexBench()
  let sent = false
  const chatTurn = { resultOwed: false, isHeard: () => sent }
  await chat(
    async (turn) => {
      // The payload is spread last, so each case below can replace the message or add a field.
      const end = (payload: object) => turn.hook({ last_assistant_message: '该喝水了', ...payload }, 'Stop')
      expect(await end({})).toEqual({ decision: 'block', reason: zhCN.models.unheard })
      // `stop_hook_active` says that Codex goes on because of an earlier block. Blocking again
      // could keep it from ever ending.
      expect(await end({ stop_hook_active: true })).toEqual({})
      // Without a last message there are no words that could have gone unheard.
      expect(await end({ last_assistant_message: null })).toEqual({})
      // `isHeard` is asked anew at each end, so what has been sent during the turn counts at once.
      sent = true
      expect(await end({})).toEqual({})
    },
    { chatTurn },
  ).succeeded()
})
