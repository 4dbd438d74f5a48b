/**
 * Brings the results of background work back into the conversations they came from.
 *
 * Each result is one row. It waits until its thread is idle, and is then announced (a turn was started for it, in
 * which the agent tells the user what it sees fit) or dropped (never to be said). When the turn fails it waits again,
 * and at last the user is told without a model.
 */
import { mayPass } from '@assistant/domain/model-errors'
import { CLASSMATE_RUNS } from '#chat/agents/classmates/types.ts'
import type { MessageMetadata } from '#chat/messages/types.ts'
import { isCalledOff, watchTasks } from '#chat/threads/result-turn.ts'
import type { PgliteAgentRunner } from '#chat/threads/runner.ts'
import type { Threads } from '#chat/threads/store.ts'
import { type SentMessage, type ThreadRow, TURNS } from '#chat/threads/types.ts'
import { announce, ResultTurnError, type ResultWakeUp, type WakeOutcome } from '#chat/turns/server-turns.ts'
import type { SqlValue, Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { SingleFlight } from '#core/util/single-flight.ts'
import { firstParagraph, head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { NOTIFICATIONS } from '../notifications/notifications.ts'
import { reportKeyOf } from '../outcomes/wording.ts'
import { TASKS, type Task } from '../tasks/types.ts'
import { checkInVisible } from './check-in.ts'
import type { Notifier } from './notifier.ts'
import { briefing, isCheckIn, type QueuedResult } from './results.ts'

interface ProactiveServices {
  store: Pick<Store, 'query' | 'cleanRecord' | 'listByIds' | 'insertIfAbsent'>
  threads: Pick<Threads, 'getThread'>
  runner: Pick<PgliteAgentRunner, 'activity' | 'appendAssistantMessage'>
  wake: ResultWakeUp
  notifier: Pick<Notifier, 'notify'>
  events: EventBus
  now?(): Date
}

interface ProactiveMessage extends Pick<QueuedResult, 'taskId' | 'agentId' | 'title' | 'text'> {
  /** An owner's key is queued once, ever. */
  key: string
}

type Thread = Pick<ThreadRow, 'id' | 'owner' | 'agentId'>
/** The rows of one thread that would share a turn, oldest first. */
type Group = [QueuedResult, ...QueuedResult[]]

/** Of a thread whose last result turn has failed. */
interface Setback {
  failures: number
  at: number
}

const PASS_EVERY_MS = 2000
/** Each try leaves an error in the thread. */
const RETRY_AFTER_MS = [15_000, 60_000, 300_000]
const MAX_ROWS_PER_PASS = 500
const THREAD_PATIENCE_MS = 10 * 60_000
const STOP_GRACE_MS = 2000
const MAX_NOTIFICATION_LENGTH = 200

export class Proactive {
  readonly #with: ProactiveServices
  readonly #now: () => Date
  /** By thread, the wake that is under way. It answers whether its turn started, and never fails. */
  readonly #waking = new Map<string, Promise<boolean>>()
  readonly #setbacks = new Map<string, Setback>()
  readonly #pass = new SingleFlight<Promise<boolean>[]>()
  #recovery?: Promise<void>
  #timer?: NodeJS.Timeout
  #stopped = false

  constructor(services: ProactiveServices) {
    this.#with = services
    this.#now = services.now ?? (() => new Date())
  }

  /** After the runner's `recover`. */
  start(): void {
    const report = (error: unknown) => backgroundFailure('proactive messages', error)
    const tick = () => void this.pass().catch(report)
    this.#recovery ??= this.#announceCutOff().catch(report)
    this.#timer ??= setInterval(tick, PASS_EVERY_MS).unref()
  }

  /** A turn that takes longer is cut off with the server, and resumed at its next start. */
  async stop(): Promise<void> {
    this.#stopped = true
    clearInterval(this.#timer)
    await settlesWithin(
      Promise.allSettled([this.#recovery, this.#pass.running, ...this.#waking.values()]),
      STOP_GRACE_MS,
    )
  }

  /** Nothing is queued for an agent that has been deleted. */
  async enqueue(owner: string, threadId: string, message: ProactiveMessage): Promise<void> {
    const { store } = this.#with
    const { key, taskId, agentId } = message
    const { title, text } = store.cleanRecord(owner, message)
    await store.query(
      `insert into proactive_messages (id, owner, thread_id, task_id, agent_id, title, text, created_at)
       select $1, $2, $3, $4, $5, $6, $7, $8
       where $5 = '${DEFAULT_AGENT}' or exists (select from agents where owner = $2 and id = $5)
       on conflict do nothing`,
      [rowId(owner, key), owner, threadId, taskId, agentId, title, text, this.#now()],
    )
  }

  /** Sorts out the waiting rows, and answers the wakes that it has started. A call during a pass joins it. */
  pass(now = this.#now()): Promise<Promise<boolean>[]> {
    return this.#pass.run(() => this.#wakeThreads(now))
  }

  /** For a result turn that was resumed after a restart: nobody has been told of its messages yet. */
  async told(thread: Thread, taskIds: readonly string[], messages: readonly SentMessage[]): Promise<void> {
    const ofTheTurn = 'queued.owner = $1 and thread_id = $2 and task_id = any($3::text[])'
    await this.#tell(thread, await this.#read(ofTheTurn, [thread.owner, thread.id, taskIds]), messages, this.#now())
  }

  /** For a resumed result turn that has failed. What the user has heard of these tasks before is outdated by now. */
  async untold({ id, owner }: Thread, taskIds: readonly string[]): Promise<void> {
    await this.#with.store.query(
      `update proactive_messages set announced_at = null
       where owner = $1 and thread_id = $2 and task_id = any($3::text[]) and dropped_at is null`,
      [owner, id, taskIds],
    )
  }

  /** A turn is on record a moment before its rows are marked. Killed in between, it is resumed and tells of them. */
  async #announceCutOff(): Promise<void> {
    await this.#with.store.query(
      `update proactive_messages queued set announced_at = $1 from records turn
       where announced_at is null and dropped_at is null and turn.owner = queued.owner and turn.kind = '${TURNS}'
         and data->>'threadId' = thread_id and data->>'trigger' = 'result' and data->>'status' = 'awaiting_resume'
         and data->'taskIds' ? task_id and queued.created_at <= (data->>'startedAt')::timestamptz`,
      [this.#now()],
    )
  }

  async #wakeThreads(now: Date): Promise<Promise<boolean>[]> {
    await this.#recovery
    const wakes: Promise<boolean>[] = []
    for (const group of await this.#waitingGroups(now)) {
      if (this.#waking.has(group[0].threadId) || this.#holdsBack(group[0].threadId, now)) continue
      const { thread, rows } = await this.#addressed(group, now)
      if (!thread || rows.length === 0 || this.#stopped || this.#with.runner.activity(thread.id).running) continue
      const wake = this.#say(thread, rows, now)
        .catch((error) => {
          if (!this.#stopped) backgroundFailure('proactive message', error)
          return false
        })
        .finally(() => this.#waking.delete(thread.id))
      this.#waking.set(thread.id, wake)
      wakes.push(wake)
    }
    return wakes
  }

  #holdsBack(threadId: string, now: Date): boolean {
    const setback = this.#setbacks.get(threadId)
    if (!setback) return false
    const waited = now.getTime() - setback.at
    // It is negative once a clock that was ahead has been corrected.
    return waited >= 0 && waited < (RETRY_AFTER_MS[setback.failures - 1] ?? 0)
  }

  /** Drops what is no longer wanted. A check-in never shares a turn with other results. */
  async #waitingGroups(now: Date): Promise<Group[]> {
    // The rows of a wake that ends while they are being read may be out of date: they are for the next pass.
    const waking = new Set(this.#waking.keys())
    const groups = new Map<string, Group>()
    for (const row of await this.#read('announced_at is null and dropped_at is null')) {
      if (waking.has(row.threadId)) continue
      const key = JSON.stringify([row.owner, row.threadId, isCheckIn(row)])
      if (await this.#isWanted(row, now)) groups.get(key)?.push(row) ?? groups.set(key, [row])
      else await this.#drop([row], now)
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
      if (now.getTime() - createdAt.getTime() >= THREAD_PATIENCE_MS) await this.#drop(group, now)
      return { rows: [] }
    }
    const foreign = group.filter(({ agentId }) => agentId !== thread.agentId)
    if (foreign.length > 0) {
      const mistake = new Error(`results of another 同学 for thread ${threadId} were not said there`)
      backgroundFailure('proactive message', mistake, true)
    }
    const dropped = thread.archived ? group : foreign
    await this.#drop(dropped, now)
    return { thread, rows: group.filter((row) => !dropped.includes(row)) }
  }

  /** Runs one result turn, and answers whether it took place. */
  async #say(thread: Thread, waiting: QueuedResult[], now: Date): Promise<boolean> {
    const { id: threadId, owner, agentId } = thread
    const calledOff = new Set<string>()
    const watched = { threadId, agentId, taskIds: waiting.map(({ taskId }) => taskId) }
    const stopWatching = watchTasks(this.#with.events, owner, watched, (taskId) => calledOff.add(taskId))
    try {
      const rows = await this.#stillWanted(owner, waiting, calledOff, now)
      if (rows.length === 0 || this.#stopped) return false
      const outcome = await this.#wake(thread, rows, now).catch(async (error: unknown) => {
        await this.#goOnWithout(thread, rows, calledOff, error)
        throw error
      })
      if (outcome === 'gone') await this.#drop(rows, now)
      if (outcome === 'gone' || outcome === undefined) return false

      this.#setbacks.delete(threadId)
      if (outcome) await this.#tell(thread, rows, outcome, now)
      // Calling one task off ends the turn before the agent can speak of the others.
      else if (calledOff.size > 0) await this.#requeue(rows.filter(({ taskId }) => !calledOff.has(taskId)))
      return true
    } finally {
      stopWatching()
    }
  }

  /** With their tasks as they are now. Drops the outdated rows, and those called off, which leave `calledOff`. */
  async #stillWanted(owner: string, rows: QueuedResult[], calledOff: Set<string>, now: Date): Promise<QueuedResult[]> {
    const taskIds = rows.map(({ taskId }) => taskId)
    const tasks = await this.#with.store.listByIds<Task>(owner, TASKS, taskIds)
    const fresh = rows.map((row) => ({ ...row, task: tasks.find(({ id }) => id === row.taskId) ?? null }))
    const unwanted = fresh.filter(({ taskId, task }) => calledOff.has(taskId) || isCalledOff(task?.status))
    for (const { taskId } of unwanted) calledOff.delete(taskId)
    const dropped = [...unwanted, ...fresh.filter(isOutdated)]
    await this.#drop(dropped, now)
    return fresh.filter((row) => !dropped.includes(row))
  }

  /** Rows are marked as the turn begins: after a kill it is resumed, and a new one would say them twice. */
  #wake({ id: threadId, owner, agentId }: Thread, rows: QueuedResult[], now: Date): Promise<WakeOutcome> {
    return this.#with.wake({ owner, threadId, agentId, ...briefing(rows) }, () => this.#announced(rows, now))
  }

  /** After a turn that has told nothing: tries again later, or tells the user by itself. */
  async #goOnWithout(thread: Thread, rows: QueuedResult[], calledOff: Set<string>, error: unknown): Promise<void> {
    // The stop has cut the turn off. The next start resumes it.
    if (this.#stopped && !(error instanceof ResultTurnError)) return
    // At once, so that a kill from here on loses nothing.
    await this.#requeue(rows)
    if (this.#stopped) return

    const failures = (this.#setbacks.get(thread.id)?.failures ?? 0) + 1
    if (error instanceof ResultTurnError && mayPass(error.category) && failures <= RETRY_AFTER_MS.length) {
      this.#setbacks.set(thread.id, { failures, at: this.#now().getTime() })
      return
    }
    this.#setbacks.delete(thread.id)
    for (const row of rows) if (!calledOff.has(row.taskId)) await this.#tellPlainly(thread, row)
  }

  /** In the words that were queued, which no model has to find. The agent's next turn sees them as its own. */
  async #tellPlainly(thread: Thread, row: QueuedResult): Promise<void> {
    const { runner, events: bus } = this.#with
    const { id: threadId, owner, agentId } = thread
    const { taskId, text } = row
    try {
      const metadata: MessageMetadata = { kind: 'reply', source: 'task', taskIds: [taskId] }
      const { messageId } = await runner.appendAssistantMessage(owner, threadId, text, metadata)
      await this.#announced([row], this.#now())
      announce({ bus }, { owner, threadId, agentId }, messageId, [taskId])
      await this.#tell(thread, [row], [{ messageId, text }], this.#now())
    } catch (error) {
      backgroundFailure('proactive message', error)
      await this.#drop([row], this.#now())
    }
  }

  async #tell(thread: Thread, rows: QueuedResult[], messages: readonly SentMessage[], now: Date): Promise<void> {
    const [first] = rows
    if (!first) return
    const { id: threadId, owner, agentId } = thread
    // A task that has asked or failed before has several rows.
    const matters = new Set(rows.map(({ taskId }) => taskId)).size
    const title = matters === 1 ? first.title : zhCN.proactive.many(matters)
    for (const [index, { messageId, text }] of messages.entries()) {
      if (isCheckIn(first)) await this.#keepCheckIn(first, index, text, now)
      const body = head(firstParagraph(text), MAX_NOTIFICATION_LENGTH)
      try {
        this.#with.notifier.notify(owner, { title, body, threadId, agentId, messageId })
      } catch (error) {
        backgroundFailure('host notification', error)
      }
    }
  }

  /** Other tasks have had their notification in the app when they ended. */
  async #keepCheckIn({ id, owner, title, agentId }: QueuedResult, index: number, body: string, now: Date) {
    const { store, events } = this.#with
    const notification = await store.insertIfAbsent(owner, NOTIFICATIONS, {
      id: index === 0 ? id : `${id}:${index}`,
      title,
      body,
      agentId,
      createdAt: now.toISOString(),
      read: false,
    })
    if (notification) events.publish(owner, 'notification', notification)
  }

  /** Oldest first. */
  async #read(condition: string, params?: SqlValue[]): Promise<QueuedResult[]> {
    const { rows } = await this.#with.store.query<QueuedResult>(
      `select queued.id, queued.owner, thread_id as "threadId", task_id as "taskId", queued.agent_id as "agentId",
         title, text, queued.created_at as "createdAt", task.data as task, classmate.name as classmate
       from proactive_messages queued
         left join records task on (task.owner, task.kind, task.id) = (queued.owner, '${TASKS}', task_id)
         left join records run on (run.owner, run.kind, run.id) = (queued.owner, '${CLASSMATE_RUNS}', task_id)
         left join agents classmate on (classmate.owner, classmate.id) = (run.owner, run.agent_id)
       where ${condition} order by queued.created_at, queued.id collate "C" limit ${MAX_ROWS_PER_PASS}`,
      params,
    )
    return rows
  }

  #announced(rows: QueuedResult[], now: Date): Promise<void> {
    return this.#mark(rows, 'announced_at = coalesce(announced_at, $2)', [now])
  }

  #drop(rows: QueuedResult[], now: Date): Promise<void> {
    return this.#mark(rows, 'dropped_at = $2', [now])
  }

  #requeue(rows: QueuedResult[]): Promise<void> {
    return this.#mark(rows, 'announced_at = null')
  }

  async #mark(rows: QueuedResult[], change: string, params: SqlValue[] = []): Promise<void> {
    if (rows.length === 0) return
    await this.#with.store.query(
      `update proactive_messages set ${change} where id = any($1::text[]) and dropped_at is null`,
      [rows.map(({ id }) => id), ...params],
    )
  }
}

function rowId(owner: string, key: string): string {
  return sha256Hex(`${owner}:${key}`)
}

/** A turn is given the task as it stands. When that has a row of its own, an earlier row would have it told twice. */
function isOutdated({ id, owner, task }: QueuedResult): boolean {
  const key = task && reportKeyOf(task)
  return key ? id !== rowId(owner, key) : false
}
