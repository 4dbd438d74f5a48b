/**
 * The framework's network client as a standard `fetch`. Its own can't stop at a redirect, and those who fetch
 * addresses from outside must see every hop before it is requested.
 */
import { Readable } from 'node:stream'
import type { Net, NetRequest, NetResponse } from '../framework.ts'

const BODILESS_STATUSES = [101, 204, 205, 304]

/** With `redirect: 'manual'` a redirect is answered as it came, with `location` and without a body. */
export function createMediaFetch(net: Net): typeof fetch {
  return async (input, init) => {
    if (init?.redirect === 'manual') return fetchOneHop(net, new Request(input, init), init.signal)
    return net.fetch(input instanceof URL ? input.href : input, init)
  }
}

/** A request's own signal stops following the caller's once the request is collected, so the caller's is taken. */
function fetchOneHop(net: Net, request: Request, callersSignal?: AbortSignal | null): Promise<Response> {
  const signal = callersSignal ?? request.signal
  const upload = request.body?.getReader()
  const { promise, resolve, reject } = Promise.withResolvers<Response>()
  let outgoing: NetRequest | undefined
  let download: Readable | undefined

  function hangUp() {
    signal.removeEventListener('abort', abort)
    upload?.cancel().catch(() => {})
    outgoing?.abort()
  }

  /** Once the answer is out, its body fails instead. */
  function fail(reason: unknown) {
    reject(reason)
    download?.destroy(reason instanceof Error ? reason : new Error(String(reason)))
    hangUp()
  }
  const abort = () => fail(signal.reason)

  /** Runs in the client's listeners, where nobody would catch a status or a header that `Response` refuses. */
  function answer(build: () => Response) {
    try {
      const response = build()
      resolve(response)
      if (!response.body) hangUp()
    } catch (error) {
      fail(error)
    }
  }

  function bodyOf(incoming: NetResponse): ReadableStream<Uint8Array> | null {
    if (!(incoming instanceof Readable)) throw new TypeError('The network client answered without a stream')
    download = incoming.on('error', () => {}).on('end', () => signal.removeEventListener('abort', abort))
    if (request.method === 'HEAD' || BODILESS_STATUSES.includes(incoming.statusCode)) return null
    return streamOf(incoming, hangUp)
  }

  async function send(to: NetRequest) {
    for (let part = await upload?.read(); part && !part.done; part = await upload?.read()) {
      to.write(Buffer.from(part.value))
    }
    if (!signal.aborted) to.end()
  }

  if (signal.aborted) {
    abort()
    return promise
  }
  outgoing = openRequest(net, request)
  signal.addEventListener('abort', abort)
  outgoing.on('error', fail)
  outgoing.on('redirect', (status, _method, location, headers) =>
    answer(() => new Response(null, { status, headers: headersOf({ ...headers, location }) })),
  )
  outgoing.on('response', (incoming) => {
    const { statusCode: status, statusMessage: statusText, headers } = incoming
    answer(() => new Response(bodyOf(incoming), { status, statusText, headers: headersOf(headers) }))
  })
  send(outgoing).catch(fail)
  return promise
}

function openRequest(net: Net, request: Request): NetRequest {
  const { method, url, cache, referrerPolicy, mode } = request
  const origin = request.headers.get('origin') ?? undefined
  // Without an origin nothing is the same origin, and the client refuses that mode.
  const credentials = request.credentials === 'same-origin' && !origin ? 'include' : request.credentials
  const outgoing = net.request({ method, url, origin, credentials, cache, referrerPolicy, redirect: 'manual' })
  if (mode !== 'cors' || origin) outgoing.setHeader('Sec-Fetch-Mode', mode)
  for (const [name, value] of request.headers) outgoing.setHeader(name, value)
  return outgoing
}

function headersOf(received: NetResponse['headers']): Headers {
  const headers = new Headers()
  for (const [name, values] of Object.entries(received)) {
    const value = [values].flat().join(', ')
    // The client decodes a file name in UTF-8, but `Headers` takes only bytes.
    headers.set(name, /[\u0100-\uffff]/.test(value) ? Buffer.from(value).toString('latin1') : value)
  }
  return headers
}

/** Reads no further than its own reader does. */
function streamOf(source: Readable, cancel: () => void): ReadableStream<Uint8Array> {
  const chunks = source[Symbol.asyncIterator]()
  return new ReadableStream({
    async pull(stream) {
      const { done, value } = await chunks.next()
      if (done) stream.close()
      else stream.enqueue(value)
    },
    cancel,
  })
}
