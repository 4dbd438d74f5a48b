/** Talking to the model gateway (Vorlix, 鹭桥 to users): one OpenAI-compatible endpoint, and a portal beside it. */
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import { sha256Hex } from '#core/util/hash.ts'

export type Gateway = Pick<ServerConfig, 'vorlixOrigin' | 'vorlixApp'>

export const VORLIX_MODEL = 'deepseek-v4.1-flash-1017'

/** What the gateway may ask the user to do when it refuses a key. */
const RECOVERY_TEXTS = {
  top_up_balance: 'Vorlix 余额不足，请到「模型设置 → 鹭桥」充值后重试。',
  reauthorize_api_key: '鹭桥授权已失效，请到「模型设置 → 鹭桥」重新连接。',
  api_key_quota: '鹭桥密钥额度已用完，请等待额度刷新，或到「模型设置 → 鹭桥」重新授权。',
}

export type RecoveryAction = keyof typeof RECOVERY_TEXTS

const PORTAL_TIMEOUT_MS = 15_000
const BALANCE_UNITS = 1_000_000
const MAX_RECOVERIES = 200

const keyAnswer = z.object({ key: z.string().trim().min(1).max(8192) })
const balanceAnswer = z.object({ balance: z.object({ balance: z.number() }) })

/** What the gateway last asked for, by the digest of the key, oldest first. */
const recoveries = new Map<string, RecoveryAction>()

/**
 * How every request with a gateway key is sent: to the gateway's model endpoint only, and never on to where a redirect
 * points. A refusal that the user can mend comes back as an OpenAI-style error that says how.
 */
export function vorlixFetch({ vorlixOrigin, vorlixApp }: Gateway, apiKey: string, sessionId?: string): typeof fetch {
  return async (target, init) => {
    const request = target instanceof Request ? target : undefined
    const url = URL.parse(request?.url ?? String(target))
    if (url?.origin !== vorlixOrigin || !url.pathname.startsWith('/gateway/'))
      throw new Error('鹭桥模型请求地址不正确。')

    const headers = new Headers(request?.headers)
    for (const [name, value] of new Headers(init?.headers)) headers.set(name, value)
    headers.set('X-App-URL', vorlixApp)
    if (sessionId) headers.set('X-Session-ID', sha256Hex(sessionId))

    const response = await fetch(target, { ...init, headers, redirect: 'error' })
    if (response.ok) forgetRecovery(apiKey)
    const action = !response.ok && recordRecovery(apiKey, response)
    return action ? explained(response, action) : response
  }
}

async function explained(refusal: Response, type: RecoveryAction): Promise<Response> {
  await refusal.body?.cancel()
  const headers = new Headers(refusal.headers)
  headers.delete('content-length')
  headers.delete('content-encoding')
  headers.set('content-type', 'application/json')
  return Response.json({ error: { message: RECOVERY_TEXTS[type], type } }, { status: refusal.status, headers })
}

/** What the gateway last asked for about this key, unless a model request has worked since. */
export function recoveryFor(apiKey: string): RecoveryAction | undefined {
  return recoveries.get(sha256Hex(apiKey))
}

export function forgetRecovery(apiKey: string): void {
  recoveries.delete(sha256Hex(apiKey))
}

function recordRecovery(apiKey: string, response: Response): RecoveryAction | undefined {
  const action = response.headers.get('Vorlix-Recovery-Action') ?? ''
  if (!isRecoveryAction(action)) return undefined
  recoveries.set(sha256Hex(apiKey), action)
  const [oldest] = recoveries.keys()
  if (oldest && recoveries.size > MAX_RECOVERIES) recoveries.delete(oldest)
  return action
}

function isRecoveryAction(text: string): text is RecoveryAction {
  return Object.hasOwn(RECOVERY_TEXTS, text)
}

/** The key that a sign-in's code stands for. */
export async function exchangeCode(
  gateway: Gateway,
  code: string,
  verifier: string,
  signal: AbortSignal,
): Promise<string> {
  const response = await portal(gateway, 'auth/keys', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code, code_verifier: verifier, code_challenge_method: 'S256' }),
    signal,
  })
  return keyAnswer.parse(await jsonOf(response)).key
}

export async function readBalance(gateway: Gateway, apiKey: string): Promise<number> {
  const response = await portal(gateway, 'user/balance', { headers: { authorization: `Bearer ${apiKey}` } })
  recordRecovery(apiKey, response)
  return balanceAnswer.parse(await jsonOf(response)).balance.balance / BALANCE_UNITS
}

function portal({ vorlixOrigin }: Gateway, path: string, init: RequestInit): Promise<Response> {
  const signal = AbortSignal.any([AbortSignal.timeout(PORTAL_TIMEOUT_MS), ...(init.signal ? [init.signal] : [])])
  return fetch(`${vorlixOrigin}/portal/api/v1/${path}`, { ...init, signal, redirect: 'error' })
}

async function jsonOf(response: Response): Promise<unknown> {
  if (response.ok) return response.json()
  await response.body?.cancel()
  throw new Error(`The gateway answered ${response.status}`)
}
