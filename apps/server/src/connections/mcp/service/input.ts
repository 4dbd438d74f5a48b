import { connectedServiceIds } from '@assistant/domain/mcp'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { keyEntry } from '../config/catalog.ts'
import { connectionId, type McpServers, readMcpConfig, readMcpEntry } from '../config/entries.ts'

const { badInput, badUrl } = zhCN.mcp

// A body that nearly fits one form fails with that form's messages, not with the union's.
export const connectionInput = z.union(
  [
    z.object({ provider: z.enum(connectedServiceIds), key: z.string().min(1, badInput) }),
    z.object({
      name: z.string().trim().min(1, badInput),
      url: z.url({ protocol: /^https?$/, error: badUrl }),
      key: z.string().optional(),
    }),
    z.object({ config: z.string().min(1, badInput) }),
  ],
  badInput,
)

/** A known service with the user's key, a server by its address, or the text of a configuration. */
export type ConnectionInput = z.output<typeof connectionInput>

export function serversOf(input: ConnectionInput): McpServers {
  if ('config' in input) return readMcpConfig(JSON.parse(input.config))
  if ('provider' in input) return new Map([[input.provider, keyEntry(input.provider, input.key)]])
  const { name, url, key } = input
  const id = connectionId(`${name}\0${url}`)
  return new Map([
    [id, readMcpEntry(id, { url, displayName: name, headers: key ? { Authorization: `Bearer ${key}` } : {} })],
  ])
}

export const connectOptions = z.object({
  key: z.string().min(1).max(32_768).optional(),
  /** The card from which the user connects. */
  cardId: z.string().optional(),
  /** Connects anew even when the service is connected. */
  reload: z.boolean().optional(),
})

export type ConnectOptions = z.output<typeof connectOptions>
