import type { Query } from '#core/db/store.ts'

interface DeletedAgent {
  owner: string
  agentId: string
  /** The threads that went with it. */
  threadIds: readonly string[]
}

/** What one wing holds of an agent, and how it lets go of it when the agent is deleted. */
export interface Holdings {
  /** Deletes its rows, in the agent's own transaction. Answers the ids of what `release` can't find without them. */
  removeIn?(query: Query, agent: DeletedAgent): Promise<readonly string[] | undefined>
  /** What no rollback could bring back: files, programs, waiting work. Repeated after a failure or a kill. */
  release?(agent: DeletedAgent, ids: readonly string[]): Promise<void>
}
