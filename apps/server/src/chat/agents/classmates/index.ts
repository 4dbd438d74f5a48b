/**
 * Agents hand work to each other. The receiver does it in a hidden thread, and its last reply goes back to the
 * sender's thread as a result. `hand-off.ts` has the life of one hand-off, `shown.ts` what pages see of it.
 */
import { randomUUID } from 'node:crypto'
import type { Owned, Store } from '#core/db/store.ts'
import type { BusEvent, EventBus } from '#core/events/bus.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ChatMessage, isFromUser } from '../../messages/types.ts'
import { ThreadBusyError } from '../../threads/errors.ts'
import type { Threads } from '../../threads/store.ts'
import type { PgliteAgentRunner } from '../../turns/runner.ts'
import type { AgentProfile } from '../profile.ts'
import type { Agents } from '../registry.ts'
import { HandOff, type HandOffServices } from './hand-off.ts'
import { nameOf, runTitle } from './names.ts'
import { type DisplayServices, toldToParent, withSteps } from './shown.ts'
import { CLASSMATE_RUNS, type ClassmateRun, type Parent } from './types.ts'

export * from './types.ts'

export type ClassmatesOptions = HandOffServices &
  DisplayServices & {
    store: Pick<Store, 'insertIfAbsent' | 'scan' | 'cleanRecord'>
    runner: Pick<PgliteAgentRunner, 'onStep' | 'showWith' | 'deleteThread'>
    threads: Pick<Threads, 'findThread'>
    agents: Pick<Agents, 'list'>
    /** The one that the runner and the action service publish to. */
    events: EventBus
  }

interface Sent {
  sent: true
  to: string
  runId: string
  receipt: string
}

/** With the roster, so that the model can choose again. */
interface Refusal {
  error: string
  classmates: string[]
}

export class Classmates {
  readonly #options: ClassmatesOptions
  // By hidden thread: the latest hand-off in it, the running ones, and how many steps of these pages know.
  readonly #runs = new Map<string, ClassmateRun>()
  readonly #running = new Map<string, HandOff>()
  readonly #stepsTold = new Map<string, number>()
  readonly #ownersHeard = new Set<string>()
  readonly #steers = new SerialQueues()

