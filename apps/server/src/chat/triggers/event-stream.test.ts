/*
 * Checks how chat events reach a page as server-sent events. `follow` puts a stream on a real
 * socket, so that keep-alives, a page that leaves and one that stops reading are seen as a client
 * and the server's socket see them. The other tests read the `Response` directly, since only its
 * text matters there.
 */
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { EventType } from '@ag-ui/core'
import { expect, test } from 'vitest'
import { settlesWithin } from '#core/util/abort.ts'
import { captureLog } from '../../../test/log.ts'
import { onSocket } from '../../../test/socket.ts'
import type { ChatEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'
import { leavable, ReplayChannel } from '../turns/channel.ts'
import { type EventStreamOptions, eventStream, singleEvent } from './event-stream.ts'

const note = (value: string): ChatEvent => ({ type: EventType.CUSTOM, name: 'note', value })

/** A page on a channel that has said nothing yet. It reads nothing until the test does. */
async function follow(options: EventStreamOptions) {
  const channel = new ReplayChannel<ChatEvent>()
  const left = Promise.withResolvers<unknown>()
  const events = leavable((signal) => {
    signal.addEventListener('abort', left.resolve)
    // The signal aborts when the stream lets go of its source, so `left` resolves without a
    // further event.
    return channel.read(signal)
  })
  const { server, url } = await onSocket(() => eventStream(events, options))
  // Listened for before the request is made, or the connection could come and go unnoticed.
  const closed = once(server, 'connection').then(([socket]) => new Promise((resolve) => socket.on('close', resolve)))
  const response = await new Promise<IncomingMessage>((resolve) => get(url, resolve))
  return { channel, response: response.setEncoding('utf8'), left: left.promise, closed }
}

test('a quiet turn is kept alive, and its page is not taken for one that stopped reading', async () => {
  // Five keep-alives at 20 ms take about 100 ms, twice `stallMs`. The page lives on because each
  // pull clears the stall timer, which runs only while an event waits to be taken.
  const { channel, response } = await follow({ keepAliveMs: 20, stallMs: 50 })
  channel.send(note('一'))
  let text = ''
  for await (const chunk of response) {
    text += chunk
    if (text.split('keep-alive').length < 6) continue
    channel.send(note('二'))
    channel.close()
  }
  expect(response.headers['content-type']).toBe('text/event-stream')
  expect(text).toMatch(/data: \{.*一"\}\n\n(: keep-alive\n\n)+data: \{.*二"\}\n\n$/)
})

test('a page that leaves is let go of at once', async () => {
  // With the default times, a stall would take 120 seconds, so within ten only the page's leaving
  // can have ended it.
  const { response, left } = await follow({})
  response.destroy()
  expect(await settlesWithin(left, 10_000)).toBe(true)
})

test('a page that stops reading is cut off, even after its turn has ended', async () => {
  captureLog()
  const { channel, response, left, closed } = await follow({ stallMs: 50 })
  // Far more than the socket's buffers hold, so the page's not reading holds the stream up.
  channel.send(note('x'.repeat(20_000_000)))
  channel.close()

  await Promise.all([left, closed])
  // An ordinary end would pass for a finished turn.
  await expect(response.toArray()).rejects.toThrow('aborted')
})

test('events that cannot be read end in an error, not in what looks like success', async () => {
  const log = captureLog()
  async function* broken() {
    yield note('一')
    throw new Error('disk gone')
  }
  expect(await eventStream(broken()).text()).toMatch(/一"\}\n\ndata: \{"type":"RUN_ERROR".*\}\n\n$/)
  expect(JSON.stringify(log.lines())).toContain('chat stream')
})

test('a snapshot brings its messages as they are, also when they have been sent before', async () => {
  const picture = { type: 'image' as const, source: { type: 'data' as const, mimeType: 'image/png', value: 'AA==' } }
  const messages: ChatMessage[] = [
    { id: '一', role: 'user', content: [picture] },
    { id: '二', role: 'assistant', content: '第一行\n第二行' },
  ]
  // The second round sends one message again without its neighbour, and the third none, so the
  // commas must fit each list.
  for (const sent of [messages, messages.slice(1), [], messages]) {
    const event = { type: EventType.MESSAGES_SNAPSHOT, messages: sent, timestamp: 1 } as const
    const [data, ...rest] = (await singleEvent(event).text()).split('\n\n')
    expect(JSON.parse(data?.slice('data: '.length) ?? '')).toEqual(event)
    expect(rest).toEqual([''])
  }
})
