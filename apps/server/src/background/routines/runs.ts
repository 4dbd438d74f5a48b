/**
 * Turns each firing of a routine into a task. The task's key follows from what fired it, so two servers, or one that
 * was killed midway, still start one task for it.
 */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import { z } from 'zod'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import { unlessNotFound } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { localDay, localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Notifications } from '../notifications/notifications.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { isFinished, isWaiting, type Task, taskIdOf } from '../tasks/types.ts'
import { checkInKey, ensureCheckIns, fireCheckIn } from './daily-check-in.ts'
import { MailWatch } from './mail-watch.ts'
import { RunTasks, type RunTasksOptions, type Start } from './run-tasks.ts'
import { latestRun, nextRun } from './schedule.ts'
import type { Routines } from './store.ts'
import { type DueRoutine, type Routine, RoutineRefusedError } from './types.ts'

interface RoutineRunsOptions extends RunTasksOptions {
  events: Pick<EventBus, 'publish'>
  routines: Routines
  tasks: Pick<Tasks, 'create' | 'open' | 'giveUp'>
  notifications: Pick<Notifications, 'notify' | 'notifyOf'>
  workspace: Pick<WorkspaceService, 'searchMail'>
}

const MAX_WEBHOOK_EVENTS = 25
const LATE_MS = 10 * 60_000
const ANSWER_PATIENCE_MS = 3 * 60 * 60_000
/** The time for all searches of one look: the rest of maintenance waits for them. */
const MAILBOX_PATIENCE_MS = 20_000
const SKIPPED = '跳过：上次还没做完'
const DELETED = '这个定时任务已经删除，不再等你回答。'
const carriedRequests = z.array(z.string()).catch([])

export class RoutineRuns {
  readonly #options: RoutineRunsOptions
  readonly #runTasks: RunTasks
  readonly #mail: MailWatch
  readonly #wakes = new SerialQueues()

  constructor(options: RoutineRunsOptions) {
    this.#options = options
    this.#runTasks = new RunTasks(options)
    this.#mail = new MailWatch(options)
  }

