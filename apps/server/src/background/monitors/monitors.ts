/**
 * Making and steering monitors. A monitor and its task are two records, which no one write can change together: a flag
 * on the paused task says that it is to run once its monitor is active, and maintenance completes what a kill has cut.
 */
import { randomUUID } from 'node:crypto'
import type { MonitorInput } from '@assistant/domain/tasks'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Notifications } from '../notifications/notifications.ts'
import { NO_LEASE } from '../tasks/lease.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { TASKS, type Task } from '../tasks/types.ts'
import type { TaskWorker } from '../tasks/worker.ts'
import { MONITORS, type Monitor, monitorIdOf, SAMPLE_PAGE } from './types.ts'

interface MonitorsOptions {
  config: Pick<ServerConfig, 'mode'>
  store: Pick<Store, 'get' | 'insertIfAbsent' | 'compareAndSwap' | 'scanByStatus'>
  tasks: Pick<Tasks, 'create' | 'get' | 'control'>
  worker: Pick<TaskWorker, 'abort' | 'wake'>
  notifications: Pick<Notifications, 'notifyOf'>
}

/** "check" also makes an active monitor check at once. */
export const MONITOR_CONTROLS = ['pause', 'resume', 'stop', 'check'] as const

type Expected<T> = { [Key in keyof T]?: unknown }

const texts = zhCN.tasks

export class Monitors {
  readonly #options: MonitorsOptions

  constructor(options: MonitorsOptions) {
    this.#options = options
  }

