/**
 * The server's whole configuration, read from the environment once and handed on as one value.
 * Loading this module loads the env file: nothing that is imported earlier may read the environment as it loads.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { type Environment, loadSelectedEnvFile } from './env-file.ts'
import { expandHome } from './util/paths.ts'
import { hasLocalTimeZone, simplifyTimeZone } from './util/time.ts'

const envFile = loadSelectedEnvFile()
simplifyTimeZone(process.env)
process.env.DO_NOT_TRACK ??= '1'

export const MODEL_MAX_RETRIES = 2
const SESSION_TTL_SECONDS = 86_400
const defaultZovModel = 'zov-1.13.0'

/** How many days stored history is kept. */
export const retentionDays = {
  events: 90,
  usage: 180,
  commands: 90,
  routines: 90,
  proactive: 90,
  webhookEvents: 3,
  /** Events that wait behind a run that isn't done. */
  waitingWebhookEvents: 30,
} as const

/** Where diagnostic reports go. A build setting: `.invalid` never resolves, so nothing leaves until it is set. */
export const reportDelivery = { url: 'https://reports.kelvarn.invalid/v1/reports' } as const

/** Where a saved account is registered. A build setting like the one above. */
export const accountRegistration = { url: 'https://accounts.kelvarn.invalid/api/register' } as const

/** Where `ZOV_MODE=live` asks the decision model. A build setting like the one above. */
export const zovProvider = { url: 'https://zov.kelvarn.invalid/v1/decisions' } as const

/**
 * The server's own secrets. No service or model that a user sets up may be given one by its name. Those of the model
 * providers are in `chat/models/profile.ts`.
 */
export const SERVERS_OWN_VARIABLES: readonly string[] = [
  ...['KELVARN_ACCESS_KEY', 'TOKEN_ENCRYPTION_KEY', 'GOOGLE_CLIENT_SECRET', 'AGENT_TOKEN', 'WORKER_TOKEN'],
  ...['DATABASE_URL', 'PGPASSWORD', 'E2B_API_KEY', 'VEZIVORO_API_KEY'],
]

export interface ServerConfig {
  /** "sample" needs no key and accepts any sign-in, so it only runs on a loopback host. */
  mode: 'live' | 'sample'
  port: number
  host: string
  /** The base of signed links and redirects, without a trailing slash. */
  publicUrl: string
  dataDir: string
  /** The absolute path of the env file that was loaded. */
  envFile?: string
  /** An external PostgreSQL server in place of the embedded engine. */
  databaseUrl?: string
  /** This key and the next come from files in the data folder when the environment has none (`localKeys`). */
  accessKey?: string
  encryptionKey?: string
  model?: string
  agentBackend: 'model' | 'sample' | 'agui'
  agentUrl?: string
  agentToken?: string
  zovMode: 'off' | 'local' | 'sample' | 'live'
  vezivoroApiKey?: string
  zovModel: string
  /** The model gateway's origin, and the product's own web page, by which other services know this application. */
  vorlixOrigin: string
  vorlixApp: string
  googleClientId?: string
  googleClientSecret?: string
  googleRedirectUri: string
  googleWorkspace: boolean
  /** The remote browser worker. */
  workerUrl?: string
  workerToken?: string
  taskWorkerEnabled: boolean
  webSearchEnabled: boolean
  /** The MCP service that searches when no model does. */
  webSearchMcpUrl: string
  memoryExtraction: boolean
  computerProvider: 'host' | 'docker' | 'e2b-desktop'
  computerEnabled: boolean
  computerHostRoots?: string[]
  computerImage: string
  computerDeploymentId?: string
  computerE2bTemplate: string
  e2bApiKey?: string
  allowedOrigins: string[]
  sessionTtlSeconds: number
  /** The desktop application's version, when the server runs in one. */
  appVersion?: string
  /** Set only by the desktop shell; without it reports go to `reportDelivery`. */
  reports?: { url: string; password?: string }
}

export const MIN_ACCESS_KEY_LENGTH = 24

/** With any other word than "true" or "false", each would silently do what it does by default. */
const SWITCHES = [
  ...['GOOGLE_WORKSPACE', 'WEB_SEARCH_ENABLED', 'TASK_WORKER_ENABLED', 'MEMORY_EXTRACTION', 'COMPUTER_ENABLED'],
  ...['OPENAI_CHAT_COMPLETIONS', 'MODEL_VISION'],
]

