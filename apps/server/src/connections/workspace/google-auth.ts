/**
 * One Google account for each owner: the sign-in (authorization code with PKCE), fresh tokens, and the sign-out.
 *
 * Two values on the credentials record keep racing changes apart. Starting a sign-in and signing out draw a new
 * `generation`, and a sign-in finishes only under its own. A refresh writes only while the `connectionId` is its own.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { GMAIL, GoogleApiError } from '@assistant/integrations/google'
import { decryptSecret, encryptSecret } from '@assistant/integrations/vault'
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { rememberSecret } from '#core/log/index.ts'
import { discardBody } from '#core/util/response.ts'
import { SingleFlights } from '#core/util/single-flight.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

interface GoogleTokens {
  /** An id that is new with every successful sign-in. Whatever is prepared for an account is bound to it. */
  connectionId: string
  accessToken: string
  refreshToken?: string
  expiresAt: number
  scopes: string[]
  account: string
}

/** After a sign-out the record holds real nulls: an `undefined` in a patch would keep the tokens. */
interface CredentialRecord {
  id: string
  generation: string
  connectionId: string | null
  /** The `GoogleTokens`, encrypted. */
  secret: string | null
}

/** A sign-in that was begun, under its `state`, which is all that the browser brings back. */
interface PendingSignIn {
  id: string
  owner: string
  expiresAt: number
  verifier: string
  scopes: string[]
  generation: string
}

type AuthStore = Pick<Store, 'get' | 'put' | 'take' | 'insertIfAbsent' | 'compareAndSwap' | 'updateCredential'>
type AuthConfig = Pick<ServerConfig, 'googleClientId' | 'googleClientSecret' | 'googleRedirectUri' | 'encryptionKey'>

const scope = (name: string) => `https://www.googleapis.com/auth/${name}`
const READ_SCOPES = ['gmail.readonly', 'calendar.events.readonly', 'calendar.calendarlist.readonly'].map(scope)
export const WRITE_SCOPES = { mail: scope('gmail.send'), calendar: scope('calendar.events') }

const CONSENT_PAGE = 'https://accounts.google.com/o/oauth2/v2/auth'
const OAUTH = 'https://oauth2.googleapis.com'
const CREDENTIALS: Kind<CredentialRecord> = 'credentials'
const GOOGLE = 'google'
const SIGN_INS: Kind<PendingSignIn> = 'oauth'
const SIGN_IN_TIME_MS = 600_000
const EXPIRY_MARGIN_MS = 60_000
/** Google's tokens live no longer than this. One that seems to was got while the clock was ahead. */
const MAX_LIFE_MS = 3_600_000
const TIMEOUT_MS = 15_000

const tokenResponseSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().optional(),
  expires_in: z.number(),
  scope: z.string().optional(),
})
const profileSchema = z.object({ emailAddress: z.email() })
const texts = zhCN.server

export class GoogleAuth {
  readonly #store: AuthStore
  readonly #config: AuthConfig
  readonly #refreshing = new SingleFlights<string>()

  constructor(store: AuthStore, config: AuthConfig) {
    this.#store = store
    this.#config = config
  }

