/*
 * Drives the meter through the fetch it wraps, with a canned reply or error in place of the
 * network, and checks what the client gets back against the rows that are reported. A call reports
 * when it ends, so a reply with a body has to be read out or cancelled before its row can be
 * looked at. The meter calls its callback synchronously, which is why many tests read the reports
 * without settling first.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sha256Hex } from '../util/hash.ts'
import { ModelCallMeter, type UsageReport } from './meter.ts'

const PROVIDER = 'http://provider.test/'
const EVENT_STREAM = { 'content-type': 'text/event-stream; charset=utf-8' }

/**
 * The CRLF ends leave a carriage return on each line after the reader has split at the line feed.
 * JSON takes it for whitespace.
 */
const events = (...list: unknown[]) => list.map((event) => `data: ${JSON.stringify(event)}\r\n\r\n`).join('')

function setUp() {
  const reports: UsageReport[] = []
  const meter = new ModelCallMeter('asked', (report) => void reports.push(report))
  // An Error given as the reply makes the send itself reject, so no response and no status ever
  // exist.
  const call = (reply: Response | Error, init: RequestInit = { body: '{}' }) =>
    meter.wrapFetch(() => (reply instanceof Error ? Promise.reject(reply) : Promise.resolve(reply)))(PROVIDER, init)
  return { meter, call, reports, lastRow: () => reports.at(-1)?.modelCalls?.at(-1) }
}

// With a cache, the prompt is the sum of three counts that arrive in two events: 1 + 4 after the
// first, then 1 + 2 + 4 = 7. In the first case, tier and list must vanish from the raw usage
// because they aren't numbers.
test.each([
  [
    'chat completions',
    `${events({ id: 'c-1', model: '模型', usage: null }, { usage: { prompt_tokens: 7, completion_tokens: 3, tier: 'x', details: { cached: 2, list: [1] } } })}data: [DONE]\n\n`,
    { model: '模型', rawUsage: { prompt_tokens: 7, completion_tokens: 3, details: { cached: 2 } } },
  ],
  [
    'Anthropic with a cache',
    events(
      { message: { id: 'c-1', usage: { input_tokens: 1, cache_read_input_tokens: 4 } } },
      { usage: { cache_creation_input_tokens: 2, output_tokens: 3 } },
    ),
    { model: 'asked' },
  ],
  ['Responses', events({ response: { id: 'c-1', usage: { input_tokens: 7, output_tokens: 3 } } }), { model: 'asked' }],
  [
    'Anthropic',
    events({ message: { id: 'c-1', usage: { input_tokens: 7, output_tokens: 1 } } }, { usage: { output_tokens: 3 } }),
    { rawUsage: { input_tokens: 7, output_tokens: 3 } },
  ],
  [
    'Gemini, without a last line end',
    events({ responseId: 'c-1', usageMetadata: { promptTokenCount: 7, candidatesTokenCount: 3 } }).trim(),
    {},
  ],
])('a stream of %s passes byte by byte and is metered', async (_, text, facts) => {
  const { call, reports, lastRow } = setUp()
  // Single bytes cut the three-byte characters of the model's name apart, so this passes only if
  // the decoder and the unfinished line carry over from chunk to chunk.
  const chunks = [...Buffer.from(text)].map((byte) => Uint8Array.of(byte))
  const response = await call(new Response(ReadableStream.from(chunks), { headers: EVENT_STREAM }))

  const received = []
  for await (const chunk of response.body ?? []) received.push(chunk)
  expect(received).toEqual(chunks)
  // Exactly one report: nothing is sent while the stream is still running.
  expect(reports).toMatchObject([{ promptTokens: 7, completionTokens: 3 }])
  // Spreading the row over itself leaves the other fields unchecked but compares the named ones
  // exactly. A plain partial match would let extra keys in the raw usage through.
  expect(lastRow()).toEqual({ ...lastRow(), state: 'completed', providerRequestId: 'c-1', ...facts })
})

// The first body has line feeds but isn't an event stream, so it must be parsed whole. The last id
// contains spaces and is rejected, which leaves the one from the header in place.
test.each([
  ['completed', '{\n"usage": {}\n}', 200],
  ['completed', null, 204],
  ['failed', '<html>', 502],
  ['provider_error', '{"error": {"message": "quota"}, "id": "not an id"}', 200],
])('a whole reply ends as %s: %j', async (state, body, status) => {
  const { call, lastRow } = setUp()
  const response = await call(new Response(body, { status, headers: { 'x-request-id': 'r:1' } }))
  expect([response.status, response.headers.get('x-request-id'), await response.text()]).toEqual([
    status,
    'r:1',
    body ?? '',
  ])
  expect(lastRow()).toMatchObject({ state, httpStatus: status, providerRequestId: 'r:1' })
})

