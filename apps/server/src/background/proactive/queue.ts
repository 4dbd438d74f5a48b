/**
 * Brings the results of background work back into the conversations they came from.
 *
 * Each result is one row. It waits until its thread is idle, and is then announced (the agent got a turn, in which it
 * tells the user what it sees fit) or dropped (never to be said). What needs no turn, or has had one that was stopped or
 * has failed, is said in the words that were queued.
 */

import type { Threads } from '#chat/threads/store.ts'
import type { ResultWakeUp, WakeOutcome } from '#chat/triggers/server-turns.ts'
import { isCalledOff, watchTasks } from '#chat/turns/result-turn.ts'
import type { PgliteAgentRunner } from '#chat/turns/runner.ts'
import type { Store } from '#core/db/store.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { SingleFlight } from '#core/util/single-flight.ts'
import { TASKS } from '../tasks/types.ts'
import { briefing } from './briefing.ts'
import { checkInVisible } from './check-in.ts'
import {
  isCheckIn,
  isOffline,
  isOutdated,
  isReadyToSay,
  type ProactiveMessage,
  type QueuedResult,
  ResultRows,
} from './rows.ts'
import { Telling, type TellingServices, type Thread } from './telling.ts'

interface ProactiveServices extends TellingServices {
  store: Pick<Store, 'query' | 'cleanRecord' | 'listByIds' | 'insertIfAbsent'>
  threads: Pick<Threads, 'getThread' | 'messages'>
  runner: Pick<PgliteAgentRunner, 'activity' | 'appendAssistantMessage'>
  wake: ResultWakeUp
  now?(): Date
}

/** The rows of one thread that would share a turn, oldest first. */
type Group = [QueuedResult, ...QueuedResult[]]

interface ResultTurn {
  thread: Thread
  rows: QueuedResult[]
  /** The tasks among them that the user has paused or cancelled since. */
  calledOff: Set<string>
}

interface Saying {
  taskIds: readonly string[]
  /** Whether the user could hear of them. Never fails. */
  ended: Promise<boolean>
}

const PASS_EVERY_MS = 2000
const THREAD_PATIENCE_MS = 10 * 60_000
const STOP_GRACE_MS = 2000
/** What was left untold for longer is no news. */
const FRESH_MS = 24 * 60 * 60_000

export class Proactive {
  readonly #with: ProactiveServices
  readonly #now: () => Date
  readonly #rows: ResultRows
  readonly #telling: Telling
  /** By thread, the results that are being said. */
  readonly #saying = new Map<string, Saying>()
  readonly #pass = new SingleFlight<Promise<boolean>[]>()
  /** The rows that the last process has left untold. Another turn might bring this one down too. */
  readonly #leftBehind = new Set<string>()
  #recovery?: Promise<void>
  #timer?: NodeJS.Timeout
  #stopped = false

  constructor(services: ProactiveServices) {
    this.#with = services
    this.#now = services.now ?? (() => new Date())
    this.#rows = new ResultRows(services.store)
    this.#telling = new Telling(services, this.#rows)
  }

  /** Call it after the runner's `recover`. */
  start(): void {
    const report = (error: unknown) => backgroundFailure('proactive messages', error)
    const tick = () => void this.pass().catch(report)
    this.#recovery ??= this.#recover(this.#now()).catch(report)
    this.#timer ??= setInterval(tick, PASS_EVERY_MS).unref()
  }

