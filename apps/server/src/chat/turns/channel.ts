/** Keeps all that is sent on it, and gives every reader everything from the start. Sending never waits for a reader. */
export class ReplayChannel<T> {
  readonly #items: T[] = []
  readonly #waiting = new Set<() => void>()
  #closed = false

  /** Does nothing once the channel is closed. */
  send(item: T): void {
    if (this.#closed) return
    this.#items.push(item)
    this.#wake()
  }

  close(): void {
    this.#closed = true
    this.#wake()
  }

  /** Ends when the channel is closed and read out, or as soon as `left` aborts. */
  async *read(left: AbortSignal): AsyncGenerator<T> {
    let next = 0
    while (!left.aborted) {
      const fresh = this.#items.slice(next)
      next += fresh.length
      if (fresh.length > 0) yield* fresh
      else if (this.#closed) return
      else await this.#change(left)
    }
  }

  #change(left: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const wake = () => {
        this.#waiting.delete(wake)
        left.removeEventListener('abort', wake)
        resolve()
      }
      this.#waiting.add(wake)
      left.addEventListener('abort', wake)
    })
  }

  #wake(): void {
    for (const wake of this.#waiting) wake()
  }
}

const END = { done: true, value: undefined } as const

/**
 * A stream whose reader can leave at any moment. A bare generator queues `return()` behind a pending `next()`, which
 * would hold a page that has gone until its turn says something again.
 */
export function leavable<T>(source: (left: AbortSignal) => AsyncIterator<T>): AsyncIterable<T> {
  return {
    [Symbol.asyncIterator]() {
      const leaving = new AbortController()
      const items = source(leaving.signal)
      const pending = new Set<(end: typeof END) => void>()
      return {
        next: () =>
          new Promise<IteratorResult<T>>((resolve, reject) => {
            if (leaving.signal.aborted) return resolve(END)
            pending.add(resolve)
            void items
              .next()
              .then(resolve, reject)
              .finally(() => pending.delete(resolve))
          }),
        async return() {
          for (const resolve of pending) resolve(END)
          leaving.abort()
          return END
        },
      }
    },
  }
}
