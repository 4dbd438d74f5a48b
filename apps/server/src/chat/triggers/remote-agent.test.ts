/*
 * Runs `remoteAgent` against a small HTTP server that plays the remote side. `ask` gives the
 * server its answer, starts the run and returns it unawaited, together with the events emitted so
 * far, the request as received and a promise for the hang-up. A test can thus wait for the end or
 * step in while the answer is still coming.
 */
import { expect, test } from 'vitest'
import { settlesWithin } from '#core/util/abort.ts'
import { onSocket } from '../../../test/socket.ts'
import { type AgentEvent, type RunInput, TOOL_STARTED } from '../engine/agent.ts'
import { messageKind } from '../messages/types.ts'
import { remoteAgent } from './remote-agent.ts'

const started = { type: 'RUN_STARTED', threadId: 't', runId: 'r' }
const finished = { type: 'RUN_FINISHED', threadId: 't', runId: 'r' }
/**
 * One `messageId` for all of them, so chunks in a row belong to the same message.
 */
const chunk = (delta: string) => ({ type: 'TEXT_MESSAGE_CHUNK', messageId: 'a', delta })

/** Runs a turn against a remote side that sends `answer`, and then hangs up unless it is to `stayOpen`. */
async function ask(
  answer: object[] | Response,
  { agentToken, stayOpen, ...given }: Partial<RunInput> & { agentToken?: string; stayOpen?: boolean } = {},
) {
  const request = Promise.withResolvers<{ authorization: string | null; body: unknown }>()
  const hungUp = Promise.withResolvers<void>()
  const { url } = await onSocket(async (incoming) => {
    request.resolve({ authorization: incoming.headers.get('Authorization'), body: await incoming.json() })
    if (answer instanceof Response) return answer
    const body = new ReadableStream({
      start(stream) {
        for (const event of answer) stream.enqueue(Buffer.from(`data: ${JSON.stringify(event)}\n\n`))
        // A stream left open can end only by the client's doing, and `cancel` then tells of it.
        if (!stayOpen) stream.close()
      },
      cancel: hungUp.resolve,
    })
    return new Response(body, { headers: { 'Content-Type': 'text/event-stream' } })
  })

  // The least that a run needs; what a test gives replaces these members.
  const input = { threadId: 't', runId: 'r', messages: [], tools: [], context: [], state: {}, forwardedProps: {} }
  const events: AgentEvent[] = []
  const stop = new AbortController()
  const run = remoteAgent({ agentUrl: url, agentToken }).run(
    { ...input, ...given },
    { signal: stop.signal, emit: (event) => events.push(event) },
  )
  // `run` stays inside an object: an async function that returned the promise itself would wait
  // for it, and a failure would come out of `ask`.
  return { run, events, stop, request: request.promise, hungUp: hungUp.promise }
}

test.each([
  ['s3cret', 'Bearer s3cret'],
  [undefined, null],
])('with the token %j the remote side gets %j, and messages as the protocol has them', async (agentToken, header) => {
  const messages = [messageKind({ id: 'u', role: 'user', content: [{ type: 'text', content: 'Hi' }] }, 'reply')]
  const { run, request } = await ask([started, finished], { agentToken, messages, forwardedProps: { mood: 'calm' } })
  await run
  // Here a text part keeps its words in `content`, but the protocol has them in `text`. The
  // metadata goes along unchanged.
  const sent = { id: 'u', role: 'user', content: [{ type: 'text', text: 'Hi' }], metadata: { kind: 'reply' } }
  expect(await request).toEqual({
    authorization: header,
    body: expect.objectContaining({ threadId: 't', runId: 'r', messages: [sent], forwardedProps: { mood: 'calm' } }),
  })
})

