import { Worker } from 'node:worker_threads'
import { SerialQueues } from '../util/serial.ts'
import type { DatabaseHandle, Query } from './database.ts'
import { reviveError, type WorkerCall, type WorkerReply, type WorkerStart } from './worker-protocol.ts'

/**
 * Opens the embedded engine in a worker thread. Operations run one at a time in the order of their calls, and a
 * transaction counts as one. When the thread dies, waiting and later calls fail with the reason.
 */
export async function workerDatabase(dataDir?: string): Promise<DatabaseHandle> {
  const thread = new DatabaseThread({ dataDir })
  try {
    await thread.ready
  } catch (error) {
    await thread.terminate()
    throw error
  }

  const queue = new SerialQueues()
  const queued = <T>(operation: () => Promise<T>) => queue.run('database', operation)
  const inTransaction: Query = (sql, params) => thread.call({ operation: 'query', sql, params, inTransaction: true })
  let closing: Promise<void> | undefined

  return {
    query: (sql, params) => queued(() => thread.call({ operation: 'query', sql, params })),
    transaction: (work) =>
      queued(async () => {
        await thread.call({ operation: 'begin' })
        try {
          const result = await work(inTransaction)
          await thread.call({ operation: 'commit' })
          return result
        } catch (error) {
          await thread.call({ operation: 'rollback' }).catch(() => {})
          throw error
        }
      }),
    shred: () => queued(() => thread.call({ operation: 'shred' })),
    close: () => (closing ??= queued(() => thread.close())),
  }
}

/** The thread, and the calls that wait for its replies. */
class DatabaseThread {
  readonly #worker: Worker
  readonly #started = Promise.withResolvers<void>()
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0
  #fatal: unknown
  #closeRequested = false
  #closed = false

  readonly ready = this.#started.promise

  constructor(workerData: WorkerStart) {
    this.#worker = new Worker(new URL('./worker.ts', import.meta.url), { workerData })
    this.#worker.on('message', (reply: WorkerReply) => this.#receive(reply))
    this.#worker.on('error', (error) => this.#fail(error))
    this.#worker.on('exit', (code) => {
      if (!this.#closeRequested || this.#pending.size > 0) this.#fail(new Error(`Database worker exited (${code})`))
    })
  }

  async call<T>(call: WorkerCall): Promise<T> {
    if (this.#fatal) throw this.#fatal
    if (this.#closed) throw new Error('Database worker is closed')
    const id = ++this.#lastId
    this.#worker.postMessage({ id, ...call })
    const reply = Promise.withResolvers<unknown>()
    this.#pending.set(id, reply)
    return reply.promise as Promise<T>
  }

  /** Closes the engine, and ends the thread even when that fails. */
  async close(): Promise<void> {
    this.#closeRequested = true
    try {
      await this.call({ operation: 'close' })
    } finally {
      await this.terminate()
    }
  }

  async terminate(): Promise<void> {
    this.#closed = true
    await this.#worker.terminate()
  }

  #receive(reply: WorkerReply): void {
    if ('ready' in reply) {
      this.#started.resolve()
      return
    }
    const call = this.#pending.get(reply.id)
    this.#pending.delete(reply.id)
    if (reply.error) call?.reject(reviveError(reply.error))
    else call?.resolve(reply.value)
  }

  /** The first reason stays: an "error" event is followed by an "exit" that says less. */
  #fail(reason: unknown): void {
    this.#fatal ??= reason
    this.#started.reject(this.#fatal)
    for (const call of this.#pending.values()) call.reject(this.#fatal)
    this.#pending.clear()
  }
}
