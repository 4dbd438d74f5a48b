/**
 * Turns each firing of a routine into a task. The task's key follows from what fired it, so two servers, or one that
 * was killed midway, still start one task for it.
 */
import { CHECK_IN_ROUTINE, createTaskSchema } from '@assistant/domain/tasks'
import { z } from 'zod'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError, unlessNotFound } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { localDay, localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { GOALS, type Goal } from '../goals/types.ts'
import type { Notifications } from '../notifications/notifications.ts'
import { taskArtifacts } from '../tasks/artifacts.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { isFinished, isWaiting, TASKS, type Task, taskIdOf } from '../tasks/types.ts'
import { MailWatch } from './mail-watch.ts'
import { type Circumstances, type PreviousRun, runPrompt } from './run-prompt.ts'
import { latestRun, nextRun } from './schedule.ts'
import type { Routines } from './store.ts'
import { type Routine, RoutineRefusedError } from './types.ts'

interface RoutineRunsOptions {
  store: Pick<Store, 'get' | 'query' | 'listByAgent' | 'cleanRecord'>
  events: Pick<EventBus, 'publish'>
  routines: Routines
  tasks: Pick<Tasks, 'create' | 'open' | 'giveUp'>
  notifications: Pick<Notifications, 'notify' | 'notifyOf'>
  workspace: Pick<WorkspaceService, 'searchMail'>
  /** Where the results are told. */
  mainThread(owner: string, agentId: string): Promise<string>
}

/** A task that has begun, or why none has. */
type Start = { task: Task; error?: undefined } | { task?: undefined; error: string }

const MAX_WEBHOOK_EVENTS = 25
const LATE_MS = 10 * 60_000
const ANSWER_PATIENCE_MS = 3 * 60 * 60_000
/** The time for all searches of one look: the rest of maintenance waits for them. */
const MAILBOX_PATIENCE_MS = 20_000
const CHECK_IN = { cron: '0 9 * * *', firstHour: 9, lastHour: 21 }
const SKIPPED = '跳过：上次还没做完'
const DELETED = '这个定时任务已经删除，不再等你回答。'
const carriedRequests = z.array(z.string()).catch([])

export class RoutineRuns {
  readonly #options: RoutineRunsOptions
  readonly #wakes = new SerialQueues()
  readonly #mail: MailWatch

  constructor(options: RoutineRunsOptions) {
    this.#options = options
    this.#mail = new MailWatch(options)
  }

  /** The next time is counted from now, so whatever was missed while the server was down fires once. */
  async fireDue(now = new Date()): Promise<void> {
    for (const routine of await this.#options.routines.due(now)) {
      const scheduledFor = routine.nextRunAt ?? now
      if (routine.id === CHECK_IN_ROUTINE) await this.#fireCheckIn(routine, scheduledFor, now).catch(failedCheckIn)
      else await this.#fire(routine, scheduledFor, now)
    }
  }

  /** What is to become due: each owner's check-in, and whatever a clock that was ahead has put off. */
  async keepSchedules(now = new Date()): Promise<void> {
    await this.#ensureCheckIns(now).catch(failedCheckIn)
    await this.#options.routines.undoFuture(now)
    await this.#bringForward(now)
  }

  /**
   * Fires the routines that wait for a mail which has come. The others only move on to their next time.
   * Apart from `fireDue`, since no reminder may wait for the mailbox.
   */
  async fireOnMail(signal: AbortSignal, now = new Date()): Promise<void> {
    const { routines } = this.#options
    const patience = AbortSignal.any([signal, AbortSignal.timeout(MAILBOX_PATIENCE_MS)])
    for (const routine of await routines.due(now, { onMail: true })) {
      if (patience.aborted) return
      const hasMail = await this.#mail.hasCome(routine, now, patience)
      if (hasMail === undefined || signal.aborted) continue
      const next = nextOf(routine, now)
      if (next && !hasMail) await routines.reschedule(routine, next)
      else await this.#fire(routine, routine.nextRunAt ?? now, now, { hasMail })
    }
  }

  /** Starts a run for the routine's waiting requests, unless one is going on. Never fails. */
  wakeWebhook(owner: string, routineId: string): Promise<void> {
    return this.#wakes
      .run(JSON.stringify([owner, routineId]), () => this.#takeRequests(owner, routineId))
      .catch((error) => backgroundFailure('webhook routine', error, true))
  }

  async wakeWaitingWebhooks(): Promise<void> {
    for (const { owner, id } of await this.#options.routines.waiting()) await this.wakeWebhook(owner, id)
  }

  /** Starts a run by hand: beside the schedule, and also while another run is open. */
  async runNow(owner: string, routineId: string): Promise<Task> {
    const now = new Date()
    const routine = await this.#options.routines.get(owner, routineId)
    const task = await this.#startTask(routine, routineId === CHECK_IN_ROUTINE ? checkInKey(now) : undefined)
    await this.#record(routine, now, { task })
    this.#announce(routine, task)
    return task
  }

  /** Deletes the routine, after ending those of its runs that wait for an answer: they would ask for ever. */
  async remove(owner: string, routineId: string, ofAgent?: { agentId: string }): Promise<Routine> {
    const { routines, tasks } = this.#options
    const routine = await routines.get(owner, routineId, ofAgent)
    for (const task of await this.#openTasks(routine)) {
      if (task.status === 'waiting_input') await tasks.giveUp(owner, task, DELETED)
    }
    return routines.remove(owner, routineId, ofAgent)
  }

  /** Gives a routine's run the status of its task. Requests that came during the run start the next one. */
  async follow(owner: string, task: Task): Promise<void> {
    if (!task.routineId) return
    await this.#takeStatus(owner, task)
    if (isFinished(task)) await this.wakeWebhook(owner, task.routineId)
  }

  async #ensureCheckIns(now: Date): Promise<void> {
    const { title, system } = zhCN.checkIn
    const tz = localTimeZone()
    await this.#options.store.query(
      `insert into routines (owner, id, agent_id, name, prompt, cron, tz, next_run_at)
       select owner, $1, id, $3, $4, $5, $6, $7::timestamptz from agents where id = $2 on conflict do nothing`,
      [CHECK_IN_ROUTINE, DEFAULT_AGENT, title, system, CHECK_IN.cron, tz, nextRun(CHECK_IN.cron, tz, now)],
    )
  }

  /** A time that has had its run has none again: its task's key is taken. */
  async #bringForward(now: Date): Promise<void> {
    for (const routine of await this.#options.routines.later(now)) {
      const next = nextOf(routine, now)
      if (!next || !routine.nextRunAt) continue
      // A run that came far too early has taken the key of this time too, but doesn't count.
      if (routine.lastRunAt && routine.lastRunAt.getTime() - now.getTime() > LATE_MS) next.setMilliseconds(1)
      if (next < routine.nextRunAt) await this.#options.routines.reschedule(routine, next)
    }
  }

  /** One that was missed during the night isn't made up for. */
  async #fireCheckIn(routine: Routine, scheduledFor: Date, now: Date): Promise<void> {
    // The row's zone doesn't count: the hours below are the machine's, and the machine may have moved.
    const advanced = await this.#options.routines.advance(routine, runAfter(routine, localTimeZone(), now), now)
    if (!advanced || now.getHours() < CHECK_IN.firstHour || now.getHours() > CHECK_IN.lastHour) return
    await this.#record(routine, scheduledFor, { task: await this.#startTask(routine, checkInKey(now)) })
  }

  /** The task comes first and the schedule moves on after it, so no kill can lose a run. */
  async #fire(routine: Routine, scheduledFor: Date, now: Date, { hasMail = false } = {}): Promise<void> {
    const { routines } = this.#options
    const occasion = scheduledFor.toISOString()
    let next: Date | null
    try {
      next = runAfter(routine, routine.tz, now)
    } catch (error) {
      if (!(error instanceof RoutineRefusedError)) throw error
      await routines.update(routine.owner, routine.id, { enabled: false })
      return this.#notifyFailure(routine, occasion, error.message)
    }

    const missed = hasMail ? undefined : missedTime(routine, scheduledFor, now)
    // Yesterday's reminder, still at work, would hold up today's.
    if (missed && next && next.getTime() - now.getTime() <= LATE_MS) return routines.reschedule(routine, next)

    const key = `routine:${routine.id}:${occasion}`
    const open = next ? (await this.#openTasks(routine)).filter(({ id }) => id !== taskIdOf(key)) : []
    const earlier = await this.#withoutUnanswered(routine.owner, open, now)
    const skips = earlier.length > 0
    const unanswered = open.find(({ question }) => question)?.question ?? undefined
    const start = skips
      ? { error: SKIPPED }
      : await this.#tryToStart('routine task', routine, key, { missed, unanswered, hasMail })
    // A single run has no next time that could make up for it, so it stays due.
    if (start.error && !next) return this.#notifyFailure(routine, occasion, start.error)
    if (!(await routines.advance(routine, next, now))) return
    await this.#record(routine, scheduledFor, start)
    if (skips) return this.#remind(routine, earlier, now)
    this.#announce(routine, start.task)
    if (start.error) await this.#notifyFailure(routine, occasion, start.error)
  }

  async #takeRequests(owner: string, routineId: string): Promise<void> {
    const { routines } = this.#options
    const requests = await routines.pendingEvents(owner, routineId, MAX_WEBHOOK_EVENTS)
    const [first] = requests
    const routine = first && (await unlessNotFound(routines.get(owner, routineId)))
    if (!first || routine?.trigger !== 'webhook' || !routine.enabled) return
    const open = await this.#openTasks(routine)
    if (open.length > 0) return this.#remind(routine, open, new Date())

    const key = `routine-webhook:${routineId}:${first.id}`
    const start = await this.#tryToStart('webhook routine task', routine, key, { requests })
    if (!start.task) {
      // The requests go on waiting, and the next wake tries again.
      await this.#record(routine, first.receivedAt, start)
      return this.#notifyFailure(routine, first.id, start.error)
    }

    // The key may have found a task that was made before some of these requests came.
    const carried = [first.id, ...carriedRequests.parse(start.task.input.webhookEventIds)]
    const now = new Date()
    await routines.claimEvents(owner, carried, start.task.id, now)
    await routines.markRan(routine, now)
    await this.#record(routine, first.receivedAt, start)
    this.#announce(routine, start.task)
    await this.#takeRequests(owner, routineId)
  }

  async #tryToStart(phase: string, routine: Routine, key: string, given: Circumstances): Promise<Start> {
    try {
      return { task: await this.#startTask(routine, key, given) }
    } catch (error) {
      if (error instanceof AppError) return { error: error.message }
      backgroundFailure(phase, error, true)
      return { error: zhCN.routines.startFailed }
    }
  }

  async #startTask(routine: Routine, key: string | undefined, given: Circumstances = {}): Promise<Task> {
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

  async #openTasks({ owner, id }: Routine): Promise<Task[]> {
    return (await this.#options.tasks.open(owner)).filter(({ routineId }) => routineId === id)
  }

  /**
   * The open runs that hold up the next one. The user may have answered a question in the chat, where no answer reaches
   * the run. After some hours it ends, unless another one is open anyway.
   */
  async #withoutUnanswered(owner: string, open: Task[], now: Date): Promise<Task[]> {
    if (!open.every((task) => isUnanswered(task, now))) return open
    const goingOn: Task[] = []
    for (const task of open) {
      const ended = await this.#options.tasks.giveUp(owner, task, zhCN.routines.notAnswered)
      if (ended) await this.#takeStatus(owner, ended)
      else goingOn.push(task)
    }
    return goingOn
  }

  /** Whether a run of it is going on, or is about to by itself. */
  async isUnderWay(routine: Routine): Promise<boolean> {
    return (await this.#openTasks(routine)).some((task) => !isWaiting(task))
  }

  async #record(routine: Routine, scheduledFor: Date, { task, error }: Start): Promise<void> {
    const { store, routines } = this.#options
    await routines.recordRun(routine, { scheduledFor, taskId: task?.id, error })
    // A quick task may have had its outcome published before there was a run to give it to.
    const current = task && (await store.get(routine.owner, TASKS, task.id))
    if (current) await this.#takeStatus(routine.owner, current)
  }

  async #takeStatus(owner: string, task: Task): Promise<void> {
    if (!isFinished(task) && !isWaiting(task)) return
    const { id, status, isOver, until, routinePrompt: prompt } = task
    await this.#options.routines.finishRun(owner, id, status, isOver ? { until, prompt } : undefined)
  }

  #announce({ owner, id: routineId, name, agentId }: Routine, task: Task | undefined): void {
    this.#options.events.publish(owner, 'routine.fired', { routineId, name, taskId: task?.id ?? null, agentId })
  }

  /** A run that waits for the user holds up all that follow it. They hear of that once a day. */
  async #remind({ owner, id, name }: Routine, open: readonly Task[], now: Date): Promise<void> {
    const waiting = open.find(isWaiting)
    if (!waiting) return
    const body = waiting.question ?? zhCN.routines.holdsUp
    const notice = { title: zhCN.routines.stillWaiting(name), body, key: `routine-waiting:${id}:${localDay(now)}` }
    await this.#options.notifications.notifyOf(owner, waiting, notice)
  }

  #notifyFailure({ owner, id, name }: Routine, occasion: string, body: string): Promise<void> {
    const notice = { title: zhCN.routines.failedTitle(name), body, key: `routine-failed:${id}:${occasion}` }
    return this.#options.notifications.notify(owner, notice)
  }
}

