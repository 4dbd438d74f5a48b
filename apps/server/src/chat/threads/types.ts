import type { Kind, Store } from '#core/db/store.ts'
import type { ChatEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'

/** The record kind of `TurnRecord`. */
export const TURNS: Kind<TurnRecord> = 'thread-turns'
/** The record kind of `OwedFlag`. */
export const RESULT_OWED: Kind<OwedFlag> = 'chat-result-owed'
/** The record kind of `CodexBinding`. */
export const CODEX_THREADS: Kind<CodexBinding> = 'codex-threads'

export type ThreadStore = Pick<Store, 'query' | 'transaction' | 'within' | 'cleanRecord'>

/** The Codex thread that carries on a chat thread. */
export interface CodexBinding {
  /** The chat thread. */
  id: string
  /** The Codex thread. */
  nativeId: string
  /** The last chat message that Codex has seen. Absent while it has seen none. */
  lastMessageId?: string
}

export interface ThreadRow {
  id: string
  owner: string
  agentId: string
  name: string | null
  archived: boolean
  createdAt: string
  updatedAt: string
}

/** A thread as the pages list it. */
export interface ThreadListing extends Omit<ThreadRow, 'owner'> {
  organizationId: ''
  createdById: string
}

export interface Todo {
  content: string
  status: 'pending' | 'in_progress' | 'completed'
}

export interface LastMessage {
  text: string
  role: 'user' | 'assistant'
  at: string
}

/** Stands for the messages of a thread up to and including `throughMessageId`. */
export interface ThreadSummary {
  throughMessageId: string
  content: string
  folded: number
}

/** A message with the background tasks whose result it brings. */
export type ThreadMessage = ChatMessage & { taskIds?: string[] }

/** Where a thread stands: all that a new turn needs of the earlier ones. */
export interface ThreadHead {
  /** The newest run. */
  runId: string | null
  messages: readonly ChatMessage[]
  /** The row of the newest stored run. */
  seq: number
  /** The rows that hold the stored list, one part after the other. */
  rows: readonly ListPart[]
  /** Whether the stored list is `messages`, so that a row may hold only what follows. */
  stored: boolean
}

/** How many of a thread's messages the row `seq` holds. */
interface ListPart {
  seq: number
  count: number
}

/** A run on its way to the store, finished or as a draft. */
export interface Run {
  threadId: string
  runId: string
  /** The head that the run began from. */
  base: Pick<ThreadHead, 'runId' | 'seq'>
  /** Without message snapshots. */
  events: readonly ChatEvent[]
  /** The thread's whole list, as this run leaves it. */
  messages: readonly ChatMessage[]
  createdAt: string
}

/** An earlier run. Its events may be gone: old ones are pruned. */
export interface StoredRun {
  runId: string
  /** Without message snapshots. */
  events: readonly ChatEvent[]
  createdAt: string
}

/** What has begun a turn: "owed" a tool's result that the user wasn't told, "result" the end of background work. */
export type Trigger = 'user' | 'approval' | 'resume' | 'owed' | 'result'

export type TurnOutcome = 'normal' | 'error' | 'stopped'

/** One for each turn, under its run id. Without `outcome` the turn is open. */
export interface TurnRecord {
  id: string
  threadId: string
  agentId: string
  trigger: Trigger
  /** The tasks whose outcome a result turn brings, and their title. */
  taskIds?: string[]
  title?: string
  /** The decided approvals that the turn continues. */
  approvalIds?: string[]
  startedAt: string
  stoppedByUser?: boolean
  /** "interjected": stopped, and then followed by words of the user. */
  outcome?: TurnOutcome | 'interjected'
  endedAt?: string
  /** Whether the next start still has to think of resuming it. Only a turn that a restart cut off has one. */
  status?: 'awaiting_resume' | 'closed'
  /** How many turns directly before this one were cut off, with no word of the user since. */
  afterCutOffs?: number
  /** What a result turn had sent when it was cut off. */
  sent?: SentMessage[]
}

/** Whether a thread's last turn ended on a tool result that the user hasn't been told about. `id` is the thread's. */
interface OwedFlag {
  id: string
  owed: boolean
}

export interface SettledTurn {
  owner: string
  threadId: string
  agentId: string
  runId: string
  trigger: Trigger
  outcome: TurnOutcome
  owed: boolean
}

export interface SentMessage {
  messageId: string
  text: string
}

export interface ResumableTurn {
  owner: string
  threadId: string
  agentId: string
  /** Delivered by the turn that was cut off, but not yet announced. */
  sent?: SentMessage[]
  quiet?: true
  taskIds?: string[]
  title?: string
  /** The decided approvals that the turn was continuing. Whoever goes on with it, or doesn't, says so on them. */
  approvalIds?: string[]
}