// Only a finish reason that is a string, or a closing event, marks the answer as complete. A
// client that hangs up after that has lost nothing, so the call isn't cancelled.
test.each([
  ['cancelled', { choices: [{ finish_reason: null }] }],
  ['completed', { choices: [{ finish_reason: 'stop' }] }],
  ['completed', { type: 'message_stop' }],
])('a body that is cancelled in mid-read ends as %s after %j', async (state, event) => {
  const { meter, call, reports } = setUp()
  const cancel = vi.fn()
  // The stream is never closed, so a second read stays pending until the cancel.
  const open = new ReadableStream({ start: (stream) => stream.enqueue(Buffer.from(events(event))), cancel })
  const reader = (await call(new Response(open, { headers: EVENT_STREAM }))).body?.getReader()
  await reader?.read()
  const waiting = reader?.read()
  // Gives the second pull time to reach the upstream read. Cancelling then ends that read too, and
  // the row is ended twice; the single report below shows that the first end counts.
  await setImmediate()
  await reader?.cancel('enough')
  await waiting
  await meter.settle()
  expect(reports).toMatchObject([{ modelCalls: [{ state }] }])
  expect(cancel).toHaveBeenCalledWith('enough')
})

test('a failure reaches the client and is recorded for what it was', async () => {
  const { call, lastRow } = setUp()
  const error = new Error('reset')
  await expect(call(error)).rejects.toBe(error)
  expect(lastRow()).toMatchObject({ state: 'failed', httpStatus: null })

  // The same error as before: the aborted signal alone turns failed into cancelled.
  await expect(call(error, { signal: AbortSignal.abort() })).rejects.toBe(error)
  expect(lastRow()?.state).toBe('cancelled')

  // The status has already arrived when the body breaks, hence interrupted and not failed.
  const broken = await call(new Response(new ReadableStream({ pull: (stream) => stream.error(error) })))
  await expect(broken.text()).rejects.toBe(error)
  expect(lastRow()?.state).toBe('interrupted')
})

test("retries share a step's id, and the client's counts fill only what is unknown", async () => {
  const { meter, call, reports } = setUp()
  meter.beginStep()
  // Without a body the attempt ends at once, and both of its counts stay null.
  await call(new Response(null, { status: 429 }))
  await (await call(Response.json({ usage: { prompt_tokens: 7 } }))).text()
  // The 99 is dropped because the reply has already said 7; the 3 fills the gap.
  meter.noteUsage({ promptTokens: 99, completionTokens: 3 })
  meter.beginStep()
  await call(new Response(null))
  // Zero and NaN both count as unknown, so the row doesn't change and isn't reported again.
  meter.noteUsage({ promptTokens: 0, completionTokens: Number.NaN })
  await meter.settle()

  // The second attempt shows up twice, once when its body ended and once when the client's count
  // was added.
  const rows = reports.flatMap((report) => report.modelCalls ?? [])
  const firstStep = rows[0]?.modelCallId
  expect(
    rows.map((row) => [row.modelCallId === firstStep, row.attempt, row.promptTokens, row.completionTokens]),
  ).toEqual([
    [true, 1, null, null],
    [true, 2, 7, null],
    [true, 2, 7, 3],
    [false, 1, null, null],
  ])
  expect(reports.at(-1)).toMatchObject({ promptTokens: 7, completionTokens: 3 })
})

test('the body of a request object is measured and still sent', async () => {
  const { meter, lastRow } = setUp()
  // Reading the body here would throw if the meter had consumed the request itself instead of a
  // clone.
  const echo = meter.wrapFetch(async (request) => new Response(await new Request(request).text()))
  expect(await (await echo(new Request(PROVIDER, { method: 'POST', body: '你好' }))).text()).toBe('你好')
  // Two characters of three bytes each: the size is in bytes, not in characters.
  expect(lastRow()).toMatchObject({ requestBytes: 6, requestHash: sha256Hex('你好') })
})

test('settle waits for a slow report, whose failure is only logged', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const meter = new ModelCallMeter('asked', async () => {
    await setImmediate()
    throw new Error('database gone')
  })
  await meter.wrapFetch(async () => new Response(null))(PROVIDER)
  await meter.settle()
  // One entry only: a row is marked as reported before its report is awaited, so settling doesn't
  // send the failed one again.
  expect(logged.mock.calls).toMatchObject([[{ context: { phase: 'model call usage' } }]])
})
