import { EventType } from '@ag-ui/core'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { holdsPictures, withNewestPhotos } from '../history/pictures.ts'
import type { ChatMessage } from '../messages/types.ts'
import { withOldResultsCut } from './results-for-pages.ts'

export interface EventStreamOptions {
  /** A comment line goes out after so much silence. */
  keepAliveMs?: number
  /** A page that takes nothing for so long is cut off. It catches up when it connects again. */
  stallMs?: number
}

const HEADERS = { 'Content-Type': 'text/event-stream' }
const COMMA = Buffer.from(',')
const utf8 = new TextEncoder()
const encodings = new WeakMap<ChatMessage, Uint8Array>()

/**
 * The events as server-sent events, each taken only when the page is ready for it. A page that leaves or stops reading
 * is let go of: it would otherwise keep its turn's events in memory. A source that fails ends in a RUN_ERROR.
 */
export function eventStream(
  source: AsyncIterable<ChatEvent>,
  { keepAliveMs = 15_000, stallMs = 120_000 }: EventStreamOptions = {},
): Response {
  const events = source[Symbol.asyncIterator]()
  let timer: NodeJS.Timeout | undefined
  let gone = false

  function letGo() {
    gone = true
    clearTimeout(timer)
    void events.return?.()
  }

  async function pull(stream: ReadableStreamDefaultController<Uint8Array>) {
    clearTimeout(timer)
    timer = setInterval(() => stream.enqueue(Buffer.from(': keep-alive\n\n')), keepAliveMs)
    const next = await events.next().catch(failure)
    clearInterval(timer)
    if (gone) return
    if (next.done) return stream.close()
    stream.enqueue(frame(next.value))
    timer = setTimeout(() => {
      letGo()
      // Not `close`: it would wait for the reader, and a page takes a stream that simply ends for a finished turn.
      stream.error(new Error('A chat stream was cut: its page stopped reading'))
    }, stallMs)
  }

  const body = new ReadableStream({ pull, cancel: letGo }, { highWaterMark: 0 })
  // Unless it is told so, the HTTP server holds the first events back to see whether the body ends at once.
  return new Response(body, { headers: { ...HEADERS, 'Transfer-Encoding': 'chunked' } })
}

/** A stream that has only one thing to say. */
export function singleEvent(event: ChatEvent): Response {
  return new Response(frame(event), { headers: HEADERS })
}

function failure(error: unknown): IteratorResult<ChatEvent> {
  backgroundFailure('chat stream', error)
  return { value: { type: EventType.RUN_ERROR, message: zhCN.server.requestFailed, code: 'RUN_FAILED' } }
}

function frame(event: ChatEvent): Buffer<ArrayBuffer> {
  if (event.type !== EventType.MESSAGES_SNAPSHOT) return Buffer.from(`data: ${JSON.stringify(event)}\n\n`)
  const { messages, ...others } = event
  const opening = JSON.stringify({ ...others, messages: [] }).slice(0, -']}'.length)
  const list = withOldResultsCut(withNewestPhotos(messages)).flatMap((message, index) =>
    index > 0 ? [COMMA, encoded(message)] : [encoded(message)],
  )
  return Buffer.concat([Buffer.from(`data: ${opening}`), ...list, Buffer.from(']}\n\n')])
}

/** Every turn ends with all messages of its thread, most of which are the very same objects as in the turn before. */
function encoded(message: ChatMessage): Uint8Array {
  const known = encodings.get(message)
  if (known) return known
  // Not a `Buffer`: small ones share memory, and one that is kept would keep all of that.
  const bytes = utf8.encode(JSON.stringify(message))
  // Pictures would take their size in memory a second time.
  if (!holdsPictures(message)) encodings.set(message, bytes)
  return bytes
}
