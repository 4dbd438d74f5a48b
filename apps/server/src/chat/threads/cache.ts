import { SerialQueues } from '#core/util/serial.ts'
import type { WrittenDraft } from './drafts.ts'
import type { StoredRun, ThreadHead, ThreadRow, ThreadSummary } from './types.ts'

const IDLE_THREADS = 64

/** What is remembered of a thread's rows in `runs`. Each member is read when it is first asked for. */
export interface CachedHistory {
  head?: ThreadHead
  runs?: StoredRun[]
  summary?: { latest: (ThreadSummary & { createdAt: string }) | undefined }
  /** The running turn's. */
  draft?: WrittenDraft
  /** Runs that the store refused. */
  unsaved: StoredRun[]
  /** The head without them, as the store has it. */
  saved?: ThreadHead
}

/** The memory of `Threads`. The server is the only writer of threads, so it is as true as the tables. */
export class ThreadCache {
  /** Every thread of every owner. */
  readonly rows = new Map<string, ThreadRow>()
  /** The hidden threads of hand-offs. */
  readonly sent = new Set<string>()
  /** Threads in use, whose history is never evicted. */
  readonly pinned = new Set<string>()
  /** Least recently used first. */
  readonly #histories = new Map<string, CachedHistory>()
  readonly #queues = new SerialQueues()

  /**
   * The writes of a thread and the reads that fill its cache take turns, so a read that a write has overtaken
   * can't be remembered. A job must not wait for another one of the same thread.
   */
  exclusive<T>(threadId: string, job: () => Promise<T>): Promise<T> {
    return this.#queues.run(threadId, job)
  }

  history(threadId: string): CachedHistory {
    const history = this.#histories.get(threadId) ?? { unsaved: [] }
    this.#histories.delete(threadId)
    this.#histories.set(threadId, history)
    const idle = [...this.#histories].filter(([id, one]) => !this.pinned.has(id) && !holdsOnlyCopy(one))
    for (const [id] of idle.slice(0, -IDLE_THREADS)) this.#histories.delete(id)
    return history
  }

  /** The threads whose newest run the store has refused. */
  refused(): string[] {
    return [...this.#histories].flatMap(([id, one]) => (holdsOnlyCopy(one) ? id : []))
  }

  /** A read that is under way fills an entry that nobody finds any more. */
  forgetHistory(threadId: string): void {
    this.#histories.delete(threadId)
  }
}

/** The store has refused the newest run, and no later one has been stored. */
export function holdsOnlyCopy({ head, unsaved }: CachedHistory): boolean {
  return unsaved.length > 0 && head?.stored === false
}
