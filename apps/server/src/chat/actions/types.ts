/** An action is something that changes the outside world in the user's name: proposed, decided once, run once. */
import type { Proposal } from '@assistant/domain/proposals'
import type { Kind } from '#core/db/store.ts'

/** The record kinds. */
export const ACTIONS: Kind<ActionRecord> = 'actions'
export const ACTIVITY: Kind<ActivityRecord> = 'activity'

/** `outcome_unknown`: it may have happened on the far side, so it is never tried again. */
export type ActionStatus =
  'awaiting_review' | 'executing' | 'succeeded' | 'failed' | 'outcome_unknown' | 'denied' | 'cancelled' | 'expired'

export type ActionRecord = Proposal & {
  /** The SHA-256 of the proposer's key, or a UUID. */
  id: string
  taskId?: string
  agentId?: string
  chat?: ActionChat
  /** Performed without review. */
  direct?: true
  title: string
  summary: ApprovalCard
  /** Mail and calendar kinds: the Google connection at the time of the proposal. */
  account?: string
  connectionId?: string
  /** The calendar event as it was read, and its ETag: the executor writes only against that version. */
  target?: object
  targetVersion?: string
  status: ActionStatus
  /** Stands for the content: a decision brings it back, so nobody approves other content than was shown. */
  hash: string
  createdAt: string
  expiresAt: string
  /** The ids of equal proposals from later messages, which were answered with this action. */
  repeats?: string[]
  /** Expired, and then refused by the user all the same. */
  declined?: true
  result?: string
  error?: string
  /** How the turn went that continued the chat. */
  continuationStatus?: 'running' | 'succeeded' | 'failed' | 'cancelled'
}

/** The chat turn that proposes. */
export interface ChatOrigin {
  threadId: string
  userMessageId?: string
  runId: string
}

export interface ActionChat extends ChatOrigin {
  /** `null` while the chat is still owed this action's outcome. */
  continuedAt: string | null
}

export interface ApprovalCard {
  what: string
  where: string
  why: string
  /** The label of the approve button. */
  confirm?: string
}

/** One event in an action's life: a record of kind "activity". */
export interface ActivityRecord {
  id: string
  actionId: string
  title: string
  detail: string
  date: string
  status: ActionStatus
}

/** Whether the action has an outcome: nobody is deciding or running it any more. */
export function actionSettled({ status }: Pick<ActionRecord, 'status'>): boolean {
  return status !== 'awaiting_review' && status !== 'executing'
}

/**
 * Whether the user may have it proposed to them once more. A mail that has failed hasn't gone out, an event that has
 * failed isn't in the calendar, and a click in the browser that has failed wasn't made.
 */
export function surelyUndone(action: ActionRecord): boolean {
  if (action.status !== 'failed') return action.status === 'expired'
  if (action.kind === 'computer.desktop') return action.data.tool === 'browser_click'
  return action.kind === 'email.send' || action.kind === 'calendar.create'
}

/** Whether the time for review is over. The stored status says so only once somebody has tried to decide or waited. */
export function actionExpired(action: Pick<ActionRecord, 'status' | 'expiresAt'>, now = Date.now()): boolean {
  return action.status === 'awaiting_review' && Date.parse(action.expiresAt) <= now
}
