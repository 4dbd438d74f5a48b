/** How services describe themselves, in which order they are listed, and how they are searched. */
import { askedAs, connectionCatalog } from '../config/catalog.ts'
import type { McpEntry } from '../config/entries.ts'
import type { McpServerStatus } from '../hub/types.ts'
import { installableDirectory } from '../library/directory.ts'
import type { SignInStatus } from '../oauth/oauth.ts'
import { hostIn, nameWithoutHost } from './shown-name.ts'
import { type ConnectionDefinition, type ConnectionItem, CUSTOM_SERVICE, OWN_CATEGORY } from './types.ts'

const MAX_INSTALLABLE = 8

const builtIn: readonly ConnectionDefinition[] = connectionCatalog.map(({ url, ...definition }) => definition)

const custom: ConnectionDefinition = {
  ...definitionOf(CUSTOM_SERVICE, { displayName: '自定义 MCP' }),
  description: '粘贴 MCP 配置，安全连接自己的服务',
  authentication: 'none',
}

/** How a server in `mcp.json` is described. */
export function definitionOf(id: string, entry: Pick<McpEntry, 'displayName' | 'oauth'>): ConnectionDefinition {
  return {
    id,
    name: entry.displayName ?? id,
    description: '自定义 MCP 服务',
    kind: 'mcp',
    category: OWN_CATEGORY,
    authentication: entry.oauth ? 'oauth' : 'auto',
    ...builtIn.find((service) => service.id === id),
  }
}

/** The built-in services come first, then those that were saved, then the servers that were written by hand. */
export function listedDefinitions(
  stored: readonly ConnectionDefinition[],
  servers: readonly McpServerStatus[],
): ConnectionDefinition[] {
  const byId = new Map([...builtIn, custom, ...stored].map((definition) => [definition.id, definition]))
  for (const server of servers) if (!byId.has(server.name)) byId.set(server.name, definitionOf(server.name, server))
  return [...byId.values()]
}

export function connectionItem(
  definition: ConnectionDefinition,
  server: McpServerStatus | undefined,
  { waiting, account, error = server?.error }: SignInStatus,
): ConnectionItem {
  const idle = error ? 'error' : 'available'
  const state = server?.connected ? 'connected' : waiting ? 'waiting' : idle
  const { tools = 0, disabled } = server ?? {}
  return { ...definition, configured: server !== undefined, account, state, tools, disabled, error }
}

/** The services that hold any word of the query, or are named or meant in one; all of them when it has none. */
export function matchingServices(items: readonly ConnectionItem[], query: string): ConnectionItem[] {
  const words = wordsOf(query)
  return items.filter(
    ({ id, name, description, category }) =>
      words.length === 0 ||
      holdsAny(words, id, nameWithoutHost(name), description, category) ||
      isNamedIn(words, nameWithoutHost(name)) ||
      askedAs[id]?.some((meant) => words.some((word) => word.includes(meant))),
  )
}

/** The names of those that call themselves after a built-in service, and are somebody else's. */
export function borrowedNames(items: readonly Pick<ConnectionItem, 'name'>[]): string[] {
  const names = items.map(({ name }) => name)
  return names.filter((name) =>
    connectionCatalog.some((service) => {
      const [host, domain] = [hostIn(name), new URL(service.url).hostname.split('.').slice(-2).join('.')]
      const isNamedSo = nameWithoutHost(name).toLowerCase().includes(service.name.toLowerCase())
      return isNamedSo && host !== undefined && !`.${host}`.endsWith(`.${domain}`)
    }),
  )
}

/** What the directory offers beyond the listed services. A match in the name comes first. */
export function matchingInstallable(listed: readonly ConnectionItem[], query: string) {
  const words = wordsOf(query)
  const known = new Set(listed.map(({ name }) => name.toLowerCase()))
  const byName = ({ name }: { name: string }) => Number(holdsAny(words, name) || isNamedIn(words, name))
  return installableDirectory()
    .filter(
      ({ name, description, category }) =>
        !known.has(name.toLowerCase()) && (holdsAny(words, name, description, category) || isNamedIn(words, name)),
    )
    .sort((a, b) => byName(b) - byName(a))
    .slice(0, MAX_INSTALLABLE)
    .map(({ name, description, kind, category, source }) => ({ name, description, kind, category, source }))
}

function wordsOf(query: string): string[] {
  return query.toLowerCase().split(/\s+/).filter(Boolean)
}

function holdsAny(words: readonly string[], ...texts: string[]): boolean {
  const text = texts.join(' ').toLowerCase()
  return words.some((word) => text.includes(word))
}

/** Chinese has no blanks: "高德地图导航" names 高德地图. A part in Latin letters must stand alone, or "email" names AI. */
function isNamedIn(words: readonly string[], name: string): boolean {
  const parts = name.toLowerCase().match(/\p{Script=Han}{2,}|[a-z][a-z\d]+/gu) ?? []
  return parts.some((part) => {
    const alone = /^[a-z]/.test(part) ? new RegExp(`(?<![a-z])${part}(?![a-z])`) : part
    return words.some((word) => word.search(alone) >= 0)
  })
}