test("chunks become start, content and end, and only the remote side's own tools count as begun", async () => {
  const call = (toolCallName: string) => ({ type: 'TOOL_CALL_CHUNK', toolCallId: toolCallName, toolCallName })
  // `open` is among the input's tools, so the page runs it and its end says nothing of a start.
  // `mail` is not, and may have had its effect once its call is complete.
  const { run, events } = await ask([started, chunk('你'), chunk('好'), call('mail'), call('open'), finished], {
    tools: [{ name: 'open', description: '' }],
  })
  await run
  // The lists must be equally long, so this also shows that RUN_STARTED and RUN_FINISHED are kept
  // back and that no TOOL_STARTED follows `open`.
  expect(events).toMatchObject([
    { type: 'TEXT_MESSAGE_START', messageId: 'a' },
    { type: 'TEXT_MESSAGE_CONTENT', delta: '你' },
    { type: 'TEXT_MESSAGE_CONTENT', delta: '好' },
    { type: 'TEXT_MESSAGE_END' },
    { type: 'TOOL_CALL_START', toolCallId: 'mail' },
    { type: 'TOOL_CALL_END' },
    { type: 'CUSTOM', name: TOOL_STARTED, value: { toolCallId: 'mail' } },
    { type: 'TOOL_CALL_START', toolCallId: 'open' },
    { type: 'TOOL_CALL_END' },
  ])
})

test('a snapshot that comes back without metadata leaves a notice a notice', async () => {
  const notice = { id: 'n', role: 'user', content: 'Stopped' } as const
  const activity = { id: 'p', role: 'activity', activityType: 'plan', content: {} }
  const snapshot = { type: 'MESSAGES_SNAPSHOT', messages: [notice, activity, { id: 'a', role: 'assistant' }] }
  const { run, events } = await ask([started, snapshot, finished], { messages: [messageKind(notice, 'system')] })
  await run
  // The notice gets its kind back by its id, `n`, from the input. The activity message is gone
  // from the list, and `a`, which the input doesn't have, passes without a kind.
  expect(events).toMatchObject([{ messages: [{ ...notice, metadata: { kind: 'system' } }, { id: 'a' }] }])
})

// The failures arise in different places: the relay throws on a RUN_ERROR even after RUN_FINISHED,
// the check after listening catches an answer without RUN_FINISHED, and the client rejects a
// malformed event or an HTTP refusal.
test.each<[string, object[] | Response, object]>([
  ['RUN_ERROR', [started, { type: 'RUN_ERROR', message: 'quota', code: 'Q' }], { message: 'quota', code: 'Q' }],
  ['RUN_ERROR after RUN_FINISHED', [started, finished, { type: 'RUN_ERROR', message: 'late' }], { message: 'late' }],
  ['a stream that just ends', [started, chunk('Hal')], { message: expect.stringContaining('没有收完') }],
  ['an empty answer', [], { message: expect.stringContaining('没有收完') }],
  ['a malformed event', [started, { type: 'TEXT_MESSAGE_START' }, finished], { name: 'ZodError' }],
  ['a refusal', new Response('who?', { status: 401 }), { message: 'HTTP 401: who?' }],
])('%s fails the run', async (_what, answer, failure) => {
  await expect((await ask(answer)).run).rejects.toMatchObject(failure)
})

test('an event out of order fails the run and ends the connection', async () => {
  // The remote side keeps the connection open, so that only the abort in `listen`'s `finally` can
  // end it.
  const { run, events, hungUp } = await ask([started, { type: 'TEXT_MESSAGE_END', messageId: 'a' }], { stayOpen: true })
  await expect(run).rejects.toThrow('TEXT_MESSAGE_END')
  expect(await settlesWithin(hungUp, 10_000)).toBe(true)
  // The order is checked before the relay sees an event, so the stray end isn't passed on.
  expect(events).toEqual([])
})

test('a stop ends the connection and the run', async () => {
  const { run, events, stop, hungUp } = await ask([started, chunk('Hal')], { stayOpen: true })
  // Waits until the answer has begun, so that the stop meets a stream under way and not a request
  // still being sent.
  await expect.poll(() => events).not.toEqual([])
  stop.abort('cancelled')
  // Whether a stopped run resolves or rejects is left open here; it must only settle.
  await Promise.allSettled([run])
  expect(await settlesWithin(hungUp, 10_000)).toBe(true)
})
