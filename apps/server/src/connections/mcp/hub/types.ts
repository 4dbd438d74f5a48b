import type { JsonSchema } from '#chat/engine/tool.ts'
import type { MediaPart } from '#chat/messages/content.ts'
import type { McpEntry } from '../config/entries.ts'

export interface McpTool {
  server: string
  /** The server's own name for the tool. */
  tool: string
  /** The name that agents use: unique among all servers, and fit for every model provider. */
  name: string
  description: string
  inputSchema: JsonSchema
  destructive: boolean
}

export interface McpServerStatus {
  name: string
  displayName?: string
  provider?: string
  disabled?: true
  transport: 'stdio' | 'http'
  connected: boolean
  /** How many tools are switched on. */
  tools: number
  error?: string
}

export interface McpStatus {
  servers: McpServerStatus[]
  /** Why the file couldn't be read. The servers are then those that were read before. */
  error?: string
}

export interface McpCallResult {
  text: string
  /** The result's images. */
  content: MediaPart[]
  /** The server's own verdict: the call itself has worked. */
  isError: boolean
}

/** What a server that refused a request said of how to sign in. */
export interface Challenge {
  scope?: string
  resourceMetadataUrl?: URL
}

/** The tokens of a server that the user has signed in to. */
export interface ServerAccess {
  token(): string | undefined
  /** Settles once there is a newer token than the refused one. Fails when the user has to sign in again. */
  renew(refused: string | undefined, challenge: Challenge): Promise<void>
}

export interface HubOptions {
  /** The servers, in place of those in the file. */
  initialConfig?: ReadonlyMap<string, McpEntry>
  /** Local servers are neither saved nor started: who asks for them may not be this computer's user. */
  remoteOnly?: boolean
  /** Turns the stored entry into the one that is started. */
  resolveConfig?(name: string, entry: McpEntry): Promise<McpEntry>
  /** Gets whatever the resolved entry has to download before it can start. It may take minutes. */
  download?(entry: McpEntry, signal: AbortSignal): Promise<void>
  /** Gets the resolved entry. */
  authProvider?(name: string, entry: McpEntry): Promise<ServerAccess | undefined>
  connectTimeoutMs?: number
  callTimeoutMs?: number
  now?(): number
}

/** What a failed request says about the request, and about the connection. */
export interface FailureSigns {
  /** The server may have done what it was asked. */
  outcomeUnknown?: boolean
  /** The connection is of no further use. */
  broken?: boolean
  /** The server has forgotten the session, and has done nothing. */
  sessionLost?: boolean
  /** Set when the server wants another key, or a sign-in. */
  challenge?: Challenge
}

export class McpFailure extends Error {
  readonly signs: FailureSigns

  constructor(message: string, signs: FailureSigns) {
    super(message)
    this.signs = signs
  }

  /** The action service reads it here. */
  get outcomeUnknown(): boolean {
    return this.signs.outcomeUnknown === true
  }
}
