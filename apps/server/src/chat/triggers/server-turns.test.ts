/*
 * These tests run `turnContinuation` and `resultWakeUp` on the services that `serverTurns()`
 * builds, with scripted agent replies. `chat()` first leaves a thread with one finished turn, and
 * a test then sets the next reply with a `...Once` mock, which has to happen before the turn
 * starts. What came of it is read from the outcome, `s.announced`, the calls of `notify` and the
 * stored messages.
 */
import { describe, expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { captureLog } from '../../../test/log.ts'
import { serverTurns } from '../../../test/server-turns.ts'
import { failing, saying, scripted, text, toolCall } from '../../../test/threads.ts'
import { resultWakeUp, turnContinuation } from './server-turns.ts'

const thread = { owner, threadId: 't', agentId: 'default' }

/**
 * Waits for `done`, as a turn still running in the thread would make a wake-up end as "busy".
 */
async function chat({ sent = false } = {}) {
  const s = await serverTurns()
  await s.threads.ensureThread({ id: 't', owner, agentId: 'default', sent })
  await s.start('hi', saying('你好')).done
  return s
}

type Chat = Awaited<ReturnType<typeof chat>>

describe('a continued turn', () => {
  // The turn is due at the first look and carries no task ids, so it ends in an announcement and a
  // notification instead of a report to `proactive`.
  const continueIn = (s: Chat) => turnContinuation(s.services)(thread, 'owed', () => true)

  // A line of only blanks ends the paragraph too. The emoji takes two UTF-16 units, so the second
  // reply has 199 + 2 = 201, and a cut at 200 would split it: 199 characters remain.
  test.each([
    ['its first paragraph', '\n 第一行\n第二行\n \t\n其余', '第一行\n第二行'],
    ['at most 200 characters, and no half emoji', `${'字'.repeat(199)}😀`, '字'.repeat(199)],
    ['nothing of a blank reply', ' \n', undefined],
  ])('notifies of %s', async (_, reply, body) => {
    const s = await chat()
    s.answer.mockImplementationOnce(scripted(text(reply, 'm')).run)
    await continueIn(s)
    // Holds for the blank reply as well: pages hear of the message though the desktop shows
    // nothing.
    expect(s.announced).toMatchObject([{ threadId: 't', agentId: 'default', messageId: 'm', taskIds: [] }])
    const notification = { title: zhCN.agents.defaultName, body, threadId: 't', agentId: 'default', messageId: 'm' }
    expect(s.services.notifier.notify.mock.calls).toEqual(body ? [[owner, notification]] : [])
  })

  test.each([
    ['adds nothing', []],
    ["ends on a tool's result", toolCall('c', { result: 'seen' })],
  ])('that %s announces nothing', async (_, events) => {
    const s = await chat()
    s.answer.mockImplementationOnce(scripted(events).run)
    await continueIn(s)
    // The one input proves that the agent did run, so the silence comes from how the turn ended.
    expect([s.inputs().length, s.announced, s.services.notifier.notify.mock.calls]).toEqual([1, [], []])
  })

  test('in the hidden thread of a hand-off does not notify the user', async () => {
    const s = await chat({ sent: true })
    await continueIn(s)
    expect([(await s.contents()).at(-1), s.services.notifier.notify.mock.calls]).toEqual(['好了', []])
  })
})

describe('a result wake-up', () => {
  const request = { ...thread, taskIds: ['a', 'b'], title: '订票', instruction: '读结果', results: '{"results":[]}' }
  // The told message gets its id from the call: "c" becomes "c:sent".
  const send = (id: string, message: string) => toolCall(id, { name: 'send_message', args: { message }, result: 'ok' })

  test('gives the agent the results, and answers and announces only what this turn sent', async () => {
    const s = await chat()
    const wake = resultWakeUp(s.services)
    // The first turn of `chat()` doesn't go through `s.answer`, so a call here could only be this
    // turn's. If the check throws, the wake-up ends as "lost" instead of "told".
    const onStarted = vi.fn(() => expect(s.answer).not.toHaveBeenCalled())
    s.answer.mockImplementationOnce(scripted([...text('想一想'), ...send('c', '订到了')]).run)
    // The plain text "想一想" is missing because only messages that carry one of the task ids count
    // as told.
    expect(await wake(request, onStarted)).toEqual({
      kind: 'told',
      messages: [{ messageId: 'c:sent', text: '订到了' }],
    })
    expect(onStarted).toHaveBeenCalledOnce()
    const [input] = s.inputs()
    expect(input?.forwardedProps).toEqual({ trigger: 'result', taskIds: ['a', 'b'], title: '订票' })
    expect(input?.messages.at(-1)).toMatchObject({
      role: 'user',
      content: '读结果\n\n后台带回的结果：\n{"results":[]}',
      metadata: { kind: 'system' },
    })

    // The earlier "c:sent" has the same task ids, but was in the thread before this turn began, so
    // it isn't told twice.
    expect(await wake(request, () => {})).toEqual({ kind: 'silent' })
    expect(s.announced).toMatchObject([{ messageId: 'c:sent', taskIds: ['a', 'b'] }])
    expect(s.services.notifier.notify).not.toHaveBeenCalled()
  })

  test('that fails after it has told the user is none that has to be tried again', async () => {
    captureLog()
    const s = await chat()
    // The message is out before the error, and what was told outweighs the error: "failed" would
    // invite a second telling.
    s.answer.mockImplementationOnce(failing(send('c', '该吃药了'), new Error('read ECONNRESET')).run)
    expect(await resultWakeUp(s.services)(request, () => {})).toEqual({
      kind: 'told',
      messages: [{ messageId: 'c:sent', text: '该吃药了' }],
    })
    expect(s.announced).toMatchObject([{ messageId: 'c:sent' }])
  })

  test('is announced although its call has the id of one that was folded away long ago', async () => {
    const s = await chat()
    for (const words of ['订到了', '改签了']) {
      s.answer.mockImplementationOnce(scripted(send('call_0', words)).run)
      expect(await resultWakeUp(s.services)(request, () => {})).toMatchObject({ messages: [{ text: words }] })
    }
    // With equal ids the second message would pass for one from before the turn, and the wake-up
    // would end as "silent".
    expect(new Set(s.announced.map(({ messageId }) => messageId)).size).toBe(2)
  })

  test.each<[string, (s: Chat) => unknown, 'gone' | 'busy']>([
    ['whose agent is gone', (s) => s.profiles.clear(), 'gone'],
    ['whose thread is gone', (s) => s.runner.deleteThread(owner, 't'), 'gone'],
    ['whose thread is replying', (s) => s.cutOff('more', []), 'busy'],
  ])('%s leaves no trace', async (_, prepare, outcome) => {
    const s = await chat()
    await prepare(s)
    // Taken after `prepare`, so that only changes made by the wake-up count.
    const before = [await s.contents(), s.threads.findThread('t')]
    const onStarted = vi.fn()
    expect(await resultWakeUp(s.services)(request, onStarted)).toEqual({ kind: outcome })
    expect(onStarted).not.toHaveBeenCalled()
    expect([await s.contents(), s.threads.findThread('t')]).toEqual(before)
  })

  // The number is how often `onStarted` is called. A 429 comes from an agent already running,
  // hence 1; the other two fail before the turn has begun.
  test.each<[string, (s: Chat) => unknown, number]>([
    ['ends in an error', (s) => s.answer.mockImplementationOnce(failing([], new Error('429')).run), 1],
    ['gets no agent', (s) => s.services.createConversationAgent.mockRejectedValueOnce(new Error('401')), 0],
    ['cannot read the history', (s) => vi.spyOn(s.threads.runs, 'head').mockRejectedValueOnce(new Error('disk')), 0],
  ])('that %s fails, and the thread shows no error', async (_, prepare, starts) => {
    captureLog()
    const s = await chat()
    prepare(s)
    const onStarted = vi.fn()
    expect(await resultWakeUp(s.services)(request, onStarted)).toEqual({ kind: 'failed' })
    expect(onStarted).toHaveBeenCalledTimes(starts)
    expect((await s.threads.messages(owner, 't')).filter(({ kind }) => kind === 'error')).toEqual([])
  })
})
