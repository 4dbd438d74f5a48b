import type { UsageReport } from '#core/usage/meter.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { ResolvedModel } from '../../models/profile.ts'
import type { Confirm } from '../confirm.ts'
import type { ToolDefinition } from '../tool.ts'

/** What was too much for a provider. Of pictures, some take none. */
export type Excess = 'tokens' | 'bytes' | 'pictures'

export interface LoopOptions {
  /** An error fails the run. */
  model: ResolvedModel | Error
  prompt: string
  tools: ToolDefinition[]
  maxSteps: number
  idleTimeoutMs?: number
  /** With it, a run that reaches `maxSteps` or goes in circles gets a closing call without tools and fails with this text. */
  stepLimitNote?: string
  /** Asked between steps. */
  shouldContinue(): boolean
  chatTurn?: {
    /** The turn before had a tool's answer, and the user hasn't been told. */
    resultOwed: boolean
    /** The user has just spoken, so silence is no answer. */
    userWaits?: boolean
    /** Given where the user hears only what a tool sends: whether it has sent anything yet. */
    isHeard?: () => boolean
  }
  /** May shorten what one call sends. When it fails, the messages go out as they are. */
  foldTurn?(messages: ChatMessage[]): Promise<ChatMessage[] | undefined>
  /**
   * The same after the provider has refused a call for its size or its pictures. Nothing when there is no more to leave
   * out. `accepted` is called once the provider has taken it.
   */
  foldRefused?(
    messages: ChatMessage[],
    excess: Excess,
  ): Promise<{ messages: ChatMessage[]; accepted(): void } | undefined>
  /**
   * A call that fails in a way that may pass is made again after each of these waits. Then the events of an answer come
   * only once it has ended, so that nobody hears one that was given up.
   */
  retryWaitsMs?: readonly number[]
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
  /** Half an answer will do when the model's output limit has cut it. */
  mayBeCut?: boolean
  /** A call that fails in a way that may pass is made again after each of these waits, with its whole time anew. */
  retryWaitsMs?: readonly number[]
  onUsage(report: UsageReport): void | Promise<void>
}

/** One question without tools. It answers the whole text or fails. */
export type Complete = (model: ResolvedModel, options: CompleteOptions) => Promise<string>
