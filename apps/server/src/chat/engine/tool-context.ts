import type { Confirm } from './confirm.ts'

/** For whom a list of tools is made, and under what rules. A chat turn and a task's run give the same. */
export interface ToolContext {
  owner: string
  agentId: string
  /** The chat's thread. A task has none. */
  threadId?: string
  taskId?: string
  /** What a family of tools derives its own request keys from. */
  scope: string
  /** Aborted at every end of the turn or run. */
  signal: AbortSignal
  /** Whether the model takes pictures. */
  vision: boolean
  confirm: Confirm
  /** To be awaited before an effect: fails once the turn is over, or the task has lost its lease. */
  before(): Promise<void>
}
