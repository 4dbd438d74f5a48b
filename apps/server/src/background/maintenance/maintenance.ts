/** The heartbeat of all that no request drives. Each step may be repeated at any time, also by a second server. */
import { backgroundFailure } from '#core/log/index.ts'
import { SingleFlight } from '#core/util/single-flight.ts'

/** In their order, by the names under which their failures are logged. A long one ends early when `signal` aborts. */
type MaintenanceSteps = Record<string, (signal: AbortSignal) => Promise<unknown>>

const MINUTE_MS = 60_000
/** Timers fire a little early now and then, and what is due on the minute would wait for the next one. */
const AFTER_THE_MINUTE_MS = 20

export class Maintenance {
  readonly #steps: MaintenanceSteps
  readonly #stopped = new AbortController()
  readonly #pass = new SingleFlight<void>()
  #timer: NodeJS.Timeout | undefined

  constructor(steps: MaintenanceSteps) {
    this.#steps = steps
  }

  start(): void {
    if (this.#timer) return
    this.#awaitMinute()
    void this.pass()
  }

  /** No step begins after this call. It answers when the one that is under way has ended. */
  async stop(): Promise<void> {
    clearTimeout(this.#timer)
    this.#stopped.abort()
    await this.#pass.running
  }

  /** A call during a pass joins it. Never fails: a step that does is logged, and holds up no other. */
  pass(): Promise<void> {
    return this.#pass.run(() => this.#runSteps())
  }

  /** Routines are due on the whole minute. */
  #awaitMinute(): void {
    const delay = MINUTE_MS - (Date.now() % MINUTE_MS) + AFTER_THE_MINUTE_MS
    this.#timer = setTimeout(async () => {
      this.#awaitMinute()
      // A pass that is still going on may have had its look at the routines.
      await this.#pass.running
      void this.pass()
    }, delay)
  }

  async #runSteps(): Promise<void> {
    const { signal } = this.#stopped
    for (const [name, step] of Object.entries(this.#steps)) {
      if (!signal.aborted) await step(signal).catch((error) => backgroundFailure(name, error))
    }
  }
}
