/**
 * Finds the tasks that are due and runs each under a lease. Several servers may share one database: the claim decides
 * which of them runs a task, and a lease that is no longer renewed lets another take it over.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { ActionService } from '#chat/actions/service.ts'
import { actionSettled } from '#chat/actions/types.ts'
import { RunError } from '#chat/engine/agent.ts'
import type { Store } from '#core/db/store.ts'
import { backgroundFailure, log, redactText } from '#core/log/index.ts'
import type { TaskStatus } from '#core/tasks.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { currentAction } from './actions.ts'
import { Lease, NO_LEASE } from './lease.ts'
import { LostLeaseError, type TaskRunContext, type TaskRunner } from './run.ts'
import { NETWORK_DELAY_MS, SleepWatch } from './sleep-watch.ts'
import { agentOf, TASK_RUNS, TASKS, type Task, type TaskRun } from './types.ts'

export interface TaskWorkerOptions {
  store: Pick<Store, 'get' | 'put' | 'compareAndSwap' | 'scanByStatus'>
  actions: Pick<ActionService, 'expireIfDue'>
  execute: TaskRunner
  /** Follows every run, however it has ended, with the task as it then stands. */
  settled(owner: string, task: Task): Promise<void>
  /**
   * Whether other servers may use the database. Only they need the heartbeat, and on the embedded engine it would sync
   * the user's disk every second.
   */
  sharesDatabase: boolean
  now?(): number
  pollMs?: number
  leaseMs?: number
}

/** A run that this process has begun and not ended. */
interface Flight {
  owner: string
  agentId: string
  ofRoutine: boolean
  begunAt: number
  abort: AbortController
  /** Never fails. */
  done: Promise<void>
}

const WIND_DOWN_MS = 5000
const HEARTBEAT = { owner: 'system', kind: 'worker-status', id: 'tasks' }
const HEARTBEAT_FRESH_MS = 15_000
const MAX_RUNS_OF_AGENT = 2
/** These go beside the others: a reminder can't wait for two long tasks to end. */
const ROUTINE_RUNS_OF_AGENT = 4
/** A run that takes longer leaves its place to the next: a reminder can't wait for four long reports either. */
const LONG_MS = 20_000
/** Of all agents together. */
const MAX_ROUTINE_RUNS = 12

export class TaskWorker {
  readonly #options: Required<TaskWorkerOptions>
  /** By owner and task: two owners may have tasks of one id. */
  readonly #inFlight = new Map<string, Flight>()
  #timer: NodeJS.Timeout | undefined
  /** There while the worker polls. */
  #sleep: SleepWatch | undefined
  #stopping = false
  #choosing: Promise<unknown> | undefined
  #lookAgain = false
  #lastTickAt: string | undefined

  constructor(options: TaskWorkerOptions) {
    this.#options = { now: () => Date.now(), pollMs: 1000, leaseMs: 60_000, ...options }
  }

