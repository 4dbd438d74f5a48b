/** The heartbeat of all that no request drives. Each step may be repeated at any time, also by a second server. */
import { backgroundFailure } from '#core/log/index.ts'
import { SingleFlight } from '#core/util/single-flight.ts'

/**
 * In their order, by the names under which their failures are logged. A long one ends early when `signal` aborts. One that
 * answers a time is also called then, if that comes before the next pass.
 */
type MaintenanceSteps = Record<string, Step>
type Step = (signal: AbortSignal) => Promise<unknown>

const MINUTE_MS = 60_000
/** Timers fire a little early now and then, and what is due on the minute would wait for the next one. */
const AFTER_THE_MINUTE_MS = 20

export class Maintenance {
  readonly #steps: MaintenanceSteps
  readonly #stopped = new AbortController()
  readonly #pass = new SingleFlight<void>()
  #timer: NodeJS.Timeout | undefined
  readonly #betweenPasses = new Map<string, NodeJS.Timeout>()
  #extraStep: Promise<void> | undefined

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
    await Promise.all([this.#pass.running, this.#extraStep])
    for (const timer of this.#betweenPasses.values()) clearTimeout(timer)
  }

  /** A call during a pass joins it. Never fails: a step that does is logged, and holds up no other. */
  pass(): Promise<void> {
    return this.#pass.run(() => this.#runSteps())
  }

  /** Most routines are due on the whole minute. */
  #awaitMinute(): void {
    const delay = untilNextMinute() + AFTER_THE_MINUTE_MS
    this.#timer = setTimeout(async () => {
      this.#awaitMinute()
      // A pass that is still going on may have had its look at the routines.
      await this.#pass.running
      void this.pass()
    }, delay)
  }

  async #runSteps(): Promise<void> {
    for (const [name, step] of Object.entries(this.#steps)) await this.#runStep(name, step)
  }

  async #runStep(name: string, step: Step): Promise<void> {
    const { signal } = this.#stopped
    if (signal.aborted) return
    const next = await step(signal).catch((error) => backgroundFailure(name, error))
    clearTimeout(this.#betweenPasses.get(name))
    const delay = next instanceof Date ? next.getTime() - Date.now() : Number.POSITIVE_INFINITY
    if (delay >= untilNextMinute() || signal.aborted) return
    const again = () => {
      this.#extraStep = this.#runStep(name, step)
    }
    this.#betweenPasses.set(name, setTimeout(again, delay + AFTER_THE_MINUTE_MS))
  }
}

function untilNextMinute(): number {
  return MINUTE_MS - (Date.now() % MINUTE_MS)
}
