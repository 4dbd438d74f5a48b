/**
 * Agents hand work to each other. The receiver does it in a hidden thread, and its last reply goes back to the
 * sender's thread as a result. `hand-off.ts` has the life of one hand-off, `shown.ts` what pages see of it.
 */
import { randomUUID } from 'node:crypto'
import type { Owned, Store } from '#core/db/store.ts'
import type { BusEvent, EventBus } from '#core/events/bus.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { PgliteAgentRunner } from '../../threads/runner.ts'
import type { Agents } from '../registry.ts'
import { HandOff, type HandOffServices } from './hand-off.ts'
import { nameOf, runTitle } from './names.ts'
import { type DisplayServices, toldToParent, withSteps } from './shown.ts'
import { CLASSMATE_RUNS, type ClassmateRun, type Parent } from './types.ts'

export * from './types.ts'

export type ClassmatesOptions = HandOffServices &
  DisplayServices & {
    store: Pick<Store, 'insertIfAbsent' | 'scan' | 'cleanRecord'>
    runner: Pick<PgliteAgentRunner, 'onStep' | 'showWith'>
    agents: Pick<Agents, 'list'>
    /** The one that the runner and the action service publish to. */
    events: EventBus
  }

/** With the roster, so that the model can choose again. */
interface Refusal {
  error: string
  classmates: string[]
}

export class Classmates {
  readonly #options: ClassmatesOptions
  // By hidden thread: every hand-off there ever was, the running ones, and how many steps of these pages know.
  readonly #runs = new Map<string, ClassmateRun>()
  readonly #running = new Map<string, HandOff>()
  readonly #stepsTold = new Map<string, number>()
  readonly #ownersHeard = new Set<string>()

  /** Knows the stored hand-offs from the first request on, whether or not it is ever started. */
  static async create(options: ClassmatesOptions): Promise<Classmates> {
    return new Classmates(options, await options.store.scan<ClassmateRun>(CLASSMATE_RUNS))
  }

