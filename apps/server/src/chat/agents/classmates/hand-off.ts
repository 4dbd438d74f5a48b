/**
 * The life of one hand-off. Its thread also runs turns that others start (an owed result, an approval's continuation,
 * a resumption), so it doesn't follow them one by one: whenever anything may have changed, it looks at how things
 * stand and takes the next step. Steps run one after another, and each can be repeated after a failure or a restart.
 */
import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ActionService } from '../../actions/service.ts'
import type { Agent } from '../../engine/agent.ts'
import { type ChatMessage, isFromUser, messageKind } from '../../messages/types.ts'
import { ThreadNotFoundError } from '../../threads/errors.ts'
import type { Threads } from '../../threads/store.ts'
import { RESULT_OWED } from '../../threads/types.ts'
import type { PgliteAgentRunner } from '../../turns/runner.ts'
import { haltedByUser } from '../../turns/turn-state.ts'
import type { AgentProfile } from '../profile.ts'
import type { Agents } from '../registry.ts'
import { nameOf } from './names.ts'
import { type Ending, failure, type HiddenThread, type Result, standingOf } from './standing.ts'
import {
  CLASSMATE_RUNS,
  type ClassmateRun,
  isOfRun,
  type ResultQueue,
  type Steer,
  type ThreadConnectionCards,
} from './types.ts'

export interface HandOffServices {
  store: Pick<Store, 'get' | 'compareAndSwap'>
  threads: Pick<Threads, 'ensureThread' | 'updateThread' | 'getThread' | 'messages'>
  runner: Pick<
    PgliteAgentRunner,
    'run' | 'stop' | 'stoppedByUser' | 'activity' | 'released' | 'latestTurn' | 'awaitsResume'
  >
  agents: Pick<Agents, 'get'>
  actions: Pick<ActionService, 'chatActions' | 'expireIfDue' | 'withdraw'>
  connectionCards: ThreadConnectionCards
  makeAgent(owner: string, profile: AgentProfile): Promise<Agent>
  proactive: ResultQueue
  /** How long a turn that is due may fail to come before the hand-off is given up. */
  patienceMs?: number
  /** How often a waiting hand-off looks for what sends no notice, and how soon a failed step is tried again. */
  recheckMs?: number
}

/** Long, because a continuation that has failed is tried again only when something else settles. */
const PATIENCE_MS = 30 * 60_000
const RECHECK_MS = 15_000

/** Called once. Without `ended` the record was no longer running, and nothing was written. */
type OnEnded = (ended: ClassmateRun | undefined) => void

export class HandOff {
  readonly owner: string
  /** As it was when the hand-off began or was loaded. */
  readonly run: ClassmateRun
  readonly #services: HandOffServices
  readonly #onEnded: OnEnded
  readonly #queues = new SerialQueues()

  #steers: Steer[]
  /** The steers that the last turn begun here was given. */
  #passedOn: Steer[] = []
  /** Once this is set nothing can change the outcome; only storing it may be left. */
  #ending: Ending | undefined
  #ended = false
  #turnLost = false
  #turnsStarted = 0
  #turnDueSince: number | undefined
  #following = false
  #timer: NodeJS.Timeout | undefined

  constructor(services: HandOffServices, owner: string, run: ClassmateRun, onEnded: OnEnded) {
    this.#services = services
    this.owner = owner
    this.run = run
    this.#steers = run.steers ?? []
    this.#onEnded = onEnded
  }

  /** Its status, or the one that it is about to get. */
  get status(): ClassmateRun['status'] {
    return this.#ending?.status ?? 'running'
  }

  // What can be asked of it. None of these rejects.

