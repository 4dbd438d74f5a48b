/*
 * Plays processes that die or stop with a turn still open, and checks what the next start makes of
 * it. `cutOff` leaves a turn unfinished, and passing the old server to `threadRunner` again is the
 * restart over the same data. After that, `contents` tells what the conversation shows,
 * `latestTurn` how the turn was recorded, and `unfinishedTurns` what is offered for resuming.
 * Where the kill has to fall at an exact point, a promise that never settles holds the turn there.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { captureLog } from '../../../test/log.ts'
import { LOOP_DEFAULTS, tool } from '../../../test/model-turn.ts'
import { scriptedProvider } from '../../../test/provider.ts'
import { readAsPage, saying, text, threadRunner, toolCall, untilStopped } from '../../../test/threads.ts'
import type { Agent } from '../engine/agent.ts'
import { modelLoopAgent } from '../engine/model-loop/index.ts'
import { Runs } from '../threads/runs.ts'
import { RESULT_OWED, TURNS } from '../threads/types.ts'

type Server = Awaited<ReturnType<typeof threadRunner>>

/**
 * `toEqual` fails on additional members, so a plain `[resumable]` also says that the turn isn't
 * quiet and has no sent messages or approvals to pass on.
 */
const resumable = { owner, threadId: 't', agentId: 'default' }
const resume = { forwardedProps: { trigger: 'resume' as const } }

beforeEach(() => {
  captureLog()
})
afterEach(() => {
  // The spies on `persist` would otherwise stay in place, and the one on `Runs.prototype` is
  // shared by later servers.
  vi.restoreAllMocks()
})

test('the server’s stop ends a turn’s work, and leaves the turn to the next start', async () => {
  const stopping = await threadRunner()
  const agent = untilStopped([...text('先发信'), ...toolCall('c', { started: true })])
  // Swallows the stop and goes on talking. Its '发不了' is missing from the contents expected below.
  const complaining: Agent = {
    async run(input, run) {
      await agent.run(input, run).catch(() => {})
      for (const event of text('发不了')) run.emit(event)
    },
  }
  stopping.start('一', complaining)
  await agent.spoke
  await stopping.runner.close()
  // A closed runner refuses new turns in other threads too, not just in the one that was stopped.
  expect(() => stopping.start('二', saying('2'), { threadId: 'other' })).toThrow(zhCN.threads.running)

  const { runner, contents } = await threadRunner(stopping)
  // The undefined entry is the message with the tool call, which has no text. The last one is the
  // result that `closeRun` made up for the unanswered call; `ran` is true because the tool had
  // reported its start.
  expect(await contents()).toEqual(['一', '先发信', undefined, expect.stringContaining('"ran":true')])
  expect(runner.unfinishedTurns()).toMatchObject([resumable])
})

test('a restart shows all that was said, and every start offers the turn until it is resumed', async () => {
  const killed = await threadRunner()
  await killed.start('一', saying('1')).done
  await killed.cutOff('二', [...text('先发信'), ...toolCall('c', { started: true })])

  // This start resumes nothing. The turn must survive that and be offered again by the next one.
  await threadRunner(killed)
  const { runner, start, contents } = await threadRunner(killed)
  expect(await contents()).toEqual(['一', '1', '二', '先发信', undefined, expect.stringContaining('"ran":true')])
  expect(runner.unfinishedTurns()).toEqual([resumable])
  // Waiting to be resumed doesn't keep the record open: `closeRecord` gives it the outcome `error`
  // and the status `awaiting_resume` together.
  expect(await runner.latestTurn(owner, 't')).toMatchObject({ outcome: 'error' })
  expect(runner.awaitsResume(owner, 't')).toBe(true)

  await start(undefined, saying('发了'), resume).done
  expect(runner.awaitsResume(owner, 't')).toBe(false)
  expect((await threadRunner(killed)).runner.unfinishedTurns()).toEqual([])
})

test('a restart takes older screenshots, but none of the pictures that the user sent', async () => {
  const picture = (value: string) => [{ type: 'image', source: { type: 'data', value } } as const]
  const sending = (id: string) => ({ messages: [{ id, role: 'user', content: picture(id) } as const] })
  const killed = await threadRunner()
  await killed.start(undefined, saying('1'), sending('AAAA')).done
  // It takes two screenshots to have an older one: 'CCCC' gives way to the placeholder and 'DDDD'
  // stays. The user's pictures are put back by message id, from the stored messages or from the
  // input of the draft.
  const screenshots = ['CCCC', 'DDDD'].flatMap((id) => toolCall(id, { result: picture(id) }))
  await killed.cutOff(undefined, screenshots, sending('BBBB'))
  expect((await (await threadRunner(killed)).contents()).filter(Boolean)).toEqual([
    picture('AAAA'),
    '1',
    picture('BBBB'),
    zhCN.history.oldScreenshot,
    JSON.stringify(picture('DDDD')),
  ])
})

