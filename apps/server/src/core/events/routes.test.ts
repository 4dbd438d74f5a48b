/*
 * Checks the event route from the client's side of a socket: what text arrives, and that the bus
 * subscription ends with the connection or the session. `serve` puts a bus, a session and the
 * route behind an HTTP server; tests then open a connection, publish straight to the bus and wait
 * for text. The wrapped `subscribe` counts live subscriptions, so that a forgotten one shows.
 */
import { once } from 'node:events'
import { createServer, get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate } from 'node:timers/promises'
import { getRequestListener } from '@hono/node-server'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { createAuth } from '../access/auth.ts'
import { type EventBus, MemoryEventBus } from './bus.ts'
import { type EventFilter, eventRoutes } from './routes.ts'

/** The route behind a real socket: only there do a stalled reader and a cut connection show. */
async function serve({ keepAliveMs, filter = (event) => event }: { keepAliveMs?: number; filter?: EventFilter } = {}) {
  const bus = new MemoryEventBus()
  let listeners = 0
  // Letting go twice would push the count below 0, so `toBe(0)` fails on that as well.
  const subscribe: EventBus['subscribe'] = (...args) => {
    const unsubscribe = bus.subscribe(...args)
    listeners++
    return () => {
      listeners--
      unsubscribe()
    }
  }
  const auth = await createAuth(await emptyStore(), testConfig({ mode: 'sample' }))
  const authorization = `Bearer ${(await auth.session()).token}`
  const { app } = mountRoutes('/api', eventRoutes({ subscribe }, { auth, keepAliveMs, filter }), 'me')
  const server = createServer(getRequestListener(app.fetch, { overrideGlobalObjects: false })).listen(0, '127.0.0.1')
  // `close` alone would wait for event streams that are still open.
  onTestFinished(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/events`

  async function open(headers: Record<string, string> = {}) {
    const request = { headers: { authorization, ...headers } }
    const response = await new Promise<IncomingMessage>((resolve) => get(url, request, resolve))
    let text = ''
    response.setEncoding('utf8').on('data', (chunk) => {
      text += chunk
    })
    // Searches everything since the connection opened, so text that came before the call counts
    // too. Resolves to the whole text.
    const until = (end: string) => vi.waitUntil(() => text.includes(end) && text, { interval: 5, timeout: 120_000 })
    return { response, until }
  }

  const publish = (id: string, owner = 'me') => bus.publish(owner, 'feed.updated', { id, running: true })
  return { server, url, open, publish, listeners: () => listeners, signOut: () => auth.revoke(authorization) }
}

test("sends the owner's events as they happen, and lets go when the page leaves", async () => {
  const { open, publish, listeners } = await serve()
  const { response, until } = await open()
  // Ids count across owners: this event takes 1, so the page's own one has id 2.
  publish('theirs', 'you')
  publish('我的')

  expect(response.headers['content-type']).toBe('text/event-stream')
  expect((await until('\n\n')).replace(/"version":\d+/, '"version":0')).toBe(
    'event: feed.updated\ndata: {"id":"我的","running":true,"entity":"feed","agentId":"default","version":0}\nid: 2\n\n',
  )
  response.destroy()
  await expect.poll(listeners).toBe(0)
})

// The ids are a = 1, hidden = 2, b = 3 and c = 4, and c alone is published after the connection.
// `x` is no number, so nothing is replayed. 900 is one, but no kept event comes after it; c still
// arrives because `afterId` limits just the replay. After 1 come 2, which the filter drops, and 3.
test.each([
  [{}, [4]],
  [{ 'Last-Event-ID': 'x' }, [4]],
  [{ 'Last-Event-ID': '900' }, [4]],
  [{ 'Last-Event-ID': '1' }, [3, 4]],
  [{ 'Last-Event-ID': '' }, [1, 3, 4]],
])('with %j the events %j pass the filter', async (headers, ids) => {
  const { open, publish } = await serve({ filter: (event) => (event.data.id === 'hidden' ? undefined : event) })
  for (const id of ['a', 'hidden', 'b']) publish(id)
  const { until } = await open(headers)
  publish('c')

  expect((await until('id: 4\n')).match(/(?<=^id: )\d+/gm)?.map(Number)).toEqual(ids)
})

test('keeps a quiet connection alive', async () => {
  const { open } = await serve({ keepAliveMs: 10 })
  const { until } = await open()
  expect(await until('\n\n')).toMatch(/^(: keep-alive\n\n)+$/)
})

test('ends with the session', async () => {
  const { open, publish, listeners, signOut } = await serve()
  const { response, until } = await open()
  publish('a')
  await until('id: 1\n')
  await signOut()
  // No polling here: the subscription must be gone by the time `revoke` resolves.
  expect(listeners()).toBe(0)
  await once(response, 'end')
})

test('a HEAD request leaves no listener behind', async () => {
  const { url, listeners } = await serve()
  expect((await fetch(url, { method: 'HEAD' })).status).toBe(200)
  expect(listeners()).toBe(0)
})

test('cuts the connection of a page that stopped reading', async () => {
  captureLog()
  const { server, open, publish, listeners } = await serve()
  const closed = new Promise((resolve) => server.on('connection', (socket) => socket.on('close', resolve)))
  const { response } = await open()
  response.pause()

  let published = 0
  // With the page paused, the socket's buffers fill up, then the stream's queue of 1000 events.
  // The next event finds no room and cuts the connection, so more than 1000 are published. The
  // bound of 10,000 ends the loop if no cut comes.
  for (; listeners() > 0 && published < 10_000; published++) {
    publish('x'.repeat(16_000))
    await setImmediate()
  }

  expect(listeners()).toBe(0)
  expect(published).toBeGreaterThan(1000)
  await closed
})