  private constructor(options: ClassmatesOptions, stored: Owned<ClassmateRun>[]) {
    this.#options = options
    for (const { owner, value } of stored) this.#remember(owner, value)
    options.runner.showWith((owner, threadId, messages) => this.shown(owner, threadId, messages))
    options.runner.onStep(({ threadId }) => this.#stepped(threadId))
  }

  /** After the runner's `recover`. Takes up the hand-offs that the last process left running. Never rejects. */
  async start(): Promise<void> {
    await Promise.all([...this.#running.values()].map((handOff) => handOff.follow()))
  }

  /** Leaves the running hand-offs to the next start. Their turns go on. */
  async stop(): Promise<void> {
    await Promise.all([...this.#running.values()].map((handOff) => handOff.suspend()))
  }

  // For the sender.

  /**
   * Answers once the receiver's turn is under way. If it can't be, the sender learns that as the result. The same
   * `key` means the same hand-off, until that is stopped or fails: a receipt promises that the work gets done.
   */
  async dispatch(
    owner: string,
    parent: Parent,
    { agentId, message, key }: { agentId: string; message: string; key: string },
  ): Promise<{ sent: true; to: string; runId: string; receipt: string } | Refusal> {
    const { store, agents } = this.#options
    const receiver = await agents.get(owner, agentId)
    if (!receiver) return this.#refusal(owner, parent, zhCN.agents.notFound)

    const runId = await this.#runIdFor(owner, key)
    const run = await store.insertIfAbsent<ClassmateRun>(owner, CLASSMATE_RUNS, {
      id: runId,
      parentThreadId: parent.threadId,
      parentAgentId: parent.agentId,
      agentId,
      threadId: randomUUID(),
      // Cleaned before the cut, which could leave a part of a credential that nothing recognises.
      title: runTitle(store.cleanRecord(owner, message)),
      status: 'running',
      startedAt: new Date().toISOString(),
    })
    if (run) {
      const handOff = this.#remember(owner, run)
      this.#updated(owner, run)
      await handOff?.begin(receiver, message)
    }
    return { sent: true, to: receiver.name, runId, receipt: zhCN.agents.sendReceipt(receiver.name) }
  }

  /** Words that are answered `passed` reach the receiver, unless the hand-off is stopped or fails first. */
  async steer(
    owner: string,
    parent: Parent,
    { runId, message }: { runId: string; message: string },
  ): Promise<{ passed: true; to: string; receipt: string } | Refusal> {
    const { store, agents } = this.#options
    const run = await store.get<ClassmateRun>(owner, CLASSMATE_RUNS, runId)
    const name = run ? await nameOf(agents, owner, run.agentId) : ''
    const passed = run && (await this.#running.get(run.threadId)?.steer(message))
    if (!passed) return this.#refusal(owner, parent, zhCN.agents.notRunning(name))
    return { passed: true, to: name, receipt: zhCN.agents.steerReceipt(name) }
  }

  /** Stops the hand-offs of a thread and withdraws their cards. One whose result is being delivered is left to end. */
  async stopSent(owner: string, parentThreadId: string): Promise<{ stopped: number }> {
    const sent = this.#runningOf(owner).filter(({ run }) => run.parentThreadId === parentThreadId)
    const stopped = await Promise.all(sent.map((handOff) => handOff.stop()))
    return { stopped: stopped.filter(Boolean).length }
  }

  /** What an agent has handed on and is waiting for: in which of its threads, and to whom. */
  running(owner: string, agentId: string): { runId: string; threadId: string; agentId: string }[] {
    return this.#runningOf(owner)
      .filter(({ run }) => run.parentAgentId === agentId)
      .map(({ run }) => ({ runId: run.id, threadId: run.parentThreadId, agentId: run.agentId }))
  }

  /** For the prompt: whom there is to hand work to, and what each is doing. */
  async roster(owner: string, parent: Parent): Promise<string> {
    return [zhCN.agents.rosterNow, ...(await this.#rosterLines(owner, parent))].join('\n')
  }

  // For the pages.

  isSent(threadId: string): boolean {
    return this.#runs.has(threadId)
  }

  /** Where the work of a hidden thread came from. Nothing for any other thread. */
  senderOf(threadId: string): Parent | undefined {
    const run = this.#runs.get(threadId)
    return run && { threadId: run.parentThreadId, agentId: run.parentAgentId }
  }

  /** The filter of event streams. Bound, so that it can be handed on. */
  readonly told = (event: BusEvent): BusEvent | undefined => {
    const run = this.#runs.get(event.data.threadId ?? '')
    return run ? toldToParent(event, run) : event
  }

  shown(owner: string, threadId: string, messages: ChatMessage[]): Promise<ChatMessage[]> {
    return withSteps(this.#options, owner, threadId, messages)
  }

  /** The id of a hand-off that was given up is the key of the next try. */
  async #runIdFor(owner: string, key: string): Promise<string> {
    const runId = sha256Hex(key)
    const earlier = await this.#options.store.get<ClassmateRun>(owner, CLASSMATE_RUNS, runId)
    return earlier && this.#isGivenUp(earlier.threadId) ? this.#runIdFor(owner, runId) : runId
  }

  #isGivenUp(threadId: string): boolean {
    const status = (this.#running.get(threadId) ?? this.#runs.get(threadId))?.status
    return status === 'stopped' || status === 'error'
  }

  /** Answers the hand-off if it is running. */
  #remember(owner: string, run: ClassmateRun): HandOff | undefined {
    const { threadId } = run
    this.#runs.set(threadId, run)
    if (!this.#ownersHeard.has(owner)) this.#options.events.subscribe(owner, (event) => this.#heard(owner, event))
    this.#ownersHeard.add(owner)
    if (run.status !== 'running') return undefined

    const handOff = new HandOff(this.#options, owner, run, (ended) => {
      this.#running.delete(threadId)
      this.#stepsTold.delete(threadId)
      if (!ended) return
      this.#runs.set(threadId, ended)
      this.#updated(owner, ended)
    })
    this.#running.set(threadId, handOff)
    return handOff
  }

  #heard(owner: string, { type, data }: BusEvent): void {
    const threadId = data.threadId ?? ''
    const handOff = this.#running.get(threadId)
    if (type === 'action.updated') handOff?.cardChanged()
    // It names a service, not a thread.
    if (type === 'connection.updated') for (const running of this.#runningOf(owner)) running.cardChanged()
    if (type !== 'run.started') return

    // Those who continue threads know nothing of hand-offs. Work that was stopped, or reported as failed, must not
    // go on behind the user's back; the turn is stopped before its agent runs.
    if (this.#isGivenUp(threadId)) {
      this.#options.runner.stop({ owner, threadId }).catch((error) => backgroundFailure('classmate stop', error))
    }
    handOff?.turnStarted()
  }

  #stepped(threadId: string): void {
    const handOff = this.#running.get(threadId)
    if (!handOff) return
    const messages = this.#options.runner.liveMessages(handOff.owner, threadId) ?? []
    const steps = messages.filter(({ role }) => role === 'tool').length
    if (steps <= (this.#stepsTold.get(threadId) ?? 0)) return
    this.#stepsTold.set(threadId, steps)
    this.#updated(handOff.owner, handOff.run, { step: true })
  }

  #updated(owner: string, run: ClassmateRun, step?: { step: true }): void {
    const { id: runId, parentThreadId: threadId, parentAgentId: agentId, status } = run
    this.#options.events.publish(owner, 'classmate.updated', { threadId, agentId, runId, status, ...step })
  }

  #runningOf(owner: string): HandOff[] {
    return [...this.#running.values()].filter((handOff) => handOff.owner === owner)
  }

  async #refusal(owner: string, parent: Parent, error: string): Promise<Refusal> {
    return { error, classmates: await this.#rosterLines(owner, parent) }
  }

  async #rosterLines(owner: string, parent: Parent): Promise<string[]> {
    const everyone = await this.#options.agents.list(owner)
    return everyone.map(({ id, name }) => {
      const doing = this.#runningOf(owner)
        .filter(({ run }) => run.agentId === id)
        .map(({ run }) => zhCN.agents.rosterDoing(run.title, run.id))
      return (id === parent.agentId ? zhCN.agents.rosterSelfLine : zhCN.agents.rosterLine)(name, id, doing)
    })
  }
}