/** Whether the task has waited too long for an answer. A connection to be made isn't one. */
function isUnanswered({ status, state, updatedAt }: Task, now: Date): boolean {
  // `updatedAt` lies in the future when the clock was ahead.
  const waited = Math.abs(now.getTime() - Date.parse(updatedAt))
  return status === 'waiting_input' && !state.connectionCardId && waited > ANSWER_PATIENCE_MS
}

/** After a single run there is none. The user or an agent can make one of the check-in, too. */
function runAfter({ runAt, cron }: Routine, tz: string, now: Date): Date | null {
  return runAt ? null : nextRun(cron, tz, now)
}

/** The newest of the times that are due, if that was a while ago: nobody needs to hear of the ones before it. */
function missedTime({ cron, tz }: Routine, scheduledFor: Date, now: Date): Date | undefined {
  const newest = (cron && latestRun(cron, tz, now)) || scheduledFor
  return now.getTime() - newest.getTime() > LATE_MS ? newest : undefined
}

/** A schedule that never comes, or can't be read any more, has no next time: it is dealt with when it is due. */
function nextOf(routine: Routine, now: Date): Date | undefined {
  try {
    return nextRun(routine.cron, zoneOf(routine), now)
  } catch (error) {
    if (error instanceof RoutineRefusedError) return undefined
    throw error
  }
}

/** The check-in is the machine's, wherever that has moved. */
function zoneOf({ id, tz }: Routine): string {
  return id === CHECK_IN_ROUTINE ? localTimeZone() : tz
}

function failedCheckIn(error: unknown): void {
  backgroundFailure('check-in', error)
}

function checkInKey(now: Date): string {
  return `check-in:${localDay(now)}`
}
