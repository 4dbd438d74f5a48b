import { backgroundFailure } from '#core/log/index.ts'
import type { OnUsage, TokenCounts } from '#core/usage/meter.ts'
import type { CodexClient } from './client.ts'
import {
  NOTIFICATION_METHODS,
  type Notification,
  notificationSchema,
  type TurnOutcome,
  turnAnswerSchema,
} from './protocol.ts'

/** `own` is false for what an earlier turn or another thread still has to report. */
type TurnListener = (notification: Notification, own: boolean) => void

/**
 * One turn as Codex sees it. It starts when it is made, and hears the client's notifications from then on, beyond its
 * own end, until the next turn takes them over.
 */
export class CodexTurn {
  readonly threadId: string
  /** Fails when Codex doesn't start the turn. A connection that is lost later leaves it pending. */
  readonly outcome: Promise<TurnOutcome>

  /** The threads of agents that Codex has started for parts of its work, while they are at it. */
  readonly subAgents = new Set<string>()

  readonly #client: CodexClient
  readonly #listener: TurnListener
  readonly #usage: TokenCounts = { promptTokens: 0, completionTokens: 0 }
  readonly #completed = Promise.withResolvers<TurnOutcome>()
  readonly #answered: Promise<void>
  /** What came before the turn's id: until then nobody can tell whose it is. */
  #early: Notification[] | undefined = []
  #id: string | undefined
  #over = false
  #interrupting: Promise<void> | undefined

  constructor(client: CodexClient, params: { threadId: string; [other: string]: unknown }, listener: TurnListener) {
    this.threadId = params.threadId
    this.#client = client
    this.#listener = listener
    for (const method of NOTIFICATION_METHODS) {
      client.on(method, (params) => this.#hear(notificationSchema.parse({ ...Object(params), method })))
    }
    const started = this.#start(params)
    this.#answered = started.catch(() => {})
    this.outcome = started.then(() => this.#completed.promise)
  }

  /** Whether Codex has taken the turn's input. */
  get accepted(): boolean {
    return this.#id !== undefined
  }

  get over(): boolean {
    return this.#over
  }

  /** Asks Codex to stop, once, as soon as the turn has an id. Fails unless Codex agrees or the turn is over anyway. */
  interrupt(): Promise<void> {
    const send = () => this.#sendInterrupt()
    this.#interrupting ??= this.accepted ? send() : this.#answered.then(send)
    return this.#interrupting
  }

  /** Tells the tokens used so far. A report that fails is only logged. */
  async reportUsage(onUsage: OnUsage | undefined): Promise<void> {
    try {
      await onUsage?.({ ...this.#usage })
    } catch (error) {
      backgroundFailure('Codex usage', error)
    }
  }

  async #sendInterrupt(): Promise<void> {
    if (!this.accepted || this.#over) return
    try {
      await this.#client.request('turn/interrupt', { threadId: this.threadId, turnId: this.#id })
    } catch (error) {
      if (!this.#over) throw error
    }
  }

  async #start(params: object): Promise<void> {
    try {
      this.#id = turnAnswerSchema.parse(await this.#client.request('turn/start', params)).turn.id
    } finally {
      const early = this.#early ?? []
      this.#early = undefined
      for (const notification of early) this.#hear(notification)
    }
  }

  #hear(notification: Notification): void {
    if (this.#early) {
      this.#early.push(notification)
      return
    }
    const { threadId = this.threadId, method } = notification
    if (method === 'turn/completed') this.subAgents.delete(threadId)
    else if (threadId !== this.threadId) this.subAgents.add(threadId)
    const own = this.#owns(notification)
    if (own && notification.method === 'thread/tokenUsage/updated') {
      this.#usage.promptTokens += notification.tokenUsage.last.inputTokens
      this.#usage.completionTokens += notification.tokenUsage.last.outputTokens
    }
    if (own && notification.method === 'turn/completed') {
      this.#over = true
      this.#completed.resolve(notification.turn)
    }
    this.#listener(notification, own)
  }

  #owns(notification: Notification): boolean {
    const { threadId = this.threadId, turnId = this.#id } = notification
    const id = notification.method === 'turn/completed' ? notification.turn.id : turnId
    return this.accepted && threadId === this.threadId && id === this.#id
  }
}
