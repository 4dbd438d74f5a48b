/*
 * Drives the adapter through a mocked transport, so the tests see both the request it would send
 * and the error or value it makes of an answer. `setUp` builds a fresh adapter and mock, by
 * default answering with one body that satisfies the schemas of the calls under test. The table
 * test checks each call's request first, then replays the call against failing answers. The
 * remaining tests cover the probe's states, input that must be stopped before sending, answers
 * about the wrong agent, and the runtime settings.
 */
import { expect, test, vi } from 'vitest'
import { ParrowinAdapter, type ParrowinOptions, type ParrowinTransport } from './parrowin.ts'

/** One body that fits every call. */
const ANSWER = {
  user: { id: 'u' },
  mode: 'intelligence',
  durableHistory: true,
  generativeUi: false,
  channel: { id: 'c', threadId: 't', agentIds: ['a/b'] },
  ...{ botId: 'a/b', state: 'ready' },
  ...{ holder: 'bot', since: 'now', requested: false },
  ...{ snapshotId: 0, url: 'https://x.example/', title: '', text: '', truncated: false, elements: [], elapsedMs: 1 },
}

/**
 * `answer` is a function because a response body can be read only once. An option given as
 * undefined still replaces the default, which is how a test takes the transport away.
 */
function setUp(
  answer: () => Response | Promise<Response> = () => Response.json(ANSWER),
  options: ParrowinOptions = {},
) {
  const request = vi.fn<ParrowinTransport['request']>(async () => answer())
  const transport = { runtimeUrl: 'https://platform.example', request }
  return { adapter: new ParrowinAdapter({ enabled: true, transport, ...options }), request }
}

const bot = '/api/computers/a%2Fb'
/**
 * The spaces and the slash show that an ID is trimmed and then encoded: " a/b " becomes "a/b" and
 * then "a%2Fb" in the path.
 */
const id = ' a/b '

// Each row holds the expected method and path, the call, whether it counts as a write, and the
// expected body. Snapshot is a POST that doesn't count as a write.
test.each<[string, (adapter: ParrowinAdapter) => Promise<unknown>, boolean, object?]>([
  ['POST /api/channels', (adapter) => adapter.createConversation(id), true, { agentIds: ['a/b'] }],
  [`GET ${bot}/status`, (adapter) => adapter.computerStatus(id), false],
  [`POST ${bot}/snapshot`, (adapter) => adapter.snapshot(id), false],
  [
    `POST ${bot}/navigate`,
    (adapter) => adapter.navigate(id, { url: 'HTTP://X.example' }),
    true,
    { url: 'http://x.example/' },
  ],
  [`GET ${bot}/control`, (adapter) => adapter.computerControl(id), false],
  [`POST ${bot}/control/request`, (adapter) => adapter.requestControl(id, 'login'), true, { reason: 'login' }],
  [`POST ${bot}/control/take`, (adapter) => adapter.takeControl(id), true],
  [`POST ${bot}/control/release`, (adapter) => adapter.releaseControl(id), true],
])('%s', async (line, call, write, body) => {
  const { adapter, request } = setUp()
  await call(adapter)
  const [method, path] = line.split(' ')
  // Array lengths must match here, so this also proves that a single request went out.
  expect(request.mock.calls).toMatchObject([
    [path, { method, body: body && JSON.stringify(body), redirect: 'error', credentials: 'include' }],
  ])

  // Without a usable answer, a write's outcome is unknown and a read's isn't. A 403 is a definite
  // no, even for a write.
  const failures = [
    [() => Promise.reject(new Error('reset')), { code: 'unavailable', outcomeUnknown: write }],
    [() => new Response('down', { status: 500 }), { code: 'http_error', status: 500, outcomeUnknown: write }],
    [() => Response.json({}), { code: 'invalid_response', outcomeUnknown: write }],
    [
      () => Response.json({ error: 'No', rule: 'r' }, { status: 403 }),
      { code: 'refused', message: 'No', rule: 'r', outcomeUnknown: false },
    ],
  ] as const
  for (const [answer, error] of failures) await expect(call(setUp(answer).adapter)).rejects.toMatchObject(error)
  await expect(call(setUp(undefined, { enabled: undefined }).adapter)).rejects.toMatchObject({ code: 'disabled' })
})

// The first two rows stop before sending, so their 200 is never seen. The body has no `error`, so
// the 500 row gets the fallback message.
test.each([
  [{ enabled: false }, 200, { state: 'disabled' }],
  [{ transport: undefined }, 200, { state: 'not_configured' }],
  [{}, 200, { state: 'authenticated', userId: 'u', mode: 'intelligence', durableHistory: true, generativeUi: false }],
  [{}, 401, { state: 'authentication_required' }],
  [{}, 500, { state: 'unavailable', reason: 'Parrowin request failed (500).' }],
])('a probe with %j that is answered %i', async (options, status, result) => {
  expect(await setUp(() => Response.json(ANSWER, { status }), options).adapter.probe()).toEqual(result)
})

test('bad input and an early abort send nothing', async () => {
  const { adapter, request } = setUp()
  const invalid = { code: 'invalid_input' }
  for (const botId of [' ', '.', '..']) await expect(adapter.takeControl(botId)).rejects.toMatchObject(invalid)
  for (const url of ['x', 'file:///etc/passwd', 'https://me@x.example']) {
    await expect(adapter.navigate(id, { url })).rejects.toMatchObject(invalid)
  }
  // Taking control is a write, yet its outcome is known, since nothing had been sent.
  await expect(adapter.takeControl(id, AbortSignal.abort())).rejects.toMatchObject({
    code: 'cancelled',
    outcomeUnknown: false,
  })
  expect(request).not.toHaveBeenCalled()
})

test('an answer about another agent is refused', async () => {
  const { adapter } = setUp()
  // The answer is well formed but names "a/b", so it passes the schema and fails the comparison of
  // IDs.
  await expect(adapter.createConversation('z')).rejects.toMatchObject({
    code: 'invalid_response',
    outcomeUnknown: true,
  })
  await expect(adapter.computerStatus('z')).rejects.toMatchObject({ code: 'invalid_response', outcomeUnknown: false })
})

test('the runtime needs an agent', () => {
  // A blank agent is reported as a missing choice, before the ID check could call it invalid.
  expect(() => setUp(undefined, { agentId: ' ' }).adapter.runtime()).toThrow('Choose')
  expect(setUp(undefined, { agentId: id }).adapter.runtime()).toMatchObject({
    runtimeUrl: 'https://platform.example/',
    agentId: 'a/b',
  })
})
