/*
 * Checks which error `requester` gives for each kind of failure. A read names what went wrong,
 * while a write that may have reached Google says that its outcome is unknown. Further cases show
 * that redirects aren't followed and that malformed tokens and ids stop a call before it is sent.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { clientOver } from '../../test/google.ts'
import { requester } from './request.ts'

const UNKNOWN = 'Google may have completed this action'
const UNREADABLE = 'invalid or oversized response'
/**
 * It never closes, so only the size cap can end the read: at 1 MiB a chunk, the fifteenth passes
 * 15,029,590 bytes.
 */
const endless = () => new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1 << 20).fill(32)) })

// Answers are functions because a body can be read only once and each attempt needs a fresh one. A
// 403 reads alike for both, since a refusal leaves no doubt.
test.each<[string, () => Response, string, string]>([
  [
    'no answer',
    () => {
      throw new TypeError('fetch failed')
    },
    'Could not reach Google',
    UNKNOWN,
  ],
  ['408', () => new Response(null, { status: 408 }), 'Google API (408): Request failed', UNKNOWN],
  ['500', () => new Response('<p>', { status: 500, statusText: 'Oops' }), 'Google API (500): Oops', UNKNOWN],
  ['403', () => Response.json({ error: { message: 'Quota' } }, { status: 403 }), '(403): Quota', '(403): Quota'],
  ['no JSON', () => new Response('<p>'), UNREADABLE, UNKNOWN],
  ['an endless body', () => new Response(endless()), UNREADABLE, UNKNOWN],
  ['a huge length', () => new Response('{}', { headers: { 'Content-Length': '15029591' } }), UNREADABLE, UNKNOWN],
])('%s, for a read and for a write, which is sent once', async (_, answer, ofRead, ofWrite) => {
  const sent: unknown[] = []
  const request = requester({
    getAccessToken: async () => 'token',
    pausesMs: [0, 0],
    async fetch(_url, init) {
      sent.push(init?.method)
      return answer()
    },
  })
  await expect(request('https://google.example')).rejects.toThrow(ofRead)
  await expect(request('https://google.example', 'POST', {})).rejects.toThrow(ofWrite)
  // The read of the 500 uses both repeats, but a write goes out once, as a second could act twice.
  expect(sent.filter((method) => method === 'POST')).toHaveLength(1)
})

test('a redirect is not followed', async () => {
  const paths: unknown[] = []
  const server = createServer((request, response) => {
    paths.push(request.url)
    // A 307 keeps method and body, so following it would send the write again to `/again`.
    response.writeHead(307, { Location: '/again', Connection: 'close' }).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/send`
  await expect(requester({ getAccessToken: async () => 'token' })(url, 'POST', {})).rejects.toThrow(UNKNOWN)
  expect(paths).toEqual(['/send'])
})

test.each([
  [() => Promise.reject(new Error('signed out')), 'signed out'],
  [async () => 'a\r\nb', 'reconnect Google'],
])('without a token a write plainly fails', async (getAccessToken, message) => {
  // The token is checked before anything is sent, so the error must not be `UNKNOWN`.
  await expect(requester({ getAccessToken })('https://google.invalid', 'POST', {})).rejects.toThrow(message)
})

test('no id leads to another path', async () => {
  const { client, requests } = clientOver(() => ({}))
  await expect(client.getThread('../drafts')).rejects.toThrow('Invalid Google resource ID')
  await expect(client.getAttachment('m', 'a?b')).rejects.toThrow('Invalid Google resource ID')
  await expect(client.deleteEvent('primary', '..', 'v')).rejects.toThrow('Invalid Google resource ID')
  for (const calendarId of ['', '..', 'a b', 'a\n']) {
    await expect(client.listEvents({ calendarId })).rejects.toThrow('Invalid Google calendar ID')
  }
  await client.listEvents({ calendarId: 'a/b#c' })
  // Only the last call became a request, with the slash and hash of its id encoded.
  expect(requests.map(({ url }) => url.pathname)).toEqual(['/calendar/v3/calendars/a%2Fb%23c/events'])
})