test.each<[string, (server: Server) => Promise<unknown>]>([
  ['the user has spoken', ({ start }) => start('算了', saying('好')).done],
  ['the user has pressed stop', ({ runner }) => runner.stoppedByUser(owner, 't')],
  ['the thread is archived', ({ threads }) => threads.updateThread(owner, 't', { archived: true })],
  ['the thread is deleted', ({ runner }) => runner.deleteThread(owner, 't')],
])('a turn is no longer resumed once %s', async (_, moveOn) => {
  const killed = await threadRunner()
  await killed.cutOff('问', text('答'))
  const server = await threadRunner(killed)
  await moveOn(server)
  expect(server.runner.unfinishedTurns()).toEqual([])
  // Another start reads the store afresh, so the turn must have been closed there and not just
  // dropped from memory.
  expect((await threadRunner(killed)).runner.unfinishedTurns()).toEqual([])
})

test.each([
  { stopped: false, status: 'running', outcome: 'error', unfinished: [{ ...resumable, approvalIds: ['a'] }] },
  { stopped: true, status: 'cancelled', outcome: 'stopped', unfinished: [] },
])('the approval of a turn that was cut off reads $status', async ({ stopped, status, outcome, unfinished }) => {
  const killed = await threadRunner()
  const { store } = killed
  // The thread has to be the turn's own, and without an `agentId` the action counts as the default
  // agent's. Otherwise `setContinuationStatus` would pass over it.
  await store.put(owner, 'actions', { id: 'a', title: '发信', status: 'succeeded', chat: { threadId: 't' } })
  await store.put(owner, RESULT_OWED, { id: 't', owed: true })
  await killed.cutOff(undefined, [], { forwardedProps: { approvalIds: ['a'] } })
  // With the stop on record, `closeRecord` cancels the continuation. Without it the approval stays
  // `running`, because the resumed turn goes on with 'a'.
  if (stopped) await killed.runner.stoppedByUser(owner, 't')

  const { runner } = await threadRunner(killed)
  expect(await store.get(owner, 'actions', 'a')).toMatchObject({ continuationStatus: status })
  expect(await store.get(owner, RESULT_OWED, 't')).toMatchObject({ owed: !stopped })
  expect(await runner.latestTurn(owner, 't')).toMatchObject({ outcome })
  expect(runner.unfinishedTurns()).toEqual(unfinished)
})

test('a turn that had ended when the kill came is stored whole and not answered again', async () => {
  const killed = await threadRunner()
  const storing = Promise.withResolvers<void>()
  // Holds the turn between the agent's end and the storing of its run, and reports when that point
  // is reached.
  vi.spyOn(killed.threads.runs, 'persist').mockImplementation(() => new Promise(() => storing.resolve()))
  killed.start('问', saying('答'))
  await storing.promise

  const { runner } = await threadRunner(killed)
  const page = await readAsPage(runner.connect({ owner, threadId: 't' }))
  // The last event tells the two closings apart: a turn taken for interrupted would end in
  // RUN_ERROR.
  expect([page.contents, page.types.at(-1)]).toEqual([['问', '答'], 'RUN_FINISHED'])
  expect(runner.unfinishedTurns()).toEqual([])
})

// Both rows say the same words. Recovery ends a turn as `normal` if its draft holds the `REPLIED`
// event, and otherwise leaves it to be resumed.
test.each([
  { what: 'its reply is not answered again', toolCalls: [], unfinished: [] },
  { what: 'words before a call is resumed', toolCalls: [{ name: 'look' }], unfinished: [resumable] },
])('a turn that is killed right after $what', async ({ toolCalls, unfinished }) => {
  await using provider = await scriptedProvider([{ text: '答', toolCalls }])
  const never = () => new Promise<never>(() => {})
  const loop = { ...LOOP_DEFAULTS, model: provider.model(), maxSteps: 2, chatTurn: { resultOwed: false } }
  const killed = await threadRunner()
  killed.start('问', modelLoopAgent({ ...loop, tools: [tool('look', never)], onUsage: never }))
  // Two messages are the question and the answer. The draft is polled until it holds both, for two
  // minutes at most.
  await vi.waitUntil(async () => (await killed.threads.runs.drafts())[0]?.messages.length === 2, 120_000)

  const { runner, contents } = await threadRunner(killed)
  expect((await contents()).slice(0, 2)).toEqual(['问', '答'])
  expect(runner.unfinishedTurns()).toEqual(unfinished)
  expect(await runner.latestTurn(owner, 't')).toMatchObject({ outcome: unfinished.length > 0 ? 'error' : 'normal' })
})

