import { IdleTimeout } from '../../engine/model-loop/idle-timeout.ts'

/** Notices a Codex that has fallen silent. Time counts only while it waits neither for a tool nor for the user. */
export class Progress {
  readonly #idle: IdleTimeout
  readonly #holds = new Set<string | symbol>()
  #watching = false

  constructor(idleTimeoutMs: number | undefined) {
    this.#idle = new IdleTimeout(idleTimeoutMs)
  }

  /** Aborts, with the run's failure, when the time is up. */
  get stalled(): AbortSignal {
    return this.#idle.signal
  }

  start(): void {
    this.#watching = true
    this.signOfLife()
  }

  stop(): void {
    this.#watching = false
    this.#idle.pause()
  }

  signOfLife(): void {
    if (this.#watching && this.#holds.size === 0) this.#idle.resume()
  }

  hold(itemId: string | symbol): void {
    this.#holds.add(itemId)
    this.#idle.pause()
  }

  release(itemId: string | symbol): void {
    this.#holds.delete(itemId)
    this.signOfLife()
  }

  async during<T>(wait: Promise<T>): Promise<T> {
    const hold = Symbol()
    this.hold(hold)
    try {
      return await wait
    } finally {
      this.release(hold)
    }
  }
}
