/*
 * Tests the relay over real sockets, with `dialIn` in the place of the extension. `opening` starts
 * connecting at once and hands out the address that the relay would have opened in Chrome; a test
 * dials it and then awaits the outcome. From there the tests cover who is let in, how replies and
 * events are sorted, and how a connection ends.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { dialIn, endpointOf } from '../../../test/relay-chrome.ts'
import { EXTENSION_ID } from '../channel.ts'
import { ExtensionRelay, type RelayOptions } from './relay.ts'

const ORIGIN = `chrome-extension://${EXTENSION_ID}`

function opening(options: Partial<RelayOptions> = {}) {
  const page = Promise.withResolvers<string>()
  const relay = new ExtensionRelay({ launch: page.resolve, ...options })
  onTestFinished(() => relay.close())
  // Turning the rejection into a value lets a test await it late without an unhandled rejection.
  // It is undefined when connecting succeeds.
  return { relay, page: page.promise, failure: relay.connect().catch((error: unknown) => error) }
}

test('lets in one connection, from the extension, at the secret path', async () => {
  const { relay, page, failure } = opening()
  const endpoint = endpointOf(await page)
  const refusal = async (url: string, origin: string) => (await once(new WebSocket(url, { origin }), 'error'))[0].code

  // The refused attempts come first, which shows that they don't use up the relay's one
  // connection.
  expect(await refusal(endpoint, 'https://evil.example')).toBe('ECONNRESET')
  expect(await refusal(`${endpoint}0`, ORIGIN)).toBe('ECONNRESET')
  expect((await fetch(endpoint.replace('ws:', 'http:'))).status).toBe(404)
  await dialIn(await page, {}, ({ params }) => params[0])
  expect(await failure).toBeUndefined()
  // Origin and path are right this time; it is refused because a socket has already been accepted.
  expect(await refusal(endpoint, ORIGIN)).toBe('ECONNRESET')
  expect(await relay.send('echo', ['好'])).toBe('好')
})

test('matches replies by id, passes events on, and fails what is pending when the connection ends', async () => {
  const [onEvent, onClose] = [vi.fn(), vi.fn()]
  const { relay, page, failure } = opening({ onEvent, onClose })
  const { socket, tell } = await dialIn(await page, {}, () => undefined)
  await failure
  // Ids count from 1, so these requests are 1 to 3 and "slow" below is 4.
  const replies = Promise.allSettled(['a', 'b', 'c'].map((method) => relay.send(method, [])))
  await expect(relay.send('slow', [], 20)).rejects.toThrow('扩展 0.02 秒没有回复 slow')

  // The first two are no records and are ignored, and so is the reply to 4, which has timed out.
  // Request 2 is answered before 1, so order can't be what matches them. Params that are no array
  // arrive as an empty one.
  const messages = [
    'no JSON',
    'null',
    '{"id":4}',
    '{"id":2,"error":"no"}',
    '{"id":1,"result":7}',
    '{"method":"x","params":1}',
  ]
  for (const message of messages) socket.send(message)
  tell('y', 1)
  socket.close()

  // Request 3 never got a reply, so the end of the connection fails it.
  expect(await replies).toMatchObject([
    { value: 7 },
    { reason: { message: 'no' } },
    { reason: { message: '扩展连接已断开' } },
  ])
  expect(onEvent.mock.calls).toEqual([
    ['x', []],
    ['y', [1]],
  ])
  expect(onClose).toHaveBeenCalledOnce()
  await expect(relay.send('late', [])).rejects.toThrow('扩展连接已断开')
})

// Reloading needs permission and a readable version from 0.2.4 on: "0.3.x" fails on its last part.
// The last row has the right version, so the protocol alone makes it outdated.
test.each([
  ['0.2.3', 2, true, false],
  ['0.3.x', 2, true, false],
  ['0.2.5', 2, false, false],
  ['0.2.5', 2, true, true],
  ['0.2.4', 1, true, true],
])(
  'version %s, protocol %i, reloading allowed %s: reloaded %s',
  async (found, protocolVersion, reloadOutdated, reloaded) => {
    const { page, failure } = opening({ reloadOutdated })
    const { requests, closed } = await dialIn(await page, { manifestVersion: found, protocolVersion })
    expect(await failure).toMatchObject({ name: 'ExtensionOutdated', found, reloaded })
    // No "extension.dispose" appears in either case, because `send` refuses once the socket is no
    // longer open.
    expect(requests.map(({ method }) => method)).toEqual(reloaded ? ['extension.reload'] : [])
    if (!reloaded) expect(await closed).toBe('1008 orvanel_extension_outdated')
  },
)

test('closing says goodbye, fails what is pending, and stops listening', async () => {
  const { relay, page, failure } = opening({ taskId: 't' })
  // "slow" stays unanswered so that it is pending at the close, while the goodbye gets its reply
  // and needn't time out.
  const { requests, closed } = await dialIn(await page, {}, ({ method }) => (method === 'slow' ? undefined : null))
  await failure
  const pending = relay.send('slow', []).catch(String)
  await relay.close()
  expect([await pending, await closed]).toEqual(['Error: 中继已关闭', '1000 orvanel_closed'])
  const params = [{ taskId: 't', generation: '1', protocolVersion: 2, buildId: 'b1' }]
  // "slow" took id 1. The build id is the one from the greeting, sent back.
  expect(requests[1]).toEqual({ id: 2, method: 'extension.dispose', params })
  await expect(fetch(endpointOf(await page).replace('ws:', 'http:'))).rejects.toThrow()
})

test('connecting gives up when nobody dials in, or when the relay is closed', async () => {
  expect(String(await opening({ timeoutMs: 20 }).failure)).toContain('扩展没有连上来')
  const { relay, failure } = opening()
  // Closing rejects the handshake, so `connect` ends now and not at its timeout.
  await relay.close()
  expect(String(await failure)).toContain('中继已关闭')
})
