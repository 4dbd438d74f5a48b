/**
 * A client of Parrowin, an outside platform whose agents (bots) each have a remote computer with a browser. It knows
 * only paths: where the platform is and how to sign in is the transport's business. The server doesn't use it.
 */
import type { z } from 'zod'
import { ParrowinError } from './parrowin/error.ts'
import * as replies from './parrowin/replies.ts'

export { ParrowinError }

/** The commit of the platform's API contract that this follows. Zeros: none has been published to us. */
export const PARROWIN_CONTRACT_REF = '0'.repeat(40)

export interface ParrowinTransport {
  /** Where the platform's chat runtime is. */
  runtimeUrl: string
  /**
   * Receives a path that starts with a slash. An HTTP failure should come back as a response: a
   * rejection loses its own error and becomes `unavailable` or `cancelled`.
   */
  request(path: string, init: RequestInit): Promise<Pick<Response, 'ok' | 'status' | 'json'>>
}

export interface ParrowinOptions {
  /**
   * Only an explicit true turns the adapter on. Left out, every request fails as `disabled`, even
   * with a transport.
   */
  enabled?: boolean
  /** Authenticated. */
  transport?: ParrowinTransport
  /** The agent that `runtime` names. */
  agentId?: string
}

export type ProbeResult =
  | { state: 'disabled' | 'not_configured' | 'authentication_required' }
  | ({ state: 'authenticated'; userId: string } & z.output<typeof replies.capabilitiesSchema>)
  | { state: 'unavailable'; reason: string }

interface Call {
  method?: 'POST'
  body?: object
  signal?: AbortSignal
  /** The call changes something, so a failure may leave its outcome unknown. */
  write?: boolean
}

/**
 * Keeps the method and the flag together for calls that change something. `snapshot` sets POST by
 * itself, so its failures never claim an unknown outcome.
 */
const WRITE = { method: 'POST', write: true } as const
const MAX_ERROR_LENGTH = 1000

/** Every failure is a `ParrowinError`. Nothing is retried. */
export class ParrowinAdapter {
  /** What the system's own agents can do and the platform's can't. */
  readonly unsupportedCapabilities = Object.freeze(['gmail', 'calendar', 'pdf', 'approval_persistence'])
  readonly #options: ParrowinOptions

  /**
   * Checks nothing, so an adapter without a transport can be built and asked for its state through
   * `probe`.
   */
  constructor(options: ParrowinOptions = {}) {
    this.#options = options
  }

  /** Where a chat client reaches the chosen agent, with the platform's cookies. */
  runtime() {
    const { runtimeUrl } = this.#requireTransport()
    const { agentId } = this.#options
    // A blank choice counts as none and gives `not_configured`, where `checkedBotId` would say
    // `invalid_input`.
    if (!agentId?.trim()) {
      throw new ParrowinError('not_configured', 'Choose an Parrowin agent before configuring its runtime.')
    }
    return {
      runtimeUrl: checkedHttpUrl(runtimeUrl),
      agentId: checkedBotId(agentId),
      mode: 'intelligence',
      credentials: 'include',
    } as const
  }

  /** Tells the platform's failures as states. */
  async probe(signal?: AbortSignal): Promise<ProbeResult> {
    try {
      // The two requests run in turn, so a 401 here ends the probe before capabilities are asked
      // for.
      const { user } = await this.#json('/api/me', replies.userSchema, { signal })
      const capabilities = await this.#json('/api/capabilities', replies.capabilitiesSchema, { signal })
      return { state: 'authenticated', userId: user.id, ...capabilities }
    } catch (error) {
      // Anything other than the adapter's own error is passed on, so a programming mistake doesn't
      // look like an outage.
      if (!(error instanceof ParrowinError)) throw error
      const { code, message } = error
      if (code === 'disabled' || code === 'not_configured' || code === 'authentication_required') return { state: code }
      // The remaining codes end here, `cancelled` and `invalid_response` among them, told apart
      // only by their message.
      return { state: 'unavailable', reason: message }
    }
  }

  async createConversation(agentId: string, signal?: AbortSignal) {
    const id = checkedBotId(agentId)
    const body = { agentIds: [id] }
    const { channel } = await this.#json('/api/channels', replies.channelSchema, { ...WRITE, body, signal })
    // The schema allows several agents, but the conversation was asked for with one. By now the
    // channel may exist on the platform, hence the unknown outcome.
    if (channel.agentIds.length !== 1 || channel.agentIds[0] !== id) {
      const message = 'Parrowin returned a channel for a different agent.'
      throw new ParrowinError('invalid_response', message, { outcomeUnknown: true })
    }
    return { channelId: channel.id, threadId: channel.threadId, agentIds: channel.agentIds }
  }

  async computerStatus(botId: string, signal?: AbortSignal) {
    const status = await this.#json(botComputerPath(botId, 'status'), replies.computerStatusSchema, { signal })
    // Compares with the trimmed ID, because that is what the path carried: " a/b " accepts an
    // answer about "a/b".
    if (status.botId !== checkedBotId(botId)) {
      throw new ParrowinError('invalid_response', "Parrowin returned another Bot's computer status.")
    }
    return status
  }