test('an old draft goes where it belongs, and is not resumed after newer words', async () => {
  const killed = await threadRunner()
  await killed.start('一', saying('1')).done
  await killed.cutOff('二', text('2'))
  // The first start can't store the draft of '二', so it is left over while '三' is answered. The
  // next start finds it overtaken and has to put it before '三', not at the end.
  vi.spyOn(Runs.prototype, 'persist').mockRejectedValueOnce(new Error('disk'))
  await (await threadRunner(killed)).start('三', saying('3')).done

  const { runner, contents } = await threadRunner(killed)
  expect(await contents()).toEqual(['一', '1', '二', '2', '三', '3'])
  expect(runner.unfinishedTurns()).toEqual([])
})

// Either trace is enough: a missing record is rebuilt from the draft's RUN_STARTED event, and
// without a draft the open record is still closed as awaiting its resumption.
test.each([
  ['record', `delete from records where kind = '${TURNS}'`],
  ['draft', 'delete from runs'],
])('a turn is resumed although its %s was never written', async (_, loss) => {
  const killed = await threadRunner()
  await killed.cutOff('问', [])
  await killed.store.query(loss)
  expect((await threadRunner(killed)).runner.unfinishedTurns()).toEqual([resumable])
})

test.each([undefined, 'owed' as const])(
  'a turn (%s) that keeps killing the process is resumed twice',
  async (trigger) => {
    let server = await threadRunner()
    await server.store.put(owner, RESULT_OWED, { id: 't', owed: true })
    await server.cutOff('问', [], { forwardedProps: { trigger } })
    // '问' is the first kill and its two resumptions are the second and third. After the third,
    // `isLastTry` holds and the turn is given up.
    for (const _ of [1, 2]) {
      server = await threadRunner(server)
      expect(server.runner.unfinishedTurns()).toEqual([resumable])
      await server.cutOff(undefined, [], resume)
    }
    server = await threadRunner(server)
    expect(server.runner.unfinishedTurns()).toEqual([])
    expect(await server.store.get(owner, RESULT_OWED, 't')).toMatchObject({ owed: false })
    // One failure message for three kills: while a turn is still to be resumed, `storeDraft` adds
    // none.
    expect(await server.contents()).toEqual(['问', zhCN.threads.runFailed])

    // New words from the user start the count again.
    await server.cutOff('再问', [])
    expect((await threadRunner(server)).runner.unfinishedTurns()).toEqual([resumable])
  },
)

test('a result turn is resumed quietly, with all that it and its resumption had sent, each once', async () => {
  const send = (id: string, message = id) => toolCall(id, { name: 'send_message', args: { message }, result: 'ok' })
  const results = { taskIds: ['k'], title: '查票' }
  const killed = await threadRunner()
  await killed.cutOff(undefined, [...text('心里话'), ...send('a')], {
    forwardedProps: { trigger: 'result', ...results },
  })
  // The resumption repeats 'a' under another call id before it sends 'b'. The list expected below
  // has 'a' once, under its first id.
  await (await threadRunner(killed)).cutOff(undefined, [...send('again', 'a'), ...send('b')], {
    forwardedProps: { trigger: 'resume', ...results },
  })

  // This start joins what both turns had sent, writes the list to the later record and closes the
  // earlier one. The start after it finds just the later turn waiting, so the full list must come
  // from that record.
  await threadRunner(killed)
  const { runner, contents } = await threadRunner(killed)
  const sent = ['a', 'b'].map((id) => ({ messageId: `${id}:sent`, text: id }))
  expect(runner.unfinishedTurns()).toEqual([{ ...resumable, ...results, quiet: true, sent }])
  // Text that a result turn didn't send with `send_message` stays out of the conversation.
  expect(await contents()).not.toContain('心里话')
})
