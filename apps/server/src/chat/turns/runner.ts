/**
 * Runs the turns of all threads, one at a time in each. Whoever writes a thread's runs or deletes it holds its slot;
 * a slot is checked and taken without an `await` between.
 */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { Query, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { backgroundFailure, log } from '#core/log/index.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ChatEvent } from '../engine/agent.ts'
import type { ChatMessage, MessageMetadata } from '../messages/types.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import { replayEvents, withSnapshot } from '../threads/replay.ts'
import type { Threads } from '../threads/store.ts'
import type { ResumableTurn, SettledTurn, TurnRecord } from '../threads/types.ts'
import { appendedRun } from './appended.ts'
import { leavable, ReplayChannel } from './channel.ts'
import { recoverTurns } from './recovery.ts'
import { isResultTurn, watchTasks } from './result-turn.ts'
import { RunningTurn, type RunRequest } from './running-turn.ts'
import { TurnRecords } from './turn-records.ts'

export type { RunRequest }

/** How long a stopped agent may take to wind down. */
const STOP_RELEASE_MS = 30_000
/** How long its turn may then take to be stored without it. */
const STORE_GRACE_MS = 1000
/** How long the server's stop waits for the agents that it has cut off. */
const CLOSE_GRACE_MS = 3000

interface RunnerOptions {
  /** Its record redactor is also applied to all that the runner sends and stores. */
  store: Store
  threads: Threads
  bus: EventBus
  stopReleaseMs?: number
}

interface StartedRun {
  runId: string
  /**
   * From the start, for any number of readers. It ends with one RUN_FINISHED or RUN_ERROR, once the run is stored and
   * the thread free. A turn that couldn't begin has only the RUN_ERROR. Leaving doesn't stop the run.
   */
  events: AsyncIterable<ChatEvent>
  /** Resolves when the thread is free again, with nothing if the turn hasn't come to a run by then. Never rejects. */
  done: Promise<SettledTurn | undefined>
}

/** Adds to a thread's messages what pages show but the thread doesn't store. */
type ShowMessages = (owner: string, threadId: string, messages: ChatMessage[]) => Promise<ChatMessage[]>

type Listener<Notice> = (notice: Notice) => unknown

interface ThreadRef {
  owner: string
  threadId: string
}

interface ActiveRun extends ThreadRef {
  runId: string
  agentId: string
  /** Absent while a message is appended or the thread deleted. */
  turn?: RunningTurn
  channel: ReplayChannel<ChatEvent>
  done: Promise<SettledTurn | undefined>
  /** Ends the stream and frees the thread. Only the first call counts. */
  release(settled?: SettledTurn): void
}

type RunRef = Pick<ActiveRun, 'threadId' | 'agentId' | 'runId'>

export class PgliteAgentRunner {
  readonly #services: { store: Store; threads: Threads; bus: EventBus; records: TurnRecords }
  readonly #stopReleaseMs: number
  readonly #active = new Map<string, ActiveRun>()
  readonly #agentsBeingDeleted = new Set<{ owner: string; agentId: string }>()
  readonly #settledListeners = new Set<Listener<SettledTurn>>()
  readonly #stepListeners = new Set<Listener<ThreadRef>>()
  readonly #fullDiskListeners = new Set<Listener<RunRef>>()
  #resumable = new Map<string, ResumableTurn>()
  #show: ShowMessages | undefined
  #closed = false

  constructor({ store, threads, bus, stopReleaseMs = STOP_RELEASE_MS }: RunnerOptions) {
    this.#services = { store, threads, bus, records: new TurnRecords(store) }
    this.#stopReleaseMs = stopReleaseMs
  }

  // Turns.

  /** Raises `ThreadBusyError`, or `ThreadNotFoundError` for a thread of another owner or agent, and leaves no trace. */
  run(request: RunRequest): StartedRun {
    const { threads, bus } = this.#services
    const { owner, agentId } = request
    const { threadId } = request.input
    if (this.#closed || this.#active.has(threadId) || this.#isBeingDeleted(owner, agentId)) throw new ThreadBusyError()
    const thread = threads.findThread(threadId)
    if (thread && (thread.owner !== owner || thread.agentId !== agentId)) throw new ThreadNotFoundError()

    const turn = new RunningTurn(this.#services, request, {
      send: (event) => active.channel.send(event),
      show: (messages) => this.#shown(owner, threadId, messages),
      stepped: () => notify(this.#stepListeners, { owner, threadId }, 'turn step'),
      diskIsFull: () => notify(this.#fullDiskListeners, { threadId, agentId, runId }, 'full disk'),
    })
    const { id: runId, trigger } = turn.record
    const unwatch = watchTasks(bus, owner, turn.record, () => {
      this.stop({ owner, threadId, runId }).catch((error) => backgroundFailure('controlled task result', error))
    })
    const active = this.#take({ owner, threadId, agentId, runId, turn }, () => {
      unwatch()
      bus.publish(owner, 'run.finished', { threadId, runId, agentId })
    })
    if (trigger === 'user' || trigger === 'resume') this.#resumable.delete(threadId)
    bus.publish(owner, 'run.started', { threadId, runId, agentId })

    void turn.play().then(({ last, settled }) => {
      active.channel.send(last)
      active.release(settled)
      if (settled) notify(this.#settledListeners, settled, 'turn settled')
    })
    return { runId, events: leavable((left) => this.#follow(active, left)), done: active.done }
  }

  /** Resolves once the thread is free. `false`: no such turn is running, or it is being stopped already. */
  async stop({ owner, threadId, runId }: ThreadRef & { runId?: string }): Promise<boolean> {
    const active = this.#activeOf(owner, threadId)
    if (!active?.turn || active.turn.stopRequested || (runId !== undefined && runId !== active.runId)) return false
    active.turn.stop()
    if (await settlesWithin(active.done, this.#stopReleaseMs)) return true

    log('warn', 'stopped turn did not wind down; thread released', { threadId, runId: active.runId })
    active.turn.abandon()
    if (await settlesWithin(active.done, STORE_GRACE_MS)) return true
    active.channel.send({ type: EventType.RUN_ERROR, message: zhCN.threads.runFailed, code: 'STOPPED' })
    active.release()
    return true
  }

  /** Notes that it was the user who stopped the thread's turn: the next one is told, and no restart resumes it. */
  async stoppedByUser(owner: string, threadId: string): Promise<void> {
    const { records, threads } = this.#services
    if (threads.getThread(owner, threadId)) this.#resumable.delete(threadId)
    const running = this.#activeOf(owner, threadId)?.turn
    if (running) return running.markStoppedByUser()
    const latest = await records.latest(owner, threadId)
    if (latest) await records.change(owner, latest.id, { stoppedByUser: true })
  }

  /**
   * The thread's stored runs, then the running one from its start to its end. Empty for a thread of another owner or
   * agent; fails when the runs can't be read.
   */
  connect(request: ThreadRef & { agentId?: string }): AsyncIterable<ChatEvent> {
    return leavable((left) => this.#join(request, left))
  }

  // What is going on.

  /** Whether the thread would refuse a run right now. */
  activity(threadId: string): { running: boolean } {
    return { running: this.#active.has(threadId) }
  }

  /** Resolves when whatever holds the thread now has let go. Only turns give a settled notice. */
  async released(threadId: string): Promise<void> {
    await this.#active.get(threadId)?.done
  }

  /** Whether a turn is running that nobody has asked to stop. */
  isRunning({ owner, threadId }: ThreadRef): boolean {
    return this.#activeOf(owner, threadId)?.turn?.stopRequested === false
  }

  /** Whether something is being said in the thread that the user hasn't asked for and can't know of yet. */
  isTelling({ owner, threadId }: ThreadRef): boolean {
    const active = this.#activeOf(owner, threadId)
    return active !== undefined && (!active.turn || isResultTurn(active.turn.record))
  }

  /** The replies that an agent is giving, hand-offs aside. */
  replying(owner: string, agentId: string): { threadId: string; runId: string }[] {
    return [...this.#active.values()]
      .filter((run) => run.owner === owner && run.agentId === agentId && this.isRunning(run))
      .filter(({ threadId }) => !this.#services.threads.isSent(threadId))
      .map(({ threadId, runId }) => ({ threadId, runId }))
  }

  /** The thread's messages with all that its running turn has said so far. */
  liveMessages(owner: string, threadId: string): ChatMessage[] | undefined {
    const messages = this.#activeOf(owner, threadId)?.turn?.messages
    return messages?.length ? this.#services.store.cleanRecord(owner, messages) : undefined
  }

  latestTurn(owner: string, threadId: string): Promise<TurnRecord | undefined> {
    return this.#services.records.latest(owner, threadId)
  }

  /** The listener hears of every turn that came to a run, after its thread is free again. Answers the way out. */
  onSettled(listener: Listener<SettledTurn>): () => void {
    this.#settledListeners.add(listener)
    return () => this.#settledListeners.delete(listener)
  }

  /** The listener hears of every draft of a running turn. Answers the way out. */
  onStep(listener: Listener<ThreadRef>): () => void {
    this.#stepListeners.add(listener)
    return () => this.#stepListeners.delete(listener)
  }

  /** The listener hears of the first run that finds no room on the disk, and again only after all have been stored. */
  onFullDisk(listener: Listener<RunRef>): void {
    this.#fullDiskListeners.add(listener)
  }

  /** Stores again what the store has refused, as a full disk makes it do. */
  async storeRefused(): Promise<void> {
    const { records, threads } = this.#services
    await records.endRefused()
    await threads.runs.storeRefused()
  }

  /** Sets what pages are shown in the message snapshots that the runner sends. */
  showWith(show: ShowMessages): void {
    this.#show = show
  }

  // Around a restart.

  /**
   * For the server's stop. A turn that went on would find its tools gone, and end by telling the user so. It is cut
   * off instead, and resumed as after a crash. Every thread is busy from here on.
   */
  async close(): Promise<void> {
    this.#closed = true
    const atRest = [...this.#active.values()].map(({ turn, done }) => Promise.race([turn?.cutOff() ?? done, done]))
    await settlesWithin(Promise.all(atRest), CLOSE_GRACE_MS)
  }

  /** Stores and closes the turns that the last process left unfinished. To be awaited before any turn can start. */
  async recover(): Promise<void> {
    this.#resumable = await recoverTurns(this.#services)
  }

  /** What `recover` found, one for each thread that hasn't been resumed, stopped, archived or spoken in since. */
  unfinishedTurns(): ResumableTurn[] {
    return [...this.#resumable.values()].filter(({ owner, threadId }) => this.awaitsResume(owner, threadId))
  }

  /** Whether the thread is among `unfinishedTurns`: its latest turn reads "error", but isn't over. */
  awaitsResume(owner: string, threadId: string): boolean {
    return this.#resumable.has(threadId) && this.#services.threads.getThread(owner, threadId)?.archived === false
  }

  // Other work that needs the thread to itself.

  /** Says something in a thread, as soon as it is free. This is no turn: it has no record and gives no notice. */
  async appendAssistantMessage(
    owner: string,
    threadId: string,
    text: string,
    metadata: MessageMetadata = {},
  ): Promise<{ runId: string; messageId: string }> {
    const { threads } = this.#services
    if (!text.trim()) throw new AppError(zhCN.threads.emptyMessage, 400, 'THREAD')
    while (this.#activeOf(owner, threadId)) await this.released(threadId)
    const thread = threads.getThread(owner, threadId)
    if (!thread) throw new ThreadNotFoundError()

    const active = this.#take({ owner, threadId, agentId: thread.agentId, runId: randomUUID() })
    try {
      const run = appendedRun(active, await threads.runs.head(threadId), text, metadata)
      await threads.runs.persist(run, { meta: metadata })
      const shown = await this.#shown(owner, threadId, [...run.messages])
      for (const event of withSnapshot(run.events, shown)) active.channel.send(event)
      return { runId: run.runId, messageId: run.messageId }
    } finally {
      active.release()
    }
  }

  /** `false`: the owner has no such thread. Raises `ThreadBusyError`. */
  async deleteThread(owner: string, threadId: string): Promise<boolean> {
    const { threads } = this.#services
    const thread = threads.getThread(owner, threadId)
    if (!thread) return false
    if (this.#active.has(threadId)) throw new ThreadBusyError()
    const active = this.#take({ owner, threadId, agentId: thread.agentId, runId: randomUUID() })
    try {
      await threads.remove(owner, { threadId })
      this.#resumable.delete(threadId)
      return true
    } finally {
      active.release()
    }
  }

  /** Answers how many there were. Raises `ThreadBusyError`, or what `inTransaction` raises, and deletes nothing. */
  async deleteAgentThreads(
    owner: string,
    agentId: string,
    inTransaction: (query: Query, threadIds: string[]) => Promise<unknown>,
  ): Promise<number> {
    const busy = [...this.#active.values()].some((run) => run.owner === owner && run.agentId === agentId)
    if (busy) throw new ThreadBusyError()
    // Slots aren't enough here: a turn could begin on a thread that doesn't exist yet.
    const mark = { owner, agentId }
    this.#agentsBeingDeleted.add(mark)
    try {
      const deleted = await this.#services.threads.remove(owner, { agentId }, inTransaction)
      for (const threadId of deleted) this.#resumable.delete(threadId)
      return deleted.length
    } finally {
      this.#agentsBeingDeleted.delete(mark)
    }
  }

  /** For when a credential was saved and the stored history scrubbed: takes it out of memory and off open pages. */
  async scrubCredentialCaches(owner: string): Promise<void> {
    await this.#services.threads.reload(owner)
    for (const { threadId, turn, channel } of [...this.#active.values()].filter((run) => run.owner === owner)) {
      // The words of a result turn stay hidden; its final snapshot will do.
      if (!turn?.messages || isResultTurn(turn.record)) continue
      const shown = await this.#shown(owner, threadId, turn.messages)
      const current = turn.messages
      if (!current) continue
      // The turn has gone on meanwhile.
      const messages = [...new Map([...shown, ...current].map((message) => [message.id, message])).values()]
      channel.send({ type: EventType.MESSAGES_SNAPSHOT, messages })
    }
  }

  #take(holder: Omit<ActiveRun, 'channel' | 'done' | 'release'>, afterRelease?: () => void): ActiveRun {
    const { threadId } = holder
    const { promise: done, resolve } = Promise.withResolvers<SettledTurn | undefined>()
    const unpin = this.#services.threads.pin(threadId)
    const release = (settled?: SettledTurn) => {
      if (this.#active.get(threadId) !== active) return
      this.#active.delete(threadId)
      unpin()
      active.channel.close()
      resolve(settled)
      afterRelease?.()
    }
    const active: ActiveRun = { ...holder, channel: new ReplayChannel(), done, release }
    this.#active.set(threadId, active)
    return active
  }

  #activeOf(owner: string, threadId: string): ActiveRun | undefined {
    const active = this.#active.get(threadId)
    return active?.owner === owner ? active : undefined
  }

  #isBeingDeleted(owner: string, agentId: string): boolean {
    return [...this.#agentsBeingDeleted].some((agent) => agent.owner === owner && agent.agentId === agentId)
  }

  async *#join({ owner, threadId, agentId }: ThreadRef & { agentId?: string }, left: AbortSignal) {
    const { store, threads } = this.#services
    const holder = threads.findThread(threadId) ?? this.#active.get(threadId)
    if (holder?.owner !== owner || (agentId !== undefined && agentId !== holder.agentId)) return

    // A run that ends while the stored ones are read is either among them or still at hand.
    const before = this.#activeOf(owner, threadId)
    const { runs, messages } = await threads.runs.loadRuns(threadId)
    const live = new Set([before, this.#activeOf(owner, threadId)])
    const shown = await this.#shown(owner, threadId, [...messages])
    yield* store.cleanRecord(owner, replayEvents(threadId, runs, shown))

    for (const active of live) {
      if (!active || runs.some(({ runId }) => runId === active.runId)) continue
      let opened = false
      for await (const event of this.#follow(active, left)) {
        // Behind other runs, even the lone RUN_ERROR of a turn that couldn't begin needs a start.
        if (!opened && event.type !== EventType.RUN_STARTED) {
          yield { type: EventType.RUN_STARTED, threadId, runId: active.runId } as const
        }
        opened = true
        yield event
      }
    }
  }

  /** Redacts while reading, so that a credential saved in the middle of a run is gone from its replay too. */
  async *#follow({ owner, channel }: ActiveRun, left: AbortSignal): AsyncGenerator<ChatEvent> {
    for await (const event of channel.read(left)) yield this.#services.store.cleanRecord(owner, event)
  }

  async #shown(owner: string, threadId: string, messages: ChatMessage[]): Promise<ChatMessage[]> {
    try {
      return (await this.#show?.(owner, threadId, messages)) ?? messages
    } catch (error) {
      backgroundFailure('thread display', error)
      return messages
    }
  }
}

/** Each listener in a microtask of its own, so that one may start a run or fail without touching the others. */
function notify<Notice>(listeners: Set<Listener<Notice>>, notice: Notice, phase: string): void {
  for (const listener of listeners) {
    Promise.resolve(notice)
      .then(listener)
      .catch((error) => backgroundFailure(phase, error))
  }
}
