/*
 * Checks which adapter a mode yields and how the live one turns replies into decisions or errors.
 * The live tests use real HTTP: `liveAdapter` starts a loopback server that plays the provider.
 * All share one request and a signal that stays unaborted, except that the stopped turn brings its
 * own controller.
 */
import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { createZovAdapter, LiveZovAdapter } from './adapters.ts'
import type { ZovRequest } from './decision.ts'

const { signal } = new AbortController()
/**
 * `lake` repeats two of the user's words, 安静 and 酒店, and `bar` none, hence the sample scores 2 and
 * 0.
 */
const request: ZovRequest = {
  userMessage: '想找一家安静的酒店',
  message: '住哪里？',
  context: '出差',
  options: [
    { id: 'bar', label: '酒吧街民宿', details: [], sources: [] },
    { id: 'lake', label: '湖边酒店', details: ['很安静'], sources: [] },
  ],
  allowedControls: ['clarification', 'agent'],
}

async function liveAdapter(provider: RequestListener, timeoutMs?: number) {
  const server = createServer(provider).listen(0, '127.0.0.1')
  // `close` alone would leave the silent provider's unanswered connection open.
  onTestFinished(() => server.close().closeAllConnections())
  // Port 0 lets the system pick a free port, which `address()` can tell only once the server
  // listens.
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return new LiveZovAdapter({ url, apiKey: 'key', model: 'zov-1', timeoutMs })
}

test("each mode has its adapter: local keeps the agent's order, sample follows the user's words", async () => {
  const scores = async (zovMode: 'off' | 'local' | 'sample') =>
    (await createZovAdapter({ zovMode, zovModel: '' })?.decide(request, signal))?.scores
  expect(await scores('off')).toBeUndefined()
  expect(await scores('local')).toEqual({ bar: 0, lake: 0 })
  expect(await scores('sample')).toEqual({ bar: 0, lake: 2 })
  expect(() => createZovAdapter({ zovMode: 'live', zovModel: '', vezivoroApiKey: ' ' })).toThrow('VEZIVORO_API_KEY')
})

test('the live adapter posts the request with its key and model', async () => {
  const decision = { control: 'clarification', scores: { bar: 0.2, lake: 3 } }
  const received: unknown[] = []
  const adapter = await liveAdapter((incoming, response) => {
    void json(incoming).then((body) => {
      received.push(incoming.headers.authorization, body)
      response.end(JSON.stringify(decision))
    })
  })
  expect(await adapter.decide(request, signal)).toEqual(decision)
  expect(received).toEqual(['Bearer key', { model: 'zov-1', ...request }])
})

// The rows with status 200 pass one more check of `readDecision` each: a record, an allowed
// control, scores present, then each score within 0 to 3.
test.each([
  [401, 'bad key', 'zovUnavailable'],
  [429, '', 'zovRetry'],
  [503, '', 'zovRetry'],
  [200, '<html>', 'zovInvalid'],
  [200, '{"control":"comparison","scores":{}}', 'zovBadControl'],
  [200, '{"control":"clarification"}', 'zovBadAnswers'],
  [200, '{"control":"clarification","scores":{"bar":4,"lake":1}}', 'zovBadScore'],
] as const)('the answer %i %s fails with %s', async (status, body, text) => {
  const adapter = await liveAdapter((_, response) => response.writeHead(status).end(body))
  await expect(adapter.decide(request, signal)).rejects.toThrow(zhCN.server[text])
})

test('a silent provider is given up, and a stopped turn does not wait for it', async () => {
  const silent = await liveAdapter(() => {}, 20)
  await expect(silent.decide(request, signal)).rejects.toThrow(zhCN.server.zovRetry)

  const turn = new AbortController()
  // The abort comes once the request has arrived, so `fetch` fails midway and the signal's own
  // reason must win over the translated error.
  const stopped = await liveAdapter(() => turn.abort('stopped'))
  await expect(stopped.decide(request, turn.signal)).rejects.toBe('stopped')
})
