/**
 * Where an owner's models come from: their own settings, or the gateway, which then serves every role. Every model
 * user of the server resolves through this. The owner's own settings are never touched, so going back loses nothing.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { ModelRole, ModelSettings, ProviderProfile, ResolvedModel } from '#chat/models/profile.ts'
import type { ModelResolver } from '#chat/models/registry.ts'
import { isLoopbackHost, type ServerConfig } from '#core/config.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { rememberSecret } from '#core/log/index.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { SerialQueues } from '#core/util/serial.ts'
import {
  forgetRecovery,
  type Gateway,
  type RecoveryAction,
  readBalance,
  recoveryFor,
  VORLIX_MODEL,
  vorlixFetch,
} from './protocol.ts'
import { beginSignIn, type VorlixFlow } from './sign-in.ts'

export const modelSource = z.enum(['custom', 'vorlix'])

/**
 * Every read of the store is parsed with this, so a record of another shape throws instead of
 * passing for "not connected".
 */
const connectionSchema = z.object({
  id: z.literal('connection'),
  source: modelSource,
  /** The name of the secret that holds the key. It stays while the source is "custom". */
  secret: z
    .string()
    .regex(/^vorlix-[a-f0-9-]+$/)
    .optional(),
})

type ModelSource = z.output<typeof modelSource>
type VorlixConnection = z.output<typeof connectionSchema>

/**
 * What the settings page can show without the key itself: `connected` says only that a key could
 * be read, whichever source is in use.
 */
interface VorlixStatus {
  source: ModelSource
  connected: boolean
  connecting: boolean
  model: string
  /** The balance as it was last read: only `refresh` asks the gateway. */
  balance: number | null
  balanceAt?: number
  balanceError?: string
  recoveryAction?: RecoveryAction
  /** Why the last sign-in failed. */
  error?: string
  creditsUrl: string
}

interface VorlixOptions {
  store: Pick<Store, 'get' | 'put'>
  secrets: Secrets
  /** The owner's own models. */
  custom: ModelResolver
  config: Gateway & Pick<ServerConfig, 'host'>
  flowMs?: number
}

const KIND: Kind<VorlixConnection> = 'vorlix'
/**
 * Stands in when the store has no record, and is what `disconnect` writes. Its id is also the one
 * that the record is looked up by.
 */
const NOT_CONNECTED: VorlixConnection = { id: 'connection', source: 'custom' }
const FLOW_MS = 600_000

/**
 * The store keeps the source and the name of the secret. Open sign-ins, their errors and the
 * balances live in memory only, by owner, and are gone after a restart. Whatever writes the
 * connection runs in the owner's queue, while `resolve`, `settings` and `status` read without
 * waiting for it.
 */
export class Vorlix implements ModelResolver {
  readonly #options: VorlixOptions
  readonly #profile: ProviderProfile
  /**
   * One queue for each owner. `#keep`, `#write` and `#abandonSignIn` don't enter it themselves:
   * that is up to their callers.
   */
  readonly #locks = new SerialQueues()
  readonly #flows = new Map<string, VorlixFlow>()
  readonly #errors = new Map<string, string>()
  readonly #balances = new Map<string, { amount: number; at: number }>()

