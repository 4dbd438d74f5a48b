/** One worker's hold on one task. Every write expects it, so a run that has lost its task can no longer change it. */
import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'
import { LostLeaseError, type TaskRunContext } from './run.ts'
import { addRunEvent } from './timeline.ts'
import { TASKS, type Task } from './types.ts'

interface LeaseOptions {
  store: Pick<Store, 'get' | 'put' | 'compareAndSwap'>
  leaseMs: number
  now(): number
}

export const NO_LEASE = { leaseId: null, leaseUntil: null } as const

export class Lease {
  readonly id = randomUUID()
  readonly #options: LeaseOptions
  readonly #owner: string
  readonly #taskId: string
  #renewedAt: number
  #ranOut = false

  constructor(options: LeaseOptions, owner: string, taskId: string) {
    this.#options = options
    this.#owner = owner
    this.#taskId = taskId
    this.#renewedAt = options.now()
  }

  /** Whether it was ever left to run out. Then the computer has slept, and cut off whatever the run was waiting for. */
  get ranOut(): boolean {
    this.#ranOut ||= this.#options.now() - this.#renewedAt > this.#options.leaseMs
    return this.#ranOut
  }

  /** Takes the task if it still is as it was seen. Of several claimants exactly one gets it. */
  claim({ status, leaseId, leaseUntil, attempts }: Task): Promise<Task | undefined> {
    const { store, leaseMs } = this.#options
    // Without `attempts`, a monitor that another worker has checked and scheduled again would look untouched.
    const seen = { status, leaseId, attempts, leaseUntil: status === 'running' ? leaseUntil : undefined }
    return store.compareAndSwap(this.#owner, TASKS, this.#taskId, seen, {
      status: 'running',
      leaseId: this.id,
      leaseUntil: this.#time(leaseMs),
      updatedAt: this.#time(),
      attempts: attempts + 1,
    })
  }

  /** Whether the lease was still held. */
  async renew(): Promise<boolean> {
    if (!this.ranOut) this.#renewedAt = this.#options.now()
    return (await this.#swap({ leaseUntil: this.#time(this.#options.leaseMs) })) !== undefined
  }

  /** Does nothing when the lease is gone. */
  async release(patch: Partial<Task>): Promise<void> {
    await this.#swap({ ...patch, ...NO_LEASE, updatedAt: this.#time() })
  }

  context(signal: AbortSignal): TaskRunContext {
    const { store } = this.#options
    const guard = async () => {
      const task = await store.get(this.#owner, TASKS, this.#taskId)
      if (signal.aborted || task?.leaseId !== this.id || task.status !== 'running') throw new LostLeaseError()
    }
    return {
      signal,
      guard,
      checkpoint: async (patch) => {
        const task = signal.aborted ? undefined : await this.#swap({ ...patch, updatedAt: this.#time() })
        if (!task) throw new LostLeaseError()
        return task
      },
      event: async (kind, title, detail = '') => {
        await guard()
        await addRunEvent(store, this.#owner, { taskId: this.#taskId, kind, title, detail, date: this.#time() })
      },
    }
  }

  #swap(patch: Partial<Task>): Promise<Task | undefined> {
    const held = { leaseId: this.id, status: 'running' }
    return this.#options.store.compareAndSwap(this.#owner, TASKS, this.#taskId, held, patch)
  }

  #time(aheadMs = 0): string {
    return new Date(this.#options.now() + aheadMs).toISOString()
  }
}
