import {
  type AuthProvider,
  extractWWWAuthenticateParams,
  type FetchLike,
  isJSONRPCRequest,
  SSEClientTransport,
  STDIO_DEFAULT_MAX_BUFFER_SIZE,
  StreamableHTTPClientTransport,
  type Transport,
} from '@modelcontextprotocol/client'
import type { RemoteEntry } from '../config/entries.ts'
import type { Challenge, ServerAccess } from './types.ts'

/** The `data` of the error that answers a request whose reply broke off. No server can send it. */
export const REPLY_LOST = Symbol('reply lost')

/** The way to a remote server. `onRefused` hears of every 401 and 403. */
export function httpTransport(
  entry: RemoteEntry,
  access: ServerAccess | undefined,
  onRefused: (challenge: Challenge) => void,
): Transport {
  const url = new URL(entry.url)
  const sentTokens = new WeakMap<Response, string | undefined>()

  const send: FetchLike = async (target, init) => {
    const headers = new Headers(new URL(target).origin === url.origin ? entry.headers : {})
    for (const [name, value] of new Headers(init?.headers)) headers.set(name, value)
    const response = limited(await fetch(target, { ...init, headers }))
    if (response.status === 401 || response.status === 403) {
      // The library hands this very object back to ask for a new token.
      sentTokens.set(response, headers.get('authorization')?.replace(/^Bearer /, ''))
      onRefused(challengeOf(response))
    }
    return response
  }

  const authProvider: AuthProvider | undefined = access && {
    token: async () => access.token(),
    onUnauthorized: ({ response }) => access.renew(sentTokens.get(response), challengeOf(response)),
  }
  const Kind = entry.transportType === 'sse' ? SSEClientTransport : StreamableTransport
  return new Kind(url, { fetch: send, authProvider })
}

/** Fails the reading of a message that is longer than a local server's may be. The library reads refusals whole, too. */
export function limited(response: Response): Response {
  const { body, status, statusText, headers, url, redirected } = response
  if (!body) return response
  const isStream = headers.get('content-type')?.includes('text/event-stream') ?? false
  const within = new Response(body.pipeThrough(limitMessages(isStream)), { status, statusText, headers })
  return Object.defineProperties(within, { url: { value: url }, redirected: { value: redirected } })
}

/** In a stream of events a blank line ends each message. */
function limitMessages(isStream: boolean): TransformStream<Uint8Array, Uint8Array> {
  let size = 0
  let lastBytes = ''
  return new TransformStream({
    transform(chunk, passed) {
      const text = isStream ? lastBytes + Buffer.from(chunk).toString('latin1') : ''
      const end = Math.max(...['\n\n', '\r\r', '\n\r\n'].map((blank) => text.lastIndexOf(blank)))
      size = end < 0 ? size + chunk.length : text.length - end
      lastBytes = text.slice(-2)
      if (size > STDIO_DEFAULT_MAX_BUFFER_SIZE) throw new Error('The reply is too large')
      passed.enqueue(chunk)
    },
  })
}

function challengeOf(response: Response): Challenge {
  const { scope, resourceMetadataUrl } = extractWWWAuthenticateParams(response)
  return { scope, resourceMetadataUrl }
}

/** Left alone, a request whose reply stream ends early would wait for its whole time limit. */
class StreamableTransport extends StreamableHTTPClientTransport {
  override send(...[message, options]: Parameters<StreamableHTTPClientTransport['send']>): Promise<void> {
    if (!isJSONRPCRequest(message)) return super.send(message, options)
    // After a reply the client has forgotten the id, and drops this.
    const error = { code: -32000, message: 'Connection closed', data: REPLY_LOST }
    const onRequestStreamEnd = () => this.onmessage?.({ jsonrpc: '2.0', id: message.id, error })
    return super.send(message, { ...options, onRequestStreamEnd })
  }
}
