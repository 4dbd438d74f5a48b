/** How an installed extension appears in the library. */
import type { Store } from '#core/db/store.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { type ConnectionItem, OWN_CATEGORY } from '../service/types.ts'
import { type ConnectorItem, officialWebsite } from './directory.ts'

/** What the library reads of the installer's record. */
export interface ListedExtension extends Pick<ConnectorItem, 'id' | 'name' | 'description' | 'kind'> {
  source: string
  version: string
  subpath?: string
  runtime?: string
  origin?: string
  enabled: boolean
  installedAt: string
  connectionId?: string
  modifiedAt?: string
}

export const ADDED_BY_USER = '自己加的'
const INSTALLED_IN_CHAT = '对话里装'
const MAX_MESSAGES_READ = 30

/** Projects' own sites by their repository, as their packages name them. Any other shows the site that hosts it. */
const PROJECT_WEBSITES = new Map([
  ['https://github.com/modelcontextprotocol/servers', 'https://modelcontextprotocol.io'],
  ['https://github.com/microsoft/playwright', 'https://playwright.dev'],
])

export function extensionItem(
  extension: ListedExtension,
  service: ConnectionItem | undefined,
  sourceLabel: string,
): ConnectorItem {
  const { id, name, description, kind, connectionId, source, installedAt, version, subpath, runtime } = extension
  const { category = OWN_CATEGORY, state = 'available', tools = 0, error, authentication = 'none' } = service ?? {}
  return {
    id: `extension:${id}`,
    extensionId: id,
    connectionId,
    name,
    description,
    kind,
    category: category === OWN_CATEGORY ? '开发' : category,
    installed: true,
    state,
    tools,
    error,
    authentication,
    disabled: !extension.enabled || service?.disabled,
    source,
    sourceLabel,
    website: PROJECT_WEBSITES.get(source.toLowerCase()) ?? officialWebsite(source),
    installedAt,
    version,
    subpath,
    modified: extension.modifiedAt !== undefined,
    remote: runtime === 'http' || runtime === 'sse' || version === 'remote',
  }
}

/** Whether the extension is that item, installed: the list never shows both. */
export function isSameConnector(
  { kind, name, connectionId, source, subpath }: ListedExtension,
  item: ConnectorItem,
): boolean {
  if (item.kind !== kind) return false
  if (item.name.toLowerCase() === name.toLowerCase()) return true
  if (connectionId && item.connectionId === connectionId) return true
  if (!item.installable || !item.source) return false
  return (
    item.source === source ||
    (!!subpath && item.source.startsWith(`${source}/tree/`) && item.source.endsWith(`/${subpath}`))
  )
}

/** Says where extensions came from. One whose record doesn't tell is looked for in the stored chats. */
export class PackageOrigins {
  readonly #store: Pick<Store, 'query'>
  /** The extensions that were found in a chat. The others are looked for again: theirs may still be stored later. */
  readonly #fromChat = new Set<string>()

  constructor(store: Pick<Store, 'query'>) {
    this.#store = store
  }

  async packageOrigin(owner: string, { id, source, origin }: ListedExtension): Promise<string> {
    if (origin === 'chat') return INSTALLED_IN_CHAT
    if (/[\\/]\.codex(?:[\\/]|$)/.test(source)) return '从 Codex 带过来'
    if (/[\\/]\.claude(?:[\\/]|$)/.test(source)) return '从 Claude Code 带过来'
    const key = `${owner}\0${id}`
    if (!this.#fromChat.has(key) && (await this.#installedInChat(owner, id))) this.#fromChat.add(key)
    return this.#fromChat.has(key) ? INSTALLED_IN_CHAT : ADDED_BY_USER
  }

  async #installedInChat(owner: string, id: string): Promise<boolean> {
    const { rows } = await this.#store.query<{ content: string }>(
      `select message->>'content' as content
       from runs join threads on threads.id = runs.thread_id, jsonb_array_elements(runs.messages) as message
       where threads.owner = $1 and message->>'role' = 'tool' and strpos(message->>'content', $2) > 0
       limit $3`,
      [owner, id, MAX_MESSAGES_READ],
    )
    return rows.some(({ content }) => {
      const answer = parseJson(content)
      return isRecord(answer) && isRecord(answer.installed) && answer.installed.id === id
    })
  }
}
