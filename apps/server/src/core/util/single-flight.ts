/** One job at a time: whoever asks while it runs shares its outcome. */
export class SingleFlight<T> {
  #running?: Promise<T>

  get running(): Promise<T> | undefined {
    return this.#running
  }

  run(job: () => Promise<T>): Promise<T> {
    this.#running ??= job().finally(() => {
      this.#running = undefined
    })
    return this.#running
  }
}

/** A `SingleFlight` for each key. */
export class SingleFlights<T> {
  readonly #running = new Map<string, Promise<T>>()

  run(key: string, job: () => Promise<T>): Promise<T> {
    const running = this.#running.get(key) ?? job().finally(() => this.#running.delete(key))
    this.#running.set(key, running)
    return running
  }
}
