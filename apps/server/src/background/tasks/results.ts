/** Structured results that an agent keeps for the user: plans, comparisons, reports, spending. */
import { isDeepStrictEqual } from 'node:util'
import type { Artifact } from '#chat/engine/conversation/tools/background.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'

/** The record kind. */
export const AGENT_RESULTS: Kind<AgentResult> = 'agent-artifacts'

type Content = Pick<Artifact, 'title' | 'summary'> & { kind: Artifact['kind'] | 'finance'; data: object }
type Source = { taskId: string } | { threadId: string }

export type AgentResult = Content & Source & { id: string; agentId: string; createdAt: string }

/**
 * A `saveResult` that gives back what it has overwritten. An agent saves by title, and this week's summary may have that
 * of last week's.
 */
export function replaceResult(
  store: Pick<Store, 'transaction' | 'within'>,
  owner: string,
  content: Content,
  origin: Parameters<typeof saveResult>[3],
) {
  return store.transaction(async (query) => {
    const records = store.within(query)
    const earlier = await records.get(owner, AGENT_RESULTS, resultIdOf(origin))
    const saved = await saveResult(records, owner, content, origin)
    if (!earlier || isDeepStrictEqual(contentOf(earlier), contentOf(saved))) return saved
    const message = '这份被盖掉了；两份都要留的话，换个标题把它存回去。'
    // First, where no cut reaches it: the model still has what it has just saved.
    return { replaced: { message, ...contentOf(earlier), createdAt: earlier.createdAt }, ...saved }
  })
}

/** Within one task or thread, saving under the same `key` again overwrites. */
export function saveResult(
  store: Pick<Store, 'put'>,
  owner: string,
  content: Content,
  { key, ...origin }: Source & { key: string; agentId: string },
): Promise<AgentResult> {
  return store.put(owner, AGENT_RESULTS, {
    id: resultIdOf({ key, ...origin }),
    ...origin,
    ...content,
    createdAt: new Date().toISOString(),
  })
}

function resultIdOf({ key, ...origin }: Source & { key: string }): string {
  return sha256Hex('taskId' in origin ? `${origin.taskId}:${key}` : `thread:${origin.threadId}:${key}`)
}

function contentOf({ kind, title, summary, data }: AgentResult): Content {
  return { kind, title, summary, data }
}
