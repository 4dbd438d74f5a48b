/**
 * The sign-in of one server at one address, as the MCP library wants to read and write it. The library speaks the
 * protocol; this keeps what it hands over, in one secret, and asks for a new sign-in whenever it can't go on.
 */
import {
  auth,
  type OAuthClientMetadata,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
  type StoredOAuthClientInformation,
  type StoredOAuthTokens,
  UnauthorizedError,
} from '@modelcontextprotocol/client'
import { redactText, rememberSecret } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head, messageOf } from '#core/util/text.ts'
import { limited } from '../hub/http.ts'
import type { Challenge, ServerAccess } from '../hub/types.ts'

export interface McpOAuthState {
  url: string
  /** The callback address that `client` was registered with. */
  redirect?: string
  client?: StoredOAuthClientInformation
  tokens?: StoredOAuthTokens & AccountNames
  discovery?: OAuthDiscoveryState
}

/** Some servers add these to their tokens. */
interface AccountNames {
  workspace_name?: unknown
  account_name?: unknown
}

/** A sign-in in the user's browser, from its start to its end. */
export interface McpOAuthFlow {
  state: string
  challenge: Challenge
  /** Aborted when the flow ends. */
  signal: AbortSignal
  end(): void
  /** A callback has taken the flow. */
  claimed?: boolean
  /** The tokens are there; the server is being connected with them. */
  ready?: boolean
  /** The page that the user has to open. */
  url?: string
  verifier?: string
}

interface ProviderOptions {
  saved: McpOAuthState
  persist(state: McpOAuthState): Promise<void>
  /** The product's own web page. */
  clientUri: string
}

const REQUEST_TIMEOUT_MS = 15_000
const MAX_ACCOUNT_CHARS = 200
const EXPIRED = '登录已经过期，请重新连接。'
const ALREADY_WAITING = '正在等待这次登录完成，请继续已打开的登录页。'

export class McpOAuthProvider implements OAuthClientProvider, ServerAccess {
  flow: McpOAuthFlow | undefined
  /** Why the last sign-in failed. */
  error: string | undefined

  readonly #options: ProviderOptions
  readonly #writes = new SerialQueues()
  #saved: McpOAuthState
  #answeredNames: AccountNames = {}
  #renewal: Promise<void> | undefined
  #disposed = false

  constructor(options: ProviderOptions) {
    this.#options = options
    this.#saved = options.saved
    rememberSecretsOf(options.saved)
  }

  get account(): string | undefined {
    const { workspace_name, account_name } = this.tokens() ?? {}
    const name = workspace_name ?? account_name
    return typeof name === 'string' ? head(name, MAX_ACCOUNT_CHARS) : undefined
  }

  /** One step of the protocol. `false`: the user has to open the flow's `url` first. */
  async authorize(
    challenge: Challenge,
    { code, iss, signal }: { code?: string; iss?: string; signal?: AbortSignal } = {},
  ): Promise<boolean> {
    const fetchFn = (url: string | URL, init?: RequestInit) => this.#fetch(url, init, signal)
    const outcome = await auth(this, {
      ...challenge,
      serverUrl: this.#saved.url,
      authorizationCode: code,
      iss,
      fetchFn,
    })
    this.checkActive()
    signal?.throwIfAborted()
    return outcome === 'AUTHORIZED'
  }

  /** Whether the service registers no clients. Known once `authorize` has looked, also when that has failed since. */
  get takesNoClients(): boolean {
    const { discovery } = this.#saved
    return discovery !== undefined && !discovery.authorizationServerMetadata?.registration_endpoint
  }

  token(): string | undefined {
    return this.tokens()?.access_token
  }

