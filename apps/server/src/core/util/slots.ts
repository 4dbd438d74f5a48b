/** Runs at most so many jobs at once. The others wait, in the order of their calls. */
export class Slots {
  #free: number
  readonly #waiting: (() => void)[] = []

  constructor(count: number) {
    this.#free = count
  }

  async run<T>(job: () => Promise<T>): Promise<T> {
    if (this.#free > 0) this.#free--
    else await new Promise<void>((resolve) => this.#waiting.push(resolve))
    try {
      return await job()
    } finally {
      // A slot that is handed on was never free.
      const next = this.#waiting.shift()
      if (next) next()
      else this.#free++
    }
  }
}
