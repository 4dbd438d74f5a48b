/**
 * What a pasted configuration leaves for the user to fill in. A field is named "<server>.env.<name>",
 * "<server>.headers.<name>" or "<server>.variables.<name>"; a variable stands inside a text.
 */
import { randomUUID } from 'node:crypto'
import { unescape as percentDecode } from 'node:querystring'
import { standsForKey } from '#core/secrets/may-be-key.ts'
import { withBareReferences } from '#core/secrets/notation.ts'
import { expandConfig, protectConfig } from '#core/secrets/server-config.ts'
import { isLocal, type McpEntry, type McpServers, readMcpConfig } from './entries.ts'
import { parseJsonc } from './jsonc.ts'

export type FieldValues = Readonly<Record<string, string>>

const PLACEHOLDER =
  /<[^<>]+>|\$\{[a-z_]\w*\}|your[_\- ].{0,200}(?:key|token|secret)|填入|替换.{0,200}(?:key|密钥)|your_|\*{3}|(?:\.{3}|…)$/is
/** As in 您在高德官网上申请的key. */
const CHINESE = /\p{Script=Han}/u
const SCHEME = /^(?:Bearer|Basic|Token)\s+/i
const VARIABLE = /\$\{([A-Z_][A-Z0-9_]*)\}|<([^<>]+)>/g
const URL_PARTS = /^([^/?#]*\/\/[^/?#]*)([^?#]*)([^#]*)(.*)$/s

/** A configuration that people copy around. What stands in it for a key is put in brackets, as in `<API_KEY>`. */
export async function readCopiedConfig(text: string): Promise<McpServers> {
  const servers = [...readMcpConfig(await parseJsonc(withBracketedInputs(text)))]
  return new Map(await Promise.all(servers.map(async ([name, entry]) => [name, await withMarkedHints(entry)] as const)))
}

/** Editors ask for `${input:key}` themselves, and take `${env:KEY}` from where they run. */
export function withBracketedInputs(text: string): string {
  return text.replace(/\$\{(?:input|env):([\w.-]+)\}/g, '<$1>')
}

async function withMarkedHints(entry: McpEntry): Promise<McpEntry> {
  const values = new Map<string, string>()
  const isHint = (value: string, field: string) =>
    (CHINESE.test(value) || standsForKey(value)) && !/[<>]/.test(value) && !/passw/i.test(field)
  const taken = await protectConfig(entry, async (value, field) => {
    const name = randomUUID()
    values.set(name, isHint(value, field) ? `<${value}>` : value)
    return name
  })
  return expandConfig(taken, async (name) => values.get(name))
}

export function configurationFields(servers: McpServers): string[] {
  return [...new Set([...servers].flatMap(([server, entry]) => fieldsOf(entry).map((field) => `${server}.${field}`)))]
}

/** Whether the value of a variable or header is only a hint at what belongs there. */
export function looksOpen(value: string): boolean {
  return value === '' || PLACEHOLDER.test(value)
}

/** People type only the key into a field that was pasted as "Bearer <API_KEY>". */
export function withScheme(value: string, pasted: string): string {
  const [scheme] = SCHEME.exec(pasted) ?? []
  const key = value.trim()
  return scheme && !/\s/.test(key) ? scheme + key : value
}

function fieldsOf(entry: McpEntry): string[] {
  const [kind, values, texts] = isLocal(entry)
    ? (['env', entry.env, entry.args] as const)
    : (['headers', entry.headers, [percentDecode(entry.url)]] as const)
  const open = Object.entries(values).filter(([, value]) => looksOpen(value))
  const variables = texts.flatMap((text) =>
    [...text.matchAll(VARIABLE)].map(([, name, bracketed]) => name ?? bracketed),
  )
  return [...open.map(([name]) => `${kind}.${name}`), ...variables.map((name) => `variables.${name}`)]
}

/** A copy with the values put in. An empty value fills nothing, and the host of an address is never changed. */
export function fillConfiguration(servers: McpServers, values: FieldValues): McpServers {
  return new Map(
    [...servers].map(([server, entry]) => [server, fillEntry(entry, (field) => values[`${server}.${field}`])]),
  )
}

function fillEntry(entry: McpEntry, given: (field: string) => string | undefined): McpEntry {
  const substitute = (text: string) =>
    text.replace(VARIABLE, (found, name, bracketed) => given(`variables.${name ?? bracketed}`) || found)
  const fill = (kind: string, values: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(values).map(([name, text]) => {
        const value = given(`${kind}.${name}`)
        return [name, value ? withScheme(value, text) : substitute(text)]
      }),
    )

  return isLocal(entry)
    ? { ...entry, args: entry.args.map(substitute), env: fill('env', entry.env) }
    : { ...entry, url: fillUrl(entry.url, substitute), headers: fill('headers', entry.headers) }
}

/** Works on the text: a URL parser would encode the references in the pieces that stay as they are. */
function fillUrl(url: string, substitute: (text: string) => string): string {
  const [, origin = url, path = '', query = '', fragment = ''] = URL_PARTS.exec(url) ?? []
  const fill = (written: string, decoded: string, encode: (text: string) => string) => {
    const filled = substitute(decoded)
    return filled === decoded ? written : withBareReferences(encode(filled))
  }
  const formEncode = (text: string) => new URLSearchParams({ '': text }).toString().slice(1)

  const filledPath = path.replace(/[^/]+/g, (segment) => fill(segment, percentDecode(segment), encodeURIComponent))
  const filledQuery = query.replace(
    /=([^&]*)/g,
    (_, value: string) => `=${fill(value, percentDecode(value.replaceAll('+', ' ')), formEncode)}`,
  )
  return origin + filledPath + filledQuery + fragment
}