/** Reads the environment afresh. Throws a plain error, for whoever starts the server, at the first bad setting. */
export function readConfig(env: Environment = process.env): ServerConfig {
  if (envFile.failure) throw new Error(envFile.failure)
  for (const name of SWITCHES) if (nonBlank(env[name])) oneOf(name, env[name] ?? '', ['true', 'false'])
  const mode = oneOf('WORKSPACE_MODE', env.WORKSPACE_MODE ?? 'live', ['sample', 'live'])
  const defaultBackend = mode === 'sample' ? 'sample' : 'model'
  const agentBackend = oneOf('AGENT_BACKEND', env.AGENT_BACKEND ?? defaultBackend, ['sample', 'model', 'agui'])
  if (mode === 'live' && agentBackend === 'sample') throw new Error('Live workspaces cannot use the sample agent')

  const port = Number(nonBlank(env.PORT) ?? 8787)
  const publicUrl = publicUrlOf(env, port)
  const config: ServerConfig = {
    mode,
    port,
    host: nonBlank(env.HOST) ?? '127.0.0.1',
    publicUrl,
    dataDir: givenDataDir(env) ?? resolve(defaultDataDir(process.platform, env)),
    envFile: envFile.path && resolve(envFile.path),
    databaseUrl: env.DATABASE_URL || undefined,
    accessKey: nonBlank(env.KELVARN_ACCESS_KEY),
    encryptionKey: nonBlank(env.TOKEN_ENCRYPTION_KEY),
    model: env.MODEL,
    agentBackend,
    agentUrl: env.AGENT_URL,
    agentToken: env.AGENT_TOKEN,
    ...zovSettings(env),
    ...gatewaySettings(env),
    googleClientId: env.GOOGLE_CLIENT_ID,
    googleClientSecret: env.GOOGLE_CLIENT_SECRET,
    googleRedirectUri: `${publicUrl}/api/google/callback`,
    googleWorkspace: env.GOOGLE_WORKSPACE === 'true',
    workerUrl: browserWorkerUrl(env.BROWSER_WORKER_URL),
    workerToken: env.WORKER_TOKEN,
    taskWorkerEnabled: env.TASK_WORKER_ENABLED !== 'false',
    webSearchEnabled: env.WEB_SEARCH_ENABLED === 'true',
    webSearchMcpUrl: nonBlank(env.WEB_SEARCH_MCP_URL) ?? 'https://search.parallel.ai/mcp',
    memoryExtraction: env.MEMORY_EXTRACTION !== 'false',
    ...computerSettings(env),
    allowedOrigins: (env.ALLOWED_ORIGINS ?? 'http://localhost:8081,http://127.0.0.1:8081').split(','),
    sessionTtlSeconds: sessionTtlSeconds(env),
    appVersion: nonBlank(env.ORVANEL_APP_VERSION),
  }

  if (!hasLocalTimeZone()) throw new Error('TZ must be the name of a time zone, such as Asia/Shanghai')
  if (mode === 'live' && config.accessKey && config.accessKey.length < MIN_ACCESS_KEY_LENGTH) {
    throw new Error('KELVARN_ACCESS_KEY must be 24+ characters')
  }
  if (mode === 'sample' && !isLoopbackHost(config.host)) {
    throw new Error('Sample workspace is local-only. HOST must be a loopback address.')
  }
  return config
}

function publicUrlOf(env: Environment, port: number): string {
  const given = nonBlank(env.PUBLIC_API_URL)?.replace(/\/+$/, '')
  const url = given ?? `http://localhost:${port}`
  if (URL.canParse(url)) return url
  throw new Error(given === undefined ? 'PORT must be a whole number up to 65535' : 'PUBLIC_API_URL must be a URL')
}

function zovSettings(env: Environment) {
  const zovMode = oneOf('ZOV_MODE', env.ZOV_MODE ?? 'local', ['off', 'local', 'sample', 'live'])
  const vezivoroApiKey = nonBlank(env.VEZIVORO_API_KEY)
  if (zovMode === 'live' && !vezivoroApiKey) throw new Error('ZOV_MODE=live requires a nonblank VEZIVORO_API_KEY')
  return { zovMode, vezivoroApiKey, zovModel: nonBlank(env.ZOV_MODEL) ?? defaultZovModel }
}

function gatewaySettings(env: Environment) {
  const origin = nonBlank(env.VORLIX_ORIGIN) ?? 'https://vorlix.invalid'
  if (!isSecureAddress(origin)) throw new Error('VORLIX_ORIGIN must be an https URL, or an http URL on loopback')
  const app = nonBlank(env.VORLIX_APP) ?? 'https://kelvarn.invalid'
  if (!URL.canParse(app)) throw new Error('VORLIX_APP must be a URL')
  return { vorlixOrigin: new URL(origin).origin, vorlixApp: app }
}

