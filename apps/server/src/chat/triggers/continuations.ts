/**
 * Turns that the server owes are begun one after another, each as soon as its thread is free, and then run side by
 * side: a long one holds up no other thread. Who owes them says which are left, and sees to it that none runs twice.
 */
import { backgroundFailure } from '#core/log/index.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import type { PgliteAgentRunner } from '../turns/runner.ts'

export interface Continuation {
  /** Waited for while it is busy, or while a turn that a restart cut off is still to be resumed there. */
  thread?: { owner: string; id: string }
  /** Calls `begun` once nobody else can take this work. */
  run(begun: () => void): Promise<void>
  /** `run` has failed, and not because the thread was taken. */
  failed?(): void
}

export interface ContinuationsOptions {
  runner: Pick<PgliteAgentRunner, 'activity' | 'released' | 'awaitsResume' | 'onSettled'>
  due(): Promise<Continuation[]>
  /** Names its failures in the log. */
  phase: string
}

/** How long a stop waits for the turns under way. One that takes longer is resumed by the next start. */
const STOP_GRACE_MS = 2000

export class Continuations {
  readonly #options: ContinuationsOptions
  readonly #underWay = new Set<Promise<void>>()
  #state: 'built' | 'active' | 'stopped' = 'built'
  #unsubscribe: (() => void) | undefined
  /** Something has changed since the pass in progress last looked. */
  #dirty = false
  #pass: Promise<void> | undefined

  constructor(options: ContinuationsOptions) {
    this.#options = options
  }

  /** After the runner's `recover`. Takes up what earlier processes have left owed, too. */
  start(): void {
    if (this.#state === 'active') return
    this.#state = 'active'
    this.#unsubscribe = this.#options.runner.onSettled(() => this.kick())
    this.kick()
  }

  /** Begins no further turn, and gives those under way a moment to end. */
  async stop(): Promise<void> {
    this.#state = 'stopped'
    this.#unsubscribe?.()
    await settlesWithin(Promise.all([this.#pass, ...this.#underWay]), STOP_GRACE_MS)
  }

  /** Something may be owed that wasn't. Heard only between start and stop. */
  kick(): void {
    if (this.#state === 'active') this.flush().catch((error) => backgroundFailure(this.#options.phase, error))
  }

  /** Begins what can be begun now. A call during a pass makes it look again. */
  flush(): Promise<void> {
    if (this.#state === 'stopped') return Promise.resolve()
    this.#dirty = true
    this.#pass ??= this.#drain().finally(() => {
      this.#pass = undefined
      if (this.#dirty) this.kick()
    })
    return this.#pass
  }

  async #drain(): Promise<void> {
    while (this.#dirty && this.#state !== 'stopped') {
      this.#dirty = false
      for (const turn of await this.#options.due()) await this.#begin(turn)
    }
  }

  /** Resolves once nobody else can take the work, or when it has ended. */
  async #begin(turn: Continuation): Promise<void> {
    const begun = Promise.withResolvers<void>()
    const running = this.#take(turn, begun.resolve).finally(() => this.#underWay.delete(running))
    this.#underWay.add(running)
    await Promise.race([begun.promise, running])
  }

  async #take(turn: Continuation, begun: () => void): Promise<void> {
    const { runner, phase } = this.#options
    const { thread } = turn
    // A turn that a restart cut off comes first, as it would have without the restart. Its end is heard of.
    if (this.#state === 'stopped' || (thread && runner.awaitsResume(thread.owner, thread.id))) return
    if (thread && runner.activity(thread.id).running) return this.#retryWhenFree(thread.id)
    try {
      await turn.run(begun)
    } catch (error) {
      const taken = error instanceof ThreadBusyError || error instanceof ThreadNotFoundError
      if (thread && taken) return this.#retryWhenFree(thread.id)
      turn.failed?.()
      backgroundFailure(phase, error)
    }
  }

  /** The settled notices aren't enough: a message that is being appended holds the thread too, and gives none. */
  #retryWhenFree(threadId: string): void {
    void this.#options.runner.released(threadId).then(() => this.kick())
  }
}