  /** Opens the hidden thread and starts the first turn. A failure to do so ends the hand-off as an error. */
  async begin(receiver: AgentProfile, message: string): Promise<void> {
    const { threads } = this.#services
    const { threadId, agentId, title } = this.run
    await this.#queues.run('step', async () => {
      try {
        await threads.ensureThread({ id: threadId, owner: this.owner, agentId, sent: true })
        await threads.updateThread(this.owner, threadId, { name: title })
        await this.#startTurn(receiver, [{ id: randomUUID(), role: 'user', content: message }])
      } catch (error) {
        this.#loseTurn(error)
      }
    })
    await this.follow()
  }

  /** Interrupts the receiver, who goes on with these words. `false`: it is too late for them. */
  async steer(message: string): Promise<boolean> {
    if (this.#ending) return false
    await this.#keepSteers([...this.#steers, { id: randomUUID(), message }])
    void this.follow()
    return true
  }

  /** Resolves once the hand-off is stopped. `false`: its result is already on its way. */
  async stop(): Promise<boolean> {
    this.#ending ??= { status: 'stopped' }
    if (this.#ending.status !== 'stopped') return false
    await this.follow()
    return true
  }

  /** From now on the hand-off sees to its own end. Resolves after one step. */
  follow(): Promise<void> {
    this.#following = true
    return this.#advance()
  }

  /** Takes no further step until it is followed again. A running turn goes on. */
  async suspend(): Promise<void> {
    this.#following = false
    await this.#queues.idle()
    clearTimeout(this.#timer)
  }

  turnStarted(): void {
    this.#turnsStarted++
    this.#turnDueSince = undefined
    void this.#advance()
  }

  cardChanged(): void {
    void this.#advance()
  }

  // One step.

  #advance(): Promise<void> {
    return this.#queues.run('step', async () => {
      clearTimeout(this.#timer)
      if (!this.#following || this.#ended) return
      try {
        if (!this.#ending) await this.#goOn()
        if (this.#ending) await this.#end(this.#ending)
      } catch (error) {
        backgroundFailure('classmate result', error)
        this.#advanceLater()
      }
    })
  }

  /** Waits, starts a turn, or decides how the hand-off ends. */
  async #goOn(): Promise<void> {
    const { runner, threads, agents } = this.#services
    const { threadId, agentId, parentThreadId } = this.run
    // Whoever deletes a thread stops what it has sent, unless a kill comes between.
    if (!threads.getThread(this.owner, parentThreadId)) return this.#decide({ status: 'stopped' })
    if (runner.activity(threadId).running) return this.#awaitTurn()

    const turnsStarted = this.#turnsStarted
    const [receiver, thread] = await Promise.all([agents.get(this.owner, agentId), this.#read()])
    // No `await` from here to the decision: a stop, a steer or a turn is either seen now or comes too late.
    if (this.#ending || turnsStarted !== this.#turnsStarted) return
    if (haltedByUser(thread.latest)) return this.#decide({ status: 'stopped' })
    if (!receiver) return this.#decide(failure(thread, zhCN.agents.notFound))
    // Without the order, which a kill can keep from being stored, no turn has anything to go on with.
    if (this.#turnLost || !thread.hasOrder) return this.#decide(failure(thread))
    if (this.#steers.length > 0) return this.#startTurn(receiver, []).catch((error) => this.#loseTurn(error))

    const standing = standingOf(thread)
    if (standing.status !== 'deciding' && standing.status !== 'turn_due') return this.#decide(standing)
    if (standing.status === 'turn_due' && this.#isOutOfPatience()) return this.#decide(failure(thread))
    await this.#awaitOthers(thread)
  }

  async #read(): Promise<HiddenThread & { hasOrder: boolean }> {
    const { store, threads, runner, actions, connectionCards } = this.#services
    const { threadId } = this.run
    const [inThread, proposed, connections, latest, flag] = await Promise.all([
      threads.messages(this.owner, threadId),
      actions.chatActions(this.owner, threadId),
      connectionCards.awaitedIn(this.owner, threadId),
      runner.latestTurn(this.owner, threadId),
      store.get(this.owner, RESULT_OWED, threadId),
    ])
    const own = inThread.filter((message) => isOfRun(this.run, message))
    return {
      hasOrder: inThread.some(isFromUser),
      // There are none when the clock was set back since the hand-off began.
      messages: own.length > 0 ? own : inThread,
      actions: proposed,
      connections,
      latest,
      owed: flag?.owed === true,
      awaitsResume: runner.awaitsResume(this.owner, threadId),
    }
  }

  // Turns.

  async #startTurn(receiver: AgentProfile, order: ChatMessage[]): Promise<void> {
    const { runner, threads, makeAgent } = this.#services
    const { threadId, agentId } = this.run
    const agent = await makeAgent(this.owner, receiver)
    if (this.#ending) return
    if (runner.activity(threadId).running) return this.#awaitTurn()
    // The thread went with its agent meanwhile, and a run would make it anew.
    if (!threads.getThread(this.owner, threadId)) throw new ThreadNotFoundError()

    const steers = this.#steers
    const messages = [...order, ...steers.map(steerMessage)]
    const { done } = runner.run({
      owner: this.owner,
      agentId,
      agent,
      input: { threadId, messages, tools: [], context: [], state: {}, forwardedProps: {} },
      onStarted: () => this.#keepSteers(this.#steers.filter((steer) => !steers.includes(steer))),
    })
    this.#passedOn = steers
    void done.then((settled) => settled ?? this.#loseTurn(new Error('The turn came to no run')))
  }

  #loseTurn(error: unknown): void {
    backgroundFailure('classmate run', error)
    this.#turnLost = true
    void this.#advance()
  }

  /** Whoever started the turn, it is cut short when there are words that it hasn't heard. */
  #awaitTurn(): void {
    const { runner } = this.#services
    const { threadId } = this.run
    void runner.released(threadId).then(() => this.#advance())
    if (this.#steers.every((steer) => this.#passedOn.includes(steer))) return
    runner.stop({ owner: this.owner, threadId }).catch((error) => backgroundFailure('classmate steer', error))
  }

  /** Should the store refuse them, they hold while the server runs. */
  async #keepSteers(steers: Steer[]): Promise<void> {
    if (steers.length === 0 && this.#steers.length === 0) return
    this.#steers = steers
    await this.#queues
      .run('steers', () => this.#change({ steers }))
      .catch((error) => backgroundFailure('classmate steer', error))
  }

  // Waiting between turns.

  /** An expiry is announced by nobody. Storing it has the thread continued, so the receiver learns of it. */
  async #awaitOthers({ actions }: HiddenThread): Promise<void> {
    for (const { id, status, chat } of actions) {
      if (status === 'expired' && !chat?.continuedAt) await this.#services.actions.expireIfDue(this.owner, id)
    }
    const inReview = actions.filter(({ status }) => status === 'awaiting_review')
    this.#advanceLater(Math.min(...inReview.map(({ expiresAt }) => Date.parse(expiresAt))))
  }

  #isOutOfPatience(): boolean {
    this.#turnDueSince ??= performance.now()
    return performance.now() - this.#turnDueSince >= (this.#services.patienceMs ?? PATIENCE_MS)
  }

  #advanceLater(atTheLatest = Infinity): void {
    const delay = Math.min(this.#services.recheckMs ?? RECHECK_MS, atTheLatest - Date.now())
    this.#timer = setTimeout(() => void this.#advance(), Math.max(1, delay)).unref()
  }

  // The end.

  #decide(ending: Ending): void {
    this.#ending = ending
  }

  /** The record is written last: after a kill before that, the next start comes to the same end again. */
  async #end(ending: Ending): Promise<void> {
    if (ending.status === 'stopped') await this.#halt()
    if (ending.status !== 'done') await this.#withdrawCards()
    if (ending.status !== 'stopped') await this.#tellSender(ending)
    const ended = await this.#change({ status: ending.status, endedAt: new Date().toISOString() })
    this.#ended = true
    this.#onEnded(ended)
  }

  async #halt(): Promise<void> {
    const { runner } = this.#services
    const { threadId } = this.run
    await Promise.all([runner.stoppedByUser(this.owner, threadId), runner.stop({ owner: this.owner, threadId })])
    // A steer may have been stopping it already.
    await runner.released(threadId)
  }

  /** A card that outlived its hand-off could be approved or connected, and nobody would hear what came of it. */
  async #withdrawCards(): Promise<void> {
    const { actions, connectionCards } = this.#services
    const { threadId } = this.run
    await connectionCards.cancelForThread(this.owner, threadId)
    for (const { id, status } of await actions.chatActions(this.owner, threadId)) {
      if (status !== 'awaiting_review') continue
      await actions.withdraw(this.owner, id, threadId).catch((error) => {
        // Refused because it was approved or deleted just now.
        if (!(error instanceof AppError)) throw error
      })
    }
  }

  async #tellSender({ status, text }: Result): Promise<void> {
    const { agents, proactive } = this.#services
    const { id, agentId, parentThreadId, parentAgentId } = this.run
    const title = zhCN.agents.runTitle(await nameOf(agents, this.owner, agentId), this.run.title)
    await proactive.enqueue(this.owner, parentThreadId, {
      key: `classmate:${id}`,
      taskId: id,
      agentId: parentAgentId,
      title,
      text: status === 'done' ? zhCN.proactive.succeeded(title, text) : zhCN.proactive.failed(title, text),
    })
  }

  #change(patch: Partial<ClassmateRun>): Promise<ClassmateRun | undefined> {
    const { store } = this.#services
    return store.compareAndSwap(this.owner, CLASSMATE_RUNS, this.run.id, { status: 'running' }, patch)
  }
}

function steerMessage({ id, message }: Steer): ChatMessage {
  return messageKind({ id, role: 'user', content: zhCN.agents.steerPrompt(message) }, 'system')
}
