import { ThreadBusyError } from '#chat/threads/errors.ts'
import type { PgliteAgentRunner } from '#chat/threads/runner.ts'
import type { Threads } from '#chat/threads/store.ts'
import { TurnsUnderWay } from '#chat/turns/under-way.ts'
import type { Store } from '#core/db/store.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { CONNECTION_CARDS, type ConnectionCard, markResumed } from './types.ts'

interface ConnectionResumesOptions {
  store: Pick<Store, 'scan' | 'get' | 'compareAndSwap'>
  connections: { onChanged(listener: () => void): () => void }
  threads: Pick<Threads, 'getThread'>
  runner: Pick<PgliteAgentRunner, 'activity' | 'released' | 'awaitsResume' | 'onSettled'>
  /** Runs a turn in the card's thread, which awaits `claim` when it starts and doesn't go on when that fails. */
  resume(card: ConnectionCard, claim: () => Promise<void>, signal: AbortSignal): Promise<void>
  /** `false` while the task still runs and hasn't seen the connection: it is asked again later. */
  resumeTask(card: ConnectionCard): Promise<boolean>
}

/** Continues the work of every card that has been connected, once. */
export class ConnectionResumes {
  readonly #options: ConnectionResumesOptions
  readonly #resumed = new TurnsUnderWay()
  #subscriptions: (() => void)[] = []
  #stopping = new AbortController()
  #pass: Promise<void> | undefined
  #dirty = false

  constructor(options: ConnectionResumesOptions) {
    this.#options = options
  }

  /** Also takes up what was connected before this process started. */
  start(): void {
    if (this.#subscriptions.length > 0) return
    this.#stopping = new AbortController()
    const kick = () => this.#kick()
    this.#subscriptions = [this.#options.connections.onChanged(kick), this.#options.runner.onSettled(kick)]
    kick()
  }

  /** Looks at all cards. However many calls come during a pass, one more pass follows it. */
  flush(): Promise<void> {
    this.#dirty = true
    if (this.#stopping.signal.aborted) return Promise.resolve()
    this.#pass ??= this.#drain(this.#stopping.signal)
    return this.#pass
  }

  /** Doesn't wait for a resumed turn that is running. */
  async stop(): Promise<void> {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe()
    this.#stopping.abort()
    await this.#pass?.catch(() => {})
    await this.#resumed.ended()
  }

  #kick(): void {
    this.flush().catch((error: unknown) => backgroundFailure('connection resume', error))
  }

  /** Not left to the settled notices: a message that is being appended holds the thread too, and gives none. */
  #retryWhenFree(threadId: string): void {
    void this.#options.runner.released(threadId).then(() => this.#kick())
  }

  async #drain(signal: AbortSignal): Promise<void> {
    try {
      while (this.#dirty && !signal.aborted) {
        this.#dirty = false
        for (const { value: card } of await this.#options.store.scan<ConnectionCard>(CONNECTION_CARDS)) {
          if (!signal.aborted && isDue(card)) await this.#resumed.begin((begun) => this.#take(card, signal, begun))
        }
      }
    } finally {
      this.#pass = undefined
    }
  }

  /** A card that fails doesn't keep the others waiting. */
  async #take(card: ConnectionCard, signal: AbortSignal, begun: () => void): Promise<void> {
    const { store, resumeTask } = this.#options
    try {
      if (!card.taskId) await this.#resumeChat(card, signal, begun)
      else if (await resumeTask(card)) await markResumed(store, card)
    } catch (error) {
      if (signal.aborted) return
      if (error instanceof ThreadBusyError && card.threadId) return this.#retryWhenFree(card.threadId)
      backgroundFailure(card.taskId ? 'connection resume' : 'resume connected conversation', error)
    }
  }

  async #resumeChat({ owner, id, threadId }: ConnectionCard, signal: AbortSignal, begun: () => void): Promise<void> {
    const { store, threads, runner, resume } = this.#options
    // A turn that a restart cut off comes first, or its results would never be told. Its end starts another pass.
    if (!threadId || runner.awaitsResume(owner, threadId)) return
    if (runner.activity(threadId).running) return this.#retryWhenFree(threadId)
    // The scan is as old as the turns that were resumed since.
    const card = await store.get<ConnectionCard>(owner, CONNECTION_CARDS, id)
    if (!card || !isDue(card) || signal.aborted) return

    const thread = threads.getThread(owner, threadId)
    if (!thread || thread.archived || thread.agentId !== card.agentId) return void (await markResumed(store, card))
    const claim = async () => {
      signal.throwIfAborted()
      if (!(await markResumed(store, card))) throw new Error('这次连接的原任务已取消或已经恢复。')
      begun()
    }
    await resume(card, claim, signal)
  }
}

function isDue({ state, resumed }: ConnectionCard): boolean {
  return state === 'connected' && !resumed
}
