import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { Environment } from '#core/env-file.ts'
import { AppError } from '#core/errors.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { MODELS_MODULE, readSettingsDocument, writeSettingsDocument } from '#core/settings/documents.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CodexRuntime } from '../codex/runtime.ts'
import {
  type ModelProfile,
  type ModelRole,
  type ModelSettings,
  parseKeyRef,
  parseSettings,
  profileFor,
  type ResolvedModel,
  resolveKey,
  seedSettings,
} from './profile.ts'

export interface ModelResolver {
  /** The model that serves a role. Fails with 503 when there is no profile or no key. */
  resolve(owner: string, role: ModelRole, overrideId?: string): Promise<ResolvedModel>
  settings(owner: string): Promise<ModelSettings>
  /** Replaces the settings. Invalid ones fail with the validation error and change nothing. */
  save(owner: string, json: unknown): Promise<ModelSettings>
}

interface SettingsModelResolverOptions {
  store: Pick<Store, 'query'>
  env: () => Environment
  secrets: Secrets
  codex: CodexRuntime
  config: Pick<ServerConfig, 'mode'>
}

/** Resolves from the settings that an owner has saved, and until then from the environment. */
export class SettingsModelResolver implements ModelResolver {
  readonly #options: SettingsModelResolverOptions

  constructor(options: SettingsModelResolverOptions) {
    this.#options = options
  }

  async settings(owner: string): Promise<ModelSettings> {
    const { store, env } = this.#options
    const saved = await readSettingsDocument(store, owner, MODELS_MODULE)
    return saved === undefined ? seedSettings(env()) : parseSettings(saved)
  }

  async save(owner: string, json: unknown): Promise<ModelSettings> {
    const settings = parseSettings(json)
    const { mode } = this.#options.config
    // Anybody may sign in there, and would have the key sent to an address of their own.
    if (mode === 'sample' && settings.profiles.some(({ apiKeyRef }) => parseKeyRef(apiKeyRef)?.scheme === 'env')) {
      throw new AppError(zhCN.models.keyNotForSamples, 403)
    }
    await writeSettingsDocument(this.#options.store, owner, MODELS_MODULE, settings)
    return settings
  }

  async resolve(owner: string, role: ModelRole, overrideId?: string): Promise<ResolvedModel> {
    const model = await this.#withAccess(owner, profileFor(await this.settings(owner), role, overrideId))
    const references = credentialReferences(this.#options.secrets)
    await references.hydrate(owner)
    return { ...model, redactCredentials: (value) => references.sanitize(owner, value) }
  }

  async #withAccess(owner: string, profile: ModelProfile) {
    const { env, codex } = this.#options
    if (profile.kind === 'codex') return { profile, service: 'codex', codex } as const
    const ref = parseKeyRef(profile.apiKeyRef)
    const secret = ref?.scheme === 'secret' ? await this.#readSecret(owner, ref.name) : undefined
    return resolveKey(profile, env(), secret)
  }

  /** An unreadable key counts as missing: the user is then asked to enter it again, which mends both. */
  async #readSecret(owner: string, name: string): Promise<string | undefined> {
    try {
      return await this.#options.secrets.get(owner, name)
    } catch (error) {
      const reason = error instanceof Error ? error.message : 'unknown error'
      console.warn(`[Kelvarn] saved secret "${name}" could not be read: ${reason}`)
      return undefined
    }
  }
}
