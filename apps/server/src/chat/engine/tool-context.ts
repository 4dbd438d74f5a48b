import type { Confirm } from './confirm.ts'

/** For whom a list of tools is made, and under what rules. A chat turn and a task's run give the same. */
export interface ToolContext {
  owner: string
  agentId: string
  /** The chat's thread, or the one that a task reports back to. It is `taskId` that tells a task from a chat. */
  threadId?: string
  taskId?: string
  /** The routine that started the task. */
  routineId?: string
  /** What a family of tools derives its own request keys from. */
  scope: string
  /** Aborted at every end of the turn or run. */
  signal: AbortSignal
  /** Whether the model takes pictures. */
  vision: boolean
  /**
   * The message that this chat turn answers, when the user typed it themselves. Absent in a task, in the thread of a
   * hand-off, after a notice and after a click on a choice: a model wrote those, so they are no leave to use a secret
   * or to start a program.
   */
  ownWords?: string
  confirm: Confirm
  /** To be awaited before an effect: fails once the turn is over, or the task has lost its lease. */
  before(): Promise<void>
}
