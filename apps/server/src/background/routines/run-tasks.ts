/** Each run of a routine is a task. The routine's list of runs says how that task stands, or why there is none. */
import { createTaskSchema } from '@assistant/domain/tasks'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { GOALS, type Goal } from '../goals/types.ts'
import { taskArtifacts } from '../tasks/artifacts.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { isFinished, isWaiting, TASKS, type Task } from '../tasks/types.ts'
import { type Circumstances, type PreviousRun, runPrompt } from './run-prompt.ts'
import type { Routines } from './store.ts'
import type { Routine } from './types.ts'

export interface RunTasksOptions {
  store: Pick<Store, 'get' | 'query' | 'listByAgent' | 'cleanRecord'>
  routines: Pick<Routines, 'lastBegun' | 'recordRun' | 'finishRun'>
  tasks: Pick<Tasks, 'create' | 'open'>
  /** Where the results are told. */
  mainThread(owner: string, agentId: string): Promise<string>
}

/** A task that has begun, or why none has. */
export type Start = { task: Task; error?: undefined } | { task?: undefined; error: string }

export class RunTasks {
  readonly #options: RunTasksOptions

  constructor(options: RunTasksOptions) {
    this.#options = options
  }

  /** With a key that has had its task, that one is answered. */
  async start(routine: Routine, key: string | undefined, given: Circumstances = {}): Promise<Task> {
    const { store, tasks, mainThread } = this.#options
    const { owner, agentId, id: routineId, name: title, prompt: routinePrompt, until } = routine
    const originThreadId = await mainThread(owner, agentId).catch((error): undefined => {
      backgroundFailure('routine main conversation', error)
    })
    // Cleaned before one is cut: half a credential isn't recognised.
    const requests = given.requests?.map((one) => ({ ...one, payload: store.cleanRecord(owner, one.payload) }))
    const [previous, goals] = await Promise.all([this.#previousRun(routine), this.#goalsOf(routine)])
    const { prompt, carried } = runPrompt(routine, { ...given, previous, goals, requests })
    const input = carried.length > 0 ? { webhookEventIds: carried.map(({ id }) => id) } : {}
    const origin = { key, agentId, routineId, routinePrompt, runsOnce: routine.runAt !== null, originThreadId }
    const order = createTaskSchema.parse({ title, prompt, input })
    return tasks.create(owner, order, { ...origin, ...(until && { until }) })
  }

  async tryToStart(phase: string, routine: Routine, key: string, given?: Circumstances): Promise<Start> {
    try {
      return { task: await this.start(routine, key, given) }
    } catch (error) {
      if (error instanceof AppError) return { error: error.message }
      backgroundFailure(phase, error, true)
      return { error: zhCN.routines.startFailed }
    }
  }

  async open({ owner, id }: Routine): Promise<Task[]> {
    return (await this.#options.tasks.open(owner)).filter(({ routineId }) => routineId === id)
  }

  async record(routine: Routine, scheduledFor: Date, { task, error }: Start): Promise<void> {
    const { store, routines } = this.#options
    await routines.recordRun(routine, { scheduledFor, taskId: task?.id, error })
    // A quick task may have had its outcome published before there was a run to give it to.
    const current = task && (await store.get(routine.owner, TASKS, task.id))
    if (current) await this.takeStatus(routine.owner, current)
  }

  /** Gives the run the status of its task. */
  async takeStatus(owner: string, task: Task): Promise<void> {
    if (!isFinished(task) && !isWaiting(task)) return
    const { id, status, isOver, until, routinePrompt: prompt } = task
    await this.#options.routines.finishRun(owner, id, status, isOver ? { until, prompt } : undefined)
  }

  async #previousRun({ owner, id }: Routine): Promise<PreviousRun | undefined> {
    const { store, routines } = this.#options
    const run = await routines.lastBegun(owner, id)
    if (!run) return undefined
    const task = await store.get(owner, TASKS, run.taskId)
    const files = await taskArtifacts(store, owner, run.taskId, 'file')
    return { startedAt: run.startedAt, result: task?.result ?? '', files }
  }

  /** The goals that a routine follows, by its words. */
  async #goalsOf({ owner, agentId, name, prompt }: Routine): Promise<Goal[]> {
    const order = name + prompt
    const goals = await this.#options.store.listByAgent(owner, GOALS, agentId)
    return goals.filter(
      ({ status, title }) => status === 'active' && (order.includes(title) || order.includes(zhCN.routines.goal)),
    )
  }
}
