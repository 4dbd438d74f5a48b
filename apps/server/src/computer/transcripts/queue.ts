/** Speech recognition takes the whole computer, so the server runs one job at a time, in the order they were asked for. */
import { type JobServices, runJob } from './job.ts'
import { isActive, type Transcript } from './records.ts'

export class TranscriptJobs {
  readonly #services: JobServices
  /** The owners by transcript id, in order. */
  readonly #waiting = new Map<string, string>()
  #running?: { id: string; controller: AbortController; ended: Promise<void> }
  #stopped = false

  constructor(services: JobServices) {
    this.#services = services
  }

  /** Does nothing when it waits or runs already. One that is being stopped runs again. */
  enqueue(owner: string, id: string): void {
    if (this.#running?.id === id && !this.#running.controller.signal.aborted) return
    this.#waiting.set(id, owner)
    this.#runNext()
  }

  cancel(id: string): void {
    this.#waiting.delete(id)
    if (this.#running?.id === id) this.#running.controller.abort()
  }

  /** Enqueues those that are active: first what was cut off, then what has waited longest. */
  resume(owner: string, transcripts: Transcript[]): void {
    const rank = ({ status }: Transcript) => (status === 'recording' ? 0 : 1)
    const due = transcripts.filter(isActive).sort((a, b) => rank(a) - rank(b) || a.updatedAt.localeCompare(b.updatedAt))
    for (const { id } of due) this.enqueue(owner, id)
  }

  /** Stops the queue for good. The transcripts stay active, for the next server to resume. */
  async stop(): Promise<void> {
    this.#stopped = true
    this.#running?.controller.abort()
    await this.#running?.ended
  }

  #runNext(): void {
    const [next] = this.#waiting
    if (!next || this.#running || this.#stopped) return
    const [id, owner] = next
    this.#waiting.delete(id)
    const controller = new AbortController()
    const ended = runJob(this.#services, { owner, id, signal: controller.signal }).then(() => {
      this.#running = undefined
      this.#runNext()
    })
    this.#running = { id, controller, ended }
  }
}
