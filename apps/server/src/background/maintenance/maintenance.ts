/** The heartbeat of all that no request drives. Each step may be repeated at any time, also by a second server. */
import { backgroundFailure } from '#core/log/index.ts'
import { SingleFlight } from '#core/util/single-flight.ts'

/** The steps in their order, by the names for the log of failures. A long one ends early when `signal` aborts. */
type MaintenanceSteps = Record<string, (signal: AbortSignal) => Promise<unknown>>

export class Maintenance {
  readonly #steps: MaintenanceSteps
  readonly #everyMs: number
  readonly #stopped = new AbortController()
  readonly #pass = new SingleFlight<void>()
  #timer: NodeJS.Timeout | undefined

  constructor(steps: MaintenanceSteps, { everySeconds = 60 } = {}) {
    this.#steps = steps
    this.#everyMs = everySeconds * 1000
  }

  start(): void {
    if (this.#timer) return
    this.#timer = setInterval(() => void this.pass(), this.#everyMs)
    void this.pass()
  }

  /** No step begins after this call. It answers when the one that is under way has ended. */
  async stop(): Promise<void> {
    clearInterval(this.#timer)
    this.#stopped.abort()
    await this.#pass.running
  }

  /** A call during a pass joins it. Never fails: a step that does is logged, and holds up no other. */
  pass(): Promise<void> {
    return this.#pass.run(() => this.#runSteps())
  }

  async #runSteps(): Promise<void> {
    const { signal } = this.#stopped
    for (const [name, step] of Object.entries(this.#steps)) {
      if (signal.aborted) return
      await step(signal).catch((error) => backgroundFailure(name, error))
    }
  }
}
