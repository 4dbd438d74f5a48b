/** One turn, from the stored history to the stored run. The runner holds the thread meanwhile. */
import { randomUUID } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { EventType } from '@ag-ui/core'
import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { backgroundFailure, log } from '#core/log/index.ts'
import { hasCode } from '#core/util/error-code.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { resolveApprovalReceipts } from '../actions/receipts.ts'
import type { Agent, ChatEvent, RunInput } from '../engine/agent.ts'
import { type ChatMessage, messageKind, typedMessages } from '../messages/types.ts'
import { withTimes } from '../threads/message-lists.ts'
import type { PersistOptions } from '../threads/runs.ts'
import type { Threads } from '../threads/store.ts'
import type { Run, SettledTurn, ThreadHead, TurnRecord } from '../threads/types.ts'
import { closeRun, type Ending, errorMessage, type Failure, failureOf } from './closing.ts'
import { actionsNamed, setContinuationStatus } from './continued-approvals.ts'
import { owesResult } from './owed.ts'
import { delivered, hasCalledOffTask, isResultTurn } from './result-turn.ts'
import { type PreparedTurn, runTurn, turnHistory } from './run-turn.ts'
import { Transcript } from './transcript.ts'
import { type NewTurn, newTurn, type TurnRecords } from './turn-records.ts'
import { haltedByUser } from './turn-state.ts'

export interface RunRequest {
  owner: string
  agentId: string
  agent: Agent
  input: Omit<RunInput, 'runId'>
  /** The decided approvals that an earlier turn was cut off with, or has failed at. This one goes on with them. */
  approvalIds?: string[]
  /**
   * Awaited before the agent runs, once the turn is on record and would be resumed after a crash. Its failure fails
   * the turn. It is also called for a turn that was stopped before it began.
   */
  onStarted?(): void | Promise<void>
}

export interface TurnServices {
  store: Pick<Store, 'listByIds' | 'compareAndSwap' | 'cleanRecord'>
  bus: Pick<EventBus, 'publish'>
  threads: Pick<Threads, 'runs' | 'ensureThread'>
  records: TurnRecords
}

/** How a turn reaches those who follow it. */
interface Audience {
  send(event: ChatEvent): void
  /** The messages as pages show them. */
  show(messages: ChatMessage[]): Promise<ChatMessage[]>
  /** A draft was written. */
  stepped(): void
  /** The store had room for all runs before this one. */
  diskIsFull(): void
}

interface TurnEnd {
  /** The last event, not sent yet: a page takes it to mean that the turn is kept and the thread free. */
  last: ChatEvent
  /** Absent when the turn came to no run. */
  settled?: SettledTurn
}

const DRAFTED_AFTER: readonly string[] = [EventType.TEXT_MESSAGE_END, EventType.TOOL_CALL_RESULT, EventType.CUSTOM]
/** PostgreSQL's code. */
const DISK_FULL = '53100'
const CONTINUATION = { normal: 'succeeded', error: 'failed', stopped: 'cancelled' } as const

export class RunningTurn {
  readonly record: NewTurn
  readonly #services: TurnServices
  readonly #request: RunRequest
  readonly #audience: Audience
  readonly #prepared: PreparedTurn
  readonly #stop = new AbortController()
  readonly #abandoned = Promise.withResolvers<void>()
  /** Set when the server stops under the turn. Resolved once the turn writes nothing more. */
  #cutOff: PromiseWithResolvers<void> | undefined
  #stoppedByUser = false
  /** There from the first event until the turn is closed. */
  #live: Transcript | undefined
  #drafts = Promise.resolve()
  #draftQueued = false
  #draftRefused = false

