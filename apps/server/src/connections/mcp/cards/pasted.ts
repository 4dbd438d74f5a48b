/** A configuration that the user pasted. It may hold keys, so it waits for its card in a secret. */
import { AppError } from '#core/errors.ts'
import { isSecretField, isSecretVariable } from '#core/log/index.ts'
import { REFERENCE, referenceTo, withBareReferences } from '#core/secrets/notation.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { protectConfig } from '#core/secrets/server-config.ts'
import { configText, isLocal, type McpEntry, type McpServers, readMcpConfig } from '../config/entries.ts'
import { expandedConfiguration } from '../config/managed.ts'
import { configurationFields, type FieldValues, fillConfiguration } from '../config/placeholders.ts'
import type { ConnectionCard } from './types.ts'

export type PastedSummary = Pick<
  ConnectionCard,
  'configurationReady' | 'configuredServices' | 'configuredEntries' | 'configurationFields'
>

const HIDDEN = 'hidden'
const FIELD = /^([^.]+)\.(env|headers|variables)\.(.+)$/s

export class PastedConfigurations {
  readonly #secrets: Secrets
  readonly #owner: string

  constructor(secrets: Secrets, owner: string) {
    this.#secrets = secrets
    this.#owner = owner
  }

  /** Keeps the configuration that stands somewhere in the text. `undefined` when none can be read there. */
  async keep(cardId: string, text: string): Promise<PastedSummary | undefined> {
    if (!text.includes('"mcpServers"')) return undefined
    try {
      const servers = read(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1))
      if (servers.size === 0) return undefined
      const configurationFields = await this.#lacking(servers)
      await this.#secrets.set(this.#owner, secretOf(cardId), configText(servers))
      const configuredServices = [...servers].map(([name, entry]) => entry.displayName ?? name)
      const configuredEntries = await Promise.all([...servers.values()].map(withoutKeys))
      return { configurationReady: true, configuredServices, configuredEntries, configurationFields }
    } catch {
      return undefined
    }
  }

  /** The text of the given configuration, else of the kept one, filled in. Fails with 422 while something is missing. */
  async completed(cardId: string, given: string | undefined, values: FieldValues): Promise<string> {
    const text = given ?? (await this.#secrets.get(this.#owner, secretOf(cardId)))
    if (!text) throw new AppError('请在卡片里粘贴完整 MCP JSON 配置。', 422)
    const servers = read(text)
    if (servers.size === 0) throw new AppError('配置里没有服务，请粘贴包含 mcpServers 的配置。', 422)
    const lacking = await this.#lacking(fillConfiguration(servers, values))
    if (lacking.length > 0) throw new AppError(`请在卡片里补充：${lacking.join('、')}`, 422)
    return configText(fillConfiguration(servers, await this.#protected(servers, values)))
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

/** References stay: they show which of the user's saved keys the server would get. */
async function withoutKeys(entry: McpEntry): Promise<McpEntry> {
  const shown = await protectConfig(entry, async () => HIDDEN)
  if (!isLocal(shown)) return shown
  const env = Object.entries(shown.env).map(([name, value]) => [
    name,
    isSecretVariable(name) && !REFERENCE.test(value) ? referenceTo(HIDDEN) : value,
  ])
  return { ...shown, env: Object.fromEntries(env) }
}

function speaksOfSecret(words = ''): boolean {
  return isSecretField(words) || isSecretVariable(words) || /密钥|令牌|密码/.test(words)
}

/** A key that was saved earlier stands in a message as a labelled reference. */
function read(text: string): McpServers {
  return readMcpConfig(JSON.parse(withBareReferences(text)))
}

function secretOf(cardId: string): string {
  return `mcp-card-input-${cardId}`
}
