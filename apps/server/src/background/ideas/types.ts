import type { Kind } from '#core/db/store.ts'
import type { EvidenceItem, Task, TaskKind } from '../tasks/types.ts'

/** The record kind. */
export const IDEAS: Kind<Idea> = 'ideas'

/** Work that the assistant proposes unasked. Accepting it makes it a task. */
export interface Idea extends Proposal {
  /** Both other states are final. */
  status: 'new' | 'dismissed' | 'accepted'
  /** Settled at the acceptance, before the task is made. */
  taskId?: string
  /** The agent that took the idea on. */
  agentId?: string
  createdAt: string
}

export interface Proposal {
  /** Made from what the idea is about, so that it is proposed once. */
  id: string
  title: string
  reason: string
  evidence: EvidenceItem[]
  prompt: string
  kind: TaskKind
  input: { messageId?: string; goalId?: string; source?: 'model' }
}

/** What the user is busy with, for a model that thinks up ideas. */
export interface IdeaContext {
  tasks: Pick<Task, 'title' | 'status'>[]
  goals: { title: string; description: string }[]
}

export function newIdea(proposal: Proposal, now = new Date()): Idea {
  return { ...proposal, status: 'new', createdAt: now.toISOString() }
}
