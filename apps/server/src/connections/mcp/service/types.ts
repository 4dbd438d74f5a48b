import type { Kind } from '#core/db/store.ts'

/** The record kind of `ConnectionDefinition`. */
export const CONNECTIONS: Kind<ConnectionDefinition> = 'connections'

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
