/** When to try again after result turns that have failed. */
import { mayPass } from '@assistant/domain/model-errors'

/** Each try costs a call, and leaves its instructions in the thread. */
const RETRY_AFTER_MS = [15_000, 60_000, 300_000]

export class Setbacks {
  /** Of the threads whose last result turn has failed. */
  readonly #setbacks = new Map<string, { failures: number; at: number }>()

  /** Whether the thread's results have to wait still. */
  holdBack(threadId: string, now: Date): boolean {
    const setback = this.#setbacks.get(threadId)
    if (!setback) return false
    const waited = now.getTime() - setback.at
    // It is negative once a clock that was ahead has been corrected.
    return waited >= 0 && waited < (RETRY_AFTER_MS[setback.failures - 1] ?? 0)
  }

  /** Notes a failure, and answers whether another turn is worth waiting for. */
  note(threadId: string, category: string | undefined, now: Date): boolean {
    const failures = (this.#setbacks.get(threadId)?.failures ?? 0) + 1
    const again = mayPass(category) && failures <= RETRY_AFTER_MS.length
    if (again) this.#setbacks.set(threadId, { failures, at: now.getTime() })
    else this.forget(threadId)
    return again
  }

  forget(threadId: string): void {
    this.#setbacks.delete(threadId)
  }
}
