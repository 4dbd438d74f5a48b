/**
 * Who is asking. The access key buys a session, a random bearer token of which only the digest is stored. A signed
 * link lets an image tag or a PDF viewer, which can send no header, load one resource for a short while.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ServerConfig } from '../config.ts'
import type { Kind, Store } from '../db/store.ts'
import { AppError } from '../errors.ts'
import { DEFAULT_OWNER } from '../identity.ts'
import { sameSecret, sha256Hex } from '../util/hash.ts'
import { signingKey } from './local-keys.ts'

const LINK_LIFETIME_MS = 15 * 60_000
const LONGEST_TIMER_MS = 2 ** 31 - 1

const SESSIONS: Kind<Session> = 'sessions'

type SessionStore = Pick<Store, 'get' | 'put' | 'remove'>
type AuthConfig = Pick<ServerConfig, 'mode' | 'accessKey' | 'publicUrl' | 'sessionTtlSeconds'>
type Session = { id: string; owner: string; mode: ServerConfig['mode']; expiresAt: number }

export async function createAuth(db: SessionStore, config: AuthConfig & Pick<ServerConfig, 'dataDir'>): Promise<Auth> {
  return new Auth(db, config, await signingKey(config.dataDir))
}

export class Auth {
  readonly #db: SessionStore
  readonly #config: AuthConfig
  readonly #signingKey: string
  /** Emits the id of each session that is revoked. */
  readonly #revoked = new EventEmitter().setMaxListeners(0)

  constructor(db: SessionStore, config: AuthConfig, signingKey: string) {
    this.#db = db
    this.#config = config
    this.#signingKey = signingKey
  }

  /** Opens a session: in live mode only for the access key (else 401), in sample mode for anybody. */
  async session(accessKey?: string): Promise<{ token: string; mode: ServerConfig['mode'] }> {
    const { mode, accessKey: expected, sessionTtlSeconds } = this.#config
    if (mode === 'live' && !(accessKey && expected && sameSecret(accessKey, expected))) {
      throw new AppError(zhCN.server.accessKeyWrong, 401)
    }
    const token = randomBytes(32).toString('base64url')
    const session: Session = {
      id: sha256Hex(token),
      owner: DEFAULT_OWNER,
      mode,
      expiresAt: Date.now() + sessionTtlSeconds * 1000,
    }
    await this.#db.put('system', SESSIONS, session)
    return { token, mode }
  }

  /** The owner of the session that an `Authorization` header names; 401 without a valid one. */
  async owner(authorization?: string): Promise<string> {
    return (await this.#session(authorization)).owner
  }

  /**
   * For an answer that outlasts its request: a function that calls `ended` once the session has expired or is revoked,
   * and answers the way out.
   */
  async follow(authorization?: string): Promise<(ended: () => void) => () => void> {
    const { id, expiresAt } = await this.#session(authorization)
    return (ended) => {
      const timer = setTimeout(ended, Math.min(expiresAt - Date.now(), LONGEST_TIMER_MS))
      this.#revoked.on(id, ended)
      return () => {
        clearTimeout(timer)
        this.#revoked.off(id, ended)
      }
    }
  }

  async revoke(authorization?: string): Promise<void> {
    const id = sessionId(authorization)
    if (!id) return
    await this.#db.remove('system', SESSIONS, id)
    this.#revoked.emit(id)
  }

  async #session(authorization: string | undefined): Promise<Session> {
    const id = sessionId(authorization)
    if (!id) throw new AppError(zhCN.server.signIn, 401)
    const session = await this.#db.get('system', SESSIONS, id)
    const expired = session && session.expiresAt < Date.now()
    // The refusal matters more than the tidying.
    if (expired) await this.#db.remove('system', SESSIONS, id).catch(() => {})
    // A live server may have the folder of a sample one, which lets anybody in.
    if (!session || expired || session.mode !== this.#config.mode) throw new AppError(zhCN.server.sessionExpired, 401)
    return session
  }

  /** A link to `path`, given percent-encoded as a URL carries it. The host is not signed: any way in will do. */
  sign(owner: string, path: string): string {
    const expires = String(Date.now() + LINK_LIFETIME_MS)
    const query = `owner=${encodeURIComponent(owner)}&expires=${expires}&signature=${this.#signature(owner, path, expires)}`
    return `${this.#config.publicUrl}${path}?${query}`
  }

  /** The owner of a signed link; 401 when it is incomplete or expired, 403 when it was not signed here. */
  verify(link: string | URL): string {
    const { pathname, searchParams } = new URL(link)
    const owner = searchParams.get('owner') ?? ''
    const expires = searchParams.get('expires') ?? ''
    const signature = searchParams.get('signature') ?? ''
    if (!owner || !/^\d+$/.test(expires) || Number(expires) < Date.now() || !/^\w{64}$/.test(signature)) {
      throw new AppError(zhCN.server.linkExpired, 401)
    }
    if (!sameSecret(signature, this.#signature(owner, pathname, expires))) {
      throw new AppError(zhCN.server.linkInvalid, 403, 'AUTH')
    }
    return owner
  }

  #signature(owner: string, path: string, expires: string): string {
    return createHmac('sha256', this.#signingKey).update(`${owner}\n${path}\n${expires}`).digest('hex')
  }
}

function sessionId(authorization: string | undefined): string | undefined {
  return authorization?.startsWith('Bearer ') ? sha256Hex(authorization.slice('Bearer '.length)) : undefined
}
