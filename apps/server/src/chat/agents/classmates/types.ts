import type { Kind } from '#core/db/store.ts'
import type { ChatMessage } from '../../messages/types.ts'

/** The record kind of `ClassmateRun`. */
export const CLASSMATE_RUNS: Kind<ClassmateRun> = 'classmate-runs'

/** A hand-off: work that one agent gave to another, who does it in a hidden thread. */
export interface ClassmateRun {
  id: string
  parentThreadId: string
  parentAgentId: string
  /** The receiver. */
  agentId: string
  /** The hidden thread. Work that is to be changed goes on in it, as another hand-off. */
  threadId: string
  title: string
  /** Leaves "running" once, for good. */
  status: 'running' | 'done' | 'error' | 'stopped'
  startedAt: string
  endedAt?: string
  /** Accepted, but not yet in the hidden thread. Kept here so that a restart loses none. */
  steers?: Steer[]
}

/** Whether a message of the hidden thread belongs to this hand-off. One that has no time yet is being written. */
export function isOfRun({ startedAt, endedAt }: ClassmateRun, { metadata }: ChatMessage): boolean {
  const at = metadata?.at
  return at === undefined || (startedAt <= at && (endedAt === undefined || at <= endedAt))
}

/** Words added to a running hand-off. `id` becomes that of their message, so they can't be said twice. */
export interface Steer {
  id: string
  message: string
}

/** The thread and the agent that hand work on. */
export interface Parent {
  threadId: string
  agentId: string
}

/** Wakes a thread with a result. A `key` that it has seen before is ignored. */
export interface ResultQueue {
  enqueue(
    owner: string,
    threadId: string,
    result: { key: string; taskId: string; agentId: string; title: string; text: string },
  ): Promise<unknown>
}

/** A connection card that its thread hasn't gone on from. One that has expired counts as cancelled. */
export type ConnectionWait = 'waiting' | 'connected' | 'cancelled'

export interface ThreadConnectionCards {
  awaitedIn(owner: string, threadId: string): Promise<ConnectionWait[]>
  cancelForThread(owner: string, threadId: string): Promise<void>
  /** For a deleted thread: with the keys that were pasted, and without the cards of its tasks. */
  cancelForChat(owner: string, threadId: string): Promise<void>
}
