/** A task is work that the user has handed over. Its record holds all that outlives one run of it. */
import type { MailMessage } from '@assistant/domain/mail'
import type { ModelErrorCategory } from '@assistant/domain/model-errors'
import type { CreateTask } from '@assistant/domain/tasks'
import type { CompletionScreenshot } from '#computer/desktop/completion.ts'
import type { Kind } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { TASKS as EVERYBODYS_TASKS, FINISHED_STATUSES, type TaskStatus, WAITING_STATUSES } from '#core/tasks.ts'
import { sha256Hex } from '#core/util/hash.ts'

/** The record kinds. */
export const TASKS = EVERYBODYS_TASKS as Kind<Task>
export const TASK_RUNS: Kind<TaskRun> = 'runs'
export const RUN_EVENTS: Kind<RunEvent> = 'run-events'

export type TaskKind = CreateTask['kind']

export interface Task {
  /** Follows from the request's key, if there was one. */
  id: string
  title: string
  prompt: string
  kind: TaskKind
  goalId?: string
  milestoneId?: string
  status: TaskStatus
  plan: PlanStep[]
  evidence: EvidenceItem[]
  /** What the kind needs, as the creator gave it: whoever reads a member checks it. */
  input: Record<string, unknown>
  /** A write replaces it whole: spread the newest copy. */
  state: TaskState
  createdAt: string
  updatedAt: string
  /** How often a worker has claimed it. */
  attempts: number
  leaseId: string | null
  leaseUntil: string | null
  /** Files of the PDF library and agent results. */
  artifactIds: string[]
  agentId?: string
  /** The thread that it reports back to. */
  originThreadId?: string
  routineId?: string
  routinePrompt?: string
  /** Its routine fires only once. */
  runsOnce?: boolean
  /** What its routine waits for, or the last day of that. */
  until?: string
  /** A run of it has found `until` to have come. */
  isOver?: boolean
  /** Its mails and events wait for the user's approval, as they were promised when the task was proposed to them. */
  asksBeforeSending?: boolean
  /** The action whose review it waits for. */
  actionId?: string | null
  question?: string | null
  result?: string
  error?: string | null
  /** How its model has failed. `null` for any other failure. Older tasks have none. */
  errorCategory?: ModelErrorCategory | null
  /** When a scheduled task is due. */
  nextRunAt?: string
  /** It has finished, and all that follows from that has happened: maintenance needn't look at it again. */
  outcomePublished?: boolean
  /** Its goal has been given a milestone for it. If the user removes that, it stays removed. */
  milestoneAdded?: true
}

/** The record of one claim, under the id of its lease. */
export interface TaskRun {
  id: string
  taskId: string
  startedAt: string
  finishedAt?: string
  status: TaskStatus | 'interrupted'
}

interface PlanStep {
  id: string
  title: string
  status: 'pending' | 'succeeded'
  detail?: string
}

/** A source that the task has read. */
export interface EvidenceItem {
  id: string
  kind: 'mail' | 'web' | 'user'
  title: string
  url?: string
  excerpt: string
}

export interface TaskState extends MonitorState, DocumentState, AgentState, ConnectionWait {
  /** The Google connection under which the task was made. It acts through no other. */
  connectionId?: string | null
  /** Oldest first. Read them with `taskAnswers`. */
  answers?: Answer[]
  /** Older tasks kept their one answer here. */
  answer?: string
  /** The receipt and the id of the approved action from which the task goes on. */
  approvalResult?: string
  approvalActionId?: string
}

interface Answer {
  question?: string
  answer: string
}

interface MonitorState {
  /** Either of these two says that the task is paused only until its monitor is active. */
  initializingMonitor?: boolean
  resumingMonitor?: boolean
  /** The remote browser's page. */
  sessionId?: string
  lastHash?: string
  /** Whether the condition held at the last check. */
  matched?: boolean
  alertSequence?: number
  /** Failed checks in a row, and how many such rows there have been. */
  failures?: number
  failureStreak?: number
  /** How many of the failed checks met no browser worker, or no network. */
  outages?: number
  /** What the last check has to tell. Notify it before replacing it. */
  notice?: TaskNotice | null
}

export interface TaskNotice {
  title: string
  body: string
  key: string
}

interface DocumentState {
  source?: { mail: MailMessage; fileId: string }
  missingFields?: readonly object[]
  filledId?: string
  failedReplies?: number
}

interface AgentState {
  /** The results of what must not be done twice, by the digest of its arguments. */
  operations?: Record<string, unknown>
  /** Oldest first. A task that has succeeded needs them no more. */
  calls?: CallNote[]
  /** Its only run has called no tool, so that there is nothing to the result but its words. */
  onlyWords?: true
  /** What the model has written in its latest run. */
  lastUpdate?: string
  /** The remote browser's session. */
  browserId?: string
  /** What the user's browser showed when the run stopped for an approval. */
  browserReview?: { url: string; title?: string; tabId?: unknown; observation?: string; observations: unknown[] }
  completionScreenshot?: CompletionScreenshot
}

/** A call of a tool that may have changed something. Both texts are only the beginning. */
export interface CallNote {
  tool: string
  arguments: string
  /** Absent when the call was cut off. */
  answer?: string
  /** So many earlier calls of this tool have lost their notes. */
  lost?: number
}

/** The card on which the user is asked to connect a service. */
interface ConnectionWait {
  connectionCardId?: string
  connectionCardPhase?: string
  connectionReady?: boolean
  connectionInstallationId?: string | null
}

/** One line of a task's timeline. */
export interface RunEvent {
  id: string
  taskId: string
  date: string
  kind: 'status' | 'step' | 'error' | 'result' | 'approval' | 'observation'
  title: string
  detail: string
}

export function taskIdOf(requestKey: string): string {
  return sha256Hex(`task:${requestKey}`)
}

/** The agent of a task, or of any other record that belongs to one. */
export function agentOf({ agentId }: { agentId?: string }): string {
  return agentId ?? DEFAULT_AGENT
}

export function isFinished({ status }: Pick<Task, 'status'>): boolean {
  return FINISHED_STATUSES.some((finished) => finished === status)
}

export function isWaiting({ status }: Pick<Task, 'status'>): boolean {
  return WAITING_STATUSES.some((waiting) => waiting === status)
}

export function taskAnswers({ answers, answer }: TaskState): Answer[] {
  return answers ?? (answer === undefined ? [] : [{ answer }])
}

export function pendingPlan(titles: readonly string[]): PlanStep[] {
  return titles.map((title, index) => ({ id: String(index), title, status: 'pending' }))
}

/** The plan with its first `steps` done, or all of them. */
export function donePlan(plan: readonly PlanStep[], steps = plan.length): PlanStep[] {
  return plan.map((step, index) => (index < steps ? { ...step, status: 'succeeded' } : step))
}
