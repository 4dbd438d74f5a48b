/** Structured results that an agent keeps for the user: plans, comparisons, reports, spending. */
import type { Artifact } from '#chat/engine/conversation/tools/background.ts'
import type { Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'

/** The record kind. */
export const AGENT_RESULTS = 'agent-artifacts'

type Content = Pick<Artifact, 'title' | 'summary'> & { kind: Artifact['kind'] | 'finance'; data: object }
type Source = { taskId: string } | { threadId: string }

export type AgentResult = Content & Source & { id: string; agentId: string; createdAt: string }

/** Within one task or thread, saving under the same `key` again overwrites. */
export function saveResult(
  store: Pick<Store, 'put'>,
  owner: string,
  content: Content,
  { key, ...origin }: Source & { key: string; agentId: string },
): Promise<AgentResult> {
  const id = sha256Hex('taskId' in origin ? `${origin.taskId}:${key}` : `thread:${origin.threadId}:${key}`)
  return store.put<AgentResult>(owner, AGENT_RESULTS, {
    id,
    ...origin,
    ...content,
    createdAt: new Date().toISOString(),
  })
}