  /** A turn that takes longer is cut off with the server, and resumed at its next start. */
  async stop(): Promise<void> {
    this.#stopped = true
    clearInterval(this.#timer)
    await settlesWithin(
      Promise.allSettled([this.#recovery, this.#pass.running, ...[...this.#saying.values()].map(({ ended }) => ended)]),
      STOP_GRACE_MS,
    )
  }

  enqueue(owner: string, threadId: string, message: ProactiveMessage): Promise<void> {
    return this.#rows.add(owner, threadId, message, this.#now())
  }

  /** Sorts out the waiting rows, and answers what it has begun to say. A call during a pass joins it. */
  pass(now = this.#now()): Promise<Promise<boolean>[]> {
    return this.#pass.run(() => this.#sayWaiting(now))
  }

  /** Follows up a result turn that a restart had cut off, and that has had its second try. */
  async resumed(thread: Thread, taskIds: readonly string[], outcome: WakeOutcome): Promise<void> {
    // A pass that is reading the rows now would take those that wait again in a moment for new ones.
    while (this.#saying.has(thread.id) || this.#pass.running !== undefined) {
      await Promise.allSettled([this.#saying.get(thread.id)?.ended, this.#pass.running])
    }
    await this.#begin(thread, taskIds, async () => {
      const now = this.#now()
      const rows = await this.#rows.of(thread, taskIds)
      // The turn wasn't watched. What was called off since is dropped, and the others get a turn of their own.
      const calledOff = new Set(rows.filter(({ task }) => isCalledOff(task?.status)).map(({ taskId }) => taskId))
      return this.#follow({ thread, rows, calledOff }, outcome, now)
    })
  }

  async #recover(now: Date): Promise<void> {
    await this.#rows.announceCutOff(now)
    for (const row of await this.#rows.leftBehind(new Date(now.getTime() - FRESH_MS))) {
      if (isOutdated(row) || (await this.#telling.said(row)).length > 0) continue
      this.#leftBehind.add(row.id)
      await this.#rows.requeue([row])
    }
  }

  async #sayWaiting(now: Date): Promise<Promise<boolean>[]> {
    await this.#recovery
    const begun: Promise<boolean>[] = []
    for (const group of await this.#waitingGroups(now)) {
      const [{ threadId }] = group
      if (this.#saying.has(threadId)) continue
      const { thread, rows } = await this.#addressed(group, now)
      if (!thread || rows.length === 0 || this.#stopped) continue
      if (this.#with.runner.activity(threadId).running) this.#notifyAhead(rows)
      else begun.push(this.#begin(thread, taskIdsOf(rows), () => this.#say(thread, rows, now)))
    }
    return begun
  }

  /** A reminder whose words have to wait is notified in time all the same. */
  #notifyAhead(rows: readonly QueuedResult[]): void {
    for (const row of rows.filter(isReadyToSay)) this.#telling.notifyAhead(row)
  }

  /** Nothing else is said in the thread until then. */
  #begin({ id }: Thread, taskIds: readonly string[], say: () => Promise<boolean>): Promise<boolean> {
    const ended = say()
      .catch((error) => {
        if (!this.#stopped) backgroundFailure('proactive message', error)
        return false
      })
      .finally(() => this.#saying.delete(id))
    this.#saying.set(id, { taskIds, ended })
    return ended
  }

  /** Drops what is no longer wanted. A check-in never shares a turn with other results. */
  async #waitingGroups(now: Date): Promise<Group[]> {
    // Rows that are done with while they are being read may be out of date: they are for the next pass.
    const beingSaid = new Map(this.#saying)
    const groups = new Map<string, Group>()
    for (const row of await this.#rows.waiting()) {
      const saying = beingSaid.get(row.threadId)
      if (saying) {
        if (!saying.taskIds.includes(row.taskId)) this.#notifyAhead([row])
        continue
      }
      const key = JSON.stringify([row.owner, row.threadId, isCheckIn(row)])
      if (await this.#isWanted(row, now)) groups.get(key)?.push(row) ?? groups.set(key, [row])
      else await this.#rows.drop([row], now)
    }
    return [...groups.values()]
  }

  async #isWanted(row: QueuedResult, now: Date): Promise<boolean> {
    const { owner, task } = row
    if (!task) return true
    if (isCalledOff(task.status)) return false
    return !isCheckIn(row) || checkInVisible(this.#with.store, owner, task.createdAt, now)
  }

  /** The thread, and the rows that may be said there. The others are dropped; a missing thread is waited for a while. */
  async #addressed(group: Group, now: Date): Promise<{ thread?: Thread; rows: QueuedResult[] }> {
    const [{ owner, threadId, createdAt }] = group
    const thread = this.#with.threads.getThread(owner, threadId)
    if (!thread) {
      if (now.getTime() - createdAt.getTime() >= THREAD_PATIENCE_MS) await this.#rows.drop(group, now)
      return { rows: [] }
    }
    const foreign = group.filter(({ agentId }) => agentId !== thread.agentId)
    if (foreign.length > 0) {
      const mistake = new Error(`results of another 同学 for thread ${threadId} were not said there`)
      backgroundFailure('proactive message', mistake, true)
    }
    const dropped = thread.archived ? group : foreign
    await this.#rows.drop(dropped, now)
    return { thread, rows: group.filter((row) => !dropped.includes(row)) }
  }

  /** Says the results themselves, or gives the agent a turn for them. */
  async #say(thread: Thread, waiting: QueuedResult[], now: Date): Promise<boolean> {
    const { id: threadId, owner, agentId } = thread
    const calledOff = new Set<string>()
    const watched = { threadId, agentId, taskIds: taskIdsOf(waiting) }
    const stopWatching = watchTasks(this.#with.events, owner, watched, (taskId) => calledOff.add(taskId))
    try {
      const wanted = await this.#stillWanted(owner, waiting, calledOff, now)
      if (this.#stopped) return false
      const turnless = wanted.filter((row) => isReadyToSay(row) || isOffline(row) || this.#leftBehind.has(row.id))
      await this.#telling.plainly(thread, turnless, now)
      const rows = wanted.filter((row) => !turnless.includes(row))
      if (rows.length === 0) return turnless.length > 0
      // Rows are marked as the turn begins: after a kill it is resumed, and a new one would say them twice.
      const outcome = await this.#with.wake({ owner, threadId, agentId, ...briefing(rows, now) }, () =>
        this.#rows.announce(rows, now),
      )
      return await this.#follow({ thread, rows, calledOff }, outcome, now)
    } finally {
      stopWatching()
    }
  }

  /**
   * The rows with their tasks as they are now. Drops those outdated, and those called off, which leave `calledOff`: only
   * what is called off from then on ends their turn.
   */
  async #stillWanted(owner: string, rows: QueuedResult[], calledOff: Set<string>, now: Date): Promise<QueuedResult[]> {
    const tasks = await this.#with.store.listByIds(owner, TASKS, taskIdsOf(rows))
    const fresh = rows.map((row) => ({ ...row, task: tasks.find(({ id }) => id === row.taskId) ?? null }))
    const unwanted = fresh.filter(({ taskId, task }) => calledOff.has(taskId) || isCalledOff(task?.status))
    for (const { taskId } of unwanted) calledOff.delete(taskId)
    const dropped = [...unwanted, ...fresh.filter(isOutdated)]
    await this.#rows.drop(dropped, now)
    return fresh.filter((row) => !dropped.includes(row))
  }

  /** Whatever has become of a result turn, the user hears of its results, unless the agent saw nothing to tell. */
  async #follow(turn: ResultTurn, outcome: WakeOutcome, now: Date): Promise<boolean> {
    const { thread, rows, calledOff } = turn
    switch (outcome.kind) {
      case 'busy':
        await this.#rows.requeue(rows)
        return false
      case 'gone':
        await this.#rows.drop(rows, now)
        return false
      case 'told':
        await this.#telling.notify(thread, rows, outcome.messages, now)
        break
      case 'stopped':
        // Calling one task off ends the turn before the agent can speak of the others.
        if (calledOff.size > 0) await this.#rows.requeue(rows.filter(({ taskId }) => !calledOff.has(taskId)))
        else await this.#sayWithoutTurn(turn)
        break
      case 'lost':
        // The queue's stop has cut the turn off. The next start resumes it.
        if (!this.#stopped) await this.#sayWithoutTurn(turn)
        return false
      case 'failed':
        await this.#sayWithoutTurn(turn)
        return false
    }
    return true
  }

  /** The rows wait again meanwhile, so that a kill loses nothing. */
  async #sayWithoutTurn({ thread, rows, calledOff }: ResultTurn): Promise<void> {
    await this.#rows.requeue(rows)
    if (this.#stopped) return
    const wanted = await this.#stillWanted(thread.owner, rows, calledOff, this.#now())
    await this.#telling.plainly(thread, wanted, this.#now())
  }
}

function taskIdsOf(rows: readonly QueuedResult[]): string[] {
  return rows.map(({ taskId }) => taskId)
}
