/** Runs the jobs of one key one after another. A job that fails doesn't hold up the next. */
export class SerialQueues {
  readonly #tails = new Map<string, Promise<void>>()

  run<T>(key: string, job: () => Promise<T>): Promise<T> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(job)
    const forget = () => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key)
    }
    const tail = result.then(forget, forget)
    this.#tails.set(key, tail)
    return result
  }

  /** Settles once nothing is queued, counting jobs that are added meanwhile. */
  async idle(): Promise<void> {
    while (this.#tails.size > 0) await Promise.all(this.#tails.values())
  }
}
