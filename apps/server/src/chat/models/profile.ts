/**
 * Every model call goes to a profile: a provider, a model name and a reference to the key. An owner's settings hold
 * the profiles and say which one serves each role.
 */
import { z } from 'zod'
import { SERVERS_OWN_VARIABLES } from '#core/config.ts'
import type { Environment } from '#core/env-file.ts'
import { AppError } from '#core/errors.ts'
import { rememberSecret } from '#core/log/index.ts'
import { secretName } from '#core/secrets/secrets.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CodexRuntime } from '../codex/runtime.ts'
import { DEEPSEEK_CONTEXT_TOKENS } from '../messages/types.ts'

/** The profile that the environment seeds, and that a role without a profile falls back to. */
const DEFAULT_PROFILE = 'default'

/** The variables that hold a key of a model: those of the known providers, and those that the profiles name. */
export function keyVariables({ profiles }: ModelSettings): string[] {
  const named = profiles.flatMap(({ apiKeyRef }) => {
    const ref = parseKeyRef(apiKeyRef)
    return ref?.scheme === 'env' ? ref.name : []
  })
  return [...Object.values(PROVIDERS).flatMap(({ keys }) => keys), ...named]
}

/** Origins for the search service, which adds its own paths. The model loop has its own defaults. */
export const providerBaseUrls: Record<ModelProfile['kind'], string> = {
  'openai-compatible': 'https://api.openai.com',
  anthropic: 'https://api.anthropic.com',
  gemini: 'https://generativelanguage.googleapis.com',
  codex: '',
}

export const DEFAULT_SEARCH_URL = 'https://api.deepseek.com/v1/tools/search'

const profileFields = {
  id: z.string().trim().min(1).max(64),
  baseUrl: z.url().max(2048).optional(),
  model: z.string().trim().min(1).max(200),
  /** For "openai-compatible": the chat-completions API in place of the Responses API. */
  chatCompletions: z.boolean().optional(),
  vision: z.boolean(),
  thinking: z.boolean().default(false),
  /** The member of chat-completions deltas and assistant messages that carries the reasoning. */
  reasoningField: z.string().min(1).nullable().default(null),
  pricePerMTokens: z.object({ in: z.number().min(0), out: z.number().min(0) }).optional(),
  maxOutputTokens: z.int().min(1).max(1_000_000).optional(),
  contextTokens: z.int().min(4000).max(10_000_000).optional(),
}

const providerProfileSchema = z.object({
  ...profileFields,
  kind: z.enum(['openai-compatible', 'anthropic', 'gemini']),
  apiKeyRef: z.string().max(140).refine(allowedKeyRef, zhCN.models.keyRefNotAllowed),
})

const codexProfileSchema = z.object({
  ...profileFields,
  kind: z.literal('codex'),
  apiKeyRef: z.literal('').default(''),
})

const profileId = z.string().min(1).max(64)

const settingsSchema = z
  .object({
    profiles: z
      .array(z.discriminatedUnion('kind', [providerProfileSchema, codexProfileSchema]))
      .max(50)
      .refine((profiles) => new Set(profiles.map(({ id }) => id)).size === profiles.length, zhCN.models.duplicateId),
    roles: z.object({
      chat: profileId,
      task: profileId,
      summary: profileId,
      search: profileId.optional(),
      vision: profileId.optional(),
    }),
  })
  .refine(
    ({ profiles, roles }) =>
      profiles.length === 0 ||
      Object.values(roles).every((assigned) => assigned === undefined || profiles.some(({ id }) => id === assigned)),
    zhCN.models.unknownRole,
  )
  .transform(({ profiles, roles }) => ({
    profiles: profiles.map(withNormalBaseUrl),
    roles: { ...roles, vision: roles.vision ?? roles.chat },
  }))

export type ProviderProfile = z.output<typeof providerProfileSchema>
export type CodexProfile = z.output<typeof codexProfileSchema>
export type ModelProfile = ProviderProfile | CodexProfile
export type ModelSettings = z.output<typeof settingsSchema>
export type ModelRole = keyof ModelSettings['roles']

/** A profile with all that a call needs. `service === 'codex'` tells the two apart. */
export type ResolvedModel = ProviderModel | CodexModel

interface Redacting {
  /** Replaces the owner's saved credentials by their references. Whatever goes to the model passes it. */
  redactCredentials: <T>(value: T) => T
}

export interface ProviderModel extends Redacting {
  profile: ProviderProfile
  apiKey: string
  /** Set on the managed profile of the model gateway, as is `sessionId`. */
  service?: 'vorlix'
  sessionId?: string
  /** The gateway's own way to send requests. A turn gives its thread's id as the session. */
  fetchFor?(sessionId: string | undefined): typeof fetch
}

export interface CodexModel extends Redacting {
  profile: CodexProfile
  service: 'codex'
  codex: CodexRuntime
}

export function parseSettings(json: unknown): ModelSettings {
  return settingsSchema.parse(json)
}

/** The override's profile, else the role's, else the default one. An id that names no profile is passed over. */
export function profileFor({ profiles, roles }: ModelSettings, role: ModelRole, overrideId?: string): ModelProfile {
  for (const wanted of [overrideId, roles[role], DEFAULT_PROFILE]) {
    const profile = profiles.find(({ id }) => id === wanted)
    if (profile) return profile
  }
  throw new AppError(profiles.length > 0 ? zhCN.models.roleNotConfigured(role) : zhCN.models.notConfigured, 503)
}

