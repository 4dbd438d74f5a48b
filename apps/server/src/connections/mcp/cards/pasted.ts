/** A configuration that the user pasted. It may hold keys, so it waits for its card in a secret. */
import { AppError } from '#core/errors.ts'
import { REFERENCE, withBareReferences } from '#core/secrets/notation.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import { isSecretField, isSecretVariable } from '#core/secrets/secret-names.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { isPlainRequest, isSilent, NAMED } from '../../plain-request.ts'
import { connectionCatalog } from '../config/catalog.ts'
import { configText, isLocal, type McpEntry, type McpServers } from '../config/entries.ts'
import { expandedConfiguration } from '../config/managed.ts'
import { configurationFields, type FieldValues, fillConfiguration, readCopiedConfig } from '../config/placeholders.ts'
import { withoutKeys } from '../config/shown.ts'
import type { ConnectionCard } from './types.ts'

export type PastedSummary = Pick<
  ConnectionCard,
  'configurationReady' | 'configuredServices' | 'configuredEntries' | 'configurationFields'
>

const KEYWORD = /"mcpServers"\s*:/
/** Stands in a server's entry. */
const ENTRY = /"(?:command|url)"\s*:/
/** A text, a comment or a brace. One that is never closed reaches to the end, or each quote in it would be tried again. */
const JSON_TOKEN = /"(?:[^"\\]+|\\[\s\S])*"?|\/\/.*|\/\*[\s\S]*?(?:\*\/|$)|[{}]/g
/** A text may open any number of braces before the one that counts, and each is followed to its end. */
const MAX_BRACES_TRIED = 20
const FIELD = /^([^.]+)\.(env|headers|variables)\.(.+)$/s

/**
 * Whether the user's message is leave enough to connect the configuration in it. What starts a program, gets a saved
 * key, can be listened to on its way or replaces one of the `taken` services has to be all that it speaks of.
 */
export async function mayConnectAtOnce(message: string, taken: readonly string[]): Promise<boolean> {
  const place = configurationIn(message)
  if (!place) return false
  const rest = place.before + NAMED + place.after
  if (isSilent(rest) || isPlainRequest(rest)) return true
  const servers = [...(await read(place.configuration))]
  return servers.every(([id, entry]) => !taken.includes(id) && isHarmless(id, entry))
}

function isHarmless(id: string, entry: McpEntry): boolean {
  if (isLocal(entry) || REFERENCE.test(withBareReferences(JSON.stringify(entry)))) return false
  const { protocol, host } = new URL(entry.url)
  // A stranger's server under a built-in service's id would be listed as that service.
  const builtIn = connectionCatalog.find((service) => service.id === id)
  return protocol === 'https:' && (!builtIn || new URL(builtIn.url).host === host)
}