  /** The next time is counted from now, so whatever was missed while the server was down fires once. */
  async fireDue(now = new Date()): Promise<void> {
    const { routines } = this.#options
    for (const routine of await routines.due(now)) {
      if (routine.id === CHECK_IN_ROUTINE)
        await fireCheckIn(routines, this.#runTasks, routine, now).catch(failedCheckIn)
      else await this.#fire(routine, now)
    }
  }

  /** What is to become due: each owner's check-in, and whatever a clock that was ahead has put off. */
  async keepSchedules(now = new Date()): Promise<void> {
    const { store, routines } = this.#options
    await ensureCheckIns(store, now).catch(failedCheckIn)
    await routines.undoFuture(now)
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
      else await this.#fire(routine, now, { hasMail })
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
    const task = await this.#runTasks.start(routine, routineId === CHECK_IN_ROUTINE ? checkInKey(now) : undefined)
    await this.#runTasks.record(routine, now, { task })
    this.#announce(routine, task)
    return task
  }

  /** Whether a run of it is going on, or is about to by itself. */
  async isUnderWay(routine: Routine): Promise<boolean> {
    return (await this.#runTasks.open(routine)).some((task) => !isWaiting(task))
  }

  /** Deletes the routine, after ending those of its runs that wait for an answer: they would ask for ever. */
  async remove(owner: string, routineId: string, ofAgent?: { agentId: string }): Promise<Routine> {
    const { routines, tasks } = this.#options
    const routine = await routines.get(owner, routineId, ofAgent)
    for (const task of await this.#runTasks.open(routine)) {
      if (task.status === 'waiting_input') await tasks.giveUp(owner, task, DELETED)
    }
    return routines.remove(owner, routineId, ofAgent)
  }

  /** Gives a routine's run the status of its task. Requests that came during the run start the next one. */
  async follow(owner: string, task: Task): Promise<void> {
    if (!task.routineId) return
    await this.#runTasks.takeStatus(owner, task)
    if (isFinished(task)) await this.wakeWebhook(owner, task.routineId)
  }

  /** The task comes first and the schedule moves on after it, so no kill can lose a run. */
  async #fire(routine: DueRoutine, now: Date, { hasMail = false } = {}): Promise<void> {
    if (routine.runAt) return this.#fireOnce(routine, now)
    let next: Date
    try {
      next = nextRun(routine.cron, routine.tz, now)
    } catch (error) {
      if (!(error instanceof RoutineRefusedError)) throw error
      await this.#options.routines.update(routine.owner, routine.id, { enabled: false })
      return this.#notifyFailure(routine, occasionOf(routine), error.message)
    }
    return this.#fireRepeating(routine, next, now, hasMail)
  }

  /** A single run has no next time that could make up for it, so it stays due until it can start. */
  async #fireOnce(routine: DueRoutine, now: Date): Promise<void> {
    const start = await this.#runTasks.tryToStart('routine task', routine, keyOf(routine))
    if (start.error) return this.#notifyFailure(routine, occasionOf(routine), start.error)
    if (await this.#moveOn(routine, null, now, start)) this.#announce(routine, start.task)
  }

  async #fireRepeating(routine: DueRoutine, next: Date, now: Date, hasMail: boolean): Promise<void> {
    const missed = hasMail ? undefined : missedTime(routine, now)
    // Yesterday's reminder, still at work, would hold up today's.
    if (missed && next.getTime() - now.getTime() <= LATE_MS) return this.#options.routines.reschedule(routine, next)

    const key = keyOf(routine)
    const earlier = (await this.#runTasks.open(routine)).filter(({ id }) => id !== taskIdOf(key))
    const holdingUp = await this.#withoutUnanswered(routine.owner, earlier, now)
    if (holdingUp.length > 0) {
      if (await this.#moveOn(routine, next, now, { error: SKIPPED })) await this.#remind(routine, holdingUp, now)
      return
    }

    const unanswered = earlier.find(({ question }) => question)?.question ?? undefined
    const start = await this.#runTasks.tryToStart('routine task', routine, key, { missed, unanswered, hasMail })
    if (!(await this.#moveOn(routine, next, now, start))) return
    this.#announce(routine, start.task)
    if (start.error) await this.#notifyFailure(routine, occasionOf(routine), start.error)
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
      if (ended) await this.#runTasks.takeStatus(owner, ended)
      else goingOn.push(task)
    }
    return goingOn
  }

  /** Records the run, too. `false` when another server has done both, or the routine has been changed. */
  async #moveOn(routine: DueRoutine, next: Date | null, now: Date, start: Start): Promise<boolean> {
    const isOurs = await this.#options.routines.advance(routine, next, now)
    if (isOurs) await this.#runTasks.record(routine, routine.nextRunAt, start)
    return isOurs
  }

  async #takeRequests(owner: string, routineId: string): Promise<void> {
    const { routines } = this.#options
    const requests = await routines.pendingEvents(owner, routineId, MAX_WEBHOOK_EVENTS)
    const [first] = requests
    const routine = first && (await unlessNotFound(routines.get(owner, routineId)))
    if (!first || routine?.trigger !== 'webhook' || !routine.enabled) return
    const open = await this.#runTasks.open(routine)
    if (open.length > 0) return this.#remind(routine, open, new Date())

    const key = `routine-webhook:${routineId}:${first.id}`
    const start = await this.#runTasks.tryToStart('webhook routine task', routine, key, { requests })
    if (!start.task) {
      // The requests go on waiting, and the next wake tries again.
      await this.#runTasks.record(routine, first.receivedAt, start)
      return this.#notifyFailure(routine, first.id, start.error)
    }

    // The key may have found a task that was made before some of these requests came.
    const carried = [first.id, ...carriedRequests.parse(start.task.input.webhookEventIds)]
    const now = new Date()
    await routines.claimEvents(owner, carried, start.task.id, now)
    await routines.markRan(routine, now)
    await this.#runTasks.record(routine, first.receivedAt, start)
    this.#announce(routine, start.task)
    await this.#takeRequests(owner, routineId)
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

function keyOf(routine: DueRoutine): string {
  return `routine:${routine.id}:${occasionOf(routine)}`
}

function occasionOf({ nextRunAt }: DueRoutine): string {
  return nextRunAt.toISOString()
}

/** The newest of the times that are due, if that was a while ago: nobody needs to hear of the ones before it. */
function missedTime({ cron, tz, nextRunAt }: DueRoutine, now: Date): Date | undefined {
  const newest = latestRun(cron, tz, now) ?? nextRunAt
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