/** One line for the log. Of the base URL it names only the host: the rest may hold a key. */
export function describe({ profile: { id, kind, model, baseUrl, vision } }: { profile: ModelProfile }): string {
  const host = baseUrl ? (URL.parse(baseUrl)?.host ?? baseUrl) : 'provider default'
  return `profile=${id} kind=${kind} model=${model} host=${host} vision=${vision}`
}

// Keys. A profile's key is sent to whatever base URL the profile names, so it must never be one of the server's own.

/** Where a key is kept; `undefined` for a reference that is not allowed. */
export function parseKeyRef(ref: string): { scheme: 'env' | 'secret'; name: string } | undefined {
  const [scheme, name = ''] = ref.split(':')
  if (scheme === 'secret' && secretName.test(name)) return { scheme, name }
  if (scheme === 'env' && /^[A-Z][A-Z0-9_]{0,120}_API_KEY$/.test(name) && !SERVERS_OWN_VARIABLES.includes(name)) {
    return { scheme, name }
  }
  return undefined
}

export function allowedKeyRef(ref: string): boolean {
  return parseKeyRef(ref) !== undefined
}

/** `secret` is the value of the secret that the profile names, if it names one. Without a key this fails with 503. */
export function resolveKey(profile: ProviderProfile, env: Environment, secret?: string) {
  const ref = parseKeyRef(profile.apiKeyRef)
  const apiKey = ref && (ref.scheme === 'env' ? env[ref.name] : secret)?.trim()
  if (!apiKey) throw new AppError(zhCN.models.missingKey(profile.id, profile.apiKeyRef), 503)
  rememberSecret(apiKey)
  return { profile, apiKey }
}

// Profiles from the environment.

interface Provider {
  /** What may stand before the model's name in `MODEL`. `zhCN.server.unknownProvider` lists them too. */
  words: readonly string[]
  /** The variables that may hold its key; the first one that is set counts. */
  keys: readonly [string, ...string[]]
  baseUrl: string
}

const PROVIDERS: Record<ProviderProfile['kind'], Provider> = {
  'openai-compatible': { words: ['openai'], keys: ['OPENAI_API_KEY'], baseUrl: 'OPENAI_BASE_URL' },
  anthropic: { words: ['anthropic'], keys: ['ANTHROPIC_API_KEY'], baseUrl: 'ANTHROPIC_BASE_URL' },
  gemini: {
    words: ['google', 'gemini', 'google-gemini'],
    keys: ['GOOGLE_API_KEY', 'GEMINI_API_KEY'],
    baseUrl: 'GOOGLE_GENERATIVE_AI_BASE_URL',
  },
}
const KINDS = Object.keys(PROVIDERS) as ProviderProfile['kind'][]

const DEEPSEEK = {
  chatCompletions: true,
  thinking: true,
  reasoningField: 'reasoning_content',
  contextTokens: DEEPSEEK_CONTEXT_TOKENS,
}

/** The settings of an owner who has saved none: the model that `MODEL` names, in every role it can serve. */
export function seedSettings(env: Environment): ModelSettings {
  const spec = env.MODEL?.trim() ?? ''
  const id = DEFAULT_PROFILE
  return {
    profiles: spec ? [profileFromSpec(spec, env)] : [],
    roles: { chat: id, task: id, summary: id, vision: id, ...(spec.includes('/deepseek-') && { search: id }) },
  }
}

/** The profile of a spec such as "openai/<model>" or "google:<model>". */
export function profileFromSpec(spec: string, env: Environment): ProviderProfile {
  const [, word, model] = /^([^/:]+)[/:]\s*(.+)$/s.exec(spec.trim()) ?? []
  if (!word || !model) throw new Error(zhCN.server.invalidModelString(spec))
  const kind = KINDS.find((one) => PROVIDERS[one].words.includes(word.toLowerCase()))
  if (!kind) throw unknownProvider(word, spec, env.OPENAI_BASE_URL)

  const { keys, baseUrl } = PROVIDERS[kind]
  return withNormalBaseUrl({
    id: DEFAULT_PROFILE,
    kind,
    baseUrl: env[baseUrl],
    apiKeyRef: `env:${keys.find((name) => env[name]?.trim()) ?? keys[0]}`,
    model,
    vision: env.MODEL_VISION !== 'false',
    thinking: false,
    reasoningField: null,
    contextTokens: 128_000,
    ...(model.startsWith('deepseek-') && DEEPSEEK),
    ...(kind === 'openai-compatible' && env.OPENAI_CHAT_COMPLETIONS === 'true' && { chatCompletions: true }),
  })
}

function unknownProvider(word: string, spec: string, openAiBaseUrl: string | undefined): Error {
  const hint = openAiBaseUrl?.trim() ? zhCN.server.gatewayHint(spec.trim()) : ''
  return new Error(zhCN.server.unknownProvider(word, spec, hint))
}

/** Anthropic's and Gemini's base URLs are kept without the API version, which the model loop adds. */
function withNormalBaseUrl<Profile extends ModelProfile>(profile: Profile): Profile {
  let baseUrl = profile.baseUrl?.trim()
  if (profile.kind === 'anthropic') baseUrl = baseUrl?.replace(/\/v1\/?$/, '')
  if (profile.kind === 'gemini') baseUrl = baseUrl?.replace(/\/v1beta\/?$/, '')
  const normal = { ...profile, baseUrl }
  if (!baseUrl) delete normal.baseUrl
  return normal
}
