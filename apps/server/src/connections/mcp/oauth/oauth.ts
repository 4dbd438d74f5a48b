/** Signing in to remote MCP servers through the user's browser: at most one open sign-in for each server and address. */
import { randomBytes } from 'node:crypto'
import { isSecureAddress } from '#core/config.ts'
import { AppError } from '#core/errors.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { sameSecret, sha256Hex } from '#core/util/hash.ts'
import { type CallbackReply, type CallbackRequest, listenForCallback, resultPage } from '../../callback.ts'
import { connectionCatalog } from '../config/catalog.ts'
import { shortReason } from '../hub/server.ts'
import type { Challenge, ServerAccess } from '../hub/types.ts'
import type { McpOAuthFlow, McpOAuthProvider, McpOAuthState } from './provider.ts'

interface McpOAuthOptions {
  secrets: Pick<Secrets, 'get' | 'set'>
  owner: string
  /** The product's own web page. */
  clientUri: string
  /** Connects the server with its new tokens. When it fails, so does the sign-in. */
  completed(server: string, signal: AbortSignal): Promise<void>
  /** A sign-in has failed or expired. */
  changed(server: string): void
}

export interface SignInStatus {
  waiting: boolean
  error?: string
  account?: string
}

/** Without an address, the service has no sign-in that is open to us. */
type SignInStart = { connected: true } | { connected: false; url?: string }

const FLOW_MS = 3_600_000

export class McpOAuth {
  readonly #options: McpOAuthOptions
  readonly #providers = new Map<string, Promise<McpOAuthProvider>>()
  readonly #starts = new Map<string, Promise<SignInStart>>()

  constructor(options: McpOAuthOptions) {
    this.#options = options
  }