  start(): void {
    if (this.#timer) return
    this.#stopping = false
    this.#sleep = new SleepWatch(this.#options.now, this.#options.leaseMs)
    this.#timer = setInterval(() => this.#poll('task worker tick'), this.#options.pollMs)
    this.#poll('initial task worker tick')
  }

  /** Aborts every run, and answers once their tasks are queued again. */
  async stop(): Promise<void> {
    this.#stopping = true
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#sleep = undefined
    for (const { abort } of this.#inFlight.values()) abort.abort()
    await Promise.allSettled([this.#choosing])
    await Promise.all([...this.#inFlight.values()].map(({ done }) => done))
  }

  /** Says that a task has become due, so that it needn't wait for the next poll. */
  wake(): void {
    if (!this.#timer) return
    if (this.#choosing !== undefined) this.#lookAgain = true
    else this.tick().catch((error) => backgroundFailure('task worker tick', error))
  }

  /** Ends the run of a task that was taken away. A run in another process ends at its next step. */
  abort(owner: string, taskId: string, reason?: string): void {
    this.#inFlight.get(keyOf(owner, taskId))?.abort.abort(reason)
  }

  /** Waits a while for the agent's runs in this process, and tells whether they have ended. */
  runsEnded(owner: string, agentId: string): Promise<boolean> {
    const runs = [...this.#inFlight.values()].filter((run) => run.owner === owner && run.agentId === agentId)
    return settlesWithin(Promise.all(runs.map(({ done }) => done)), WIND_DOWN_MS)
  }

  /** Whether any server works on this database's tasks. */
  async status(): Promise<{ running: boolean; lastTickAt?: string }> {
    const { store, sharesDatabase, now } = this.#options
    const { owner, kind, id } = HEARTBEAT
    const beat = sharesDatabase ? await store.get<{ lastTickAt: string }>(owner, kind, id) : undefined
    const fresh = beat !== undefined && now() - Date.parse(beat.lastTickAt) < HEARTBEAT_FRESH_MS
    return { running: this.#timer !== undefined || fresh, lastTickAt: beat?.lastTickAt ?? this.#lastTickAt }
  }

  /** Has other work wait for the network, which a computer that wakes doesn't have yet. */
  async networkIsBack(signal: AbortSignal): Promise<void> {
    while (!signal.aborted && this.#sleep?.justWoke()) await sleep(this.#options.pollMs)
  }

  /** Starts what is due, and answers when those runs have ended. The next tick doesn't wait for them. */
  async tick(): Promise<void> {
    if (this.#stopping || this.#choosing !== undefined) return
    this.#lastTickAt = this.#isoNow()
    this.#lookAgain = false
    const choosing = this.#startDue()
    this.#choosing = choosing
    const runs = await choosing.finally(() => {
      this.#choosing = undefined
      if (this.#lookAgain) this.wake()
    })
    await Promise.all(runs)
  }

  #poll(phase: string): void {
    const { store, sharesDatabase } = this.#options
    const { owner, kind, id } = HEARTBEAT
    const beat = sharesDatabase && store.put(owner, kind, { id, lastTickAt: this.#isoNow() })
    Promise.all([beat, this.tick()]).catch((error) => backgroundFailure(phase, error))
  }

  async #startDue(): Promise<Promise<void>[]> {
    const statuses: TaskStatus[] = ['queued', 'scheduled', 'running', 'waiting_approval']
    const runs: Promise<void>[] = []
    if (this.#sleep?.justWoke()) return runs
    for (const { owner, value: task } of await this.#options.store.scanByStatus(TASKS, statuses)) {
      if (this.#hasRoomFor(owner, task) && (await this.#isDue(owner, task)) && !this.#stopping) {
        runs.push(this.#launch(owner, task))
      }
    }
    return runs
  }

  #hasRoomFor(owner: string, task: Task): boolean {
    if (this.#inFlight.has(keyOf(owner, task.id))) return false
    const ofRoutine = isOfRoutine(task)
    const alike = [...this.#inFlight.values()].filter((run) => run.ofRoutine === ofRoutine)
    const ofAgent = alike.filter((run) => run.owner === owner && run.agentId === agentOf(task))
    if (!ofRoutine) return ofAgent.length < MAX_RUNS_OF_AGENT
    if (ofAgent.length < ROUTINE_RUNS_OF_AGENT) return true
    const fresh = ofAgent.filter(({ begunAt }) => this.#options.now() - begunAt < LONG_MS)
    return fresh.length < ROUTINE_RUNS_OF_AGENT && alike.length < MAX_ROUTINE_RUNS
  }

  async #isDue(owner: string, task: Task): Promise<boolean> {
    const { actions, now, leaseMs } = this.#options
    const passed = (time?: string | null) => Date.parse(time ?? '') <= now()
    // A clock that was ahead has left leases and monitors' checks as far in the future.
    const wasAhead = Date.parse(task.updatedAt) - now() > leaseMs
    if (task.status === 'scheduled') return passed(task.nextRunAt) || wasAhead
    if (task.status === 'running') return passed(task.leaseUntil) || wasAhead
    if (task.status !== 'waiting_approval' || !task.actionId) return true
    const action = await currentAction(actions, owner, task.actionId)
    return !action || actionSettled(action)
  }

  /** The run can be aborted from here on, also while its claim is still under way. */
  #launch(owner: string, task: Task): Promise<void> {
    const key = keyOf(owner, task.id)
    const abort = new AbortController()
    const done = this.#run(owner, task, abort)
      .finally(() => this.#inFlight.delete(key))
      .then((ended) => {
        // There is room for the agent's next task. One that has only gone back into the queue waits for the poll.
        if (ended && ended.status !== 'queued') this.wake()
      })
      .catch((error) => backgroundFailure('task worker tick', error))
    const begunAt = this.#options.now()
    this.#inFlight.set(key, { owner, agentId: agentOf(task), ofRoutine: isOfRoutine(task), begunAt, abort, done })
    return done
  }

  /** Answers with the task as the run has left it, or `undefined` when somebody else got there first. */
  async #run(owner: string, seen: Task, abort: AbortController): Promise<Task | undefined> {
    const { store, leaseMs, settled } = this.#options
    const lease = new Lease(this.#options, owner, seen.id)
    const task = await lease.claim(seen)
    if (!task) return undefined

    const renew = async () => {
      if (!(await lease.renew().catch(() => false))) abort.abort()
    }
    const renewing = setInterval(() => void renew(), Math.max(10, Math.floor(leaseMs / 3)))
    try {
      const status = await this.#execute(owner, task, lease, lease.context(abort.signal))
      await store.compareAndSwap(owner, TASK_RUNS, lease.id, {}, { status, finishedAt: this.#isoNow() })
    } finally {
      clearInterval(renewing)
    }

    const ended = await store.get(owner, TASKS, task.id)
    if (ended) await settled(owner, ended)
    return ended
  }

  async #execute(owner: string, task: Task, lease: Lease, context: TaskRunContext): Promise<TaskRun['status']> {
    const { store, execute } = this.#options
    const { signal } = context
    try {
      await store.put(owner, TASK_RUNS, {
        id: lease.id,
        taskId: task.id,
        startedAt: this.#isoNow(),
        status: 'running',
      })
      signal.throwIfAborted()
      const result = await execute(owner, task, context)
      await context.checkpoint({ ...result, ...NO_LEASE })
      return result.status
    } catch (error) {
      if (error instanceof LostLeaseError || signal.aborted) await lease.release({ status: 'queued' })
      else if (lease.ranOut) await this.#runAgain(task, lease, error)
      else await lease.release({ status: 'failed', ...(await reportFailure(task, context, error)) })
      return signal.aborted || lease.ranOut ? 'interrupted' : 'failed'
    }
  }

  /** The computer's sleep is no failure of the task. The next run has a lease of its own, and fails by itself. */
  async #runAgain(task: Task, lease: Lease, error: unknown): Promise<void> {
    log('warn', 'task cut off by a sleep', { taskId: task.id, error: redactText(messageOf(error)) })
    await lease.release({ status: 'scheduled', nextRunAt: this.#isoNow(NETWORK_DELAY_MS) })
  }

  #isoNow(aheadMs = 0): string {
    return new Date(this.#options.now() + aheadMs).toISOString()
  }
}

/** Answers with what the task keeps of it. Never fails. */
async function reportFailure(
  task: Task,
  context: TaskRunContext,
  error: unknown,
): Promise<Pick<Task, 'error' | 'errorCategory'>> {
  const text = redactText(error instanceof Error ? error.message : zhCN.tasks.failed)
  log('error', 'task failed', { taskId: task.id, agentId: agentOf(task), error: text })
  await context
    .event('error', zhCN.tasks.needsAttention, text)
    .catch((failure) => backgroundFailure('record task error', failure))
  return { error: text, errorCategory: (error instanceof RunError && error.category) || null }
}

function isOfRoutine({ routineId }: Task): boolean {
  return routineId !== undefined
}

function keyOf(owner: string, taskId: string): string {
  return JSON.stringify([owner, taskId])
}
