/** What `mcp.json` says of a server, and the reader that everything passes on its way into or out of that file. */
import { basename } from 'node:path'
import { unescape as percentDecode } from 'node:querystring'
import { connectedServiceIds } from '@assistant/domain/mcp'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { rememberNamedSecret } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'

const texts = z.record(z.string(), z.string())

const commonFields = {
  disabled: z.boolean().default(false),
  /** Written by the server, with references in place of its secrets. The user writes the others by hand. */
  managed: z.boolean().optional(),
  displayName: z.string().optional(),
  provider: z.enum(connectedServiceIds).optional(),
  disabledTools: z.array(z.string()).optional(),
  /** When present, only these tools are on. */
  enabledTools: z.array(z.string()).optional(),
  /** The name of a secret that holds the whole entry. */
  credentialsRef: z
    .string()
    .regex(/^mcp-config-[a-f0-9-]+$/)
    .optional(),
  oauth: z.boolean().optional(),
}

const localSchema = z.strictObject({
  command: z.string().min(1).max(4096),
  args: z.array(z.string().max(4096)).max(200).default([]),
  env: texts.default({}),
  cwd: z.string().max(4096).optional(),
  ...commonFields,
})

const remoteSchema = z.strictObject({
  url: z.url({ protocol: /^https?$/ }),
  headers: texts.default({}),
  /** Absent means streamable HTTP. */
  transportType: z.enum(['http', 'sse']).optional(),
  ...commonFields,
})

/** A child process that is spoken to over its standard input and output. */
export type LocalEntry = z.output<typeof localSchema>
export type RemoteEntry = z.output<typeof remoteSchema>
export type McpEntry = LocalEntry | RemoteEntry

/** The entries by name, in the file's order. A map, since "__proto__" is a name like any other. */
export type McpServers = ReadonlyMap<string, McpEntry>

type Fields = Record<string, unknown>

// Not `z.record`, which drops a member named "__proto__".
const fileSchema = z.object({
  mcpServers: z.custom<Record<string, Fields>>(
    (servers) => isRecord(servers) && Object.values(servers).every(isRecord),
    '配置里需要 mcpServers 对象，其中每个服务也是一个对象。',
  ),
})

const SERVER_NAME = /^[\w-]{1,32}$/
const TRANSPORTS = { local: ['stdio'], remote: ['http', 'streamable-http', 'streamable_http', 'streamableHttp', 'sse'] }
/** What other programs keep in an entry for themselves. Any other member may be a typing error, and is refused. */
const FOREIGN_MEMBERS = [
  ...['autoApprove', 'alwaysAllow', 'trust', 'isTrusted', 'timeout', 'longRunning', 'watchPaths', 'gallery'],
  ...['name', 'description', 'version', 'tags', 'logoUrl', 'providerUrl', 'installSource'],
]

export function isLocal(entry: McpEntry): entry is LocalEntry {
  return 'command' in entry
}

/** Whether the program runs a package or an image, which it downloads first. */
export function runsPackage(program: string): boolean {
  return /^(?:npx|npm|pnpm|yarn|bunx?|deno|uvx?|pipx|docker|podman)\b/.test(basename(program))
}

export function isToolEnabled({ disabledTools, enabledTools }: McpEntry, tool: string): boolean {
  return !disabledTools?.includes(tool) && (enabledTools?.includes(tool) ?? true)
}

/**
 * Reads a configuration as other programs write it too, and answers its normal form. One entry that is refused (422)
 * refuses the whole; a value that is no configuration at all fails with the validation error.
 */
export function readMcpConfig(json: unknown): McpServers {
  const written = Object.entries(fileSchema.parse(json).mcpServers)
  for (const [, fields] of written) rememberSecretsOf(fields)
  return new Map(written.map(([name, fields]) => [serverName(name), readEntry(name, fields)]))
}

/** One entry, as `readMcpConfig` would read it under that name. */
export function readMcpEntry(name: string, fields: object): McpEntry {
  rememberSecretsOf({ ...fields })
  return readEntry(name, { ...fields })
}

/** The text of `mcp.json`. */
export function configText(servers: McpServers): string {
  return `${JSON.stringify({ mcpServers: Object.fromEntries(servers) }, null, 2)}\n`
}

/** The name of a server that was added by its address. */
export function connectionId(text: string): string {
  return `custom_${sha256Hex(text).slice(0, 16)}`
}

function serverName(written: string): string {
  return SERVER_NAME.test(written) ? written : `service_${sha256Hex(written).slice(0, 12)}`
}

function readEntry(name: string, { type, transport, isActive, enabled = isActive, ...written }: Fields): McpEntry {
  const fields = Object.fromEntries(Object.entries(written).filter(([member]) => !FOREIGN_MEMBERS.includes(member)))
  const local = 'command' in fields
  const named = [type, transport].filter((alias) => alias !== undefined)
  if (!named.every((alias) => TRANSPORTS[local ? 'local' : 'remote'].some((allowed) => allowed === alias))) {
    throw new AppError(`「${name}」的连接方式不支持：${named.join('、')}。请使用网址连接或本机命令配置。`, 422)
  }

  const transportType = local ? undefined : transportOf(fields.url, named)
  const read = (local ? localSchema : remoteSchema).safeParse({
    ...(transportType && { transportType }),
    ...fields,
    ...(enabled === false && { disabled: true }),
    ...(serverName(name) !== name && { displayName: name }),
  })
  if (read.success) return read.data
  throw new AppError(`「${name}」的连接配置不正确：${read.error.issues.map(problemOf).join('；')}。`, 422)
}

/** `undefined` for what the address tells: of those that end in "/sse", nearly all speak nothing else. */
function transportOf(url: unknown, named: readonly unknown[]): 'http' | 'sse' | undefined {
  const looksSse = typeof url === 'string' && /\/sse\/?$/.test(URL.parse(url)?.pathname ?? '')
  if (named.length === 0) return looksSse ? 'sse' : undefined
  if (named.includes('sse')) return 'sse'
  return looksSse ? 'http' : undefined
}

function problemOf(issue: z.core.$ZodIssue): string {
  if (issue.code === 'unrecognized_keys') return `不支持字段 ${issue.keys.join('、')}`
  return `${issue.path.join('.') || '网址或命令'} 格式不对`
}

/** Must come before any check: the secrets of a refused entry have to stay out of the log too. */
function rememberSecretsOf({ url, env, headers }: Fields): void {
  const address = typeof url === 'string' ? URL.parse(url) : null
  if (address) {
    for (const [name, value] of address.searchParams) rememberNamedSecret('url', name, value)
    for (const piece of address.search.slice(1).split('&')) {
      const [name = ''] = piece.split('=', 1)
      rememberNamedSecret('url', percentDecode(name), piece.slice(piece.indexOf('=') + 1))
    }
    rememberNamedSecret('url', 'password', address.password)
  }
  for (const [kind, values] of Object.entries({ env, header: headers })) {
    for (const [name, value] of Object.entries(isRecord(values) ? values : {})) {
      if (typeof value === 'string') rememberNamedSecret(kind, name, value)
    }
  }
}
