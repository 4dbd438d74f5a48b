/**
 * One sign-in to the gateway in the user's browser. The gateway passes no `state` on: the random path of the callback,
 * the exact `Host` and the PKCE verifier tie a callback to its flow.
 */
import { createHash, randomBytes } from 'node:crypto'
import { rememberSecret } from '#core/log/index.ts'
import { sameSecret } from '#core/util/hash.ts'
import { type CallbackReply, type CallbackRequest, listenForCallback, resultPage } from '../callback.ts'
import { exchangeCode, type Gateway } from './protocol.ts'

interface SignInOptions {
  gateway: Gateway
  lifetimeMs: number
  /** Makes the key the one in use, unless the flow ends first: then it fails, and leaves things as they were. */
  keep(key: string, flow: VorlixFlow): Promise<void>
  /** The flow has ended by itself, without a key. */
  failed(reason: string): void
}

export interface VorlixFlow {
  readonly authorizationUrl: string
  readonly expiresAt: number
  isOpen(): boolean
  end(): void
}

const MAX_CODE_LENGTH = 8192
const SUCCESS_PAGE = resultPage(200, '鹭桥已连接', '请返回墨萤继续使用。')
const FAILURE_PAGE = resultPage(400, '连接未完成', '请返回墨萤重新连接。原有模型配置已保留。')

export async function beginSignIn({ gateway, lifetimeMs, keep, failed }: SignInOptions): Promise<VorlixFlow> {
  const verifier = randomBytes(48).toString('base64url')
  const path = `/callback/${randomBytes(24).toString('base64url')}`
  const ended = new AbortController()
  let claimed = false

  const listener = await listenForCallback(answer)
  const query = new URLSearchParams({
    callback_url: `http://${listener.host}${path}`,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    app_url: gateway.vorlixApp,
    key_name: '墨萤同学',
  })
  const expiry = setTimeout(fail, lifetimeMs, '鹭桥连接已超时，可重新连接。原有模型配置已保留。').unref()
  const flow: VorlixFlow = {
    authorizationUrl: `${gateway.vorlixOrigin}/auth?${query}`,
    expiresAt: Date.now() + lifetimeMs,
    // The timer stands still while the computer sleeps.
    isOpen: () => !ended.signal.aborted && Date.now() < flow.expiresAt,
    end() {
      clearTimeout(expiry)
      ended.abort()
      listener.close()
    },
  }
  return flow

  async function answer({ method, host, url }: CallbackRequest): Promise<CallbackReply> {
    if (!url) return { status: 400 }
    if (method !== 'GET' || !sameSecret(url.pathname, path) || claimed || !flow.isOpen()) return { status: 404 }
    if (host !== listener.host) return { status: 400 }
    const [code, ...more] = url.searchParams.getAll('code')
    if (!code || more.length > 0 || code.length > MAX_CODE_LENGTH)
      return fail('鹭桥连接未完成，可重新连接。原有模型配置已保留。')

    claimed = true
    try {
      const key = await exchangeCode(gateway, code, verifier, ended.signal)
      rememberSecret(key)
      await keep(key, flow)
      flow.end()
      return SUCCESS_PAGE
    } catch {
      return fail('鹭桥连接未完成，请重试。原有模型配置已保留。')
    }
  }

  function fail(reason: string): CallbackReply {
    if (!ended.signal.aborted) failed(reason)
    flow.end()
    return FAILURE_PAGE
  }
}
