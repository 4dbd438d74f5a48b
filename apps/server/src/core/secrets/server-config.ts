/** Where credentials stand in the configuration of an MCP server: taking them out, and putting them back. */
import { unescape as percentDecode } from 'node:querystring'
import { isToken } from '../log/index.ts'
import { REFERENCE, referenceTo, withBareReferences } from './notation.ts'
import { isSecretField } from './secret-names.ts'

/** The members that can hold credentials. All others pass through as they are. */
export type McpServerConfig =
  { command: string; args?: string[]; env?: Record<string, string> } | { url: string; headers?: Record<string, string> }

/** Saves the value that was found in a field, and yields the name of its secret. */
export type Save = (value: string, field: string) => Promise<string>

/** The value behind a reference; `undefined` leaves the reference in place. */
type Read = (name: string) => Promise<string | undefined>

const FLAG = /^-[\w-]+$/
/** The names that an argument begins with, one after the other: "--env=API_KEY=…" has two. */
const ASSIGNED_NAMES = /(-[\w-]+|[A-Za-z_]\w*)=/gy
const HEADER = /^([A-Za-z][\w-]*):\s*(.*)$/s
const URL_START = /^https?:\/\//i
const QUERY_PARAMETER = /[?&]([^?&#=]+)=([^&#]*)/g
const URL_PASSWORD = /^(https?:\/\/[^/?#@:]*:)([^/?#]+)(@.*)$/is
const PATH_SEGMENT = /(?<=\/)[^/?#]+/g
/** Such as "postgres://user:password@host/db". */
const CONNECTION_STRING = /^(?!https?:)[a-z][\w+.-]*:\/\/[^\s/@:]*:[^\s/@]+@\S+$/i

/** A deep copy with references in place of the credentials. */
export async function protectConfig<Config extends McpServerConfig>(config: Config, save: Save): Promise<Config> {
  const copy = structuredClone(config)
  const server: McpServerConfig = copy
  const fields = fieldsOf(server)
  for (const [field, value] of Object.entries(fields)) {
    fields[field] = await (isSecretField(field) ? protectValue(value, field, save) : protectNameless(value, save))
  }
  if (!('command' in server)) server.url = await protectUrl(server.url, save)
  else if (server.args) server.args = await protectArguments(server.args, save)
  return copy
}

/** A deep copy with the credentials in place of their references. */
export async function expandConfig<Config extends McpServerConfig>(config: Config, read: Read): Promise<Config> {
  const copy = structuredClone(config)
  const server: McpServerConfig = copy
  if (!('command' in server)) server.url = await expandText(server.url, read, true)
  else if (server.args) server.args = await Promise.all(server.args.map((arg) => expandText(arg, read, holdsUrl(arg))))
  const fields = fieldsOf(server)
  for (const [field, value] of Object.entries(fields)) fields[field] = await expandText(value, read, false)
  return copy
}

function fieldsOf(server: McpServerConfig): Record<string, string> {
  return ('command' in server ? server.env : server.headers) ?? {}
}

async function protectArguments(args: readonly string[], save: Save): Promise<string[]> {
  const result: string[] = []
  let secretFlag: string | undefined
  for (const arg of args) {
    result.push(await (secretFlag ? protectValue(arg, secretFlag, save) : protectArgument(arg, save)))
    secretFlag = !secretFlag && FLAG.test(arg) && isSecretField(arg) ? arg : undefined
  }
  return result
}

async function protectArgument(arg: string, save: Save): Promise<string> {
  let start = 0
  for (const [assigned, name = ''] of arg.matchAll(ASSIGNED_NAMES)) {
    start += assigned.length
    if (isSecretField(name)) return arg.slice(0, start) + (await protectValue(arg.slice(start), name, save))
  }
  return arg.slice(0, start) + (await protectUnassigned(arg.slice(start), save))
}

async function protectUnassigned(value: string, save: Save): Promise<string> {
  const [, header, headerValue = ''] = HEADER.exec(value) ?? []
  if (header && isSecretField(header)) return `${header}: ${await protectValue(headerValue, header, save)}`
  return URL_START.test(value) ? protectUrl(value, save) : protectNameless(value, save)
}

/** A connection string is saved whole: its password may be a word like "postgres", which other texts must keep. */
async function protectNameless(value: string, save: Save): Promise<string> {
  if (CONNECTION_STRING.test(value)) return (await referenceFor(value, 'password', save)) ?? value
  return isToken(value) ? protectValue(value, 'key', save) : value
}

async function protectUrl(url: string, save: Save): Promise<string> {
  let result = url
  // From the last to the first, so that the places found in the original stay true.
  for (const match of [...url.matchAll(QUERY_PARAMETER)].reverse()) {
    const [parameter, name = '', value = ''] = match
    const field = formDecode(name)
    const reference = isSecretField(field) && (await referenceFor(formDecode(value), field, save))
    const end = match.index + parameter.length
    if (reference) result = result.slice(0, end - value.length) + reference + result.slice(end)
  }
  for (const token of result.match(PATH_SEGMENT)?.filter(isToken) ?? []) {
    const reference = await protectValue(token, 'key', save)
    result = result.replace(`/${token}`, () => `/${reference}`)
  }
  const [, before, password = '', after] = URL_PASSWORD.exec(result) ?? []
  const reference = await referenceFor(percentDecode(password), 'password', save)
  return reference ? `${before}${reference}${after}` : result
}

/** The word of an authorisation scheme is no part of the secret, and stays. */
async function protectValue(value: string, field: string, save: Save): Promise<string> {
  const [, scheme, secret = value] = /^(Bearer|Basic|Token)\s+(\S.*)$/is.exec(value) ?? []
  const reference = (await referenceFor(secret, field, save)) ?? secret
  return scheme ? `${scheme} ${reference}` : reference
}

/** `undefined` for a value that is empty or protected already. */
async function referenceFor(value: string, field: string, save: Save): Promise<string | undefined> {
  return value === '' || REFERENCE.test(value) ? undefined : referenceTo(await save(value, field))
}

function formDecode(text: string): string {
  return percentDecode(text.replaceAll('+', ' '))
}

/** True wherever `protectArgument` finds a URL: what was decoded there has to be encoded again. */
export function holdsUrl(arg: string): boolean {
  return URL_START.test(arg.replace(ASSIGNED_NAMES, ''))
}

/** One pass: a value that looks like a reference is not expanded in its turn. */
async function expandText(text: string, read: Read, inUrl: boolean): Promise<string> {
  const textsAndNames = withBareReferences(text).split(REFERENCE)
  const pieces = textsAndNames.map(async (piece, index) => {
    if (index % 2 === 0) return piece
    const value = await read(piece)
    if (value === undefined) return referenceTo(piece)
    return inUrl ? encodeURIComponent(value) : value
  })
  return (await Promise.all(pieces)).join('')
}