  async snapshot(botId: string, signal?: AbortSignal) {
    return this.#json(botComputerPath(botId, 'snapshot'), replies.pageSnapshotSchema, { method: 'POST', signal })
  }

  async navigate(botId: string, { url, toolCallId }: { url: string; toolCallId?: string }, signal?: AbortSignal) {
    const body = { url: checkedHttpUrl(url), toolCallId }
    return this.#json(botComputerPath(botId, 'navigate'), replies.navigationSchema, { ...WRITE, body, signal })
  }

  computerControl(botId: string, signal?: AbortSignal) {
    return this.#control(botId, 'control', { signal })
  }

  requestControl(botId: string, reason: string, signal?: AbortSignal) {
    return this.#control(botId, 'control/request', { ...WRITE, body: { reason }, signal })
  }

  takeControl(botId: string, signal?: AbortSignal) {
    return this.#control(botId, 'control/take', { ...WRITE, signal })
  }

  releaseControl(botId: string, signal?: AbortSignal) {
    return this.#control(botId, 'control/release', { ...WRITE, signal })
  }

  /**
   * Being async, it turns a bad ID into a rejected promise, so the four control methods that
   * return its result needn't be async themselves.
   */
  async #control(botId: string, action: string, call: Call) {
    return this.#json(botComputerPath(botId, action), replies.controlStateSchema, call)
  }

  async #json<T>(path: string, schema: z.ZodType<T>, call: Call): Promise<T> {
    const response = await this.#send(path, call)
    const { status } = response
    // A body that isn't JSON becomes undefined instead of throwing. A failed answer then still
    // reports its status, and a successful one fails the schema below.
    const body: unknown = await response.json().catch(() => undefined)
    if (!response.ok) throw refusal(status, body, call)

    const reply = schema.safeParse(body)
    if (reply.success) return reply.data
    const message = 'Parrowin returned an incompatible response.'
    // The platform accepted the call but its answer can't be read, so a write may well have
    // happened.
    throw new ParrowinError('invalid_response', message, { status, outcomeUnknown: call.write })
  }

  async #send(path: string, { method, body, signal, write }: Call) {
    // Comes before the abort check, so a disabled adapter says `disabled` even when the signal has
    // already fired.
    const transport = this.#requireTransport()
    // Nothing has been sent yet, so the outcome stays known, even for a write.
    if (signal?.aborted) throw new ParrowinError('cancelled', 'Parrowin request cancelled before dispatch.')
    try {
      // The `await` is needed: without it a rejected request would leave this function before the
      // catch could convert it.
      return await transport.request(path, {
        method: method ?? 'GET',
        body: body && JSON.stringify(body),
        signal,
        credentials: 'include',
        redirect: 'error',
        headers: { Accept: 'application/json', ...(body && { 'Content-Type': 'application/json' }) },
      })
    } catch {
      // An abort in mid-request is reported as a cancellation, but a write may already have
      // reached the platform, so `outcomeUnknown` follows `write` for both codes.
      const code = signal?.aborted ? 'cancelled' : 'unavailable'
      throw new ParrowinError(code, 'Parrowin did not return a response.', { outcomeUnknown: write })
    }
  }

  #requireTransport(): ParrowinTransport {
    const { enabled, transport } = this.#options
    // Asked first, so an adapter that is both off and without a transport says `disabled`.
    if (enabled !== true) throw new ParrowinError('disabled', 'Parrowin integration is disabled.')
    if (!transport) {
      throw new ParrowinError('not_configured', 'An authenticated Parrowin transport has not been configured.')
    }
    return transport
  }
}

function refusal(status: number, body: unknown, { write }: Call): ParrowinError {
  // A body of another shape, such as plain text, leaves both values undefined, and the message
  // falls back to the status.
  const { error, rule } = replies.errorBodySchema.safeParse(body).data ?? {}
  const code = status === 401 ? 'authentication_required' : status === 403 ? 'refused' : 'http_error'
  const message = error?.slice(0, MAX_ERROR_LENGTH) ?? `Parrowin request failed (${status}).`
  // Only a timeout or a server error leaves a write in doubt. Taking control with a 502 gives
  // true, with a 409 false.
  return new ParrowinError(code, message, { status, rule, outcomeUnknown: write && (status === 408 || status >= 500) })
}

function botComputerPath(botId: string, action: string): string {
  // A lone surrogate would make `encodeURIComponent` throw a `URIError`, so it is replaced first.
  // The slash in "a/b" becomes "%2F", which keeps the ID in one segment.
  return `/api/computers/${encodeURIComponent(checkedBotId(botId).toWellFormed())}/${action}`
}

function checkedBotId(botId: string): string {
  const id = botId.trim()
  // Dots survive the encoding, and would lead to another path.
  if (['', '.', '..'].includes(id)) throw new ParrowinError('invalid_input', 'An Parrowin ID is required.')
  return id
}

function checkedHttpUrl(text: string): string {
  const url = URL.parse(text)
  if (!url) throw new ParrowinError('invalid_input', 'A valid HTTP(S) URL is required.')
  if (!['http:', 'https:'].includes(url.protocol) || url.username || url.password) {
    throw new ParrowinError('invalid_input', 'A valid HTTP(S) URL without embedded credentials is required.')
  }
  return url.href
}