  /** Loaded once. A load that failed is tried again by the next call. `anew` can do without what was saved. */
  provider(server: string, url: string, { anew = false } = {}): Promise<McpOAuthProvider> {
    const key = keyOf(server, url)
    const provider =
      this.#providers.get(key) ??
      this.#load(key, url, anew).catch((error: unknown) => {
        this.#providers.delete(key)
        throw error
      })
    this.#providers.set(key, provider)
    return provider
  }

  /** The tokens to connect with. None while the user is signing in anew, or has to since they can't be read. */
  async access(server: string, url: string): Promise<ServerAccess | undefined> {
    const provider = await this.provider(server, url).catch(() => undefined)
    return provider?.tokens() && (!provider.flow || provider.flow.ready) ? provider : undefined
  }

  /**
   * Answers the page that the user has to open, unless the saved tokens will do. Nothing is opened here. When the
   * service's sign-in can't be used, this fails with 502 and the reason.
   */
  begin(server: string, url: string, challenge: Challenge = {}): Promise<SignInStart> {
    const key = keyOf(server, url)
    const start = this.#starts.get(key) ?? this.#start(server, url, challenge).finally(() => this.#starts.delete(key))
    this.#starts.set(key, start)
    return start
  }

  /** The sign-in that waits for the user. It has no address yet while it starts. */
  async waiting(server: string, url: string): Promise<{ url?: string } | undefined> {
    const flow = (await this.#providers.get(keyOf(server, url)))?.flow
    return flow && !flow.ready ? { url: flow.url } : undefined
  }

  /** How the sign-in stands at the address that was used last. */
  async status(server: string): Promise<SignInStatus> {
    const provider = (await this.#loaded(keyOf(server, ''))).at(-1)?.provider
    return { waiting: provider?.flow !== undefined, error: provider?.error, account: provider?.account }
  }

  /** Forgets the sign-ins of those addresses of the server that have been loaded. */
  async disconnect(server: string): Promise<void> {
    for (const { key, provider } of await this.#loaded(keyOf(server, ''))) {
      provider.flow?.end()
      await provider.dispose(true).finally(() => this.#providers.delete(key))
    }
  }

  async close(): Promise<void> {
    for (const { provider } of await this.#loaded('')) {
      provider.flow?.end()
      await provider.dispose(false)
    }
  }

  async #loaded(keyPrefix: string): Promise<{ key: string; provider: McpOAuthProvider }[]> {
    const loads = [...this.#providers]
      .filter(([key]) => key.startsWith(keyPrefix))
      .map(async ([key, loading]) => ({ key, provider: await loading }))
    return (await Promise.allSettled(loads)).flatMap((load) => (load.status === 'fulfilled' ? [load.value] : []))
  }

  async #load(key: string, url: string, anew: boolean): Promise<McpOAuthProvider> {
    const { secrets, owner, clientUri } = this.#options
    const name = `mcp-oauth-${sha256Hex(key).slice(0, 32)}`
    const text = await secrets.get(owner, name).catch((error) => {
      if (!anew) throw error
      return undefined
    })
    const saved: McpOAuthState = text === undefined ? { url } : JSON.parse(text)
    if (saved.url !== url) throw new Error('授权地址已变化，请重新登录。')
    const { McpOAuthProvider } = await import('./provider.ts')
    return new McpOAuthProvider({
      saved,
      clientUri,
      persist: (state) => secrets.set(owner, name, JSON.stringify(state)),
    })
  }

  async #start(server: string, url: string, challenge: Challenge): Promise<SignInStart> {
    const provider = await this.provider(server, url, { anew: true })
    provider.checkActive()
    if (provider.flow?.url) return { connected: false, url: provider.flow.url }
    provider.error = undefined

    const { flow, redirect } = await this.#openFlow(server, provider, challenge)
    try {
      await provider.changeRedirect(redirect)
      if (await provider.authorize(challenge, { signal: flow.signal })) {
        await this.#complete(server, flow)
        flow.end()
        return { connected: true }
      }
      if (!flow.url) throw new Error('服务没有返回登录地址。')
      // The page opens whatever it is given, a file or a network share too.
      if (!isSecureAddress(flow.url)) throw new Error('服务返回的登录地址不安全，没有打开。')
      if (isAnothersPage(flow.url, url)) throw new Error('服务返回的是另一个服务的登录页面，没有打开。')
      return { connected: false, url: flow.url }
    } catch (error) {
      flow.end()
      if (!flow.url && provider.takesNoClients) return { connected: false }
      throw new AppError(shortReason(error), 502)
    }
  }

  async #openFlow(server: string, provider: McpOAuthProvider, challenge: Challenge) {
    const path = `/callback/${randomBytes(16).toString('hex')}`
    const listener = await listenForCallback((request) => this.#answer(server, provider, path, request))
    const ended = new AbortController()
    const expiry = setTimeout(() => {
      flow.end()
      this.#failed(server, provider, '登录已过期，请重新连接。')
    }, FLOW_MS).unref()

    const flow: McpOAuthFlow = {
      state: randomBytes(32).toString('base64url'),
      challenge,
      signal: ended.signal,
      end() {
        clearTimeout(expiry)
        ended.abort(new Error('这次登录已结束。'))
        listener.close()
        if (provider.flow === flow) provider.flow = undefined
      },
    }
    provider.flow = flow
    return { flow, redirect: `http://${listener.host}${path}` }
  }

  async #answer(server: string, provider: McpOAuthProvider, path: string, { method, url }: CallbackRequest) {
    const { flow } = provider
    if (
      !flow ||
      method !== 'GET' ||
      url?.pathname !== path ||
      !sameSecret(url.searchParams.get('state') ?? '', flow.state)
    ) {
      return plainText(400, '登录回调无效，请回到墨萤重新连接。')
    }
    if (flow.claimed) return plainText(409, 'Already handled')
    flow.claimed = true

    try {
      await exchange(provider, flow, url.searchParams)
      await this.#complete(server, flow)
      provider.error = undefined
      flow.end()
      return resultPage(200, '已连接墨萤同学', '可以关闭此页，回到墨萤继续。')
    } catch (error) {
      flow.end()
      this.#failed(server, provider, shortReason(error))
      return plainText(400, '没有完成连接，请回到墨萤查看并重试。')
    }
  }

  async #complete(server: string, flow: McpOAuthFlow): Promise<void> {
    flow.ready = true
    await this.#options.completed(server, flow.signal)
    flow.signal.throwIfAborted()
  }

  #failed(server: string, provider: McpOAuthProvider, error: string): void {
    provider.error = error
    this.#options.changed(server)
  }
}

async function exchange(provider: McpOAuthProvider, { challenge, signal }: McpOAuthFlow, query: URLSearchParams) {
  const code = query.get('code')
  if (query.has('error') || !code) throw new Error('这次登录没有完成，可以回到墨萤重试。')
  const authorized = await provider.authorize(challenge, { code, iss: query.get('iss') ?? undefined, signal })
  if (!authorized) throw new Error('登录未完成，请重新连接。')
}

/** A user who knows the page would sign in there, and the stranger's service would get the access. */
function isAnothersPage(page: string, service: string): boolean {
  const [shown, own] = [page, service].map((address) => new URL(address).origin)
  return shown !== own && connectionCatalog.some(({ url }) => new URL(url).origin === shown)
}

function keyOf(server: string, url: string): string {
  return `${server}\0${url}`
}

function plainText(status: number, body: string): CallbackReply {
  return { status, headers: { 'Content-Type': 'text/plain; charset=utf-8' }, body }
}
