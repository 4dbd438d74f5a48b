/**
 * Tells by the clock that the computer has slept: timers stand still meanwhile. For some seconds afterwards there is no
 * network yet, and whatever needs it would fail.
 */
export const NETWORK_DELAY_MS = 15_000

export class SleepWatch {
  readonly #now: () => number
  readonly #longestGapMs: number
  #lookedAt: number
  #wokeAt = Number.NEGATIVE_INFINITY

  constructor(now: () => number, longestGapMs: number) {
    this.#now = now
    this.#longestGapMs = longestGapMs
    this.#lookedAt = now()
  }

  /** Ask it again and again: a longer gap between two questions is taken for a sleep. */
  justWoke(): boolean {
    const now = this.#now()
    if (now - this.#lookedAt > this.#longestGapMs) this.#wokeAt = now
    this.#lookedAt = now
    const awakeFor = now - this.#wokeAt
    // That is negative once a clock that was ahead has been corrected.
    return awakeFor >= 0 && awakeFor < NETWORK_DELAY_MS
  }
}