  constructor(services: TurnServices, request: RunRequest, audience: Audience) {
    this.#services = services
    this.#request = request
    this.#audience = audience
    this.#prepared = runTurn(request)
    const { agentId, approvalIds } = request
    this.record = { ...newTurn(agentId, this.#prepared.input), ...(approvalIds && { approvalIds }) }
  }

  get stopRequested(): boolean {
    return this.#stop.signal.aborted && !this.#cutOff
  }

  /** The thread's messages with all that the turn has said so far. */
  get messages(): ChatMessage[] | undefined {
    return this.#live && typedMessages(this.#live.messages)
  }

  /** Asks the agent to wind down. */
  stop(): void {
    this.#stop.abort('cancelled')
  }

  /** Stops waiting for the agent: the turn is stored as it stands. */
  abandon(): void {
    this.#abandoned.resolve()
  }

  /**
   * Ends the agent's work but not the turn, which stays as its draft stands, for the next start to resume. Resolves
   * when it has come to rest so. One that was already ending goes on to its end instead.
   */
  cutOff(): Promise<void> {
    const atRest = Promise.withResolvers<void>()
    if (!this.stopRequested) this.#cutOff ??= atRest
    this.stop()
    return (this.#cutOff ?? atRest).promise
  }

  async markStoppedByUser(): Promise<void> {
    this.#stoppedByUser = true
    await this.#services.records.change(this.#request.owner, this.record.id, { stoppedByUser: true })
  }

  /** Never rejects: whatever goes wrong is told by the last event. Never resolves for a turn that was cut off. */
  async play(): Promise<TurnEnd> {
    const { owner } = this.#request
    let base: ThreadHead
    try {
      base = await this.#services.threads.runs.head(this.record.threadId)
    } catch (error) {
      backgroundFailure('thread history load', error)
      return { last: runError(zhCN.threads.historyUnavailable, 'HISTORY_UNAVAILABLE') }
    }

    try {
      const transcript = await this.#open(base)
      const failure = await this.#answer(base, transcript)
      if (this.#cutOff) return await this.#rest(this.#cutOff, base, transcript)
      // The last draft is complete, so a kill from here on loses no word; and none is written after the run.
      await this.#drafts
      return await this.#close(base, transcript, this.stopRequested ? 'stopped' : (failure ?? 'finished'))
    } catch (error) {
      backgroundFailure('chat run', error)
      await setContinuationStatus(this.#services, owner, this.record, 'failed')
      await this.#services.records.end(owner, this.record, { outcome: 'error' })
      return { last: runError(zhCN.threads.runFailed, 'RUN_FAILED') }
    }
  }

  /** Gathers the messages that the turn opens with. A page that has its RUN_STARTED knows that they are stored. */
  async #open(base: ThreadHead): Promise<Transcript> {
    const { store, records } = this.#services
    const { owner } = this.#request
    const { input, trigger } = this.#prepared
    const { threadId, runId } = input

    const previous = await records.follow(owner, this.record)
    const earlier = haltedByUser(previous) ? [...base.messages, stoppedNotice(trigger === 'user')] : base.messages
    const history = turnHistory(earlier, input.messages)
    const actions = await actionsNamed(store, owner, history, this.record.approvalIds)
    const now = new Date().toISOString()
    const transcript = new Transcript(withTimes(this.#prepared.opening(history, actions), () => now))

    const before = new Set(earlier)
    const added = history.filter((message) => !before.has(message))
    const started = { type: EventType.RUN_STARTED, threadId, runId, input: { ...input, messages: added } } as const
    transcript.add(started)
    await this.#putOnRecord(this.#run(base, transcript), previous)

    // Stop may have been pressed before there was a record to mark.
    if (this.#stoppedByUser) await this.markStoppedByUser()
    await setContinuationStatus(this.#services, owner, this.record, 'running')
    if (await hasCalledOffTask(store, owner, this.record)) this.stop()

    this.#live = transcript
    this.#send(started)
    this.#audience.stepped()
    return transcript
  }

  /**
   * Thread, record and first draft together: a record without the draft would have the next start answer a request
   * that it has lost. When the store refuses them, a turn goes on as long as it has a thread.
   */
  async #putOnRecord(draft: Run, previous: TurnRecord | undefined): Promise<void> {
    const { threads, records } = this.#services
    const { owner, agentId } = this.#request
    try {
      await threads.runs.begin({ ...draft, owner, agentId }, (query) =>
        records.begin(query, owner, this.record, previous),
      )
    } catch (error) {
      backgroundFailure('turn record', error)
      this.#draftRefused = true
      await threads.ensureThread({ id: draft.threadId, owner, agentId })
    }
  }

  /** Lets the agent speak, until it settles or is abandoned. Answers its failure, if it has one. */
  async #answer(base: ThreadHead, transcript: Transcript): Promise<Failure | undefined> {
    let listening = true
    const emit = (event: ChatEvent) => {
      if (listening && !this.#cutOff) this.#tell(base, transcript, event)
    }
    const answer = async () => {
      await this.#request.onStarted?.()
      const { signal } = this.#stop
      if (!signal.aborted) await this.#prepared.execute(transcript.messages, { signal, emit })
    }

    try {
      await Promise.race([answer(), this.#abandoned.promise])
      return undefined
    } catch (error) {
      return this.#services.store.cleanRecord(this.#request.owner, failureOf(error))
    } finally {
      listening = false
    }
  }

  async #rest(atRest: PromiseWithResolvers<void>, base: ThreadHead, transcript: Transcript): Promise<never> {
    await this.#drafts
    // The disk was full, and may have room by now.
    if (this.#draftRefused) this.#queueDraft(base, transcript)
    await this.#drafts
    atRest.resolve()
    return new Promise(() => {})
  }

  #tell(base: ThreadHead, transcript: Transcript, event: ChatEvent): void {
    transcript.add(event)
    this.#send(event)
    if (DRAFTED_AFTER.includes(event.type)) this.#queueDraft(base, transcript)
  }

  /** Of a result turn the user hears only what it sends with its tool. */
  #send(event: ChatEvent): void {
    if (!isResultTurn(this.record) || !event.type.startsWith('TEXT_MESSAGE_')) this.#audience.send(event)
  }

  /** Events come in bursts: at most one write waits, and it takes the newest state when its time has come. */
  #queueDraft(base: ThreadHead, transcript: Transcript): void {
    if (this.#draftQueued) return
    this.#draftQueued = true
    this.#drafts = this.#drafts
      .then(async () => {
        await setImmediate()
        this.#draftQueued = false
        await this.#services.threads.runs.writeDraft(this.#run(base, transcript))
        this.#draftRefused = false
        this.#audience.stepped()
      })
      .catch((error) => {
        this.#draftRefused = true
        backgroundFailure('thread draft', error)
      })
  }

  /** Closes what is open, sends the final messages, ends the record and stores the run. */
  async #close(base: ThreadHead, transcript: Transcript, ending: Ending): Promise<TurnEnd> {
    const { records } = this.#services
    const { owner } = this.#request
    const { id: runId, threadId, agentId, trigger } = this.record
    const failure = typeof ending === 'object' ? ending : undefined
    const outcome = ending === 'stopped' ? 'stopped' : failure ? 'error' : 'normal'
    if (failure) log('error', 'chat run failed', { threadId, runId, agentId, error: failure.message })

    const run = this.#run(base, transcript)
    const { closing, last, waitsForPage, ...closed } = closeRun(run, ending)
    for (const event of closing) this.#send(event)
    this.#live = undefined
    await setContinuationStatus(this.#services, owner, this.record, CONTINUATION[outcome])

    const said = delivered(this.record, await this.#withReceipts(closed.messages), base.messages)
    // Of a result turn that has failed the user reads nothing: they have asked for nothing. Nor do they read twice that
    // a result is missing, when the server has tried again by itself.
    const isKnown = trigger === 'owed' && said.messages.at(-1)?.metadata?.kind === 'error'
    const report = failure && !isResultTurn(this.record) && !isKnown ? [errorMessage(failure)] : []
    const messages = withTimes([...said.messages, ...report], () => run.createdAt)
    this.#audience.send({ type: EventType.MESSAGES_SNAPSHOT, messages: await this.#audience.show(messages) })

    // What a result turn finds is the agent's to tell or not. The thread goes on owing what it owed before.
    const owing = owesResult(messages) && (!isResultTurn(this.record) || (await records.owes(owner, threadId)))
    const owed = !this.stopRequested && !waitsForPage && owing
    await records.end(owner, this.record, { outcome, owed, runFollows: true })
    await this.#store(
      { ...run, events: [...run.events, ...closing, last], messages },
      { meta: said.meta, overtaken: records.isOvertaken(this.record) },
    )
    // A stop that came while the run was being stored still means that nothing is to follow by itself.
    const ended = { outcome, owed: owed && !this.stopRequested } as const
    return { last, settled: { owner, threadId, agentId, runId, trigger, ...ended } }
  }

  /** An approval may have been decided during the turn. If that can't be read now, the next turn catches up. */
  async #withReceipts(messages: ChatMessage[]): Promise<ChatMessage[]> {
    try {
      const actions = await actionsNamed(this.#services.store, this.#request.owner, messages)
      return actions.length > 0 ? resolveApprovalReceipts(messages, actions) : messages
    } catch (error) {
      backgroundFailure('chat approval receipts', error)
      return messages
    }
  }

  async #store(run: Run, options: PersistOptions): Promise<void> {
    const { runs } = this.#services.threads
    try {
      await runs.persist(run, options).catch((error) => {
        backgroundFailure('thread persist', error)
        return runs.persist(run, options)
      })
    } catch (error) {
      const lost = new Error(`run ${run.runId} of thread ${run.threadId} was not saved and is lost on restart`)
      backgroundFailure('thread persist', lost, true)
      if (!runs.hasRefused && hasCode(error, DISK_FULL)) this.#audience.diskIsFull()
      await runs.keepUnsaved(run, options)
    }
  }

  #run(base: ThreadHead, { events, messages }: Transcript): Run {
    const { id: runId, threadId } = this.record
    return { threadId, runId, base, events, messages, createdAt: new Date().toISOString() }
  }
}

function runError(message: string, code: string): ChatEvent {
  return { type: EventType.RUN_ERROR, message, code }
}

function stoppedNotice(withMessage: boolean): ChatMessage {
  const content = zhCN.threads.stoppedByUser(withMessage)
  return messageKind({ id: randomUUID(), role: 'user', content, metadata: { stopped: true } }, 'system')
}
