import type { Kind } from '#core/db/store.ts'
import type { McpEntry } from '../config/entries.ts'

export const CONNECTIONS: Kind<StoredConnection> = 'connections'

/** The service that stands for "paste your own configuration". */
export const CUSTOM_SERVICE = 'custom'

/** The category of whatever the user has added. */
export const OWN_CATEGORY = '我添加的'

/** A service that can be connected. Its id is a server's name, a built-in service's id or an installation's. */
export interface ConnectionDefinition {
  id: string
  name: string
  description: string
  kind: 'mcp' | 'skill'
  category: string
  authentication: 'oauth' | 'auto' | 'key' | 'none'
  helpUrl?: string
  keyLabel?: string
  steps?: readonly string[]
  source?: string
}

interface StoredConnection extends ConnectionDefinition {
  /** Its entry at its last disconnect, with references in place of its secrets. */
  configuration?: McpEntry
}

export interface ConnectionItem extends ConnectionDefinition {
  /** `mcp.json` has a server of this name. */
  configured: boolean
  account?: string
  /** "waiting": for the user to sign in. */
  state: 'connected' | 'waiting' | 'error' | 'available'
  /** How many tools are switched on. */
  tools: number
  disabled?: true
  error?: string
}

export type ConnectOutcome = { state: 'connected' } | { state: 'waiting'; url?: string; needsKey?: true }
