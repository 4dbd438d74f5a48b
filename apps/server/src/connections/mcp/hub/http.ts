import {
  type AuthProvider,
  extractWWWAuthenticateParams,
  type FetchLike,
  isJSONRPCRequest,
  SSEClientTransport,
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
    const response = await fetch(target, { ...init, headers })
    if (response.status === 401 || response.status === 403) {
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