  constructor(options: VorlixOptions) {
    this.#options = options
    this.#profile = {
      id: 'vorlix',
      kind: 'openai-compatible',
      baseUrl: `${options.config.vorlixOrigin}/gateway/v1`,
      // No secret has this name: the key is the connection's.
      apiKeyRef: 'secret:vorlix',
      model: VORLIX_MODEL,
      vision: true,
      thinking: true,
      reasoningField: 'reasoning_content',
      chatCompletions: true,
      contextTokens: 1_000_000,
    }
  }

  /**
   * With the gateway as source, all roles point to the one fixed profile, and the owner's own
   * profiles don't appear.
   */
  async settings(owner: string): Promise<ModelSettings> {
    if ((await this.#read(owner)).source === 'custom') return this.#options.custom.settings(owner)
    const { id } = this.#profile
    return { profiles: [this.#profile], roles: { chat: id, task: id, summary: id, search: id, vision: id } }
  }

  /**
   * Goes to the owner's own settings even while the gateway is the source, so it then answers
   * settings other than those `settings` gives.
   */
  save(owner: string, json: unknown): Promise<ModelSettings> {
    return this.#options.custom.save(owner, json)
  }

  /**
   * The role and the override count only for the owner's own models: the gateway serves the same
   * model for all of them.
   */
  async resolve(owner: string, role: ModelRole, overrideId?: string): Promise<ResolvedModel> {
    const { custom, secrets, config } = this.#options
    const connection = await this.#read(owner)
    if (connection.source === 'custom') return custom.resolve(owner, role, overrideId)

    const apiKey = await this.#key(owner, connection)
    // There is no falling back to the owner's own models: they are used only when the source says
    // so.
    if (!apiKey) throw new AppError('鹭桥授权不可用，请到「模型设置 → 鹭桥」重新连接，或切回自己配 Key。', 503)
    const references = credentialReferences(secrets)
    await references.hydrate(owner)
    return {
      profile: this.#profile,
      apiKey,
      service: 'vorlix',
      sessionId: randomUUID(),
      // Binds the key to a fetch that sends it to the gateway's model endpoint only. The session's
      // id leaves as a digest.
      fetchFor: (sessionId) => vorlixFetch(config, apiKey, sessionId),
      redactCredentials: (value) => references.sanitize(owner, value),
    }
  }

  async status(owner: string, refresh = false): Promise<VorlixStatus> {
    const connection = await this.#read(owner)
    const key = await this.#key(owner, connection)
    // The refresh comes before the reading and the recovery action are looked up, since it may
    // change both. If it fails, the answer has the earlier balance together with the error.
    const balanceError = key && refresh ? await this.#refreshBalance(owner, connection, key) : undefined
    const reading = key ? this.#balances.get(owner) : undefined
    return {
      source: connection.source,
      connected: key !== undefined,
      connecting: this.#flows.get(owner)?.isOpen() ?? false,
      model: VORLIX_MODEL,
      balance: reading?.amount ?? null,
      balanceAt: reading?.at,
      balanceError,
      recoveryAction: key ? recoveryFor(key) : undefined,
      error: this.#errors.get(owner),
      creditsUrl: `${this.#options.config.vorlixOrigin}/credits`,
    }
  }

  /** Answers the page that the user has to open. When they have signed in there, the gateway is the source. */
  async connect(owner: string): Promise<{ authorizationUrl: string; expiresAt: number }> {
    const { config, flowMs = FLOW_MS } = this.#options
    // The browser has to come back to this very machine.
    if (!isLoopbackHost(config.host)) throw new AppError('请在本机运行的墨萤中连接鹭桥。')
    return this.#locks.run(owner, async () => {
      // An owner has one sign-in at most: the earlier one is closed before the next begins to
      // listen.
      this.#abandonSignIn(owner)
      const flow = await beginSignIn({
        gateway: config,
        lifetimeMs: flowMs,
        // Called when the browser comes back, long after this run of the queue has ended, so it
        // has to enter the queue anew.
        keep: (key, signIn) => this.#locks.run(owner, () => this.#keep(owner, key, signIn)),
        failed: (reason) => this.#errors.set(owner, reason),
      })
      this.#flows.set(owner, flow)
      return { authorizationUrl: flow.authorizationUrl, expiresAt: flow.expiresAt }
    })
  }

  async cancelConnect(owner: string): Promise<{ cancelled: true }> {
    // The sign-in ends before the lock is free, too: a key that is being stored right now has to find its flow ended.
    this.#abandonSignIn(owner)
    // A `connect` that was still under way at the first call registers its flow only at its end.
    // This second call waits for it and ends that flow as well.
    await this.#locks.run(owner, async () => this.#abandonSignIn(owner))
    return { cancelled: true }
  }

  activate(owner: string, source: ModelSource): Promise<{ source: ModelSource }> {
    return this.#locks.run(owner, async () => {
      const connection = await this.#read(owner)
      // An open sign-in would make the gateway the source again once it finished, so choosing
      // "custom" ends it.
      if (source === 'custom') this.#abandonSignIn(owner)
      else if (!(await this.#key(owner, connection))) throw new AppError('请先连接鹭桥。', 409)
      // Only the source changes. The name of the secret stays, so the way back needs no new
      // sign-in.
      await this.#write(owner, { ...connection, source })
      this.#errors.delete(owner)
      return { source }
    })
  }

  disconnect(owner: string): Promise<{ source: 'custom' }> {
    return this.#locks.run(owner, async () => {
      this.#abandonSignIn(owner)
      const connection = await this.#read(owner)
      // The record goes first: if a later step fails, a secret without use may remain, but no
      // connection that names a missing key.
      await this.#write(owner, NOT_CONNECTED)
      this.#balances.delete(owner)
      // Read before the secret is removed, because the recovery action is filed under the digest
      // of the key itself.
      const key = await this.#key(owner, connection)
      if (key) forgetRecovery(key)
      if (connection.secret) await this.#options.secrets.remove(owner, connection.secret)
      return { source: 'custom' }
    })
  }

  close(): void {
    for (const flow of this.#flows.values()) flow.end()
  }

  /**
   * Stores the new key under a fresh name, then points the connection to it, and removes the old
   * secret last. Until that last step the old key can still be restored. The flow may end during
   * any await, so it is checked before the work, after the secret is stored and after the
   * connection is written.
   */
  async #keep(owner: string, key: string, flow: VorlixFlow): Promise<void> {
    const { secrets } = this.#options
    const checkOpen = () => {
      if (!flow.isOpen()) throw new Error('The sign-in has ended')
    }
    checkOpen()
    const previous = await this.#read(owner)
    const secret = `vorlix-${randomUUID()}`
    try {
      await secrets.set(owner, secret, key)
      checkOpen()
      await this.#write(owner, { id: 'connection', source: 'vorlix', secret })
      if (!flow.isOpen()) {
        // The cancel came during the write: the earlier connection returns, and the catch below
        // removes the new secret.
        await this.#write(owner, previous)
        throw new Error('The sign-in has ended')
      }
    } catch (error) {
      await secrets.remove(owner, secret).catch(() => {})
      throw error
    }
    flow.end()
    this.#balances.delete(owner)
    // The new key is in use by now, so a failure to remove the old one must not fail the sign-in.
    if (previous.secret) await secrets.remove(owner, previous.secret).catch(() => {})
  }

  /** Answers what went wrong, if anything did. The earlier reading then stays. */
  async #refreshBalance(owner: string, { secret }: VorlixConnection, key: string): Promise<string | undefined> {
    try {
      const reading = { amount: await readBalance(this.#options.config, key), at: Date.now() }
      // A disconnect or a new sign-in may have happened while the gateway was answering. Each key
      // has its own secret name, so a changed name means that this reading belongs to an earlier
      // key.
      if ((await this.#read(owner)).secret === secret) this.#balances.set(owner, reading)
      return undefined
    } catch {
      return '余额暂时查不到，请稍后刷新。'
    }
  }

  #abandonSignIn(owner: string): void {
    this.#flows.get(owner)?.end()
    // Ending a flow this way reports no failure, so the error cleared below isn't set again by the
    // flow.
    this.#flows.delete(owner)
    this.#errors.delete(owner)
  }

  /** A key that can't be read counts as missing: signing in again mends both. */
  async #key(owner: string, { secret }: VorlixConnection): Promise<string | undefined> {
    const key = secret && (await this.#options.secrets.get(owner, secret).catch(() => undefined))
    rememberSecret(key)
    // An empty string becomes undefined too, which `status` relies on when it compares the key
    // with undefined.
    return key || undefined
  }

  async #read(owner: string): Promise<VorlixConnection> {
    return connectionSchema.parse((await this.#options.store.get(owner, KIND, NOT_CONNECTED.id)) ?? NOT_CONNECTED)
  }

  async #write(owner: string, connection: VorlixConnection): Promise<void> {
    await this.#options.store.put(owner, KIND, connection, { replace: true })
  }
}