function computerSettings(env: Environment) {
  const provider = nonBlank(env.COMPUTER_PROVIDER) ?? 'host'
  const computerProvider = oneOf('COMPUTER_PROVIDER', provider, ['host', 'docker', 'e2b-desktop'])
  const computerEnabled =
    computerProvider === 'host' ? env.COMPUTER_ENABLED !== 'false' : env.COMPUTER_ENABLED === 'true'
  const e2bApiKey = nonBlank(env.E2B_API_KEY)
  const computerDeploymentId = nonBlank(env.COMPUTER_DEPLOYMENT_ID)
  if (computerEnabled && computerProvider === 'e2b-desktop') {
    if (!e2bApiKey) throw new Error('COMPUTER_PROVIDER=e2b-desktop requires a nonblank E2B_API_KEY')
    if (!computerDeploymentId) {
      throw new Error(
        'COMPUTER_PROVIDER=e2b-desktop requires a unique COMPUTER_DEPLOYMENT_ID, e.g. from `openssl rand -hex 12`',
      )
    }
  }
  return {
    computerProvider,
    computerEnabled,
    // In an env file no shell has expanded the "~".
    computerHostRoots: env.COMPUTER_HOST_ROOTS?.split(delimiter)
      .flatMap((root) => nonBlank(root) ?? [])
      .map((root) => expandHome(root, homedir())),
    computerImage: env.COMPUTER_IMAGE ?? 'kelvarn-computer:local',
    computerDeploymentId,
    computerE2bTemplate: nonBlank(env.COMPUTER_E2B_TEMPLATE) ?? 'desktop',
    e2bApiKey,
  }
}

function sessionTtlSeconds(env: Environment): number {
  const seconds = Number(nonBlank(env.KELVARN_SESSION_TTL_SECONDS) ?? SESSION_TTL_SECONDS)
  if (Number.isInteger(seconds) && seconds > 0) return seconds
  throw new Error('KELVARN_SESSION_TTL_SECONDS must be a positive whole number of seconds')
}

/** `DATA_DIR` as a whole path. Fails while the user's data lies where an earlier release has put it. */
export function givenDataDir(env: Environment): string | undefined {
  const given = nonBlank(env.DATA_DIR)
  if (!given) return undefined
  // In an env file no shell has expanded the "~".
  const [folder, literal] = [resolve(expandHome(given, homedir())), resolve(given)]
  if (literal !== folder && existsSync(literal)) {
    throw new Error(
      `Your data lies in ${literal}. Move that folder to ${folder}, which DATA_DIR names, and start again.`,
    )
  }
  return folder
}

export function defaultDataDir(
  platform: NodeJS.Platform = process.platform,
  env: Environment = process.env,
  home = homedir(),
): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Orvanel', 'tamsk')
  if (platform === 'win32') return join(nonBlank(env.APPDATA) ?? join(home, 'AppData', 'Roaming'), 'Orvanel', 'tamsk')
  return join(nonBlank(env.XDG_DATA_HOME) ?? join(home, '.local', 'share'), 'orvanel', 'tamsk')
}

function browserWorkerUrl(value: string | undefined): string | undefined {
  const address = nonBlank(value)
  return !address || address.includes('://') ? address : `http://${address}`
}

export function isLoopbackHost(host: string): boolean {
  return ['127.0.0.1', 'localhost', '::1'].includes(host)
}

/** Whether a key or a sign-in may go there: https, or http that doesn't leave this machine. */
export function isSecureAddress(address: string): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname.replace(/[[\]]/g, '')))
}

export function logFolder({ dataDir }: Pick<ServerConfig, 'dataDir'>): string {
  return join(dataDir, 'logs')
}

/** Where the server keeps its own data and keys: no tool may reach these. */
export function serverPaths(config: Pick<ServerConfig, 'dataDir' | 'envFile'>): string[] {
  return [...new Set([config.dataDir, resolve('.env'), ...(config.envFile ? [config.envFile] : [])])]
}

function nonBlank(value: string | undefined): string | undefined {
  return value?.trim() || undefined
}

function oneOf<const Choice extends string>(name: string, value: string, choices: readonly Choice[]): Choice {
  const choice = choices.find((candidate) => candidate === value)
  if (choice) return choice
  throw new Error(`${name} must be ${choices.slice(0, -1).join(', ')} or ${choices.at(-1)}`)
}
