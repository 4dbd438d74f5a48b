/** The configuration files of other agent programs. A parser's own message quotes the file, keys included, so none is passed on. */
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isProtected, keysOf } from '#computer/host/paths.ts'
import { SERVERS_OWN_VARIABLES } from '#core/config.ts'
import type { Environment } from '#core/env-file.ts'
import { AppError } from '#core/errors.ts'
import { isRecord } from '#core/util/json.ts'
import { realOrSame } from '#core/util/paths.ts'
import { readReal } from '#core/util/real-file.ts'
import { parseJsonc } from '../../mcp/config/jsonc.ts'

export interface Machine {
  home: string
  /** The server's own environment, with its keys. */
  env: Environment
  /** The variables in it that hold keys of the user's models. */
  modelKeys(): Promise<readonly string[]>
  /** The server's own files and the user's private ones. No source may be, hold or lie in one of them. */
  offLimits: readonly string[]
}

interface ConfigFile {
  value: Record<string, unknown>
  /** Each project's folder, and what the file says of it. */
  projects: [folder: string, value: unknown][]
}

export const CODEX_CONFIG = join('.codex', 'config.toml')

/** `undefined` when there is no such regular file, or it is empty or off limits. Fails with 422 when it is malformed. */
export async function readConfigFile(path: string, machine: Machine): Promise<ConfigFile | undefined> {
  const { home, offLimits } = machine
  if (!(await hasContent(path))) return undefined
  const real = await realOrSame(path)
  const text = isProtected(real, await keysOf(offLimits)) ? '' : await readReal(real)
  if (!text.trim()) return undefined
  if (path.endsWith('.toml')) {
    // Anybody's file can name a variable. Only the user's own gets its value.
    const isOwn = real === (await realOrSame(join(home, CODEX_CONFIG)))
    return codexMcpConfig(text, isOwn ? await shareable(machine) : {})
  }
  const value = fieldsOf(await parseJsonc(text))
  return { value, projects: Object.entries(fieldsOf(value.projects)) }
}

async function shareable({ env, modelKeys }: Machine): Promise<Environment> {
  // Not even the user's own file gets these values: an agent can write that file too.
  const kept = new Set([...SERVERS_OWN_VARIABLES, ...(await modelKeys())])
  return Object.fromEntries(Object.entries(env).filter(([name]) => !kept.has(name.toUpperCase())))
}

/** Whether it is, or leads to, a regular file that isn't empty. */
export async function hasContent(path: string): Promise<boolean> {
  const status = await stat(path).catch(() => undefined)
  return status?.isFile() ? status.size > 0 : false
}

/** The members of an object; none of anything else. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

async function codexMcpConfig(text: string, env: Environment): Promise<ConfigFile> {
  const config = await parseToml(text)
  const servers = Object.entries(fieldsOf(config.mcp_servers)).flatMap(([name, table]) =>
    isRecord(table) ? [[name, codexEntry(table, env)]] : [],
  )
  return {
    value: { mcpServers: Object.fromEntries(servers) },
    // Their servers are in their own folders.
    projects: Object.keys(fieldsOf(config.projects)).map((folder) => [folder, undefined]),
  }
}

async function parseToml(text: string): Promise<Record<string, unknown>> {
  const { parse, TomlError } = await import('smol-toml')
  try {
    return parse(text)
  } catch (error) {
    const place = error instanceof TomlError ? `（第 ${error.line} 行）` : ''
    throw new AppError(`Codex 的 MCP 配置语法不完整${place}，请检查原配置。`, 422)
  }
}

function codexEntry(table: Record<string, unknown>, server: Environment): object {
  const variable = (name: string) => (Object.hasOwn(server, name) && server[name]) || `<${name}>`
  const { command, args, cwd, url, enabled, bearer_token_env_var: bearer } = table

  const headers = { ...fieldsOf(table.http_headers) }
  for (const [header, name] of Object.entries(fieldsOf(table.env_http_headers))) {
    if (typeof name === 'string') headers[header] = variable(name)
  }
  if (typeof bearer === 'string') headers.Authorization = `Bearer ${variable(bearer)}`

  const env = { ...fieldsOf(table.env) }
  for (const item of Array.isArray(table.env_vars) ? table.env_vars : []) {
    const name = isRecord(item) && item.source !== 'remote' ? item.name : item
    if (typeof name === 'string') env[name] = variable(name)
  }

  const unlessEmpty = (fields: object) => (Object.keys(fields).length > 0 ? fields : undefined)
  const entry = {
    ...{ command, args, cwd, env: unlessEmpty(env), url, headers: unlessEmpty(headers) },
    ...{ disabled: enabled === false, disabledTools: table.disabled_tools, enabledTools: table.enabled_tools },
  }
  return Object.fromEntries(Object.entries(entry).filter(([, value]) => value !== undefined))
}
