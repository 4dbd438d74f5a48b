import { Hono } from 'hono'
import type { Auth } from '../access/auth.ts'
import { authorizationOf } from '../http/authenticate.ts'
import type { AppEnv } from '../http/env.ts'
import type { BusEvent, EventBus } from './bus.ts'

/** The event to send in place of this one, or `undefined` to send none. Replayed events pass it too. */
export type EventFilter = (event: BusEvent, owner: string) => BusEvent | undefined

/** A page further behind than this is cut off, and catches up when it reconnects. */
const MAX_QUEUED_EVENTS = 1000

interface EventRoutesOptions {
  auth: Pick<Auth, 'follow'>
  filter: EventFilter
  keepAliveMs?: number
}

/** GET /events: the owner's events as server-sent events, resumed after `Last-Event-ID`, for as long as the session. */
export function eventRoutes(
  bus: Pick<EventBus, 'subscribe'>,
  { auth, filter, keepAliveMs = 15_000 }: EventRoutesOptions,
): Hono<AppEnv> {
  return new Hono<AppEnv>().get('/events', async (c) => {
    c.header('Content-Type', 'text/event-stream')
    // Hono drops the body of a HEAD answer without cancelling it, which would leave a listener behind.
    if (c.req.method === 'HEAD') return c.body(null)
    const lastId = Number(c.req.header('Last-Event-ID'))
    const afterId = Number.isInteger(lastId) && lastId >= 0 ? lastId : undefined
    return c.body(eventStream(c.var.owner, afterId, await auth.follow(authorizationOf(c.req))))
  })

  /** The stream's own queue is the connection's: the HTTP server takes from it only as fast as the page reads. */
  function eventStream(
    owner: string,
    afterId: number | undefined,
    onSignedOut: (ended: () => void) => () => void,
  ): ReadableStream<Uint8Array> {
    let release: () => void

    function start(stream: ReadableStreamDefaultController<Uint8Array>) {
      const room = () => stream.desiredSize ?? 0
      const keepAlive = setInterval(() => {
        if (room() === MAX_QUEUED_EVENTS) stream.enqueue(Buffer.from(': keep-alive\n\n'))
      }, keepAliveMs)

      function send(published: BusEvent) {
        const event = filter(published, owner)
        if (!event) return
        if (room() > 0) return stream.enqueue(frame(event))
        release()
        // `close` would wait for a reader that no longer reads. An error drops the queue and cuts the connection.
        stream.error(new Error('An event stream was cut: its page fell too far behind'))
      }

      const unsubscribe = bus.subscribe(owner, send, afterId)
      const forget = onSignedOut(() => {
        release()
        stream.close()
      })
      release = () => {
        clearInterval(keepAlive)
        unsubscribe()
        forget()
      }
    }

    return new ReadableStream({ start, cancel: () => release() }, { highWaterMark: MAX_QUEUED_EVENTS })
  }
}

function frame({ type, data, id }: BusEvent): Uint8Array {
  return Buffer.from(`event: ${type}\ndata: ${JSON.stringify(data)}\nid: ${id}\n\n`)
}