  /** Calls side by side share one refresh: a refresh token may be good only once, and a refused one signs the user out. */
  async renew(refused: string | undefined, challenge: Challenge): Promise<void> {
    const current = this.token()
    if (!this.#renewal && current !== undefined && current !== refused) return
    this.#renewal ??= this.#refresh(challenge).finally(() => {
      this.#renewal = undefined
    })
    await this.#renewal
  }

  async #refresh(challenge: Challenge): Promise<void> {
    // The library would make a sign-in address of its own for the open flow.
    if (this.flow && !this.flow.ready) throw new UnauthorizedError(ALREADY_WAITING)
    const renewed = await this.authorize(challenge).catch((error: unknown) => {
      throw new UnauthorizedError(redactText(messageOf(error)))
    })
    if (!renewed) throw new UnauthorizedError()
  }

  /** The registration names the old address, so it goes. */
  changeRedirect(redirect: string): Promise<void> {
    return this.#save({ redirect, ...(redirect !== this.#saved.redirect && { client: undefined }) })
  }

  checkActive(): void {
    if (this.#disposed) throw new UnauthorizedError('这个连接已断开，原来的登录已失效。')
  }

  /** From now on it knows nothing and saves nothing. With `forget` only the address stays in the secret. */
  async dispose(forget: boolean): Promise<void> {
    this.#disposed = true
    this.#saved = { url: this.#saved.url }
    await this.#writes.idle()
    if (forget) await this.#options.persist(this.#saved)
  }

  // The rest of the public members are the library's interface.

  get redirectUrl(): string | undefined {
    return this.#saved.redirect
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      client_name: '墨萤同学',
      client_uri: this.#options.clientUri,
      redirect_uris: this.redirectUrl ? [this.redirectUrl] : [],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      application_type: 'native',
    }
  }

  state(): string {
    return this.#startingFlow('请在连接卡片里重新登录。').state
  }

  clientInformation() {
    return this.#saved.client
  }

  saveClientInformation(client: StoredOAuthClientInformation): Promise<void> {
    return this.#save({ client })
  }

  tokens() {
    return this.#saved.tokens
  }

  saveTokens(tokens: StoredOAuthTokens): Promise<void> {
    const refresh_token = tokens.refresh_token ?? this.#saved.tokens?.refresh_token
    return this.#save({ tokens: { ...tokens, ...this.#answeredNames, refresh_token } })
  }

  redirectToAuthorization(address: URL): void {
    this.checkActive()
    if (!this.flow) throw new UnauthorizedError('需要重新登录，请点击连接卡片。')
    this.flow.url = address.href
  }

  saveCodeVerifier(verifier: string): void {
    this.checkActive()
    this.#startingFlow(EXPIRED).verifier = verifier
  }

  codeVerifier(): string {
    if (!this.flow?.verifier) throw new UnauthorizedError(EXPIRED)
    return this.flow.verifier
  }

  discoveryState() {
    return this.#saved.discovery
  }

  saveDiscoveryState(discovery: OAuthDiscoveryState): Promise<void> {
    return this.#save({ discovery })
  }

  invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'discovery' | 'verifier'): Promise<void> {
    if (this.flow && (scope === 'all' || scope === 'verifier')) this.flow.verifier = undefined
    const dropped = ['client', 'tokens', 'discovery'].filter((member) => scope === 'all' || scope === member)
    return this.#save(Object.fromEntries(dropped.map((member) => [member, undefined])))
  }

  #startingFlow(whenNone: string): McpOAuthFlow {
    if (!this.flow) throw new UnauthorizedError(whenNone)
    if (this.flow.url) throw new UnauthorizedError(ALREADY_WAITING)
    return this.flow
  }

  async #save(change: Partial<McpOAuthState>): Promise<void> {
    this.checkActive()
    const state = { ...this.#saved, ...change }
    this.#saved = state
    rememberSecretsOf(state)
    await this.#writes.run('state', async () => {
      this.checkActive()
      await this.#options.persist(state)
    })
  }

  /** Sends a request, and reads the account's name off a token answer: the library drops what it doesn't know. */
  async #fetch(url: string | URL, init: RequestInit | undefined, signal: AbortSignal | undefined): Promise<Response> {
    const signals = [init?.signal, signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)].flatMap((one) => one ?? [])
    const response = limited(await fetch(url, { ...init, signal: AbortSignal.any(signals) }))
    const grant = init?.body instanceof URLSearchParams && init.body.get('grant_type')
    if (grant && response.ok) {
      const answer = await response.clone().json()
      const known = grant === 'refresh_token' && this.#saved.tokens
      const { workspace_name, account_name } = { ...known, ...(isRecord(answer) && answer) }
      this.#answeredNames = { workspace_name, account_name }
    }
    return response
  }
}

function rememberSecretsOf({ tokens, client }: McpOAuthState): void {
  for (const secret of [tokens?.access_token, tokens?.refresh_token, client?.client_secret]) rememberSecret(secret)
}