  #configured(): boolean {
    const { googleClientId, googleClientSecret, encryptionKey } = this.#config
    return Boolean(googleClientId && googleClientSecret && encryptionKey)
  }

  /** `undefined` while no account is connected. Fails when the stored secret doesn't decrypt. */
  async tokens(owner: string): Promise<GoogleTokens | undefined> {
    return this.#decodeTokens(await this.#record(owner))
  }

  /** Yields the consent page. The present account goes on working meanwhile; an earlier sign-in can't finish. */
  async connect(owner: string, write: boolean): Promise<{ url: string }> {
    if (!this.#configured()) throw new AppError(texts.googleNotConfigured, 503)
    const state = randomBytes(32).toString('base64url')
    const verifier = randomBytes(48).toString('base64url')
    const { generation, previous } = await this.#rotateGeneration(owner)

    const granted = this.#decodeTokens(previous)?.scopes ?? []
    const scopes = [...new Set([...READ_SCOPES, ...granted, ...(write ? Object.values(WRITE_SCOPES) : [])])]
    const expiresAt = Date.now() + SIGN_IN_TIME_MS
    await this.#store.put('system', SIGN_INS, {
      id: state,
      owner,
      expiresAt,
      verifier,
      scopes,
      generation,
    })

    const query = new URLSearchParams({
      client_id: this.#client.client_id,
      redirect_uri: this.#config.googleRedirectUri,
      response_type: 'code',
      scope: scopes.join(' '),
      state,
      access_type: 'offline',
      prompt: 'consent',
      include_granted_scopes: 'true',
      code_challenge_method: 'S256',
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    })
    return { url: `${CONSENT_PAGE}?${query}` }
  }

  /** A `state` counts once, also when this fails. A failure leaves the previous account connected. */
  async callback(state: string, code: string): Promise<void> {
    const signIn = await this.#store.take('system', SIGN_INS, state)
    if (!signIn || signIn.expiresAt < Date.now()) throw new AppError(texts.googleSignInExpired)
    const { owner, generation } = signIn
    if (!generation || (await this.#record(owner))?.generation !== generation) {
      throw new AppError(texts.googleChanged, 409)
    }

    const exchange = {
      redirect_uri: this.#config.googleRedirectUri,
      grant_type: 'authorization_code',
      code,
      code_verifier: signIn.verifier,
    }
    const grant = await this.#requestTokens(exchange, () => new AppError(texts.googleSignInFailed, 502))
    const account = await accountOf(grant.accessToken)
    const previous = await this.tokens(owner)

    await this.#save(owner, generation, {
      connectionId: randomUUID(),
      accessToken: grant.accessToken,
      refreshToken: grant.refreshToken || (previous?.account === account ? previous.refreshToken : undefined),
      expiresAt: grant.expiresAt,
      scopes: grant.scopes ?? signIn.scopes,
      account,
    })
  }

  /** A token that isn't about to expire. With a `connectionId`, never that of another connection. */
  async accessToken(owner: string, connectionId?: string): Promise<string> {
    const tokens = await this.tokens(owner)
    if (!tokens) throw disconnected()
    if (connectionId !== undefined && connectionId !== tokens.connectionId) throw accountChanged()
    const left = tokens.expiresAt - Date.now()
    if (left > EXPIRY_MARGIN_MS && left <= MAX_LIFE_MS + EXPIRY_MARGIN_MS) return tokens.accessToken
    return this.#refreshing.run(`${owner}:${tokens.connectionId}`, () => this.#refresh(owner, tokens))
  }

  /** The account is forgotten first, so the owner is signed out also when revoking the grant fails. */
  async disconnect(owner: string): Promise<void> {
    const { previous } = await this.#rotateGeneration(owner, { connectionId: null, secret: null })
    const tokens = this.#decodeTokens(previous)
    if (!tokens) return
    if (!(await revoke(tokens.refreshToken ?? tokens.accessToken))) throw new AppError(texts.googleRevokeFailed, 502)
  }

  async #refresh(owner: string, tokens: GoogleTokens): Promise<string> {
    const { refreshToken, connectionId } = tokens
    if (!refreshToken) throw sessionExpired()
    const grant = { grant_type: 'refresh_token', refresh_token: refreshToken }
    const { accessToken, expiresAt } = await this.#requestTokens(grant, refreshRefused)
    const secret = this.#encodeTokens({ ...tokens, accessToken, expiresAt })
    if (!(await this.#store.updateCredential(owner, connectionId, secret))) {
      throw new AppError(texts.googleChangedDuringRefresh, 409)
    }
    return accessToken
  }

  async #requestTokens(grant: Record<string, string>, refused: (response: Response) => Error) {
    const response = await postForm('token', { ...this.#client, ...grant })
    if (!response.ok) {
      await discardBody(response)
      throw refused(response)
    }
    const reply = tokenResponseSchema.parse(await response.json())
    return remembered({
      accessToken: reply.access_token,
      refreshToken: reply.refresh_token,
      expiresAt: Date.now() + reply.expires_in * 1000,
      scopes: reply.scope?.split(' '),
    })
  }

  async #save(owner: string, generation: string, tokens: GoogleTokens): Promise<void> {
    const change = { generation: randomUUID(), connectionId: tokens.connectionId, secret: this.#encodeTokens(tokens) }
    if (!(await this.#store.compareAndSwap(owner, CREDENTIALS, GOOGLE, { generation }, change))) {
      throw new AppError(texts.googleChanged, 409)
    }
  }

  /** Tries until it wins, so `previous` is exactly what it has replaced. */
  async #rotateGeneration(owner: string, change: Partial<CredentialRecord> = {}) {
    const generation = randomUUID()
    for (;;) {
      const previous = await this.#record(owner)
      const won = previous
        ? await this.#store.compareAndSwap(owner, CREDENTIALS, GOOGLE, previous, {
            ...change,
            generation,
          })
        : await this.#store.insertIfAbsent(owner, CREDENTIALS, {
            id: GOOGLE,
            generation,
            connectionId: null,
            secret: null,
          })
      if (won) return { generation, previous }
    }
  }

  #record(owner: string): Promise<CredentialRecord | undefined> {
    return this.#store.get(owner, CREDENTIALS, GOOGLE)
  }

  #encodeTokens(tokens: GoogleTokens): string {
    return encryptSecret(JSON.stringify(tokens), this.#key)
  }

  #decodeTokens(record: CredentialRecord | undefined): GoogleTokens | undefined {
    return record?.secret ? remembered<GoogleTokens>(JSON.parse(decryptSecret(record.secret, this.#key))) : undefined
  }

  get #key(): string {
    if (!this.#config.encryptionKey) throw new AppError(texts.noEncryptionKey, 503)
    return this.#config.encryptionKey
  }

  get #client() {
    return { client_id: this.#config.googleClientId ?? '', client_secret: this.#config.googleClientSecret ?? '' }
  }
}

export function disconnected(): AppError {
  return new AppError(zhCN.google.disconnected, 409)
}

export function accountChanged(): AppError {
  return new AppError(texts.googleAccountChanged, 409)
}

function sessionExpired(): AppError {
  return new AppError(texts.googleSessionExpired, 401)
}

/** When Google is only busy or down, a new sign-in would mend nothing and would void every waiting action. */
function refreshRefused({ status, statusText }: Response): Error {
  const passing = status === 408 || status === 429 || status >= 500
  return passing ? new GoogleApiError(status, statusText || 'Request failed') : sessionExpired()
}

/** Has the log leave the tokens out from now on. */
function remembered<Tokens extends Pick<GoogleTokens, 'accessToken' | 'refreshToken'>>(tokens: Tokens): Tokens {
  rememberSecret(tokens.accessToken)
  rememberSecret(tokens.refreshToken)
  return tokens
}

async function accountOf(accessToken: string): Promise<string> {
  const response = await ask(`${GMAIL}/profile`, { headers: { Authorization: `Bearer ${accessToken}` } })
  if (response.ok) return profileSchema.parse(await response.json()).emailAddress
  await discardBody(response)
  throw new AppError(texts.googleNoGmailRead, 403)
}

/** Whether the grant is gone. 400 is Google's answer to a token that it no longer knows. */
async function revoke(token: string): Promise<boolean> {
  const response = await postForm('revoke', { token }).catch(() => undefined)
  if (!response) return false
  await discardBody(response)
  return response.ok || response.status === 400
}

function postForm(endpoint: 'token' | 'revoke', form: Record<string, string>): Promise<Response> {
  return ask(`${OAUTH}/${endpoint}`, { method: 'POST', body: new URLSearchParams(form) })
}

function ask(url: string, init: RequestInit): Promise<Response> {
  return fetch(url, { ...init, redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) })
}