  /** Knows the stored hand-offs from the first request on, whether or not it is ever started. */
  static async create(options: ClassmatesOptions): Promise<Classmates> {
    return new Classmates(options, await options.store.scan(CLASSMATE_RUNS))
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
  ): Promise<Sent | Refusal> {
    const receiver = await this.#options.agents.get(owner, agentId)
    if (!receiver) return this.#refusal(owner, parent, zhCN.agents.notFound)

    const runId = await this.#runIdFor(owner, key)
    const work = { id: runId, agentId, threadId: randomUUID(), title: this.#titleOf(owner, message) }
    await (await this.#insert(owner, parent, work))?.begin(receiver, message)
    return this.#sent(receiver, runId)
  }

  /**
   * Words that are answered `passed` reach the receiver, unless the hand-off is stopped or fails first. One that is
   * done or has failed is followed by another in the same hidden thread. There the receiver still has its work before
   * it: a mail that had gone out before the failure doesn't go out again.
   */
  async steer(
    owner: string,
    parent: Parent,
    { runId, message, key }: { runId: string; message: string; key: string },
  ): Promise<{ passed: true; to: string; receipt: string } | Sent | Refusal> {
    const { store, agents } = this.#options
    const run = await store.get(owner, CLASSMATE_RUNS, runId)
    if (!run) return this.#refusal(owner, parent, zhCN.agents.notHandedOn)
    const name = await nameOf(agents, owner, run.agentId)
    // One after another, or two corrections would begin two hand-offs in one thread.
    const passed = await this.#steers.run(run.threadId, () => this.#pass(owner, parent, run, { message, key }))
    if (!passed) return this.#refusal(owner, parent, zhCN.agents.notRunning(name))
    return passed === true ? { passed, to: name, receipt: zhCN.agents.steerReceipt(name) } : passed
  }

  /** Stops the hand-offs of a thread and withdraws their cards. One whose result is being delivered is left to end. */
  async stopSent(owner: string, parentThreadId: string): Promise<{ stopped: number }> {
    const sent = this.#runningOf(owner).filter(({ run }) => run.parentThreadId === parentThreadId)
    const stopped = await Promise.all(sent.map((handOff) => handOff.stop()))
    return { stopped: stopped.filter(Boolean).length }
  }

  /**
   * For a deleted thread: the hidden threads of its hand-offs go too, and those begun from these. One that is busy even now
   * is left to the next start.
   */
  async removeSent(owner: string, parentThreadId: string): Promise<void> {
    const { runner, connectionCards } = this.#options
    await this.stopSent(owner, parentThreadId)
    for (const { threadId } of [...this.#runs.values()].filter((run) => run.parentThreadId === parentThreadId)) {
      const removed = await runner.deleteThread(owner, threadId).catch((error) => {
        if (!(error instanceof ThreadBusyError)) throw error
        return false
      })
      if (!removed) continue
      await connectionCards.cancelForChat(owner, threadId)
      await this.removeSent(owner, threadId)
    }
  }

  /** `removeSent` for whatever a kill has left of it. Before any turn begins. */
  async finishRemovals(): Promise<void> {
    const { threads } = this.#options
    for (const { threadId, parentThreadId } of this.#runs.values()) {
      const hidden = threads.findThread(threadId)
      if (hidden && !threads.findThread(parentThreadId)) await this.removeSent(hidden.owner, parentThreadId)
    }
  }

  /** What an agent has handed on and is waiting for: in which of its threads, and to whom. */
  running(owner: string, agentId: string): { runId: string; threadId: string; agentId: string }[] {
    return this.#runningOf(owner)
      .filter(({ run }) => run.parentAgentId === agentId)
      .map(({ run }) => ({ runId: run.id, threadId: run.parentThreadId, agentId: run.agentId }))
  }

  /** For the prompt: whom there is to hand work to, and what each is doing. In a hidden thread instead, who gave the work. */
  async roster(owner: string, parent: Parent): Promise<string> {
    const sender = this.senderOf(parent.threadId)
    if (sender) return zhCN.agents.sentToYou(await nameOf(this.#options.agents, owner, sender.agentId))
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

  /** `undefined`: it is too late for these words. */
  async #pass(
    owner: string,
    parent: Parent,
    { threadId, agentId }: ClassmateRun,
    { message, key }: { message: string; key: string },
  ): Promise<true | Sent | undefined> {
    const { store, agents, threads } = this.#options
    const receiver = await agents.get(owner, agentId)
    const runId = await this.#runIdFor(owner, key)
    if (receiver && (await store.get(owner, CLASSMATE_RUNS, runId))) return this.#sent(receiver, runId)

    const handOff = this.#running.get(threadId)
    if (await handOff?.steer(message)) return true
    // The hand-off's result was on the way already.
    await handOff?.follow()
    const latest = this.#runs.get(threadId)
    const hasEnded = latest?.status === 'done' || latest?.status === 'error'
    if (!receiver || !hasEnded || latest.parentThreadId !== parent.threadId) return undefined
    // One that has failed may have got no further than its beginning.
    if (!(await threads.messages(owner, threadId)).some(isFromUser)) return undefined

    // After a kill before the turn, the words in the record keep the old answer from being taken for the new one.
    const steers = [{ id: randomUUID(), message }]
    const work = { id: runId, agentId, threadId, title: this.#titleOf(owner, message), steers }
    await (await this.#insert(owner, parent, work))?.follow()
    return this.#sent(receiver, runId)
  }

  /** `undefined`: it is there already. */
  async #insert(
    owner: string,
    parent: Parent,
    work: Pick<ClassmateRun, 'id' | 'agentId' | 'threadId' | 'title' | 'steers'>,
  ): Promise<HandOff | undefined> {
    const run = await this.#options.store.insertIfAbsent(owner, CLASSMATE_RUNS, {
      ...work,
      parentThreadId: parent.threadId,
      parentAgentId: parent.agentId,
      status: 'running',
      startedAt: new Date().toISOString(),
    })
    if (!run) return undefined
    const handOff = this.#remember(owner, run)
    this.#updated(owner, run)
    return handOff
  }

  #sent({ name }: AgentProfile, runId: string): Sent {
    return { sent: true, to: name, runId, receipt: zhCN.agents.sendReceipt(name) }
  }

  /** The message is cleaned before the cut, which could leave a part of a credential that nothing recognises. */
  #titleOf(owner: string, message: string): string {
    return runTitle(this.#options.store.cleanRecord(owner, message))
  }

  /** The id of a hand-off that was given up is the key of the next try. */
  async #runIdFor(owner: string, key: string): Promise<string> {
    const runId = sha256Hex(key)
    const earlier = await this.#options.store.get(owner, CLASSMATE_RUNS, runId)
    if (!earlier) return runId
    const { threadId } = earlier
    const latest = this.#runs.get(threadId)
    const known = latest?.id === runId ? (this.#running.get(threadId) ?? latest) : earlier
    return isGivenUp(known) ? this.#runIdFor(owner, runId) : runId
  }

  /** Answers the hand-off if it is running. */
  #remember(owner: string, run: ClassmateRun): HandOff | undefined {
    const { threadId } = run
    const latest = this.#runs.get(threadId)
    if (!latest || latest.startedAt <= run.startedAt) this.#runs.set(threadId, run)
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
    // The event names a service, not a thread.
    if (type === 'connection.updated') for (const running of this.#runningOf(owner)) running.cardChanged()
    if (type !== 'run.started') return

    // Those who continue threads know nothing of hand-offs. Work that was stopped, or reported as failed, must not
    // go on behind the user's back; the turn is stopped before its agent runs.
    if (isGivenUp(handOff ?? this.#runs.get(threadId))) {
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
        .map(({ run }) => {
          const waiting = !this.#options.runner.activity(run.threadId).running
          return zhCN.agents.rosterDoing(run.title, run.id, waiting)
        })
      return (id === parent.agentId ? zhCN.agents.rosterSelfLine : zhCN.agents.rosterLine)(name, id, doing)
    })
  }
}

function isGivenUp(handOff: Pick<ClassmateRun, 'status'> | undefined): boolean {
  return handOff?.status === 'stopped' || handOff?.status === 'error'
}
