import type { UsageReport } from '#core/usage/meter.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { ResolvedModel } from '../../models/profile.ts'
import type { Confirm } from '../confirm.ts'
import type { ToolDefinition } from '../tool.ts'

export interface LoopOptions {
  /** An error fails the run. */
  model: ResolvedModel | Error
  prompt: string
  tools: ToolDefinition[]
  maxSteps: number
  idleTimeoutMs?: number
  /** With it, a run that reaches `maxSteps` gets one closing call without tools and then fails with this text. */
  stepLimitNote?: string
  /** Asked between steps. */
  shouldContinue(): boolean
  /** A result is owed when a tool has answered and the user hasn't been told. */
  chatTurn?: { resultOwed: boolean }
  /** May shorten what one call sends. When it fails, the messages go out as they are. */
  foldTurn?(messages: ChatMessage[]): Promise<ChatMessage[] | undefined>
  onUsage(report: UsageReport): void | Promise<void>
  native: NativeContext
}

/** On whose behalf Codex runs its own commands, and how it asks for consent. */
export interface NativeContext {
  owner: string
  agentId: string
  taskId?: string
  confirm: Confirm
}

export interface CompleteOptions {
  system: string
  prompt: string
  timeoutMs: number
  /** Ends the call, which then fails with the signal's reason. */
  signal?: AbortSignal
  /** What its rows in the usage say that it was for. */
  purpose?: string
  onUsage(report: UsageReport): void | Promise<void>
}

/** One call without tools. It answers the whole text or fails. */
export type Complete = (model: ResolvedModel, options: CompleteOptions) => Promise<string>
