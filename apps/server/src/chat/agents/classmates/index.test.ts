/*
 * Runs hand-offs between agents in a classroom built anew for each test, with scripted replies in
 * place of a model. A dispatch leaves a record in the store and a turn in a hidden thread; the
 * tests then compare the receipt, the roster, the events told to pages and the messages shown in
 * the sender's thread. A restart is played by giving a second classroom the store of the first.
 * Scripts that wait, for a stop or for a promise, hold a run midway so that its live state can be
 * examined.
 */
import { expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Classroom, classroom, PARENT, RECEIVER, until } from '../../../../test/classmates.ts'
import { captureLog } from '../../../../test/log.ts'
import { saying, scripted, text, toolCall, untilStopped } from '../../../../test/threads.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { runTitle } from './names.ts'

const AT = '2026-01-01T00:00:00.000Z'

/**
 * The sender's thread around one hand-off. The `runId` inside the tool result ties the thread to
 * the run, and the second message shows that steps are put between the two, not appended.
 */
function parentMessages(runId: string): ChatMessage[] {
  const content = JSON.stringify({ sent: true, runId })
  return [
    { id: 'receipt', role: 'tool', toolCallId: 'send', content, metadata: { at: AT } },
    { id: 'after', role: 'assistant', content: '交给小林了' },
  ]
}

// White space is trimmed and collapsed, and 80 characters still fit whole. Above that, 79 are kept
// plus the ellipsis. The last case is 82 UTF-16 units long: a cut after 79 would split the first
// emoji's surrogate pair, so only 78 are kept.
test.each([
  [' 查\n\n航班  吧 ', '查 航班 吧'],
  ['长'.repeat(80), '长'.repeat(80)],
  ['长'.repeat(100), `${'长'.repeat(79)}…`],
  [`${'长'.repeat(78)}😀😀`, `${'长'.repeat(78)}…`],
])('the title of %j', (message, title) => {
  expect(runTitle(message)).toBe(title)
})

test('the sender gets a receipt, and the roster says who is doing what, or for whom', async () => {
  const { classmates, record, stop } = await classroom([untilStopped([])])
  const receipt = await classmates.dispatch(OWNER, PARENT, { agentId: RECEIVER, message: '查航班', key: 'k' })
  const { id, threadId } = await record()
  expect(receipt).toEqual({ sent: true, to: '小林', runId: id, receipt: zhCN.agents.sendReceipt('小林') })

  // The last argument says whether the work is waiting. It is `false` because the receiver's turn
  // is still running in the hidden thread.
  const lines = [
    zhCN.agents.rosterSelfLine(zhCN.agents.defaultName, PARENT.agentId, []),
    zhCN.agents.rosterLine('小林', RECEIVER, [zhCN.agents.rosterDoing('查航班', id, false)]),
  ]
  expect(await classmates.roster(OWNER, PARENT)).toBe([zhCN.agents.rosterNow, ...lines].join('\n'))
  // The hidden thread has a sender, so the roster names that agent instead of listing everyone.
  expect(await classmates.roster(OWNER, { threadId, agentId: RECEIVER })).toContain(zhCN.agents.defaultName)
  // The receiver is looked up before the key, so an unknown agent is refused even under a key that
  // already has a receipt.
  expect(await classmates.dispatch(OWNER, PARENT, { agentId: 'nobody', message: '查', key: 'k' })).toEqual({
    error: zhCN.agents.notFound,
    classmates: lines,
  })
  // Listed under the agent that handed the work on, with the sender's thread; the receiver itself
  // is waiting for nothing.
  expect(classmates.running(OWNER, PARENT.agentId)).toEqual([{ runId: id, threadId: 't', agentId: RECEIVER }])
  expect(classmates.running(OWNER, RECEIVER)).toEqual([])
  await stop()
})

test('under one key work is handed on once, also by a turn that is resumed after a restart', async () => {
  const work = { agentId: RECEIVER, message: '寄信', key: 'k' }
  const first = await classroom([saying('寄了')])
  const hand = ({ classmates }: Classroom) => classmates.dispatch(OWNER, PARENT, work)
  // Both calls hash the key to the same run id. Only the one whose insert succeeds begins a turn;
  // the other finds the record there and answers with the same receipt.
  const [receipt, again] = await Promise.all([hand(first), hand(first)])
  await first.outcome()
  first.shutDown()

  const restarted = await classroom([], { store: first.store })
  // A run that is done is not given up, so its key still leads to the old id after the restart and
  // no agent is made.
  expect([again, await hand(restarted)]).toEqual([receipt, receipt])
  expect([first.makeAgent.mock.calls.length, restarted.makeAgent.mock.calls.length]).toEqual([1, 0])
})

test.each([
  { what: 'was stopped', first: untilStopped([]), end: (room: Classroom) => room.stop() },
  { what: 'has failed', first: { run: () => Promise.reject(new Error('断了')) }, end: () => {} },
])('work that $what is handed on anew under its key, once', async ({ first, end }) => {
  captureLog()
  const room = await classroom([first, untilStopped([])])
  const hand = () => room.classmates.dispatch(OWNER, PARENT, { agentId: RECEIVER, message: '查航班', key: 'k' })
  const receipt = await hand()
  await until(() => room.makeAgent.mock.calls.length === 1)
  await end(room)
  await room.outcome()

  // The first id now belongs to a run that was given up, so it is hashed in turn to get the next
  // one. Both calls arrive at that same second id, hence one running hand-off and equal receipts.
  const again = await Promise.all([hand(), hand()])
  const running = room.classmates.running(OWNER, PARENT.agentId)
  expect(running).toHaveLength(1)
  expect(again).toEqual(Array(2).fill({ ...receipt, runId: running[0]?.runId }))
  await room.stop()
})

