/** What the worker and whoever runs a task have agreed on. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { donePlan, type RunEvent, type Task } from './types.ts'

/** Runs a claimed task once. A failure fails the task, unless the run was aborted or has lost its lease. */
export type TaskRunner = (owner: string, task: Task, context: TaskRunContext) => Promise<RunResult>

/** Each operation fails with a `LostLeaseError` once the run is aborted or the task is no longer this run's. */
export interface TaskRunContext {
  signal: AbortSignal
  /** Await it before anything that acts on the outside. */
  guard(): Promise<void>
  /** Stores the members given, and answers with the task as it then stands. */
  checkpoint(patch: Partial<Task>): Promise<Task>
  /** Adds a line to the task's timeline. */
  event(kind: RunEvent['kind'], title: string, detail?: string): Promise<void>
}

/** Stored in the same write that releases the lease. */
export type RunResult = Pick<Task, 'status'> &
  Partial<
    Pick<Task, 'result' | 'error' | 'question' | 'nextRunAt' | 'state' | 'evidence' | 'plan' | 'actionId' | 'isOver'>
  >

/** The run has to end without touching its task. That is no failure of the task. */
export class LostLeaseError extends Error {
  override readonly name = 'LostLeaseError'

  constructor() {
    super('Task was paused, cancelled or taken over by another worker')
  }
}

/** The result of a run that has done its work. */
export async function finish(
  task: Pick<Task, 'plan'>,
  context: Pick<TaskRunContext, 'event'>,
  result: string,
): Promise<RunResult> {
  await context.event('result', zhCN.tasks.workCompleted, result)
  return { status: 'succeeded', result, plan: donePlan(task.plan) }
}