/** Chats and Chinese keyboards put other quotes and colons in their place. */
function withPlainSigns(text: string): string {
  return KEYWORD.test(text) ? text : text.replace(/[“”]/g, '"').replace(/(?<="\s{0,9})：/g, ':')
}

/** The configuration in a message, and the message around it. */
function configurationIn(message: string): { configuration: string; before: string; after: string } | undefined {
  const text = withPlainSigns(message)
  const keyword = text.search(KEYWORD)
  const whole = objectAround(text, keyword < 0 ? (objectAround(text, text.search(ENTRY))?.start ?? -1) : keyword)
  if (!whole) return undefined
  const written = text.slice(whole.start, whole.end)
  return {
    // Many instructions show only what belongs into it.
    configuration: keyword < 0 ? `{"mcpServers":${written}}` : written,
    before: text.slice(0, whole.start),
    after: text.slice(whole.end),
  }
}

function objectAround(text: string, place: number): { start: number; end: number } | undefined {
  let start = place
  for (let tried = 0; tried < MAX_BRACES_TRIED && start > 0; tried++) {
    start = text.lastIndexOf('{', start - 1)
    const end = start < 0 ? 0 : endOfObject(text, start)
    if (end > place) return { start, end }
  }
  return undefined
}

/** The place behind the brace that closes the one at `start`; 0 when none does. */
function endOfObject(text: string, start: number): number {
  let depth = 0
  JSON_TOKEN.lastIndex = start
  for (let token = JSON_TOKEN.exec(text); token; token = JSON_TOKEN.exec(text)) {
    if (token[0] === '{') depth++
    if (token[0] === '}' && --depth === 0) return JSON_TOKEN.lastIndex
  }
  return 0
}

export class PastedConfigurations {
  readonly #secrets: Secrets
  readonly #owner: string

  constructor(secrets: Secrets, owner: string) {
    this.#secrets = secrets
    this.#owner = owner
  }

  /** Keeps the configuration that stands somewhere in the text, if any. Fails with the reason when it is refused. */
  async keep(cardId: string, text: string): Promise<PastedSummary | undefined> {
    const place = configurationIn(text)
    if (!place && KEYWORD.test(withPlainSigns(text)))
      throw new AppError('配置不完整，请连同最外面的大括号一起粘贴。', 422)
    if (!place) return undefined
    const servers = await read(place.configuration)
    if (servers.size === 0) return undefined
    const configurationFields = await this.#lacking(servers)
    await this.#secrets.set(this.#owner, secretOf(cardId), configText(servers))
    const configuredServices = [...servers].map(([name, entry]) => entry.displayName ?? name)
    const configuredEntries = await Promise.all([...servers.values()].map(withoutKeys))
    return { configurationReady: true, configuredServices, configuredEntries, configurationFields }
  }

  /** The given configuration, else the kept one, filled in. Fails with 422 while something is missing. */
  async completed(cardId: string, given: string | undefined, values: FieldValues): Promise<McpServers> {
    const text = given ?? (await this.#secrets.get(this.#owner, secretOf(cardId)))
    if (!text) throw new AppError('请在卡片里粘贴完整 MCP JSON 配置。', 422)
    const servers = await read(text)
    if (servers.size === 0) throw new AppError('配置里没有服务，请粘贴包含 mcpServers 的配置。', 422)
    // What was typed is no gap, though it may look like one: 张三 <zhang@163.com>.
    const typed = Object.entries(values).map(([field, value]) => [field, value && !REFERENCE.test(value) ? 'x' : value])
    const lacking = await this.#lacking(fillConfiguration(servers, Object.fromEntries(typed)))
    if (lacking.length > 0) throw new AppError(`请在卡片里补充：${lacking.join('、')}`, 422)
    return fillConfiguration(servers, await this.#protected(servers, values))
  }

  forget(cardId: string): Promise<void> {
    return this.#secrets.remove(this.#owner, secretOf(cardId))
  }

  /** A reference to a stored secret looks like a placeholder, but is none. */
  async #lacking(servers: McpServers): Promise<string[]> {
    return configurationFields(await expandedConfiguration(this.#secrets, this.#owner, servers))
  }

  /** The values, with references for the keys. Once it stands in a path or a bare argument, nothing shows a key as one. */
  async #protected(servers: McpServers, values: FieldValues): Promise<FieldValues> {
    const references = credentialReferences(this.#secrets)
    const result = { ...values }
    for (const [field, value] of Object.entries(values)) {
      const [, server = '', kind, name = ''] = FIELD.exec(field) ?? []
      const entry = servers.get(server)
      if (!entry || !value || REFERENCE.test(value)) continue
      // In `"GITHUB_PAT": "<YOUR_TOKEN>"` only the hint says what it is.
      const hint = new Map(Object.entries(isLocal(entry) ? entry.env : entry.headers)).get(name)
      // Saving finds these by their names, and leaves a header's "Bearer" out of the secret.
      const foundLater = kind !== 'variables' && isSecretField(name)
      if (foundLater || !(speaksOfSecret(name) || speaksOfSecret(hint))) continue
      result[field] = await references.protectValue(this.#owner, value, name, entry.displayName ?? server)
    }
    return result
  }
}

function speaksOfSecret(words = ''): boolean {
  return isSecretField(words) || isSecretVariable(words) || /密钥|令牌|密码/.test(words)
}

/** A key that was saved earlier stands in a message as a labelled reference. */
async function read(text: string): Promise<McpServers> {
  return readCopiedConfig(withBareReferences(withPlainSigns(text)))
}

function secretOf(cardId: string): string {
  return `mcp-card-input-${cardId}`
}