test('pages hear of each step once, and of nothing else in the hidden thread', async () => {
  const goOn = Promise.withResolvers<void>()
  const working = scripted(toolCall('look', { result: 1 }), () => goOn.promise)
  const room = await classroom([working, saying('好')])
  const { id: runId } = await room.send()
  // The first event is the start, the second the finished tool call. The script then waits on
  // `goOn`, so the run is surely still live when it is shown.
  await until(() => room.told.length === 2)
  const live = await room.classmates.shown(OWNER, 't', parentMessages(runId))
  expect(live.map(({ role }) => role)).toEqual(['tool', 'assistant', 'tool', 'assistant'])
  goOn.resolve()
  await room.outcome()

  const update = { type: 'classmate.updated', data: { ...PARENT, runId } }
  // Matching an array also compares its length, so a fourth event would fail here.
  expect(room.told).toMatchObject([update, update, update])
  expect(room.told.map(({ data }) => [data.status, data.step])).toEqual([
    ['running', undefined],
    ['running', true],
    ['done', undefined],
  ])
})

test('after a restart without the worker, events are re-addressed and steps shown', async () => {
  const steps = [...toolCall('a', { result: 1 }), ...text('再看看'), ...toolCall('b', { result: 2 }), ...text('好')]
  const before = await classroom([scripted(steps)])
  const { id: runId, threadId } = await before.send()
  await before.outcome()
  const { classmates, bus, told, start, runner } = await classroom([], { store: before.store, worker: false })

  // Known from the stored records, which are scanned on creation.
  expect([classmates.isSent(threadId), classmates.isSent('t')]).toEqual([true, false])
  const hidden = { threadId, agentId: RECEIVER }
  // Pages get nothing of this one. The card below is re-addressed to the sender's thread, and the
  // event of a thread without a hand-off passes unchanged.
  bus.publish(OWNER, 'todos.updated', { ...hidden, todos: [] })
  bus.publish(OWNER, 'action.updated', { ...hidden, id: 'card' })
  bus.publish(OWNER, 'run.finished', { threadId: 'other', agentId: RECEIVER, runId: 'r' })
  expect(told).toMatchObject([
    { type: 'action.updated', data: { id: 'card', ...PARENT } },
    { type: 'run.finished', data: { threadId: 'other', agentId: RECEIVER } },
  ])

  const messages = parentMessages(runId)
  const classmate = { runId, agentId: RECEIVER, name: '小林' }
  const step = { kind: 'progress', metadata: { kind: 'progress', at: AT, classmate } }
  // Two calls give four step messages, followed by the end marker. Call ids carry the run id as a
  // prefix.
  expect(await classmates.shown(OWNER, 't', messages)).toMatchObject([
    { id: 'receipt' },
    { ...step, role: 'assistant', content: '', toolCalls: [{ id: `${runId}:a` }] },
    { ...step, role: 'tool', content: '1', toolCallId: `${runId}:a` },
    { ...step, toolCalls: [{ id: `${runId}:b` }] },
    { ...step, content: '2' },
    { id: `classmate-end:${runId}`, content: '', metadata: { at: AT, classmate: { ...classmate, status: 'done' } } },
    { id: 'after' },
  ])
  // A matching `runId` is not enough: in another thread, or for another owner, the messages come
  // back as they were.
  expect(await classmates.shown(OWNER, 'another thread', messages)).toEqual(messages)
  expect(await classmates.shown('stranger', 't', messages)).toEqual(messages)

  await start('去查', scripted(toolCall('send', { result: { sent: true, runId } }))).done
  let replayed = ''
  // A connecting page gets its messages through the `shown` hook that the constructor registers
  // with the runner.
  for await (const event of runner.connect({ owner: OWNER, threadId: 't' })) replayed += JSON.stringify(event)
  expect(replayed).toContain(`classmate-end:${runId}`)
})

test('the steps of work that has ended are read once, until its thread or the name changes', async () => {
  const room = await classroom([scripted(toolCall('look', { result: 1 })), saying('好')])
  const { id: runId } = await room.send()
  await room.outcome()
  // Spied on only after the outcome, so that reads made during the run don't count.
  const reading = vi.spyOn(room.threads, 'messages')
  const shown = () => room.classmates.shown(OWNER, 't', parentMessages(runId))
  const first = await shown()
  expect(await shown()).toEqual(first)
  expect(reading).toHaveBeenCalledTimes(1)

  await room.agents.update(OWNER, RECEIVER, { name: '小新' })
  expect((await shown()).map(({ metadata }) => metadata?.classmate?.name)).toContain('小新')
  await room.threads.reload(OWNER)
  await shown()
  // One read for the first two calls, one after the rename and one after the reload.
  expect(reading).toHaveBeenCalledTimes(3)
})

test('calls of one message become steps with ids of their own; one without a result is none yet', async () => {
  const calls = [...toolCall('a', { result: 1 }), ...toolCall('b', { result: 2 }), ...toolCall('c')]
  // One shared parent id puts all three calls into a single message.
  const together = calls.map((event) => ('parentMessageId' in event ? { ...event, parentMessageId: 'm' } : event))
  const room = await classroom([untilStopped(together)])
  const { id } = await room.send()
  await until(() => room.told.length === 2)

  const shown = await room.classmates.shown(OWNER, 't', parentMessages(id))
  expect(shown.flatMap(({ toolCalls = [] }) => toolCalls.map((call) => call.id))).toEqual([`${id}:a`, `${id}:b`])
  // Six are the receipt, the closing message, and a call and a result each for `a` and `b`. `c`
  // has no result and adds none.
  expect(new Set(shown.map((message) => message.id)).size).toBe(6)
  await room.stop()
})