  /** The same key always means the same monitor. */
  async create(owner: string, input: MonitorInput, { key, agentId }: { key?: string; agentId: string }) {
    const { config, store, tasks } = this.#options
    refuseUnlessWatchable(input.url, config)
    const id = key ? sha256Hex(`monitor:${key}`) : randomUUID()
    const prompt = texts.monitorPrompt(input.url, input.condition, input.value)
    const task = await tasks.create(
      owner,
      { kind: 'monitor', title: input.title, prompt, input: { monitorId: id } },
      { key: `monitor:${id}`, agentId, awaitsMonitor: true },
    )
    const fresh: Monitor = {
      id,
      taskId: task.id,
      agentId,
      ...input,
      status: 'active',
      nextCheckAt: isoNow(),
      checks: 0,
    }
    const monitor = (await store.insertIfAbsent(owner, MONITORS, fresh)) ?? (await this.#get(owner, id))
    await this.#activate(owner, monitor)
    return monitor
  }

  async control(owner: string, id: string, control: (typeof MONITOR_CONTROLS)[number]): Promise<Monitor> {
    const monitor = await this.#get(owner, id)
    if (monitor.status === 'stopped' && control !== 'stop') throw new AppError(texts.monitorStopped, 409)
    if (control === 'resume' || control === 'check') return this.#runNow(owner, monitor)

    const status = control === 'pause' ? 'paused' : 'stopped'
    const halted = await this.#swap(owner, id, {}, { status, nextCheckAt: isoNow() })
    await this.#options.tasks.control(owner, monitor.taskId, control === 'pause' ? 'pause' : 'cancel')
    return halted ?? monitor
  }

  /** After the user has paused, cancelled or retried a monitor's task. */
  async follow(owner: string, task: Task): Promise<void> {
    const status = task.status === 'cancelled' ? 'stopped' : task.status === 'paused' ? 'paused' : 'active'
    const error = status === 'active' ? null : undefined
    await this.#swap(owner, monitorIdOf(task), { taskId: task.id }, { status, nextCheckAt: isoNow(), error })
  }

  /** After a task has paused itself because its checks kept failing. A monitor that was resumed since has no error. */
  async pauseFailing(owner: string, task: Task): Promise<void> {
    await this.#swap(owner, monitorIdOf(task), { status: 'active', error: task.error }, { status: 'paused' })
  }

  /** Completes every creation and resumption that was cut off. */
  async activateAll(): Promise<void> {
    const active = await this.#options.store.scanByStatus(MONITORS, ['active'])
    for (const { owner, value } of active) await this.#activate(owner, value)
  }

  /** Queues the task that has waited for this monitor to be active. Tells whether it did. */
  async #activate(owner: string, monitor: Monitor): Promise<boolean> {
    const { store, worker } = this.#options
    const task = await store.get(owner, TASKS, monitor.taskId)
    if (monitor.status !== 'active' || task?.status !== 'paused') return false
    if (task.state.resumingMonitor) {
      return this.#queue(owner, task, { status: 'paused', state: { resumingMonitor: true } })
    }
    if (!task.state.initializingMonitor) return false

    const queued = await this.#swapTask(
      owner,
      task,
      { status: 'paused', attempts: 0, state: { initializingMonitor: true } },
      { status: 'queued', state: { ...task.state, initializingMonitor: false } },
    )
    if (queued) worker.wake()
    return queued !== undefined
  }

  async #runNow(owner: string, monitor: Monitor): Promise<Monitor> {
    const { tasks, worker } = this.#options
    let current: Monitor | undefined = monitor
    // A check that ends just now takes the task from under the first attempt.
    for (let attempt = 0; attempt < 2; attempt++) {
      const task = await tasks.get(owner, monitor.taskId)
      if (task.status === 'cancelled') break
      if (task.status === 'paused') return this.#resume(owner, current, task)

      current = await this.#swap(
        owner,
        monitor.id,
        { status: current.status },
        { status: 'active', nextCheckAt: isoNow() },
      )
      if (!current) break
      const { status, leaseId, updatedAt } = task
      if (status === 'running') worker.abort(owner, task.id)
      if (await this.#queue(owner, task, { status, leaseId, updatedAt })) return current
    }
    throw changedMeanwhile()
  }

  /** When the task can't be queued, the monitor is put back as it was. */
  async #resume(owner: string, monitor: Monitor, task: Task): Promise<Monitor> {
    const { id, status, error = null } = monitor
    const flag = (resumingMonitor: boolean, expected: Expected<Task>) =>
      this.#swapTask(owner, task, { status: 'paused', ...expected }, { state: { ...task.state, resumingMonitor } })
    if (!(await flag(true, { leaseId: task.leaseId }))) throw changedMeanwhile()

    const changed = await this.#swap(owner, id, { status }, { status: 'active', nextCheckAt: isoNow(), error: null })
    const current = changed ?? (await this.#get(owner, id))
    if (await this.#activate(owner, current)) return current

    if (!(await flag(false, { state: { resumingMonitor: true } })) && current.status === 'active') {
      // Maintenance, or a second request, may have queued it.
      const now = await this.#options.tasks.get(owner, task.id)
      if (['queued', 'running', 'scheduled'].includes(now.status)) return current
    }
    if (changed) await this.#swap(owner, id, { status: 'active' }, { status, error })
    throw changedMeanwhile()
  }

  /** Queues the task for a check at once, with the failures so far forgotten. */
  async #queue(owner: string, task: Task, expected: Expected<Task>): Promise<boolean> {
    const { notifications, worker } = this.#options
    await notifications.notifyOf(owner, task, task.state.notice)
    const queued = await this.#swapTask(owner, task, expected, {
      status: 'queued',
      nextRunAt: isoNow(),
      ...NO_LEASE,
      error: null,
      outcomePublished: false,
      state: { ...task.state, resumingMonitor: false, failures: 0, notice: null },
    })
    if (queued) worker.wake()
    return queued !== undefined
  }

  async #get(owner: string, id: string): Promise<Monitor> {
    const monitor = await this.#options.store.get(owner, MONITORS, id)
    if (!monitor) throw new AppError(texts.monitorNotFound, 404)
    return monitor
  }

  #swap(owner: string, id: string, expected: Expected<Monitor>, patch: Partial<Monitor>) {
    return this.#options.store.compareAndSwap(owner, MONITORS, id, expected, patch)
  }

  #swapTask(owner: string, { id }: Task, expected: Expected<Task>, patch: Partial<Task>) {
    return this.#options.store.compareAndSwap(owner, TASKS, id, expected, { ...patch, updatedAt: isoNow() })
  }
}

function refuseUnlessWatchable(address: string, { mode }: Pick<ServerConfig, 'mode'>): void {
  const { protocol, username, password } = new URL(address)
  const sample = protocol === 'sample:'
  if (sample && mode !== 'sample') throw new AppError(texts.sampleUnavailable, 422)
  if (!(sample || /^https?:$/.test(protocol)) || username || password) throw new AppError(texts.publicHttpOnly, 422)
  if (sample && address !== SAMPLE_PAGE.url) throw new AppError(texts.unknownSample, 422)
}

function changedMeanwhile(): AppError {
  return new AppError(texts.monitorChanged, 409)
}

function isoNow(): string {
  return new Date().toISOString()
}
