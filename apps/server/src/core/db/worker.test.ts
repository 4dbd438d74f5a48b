/*
 * Drives the worker-backed database through real threads: the order of operations, a dump and its
 * restoration, the death of the thread and a failed start. The tests share one database folder,
 * prepared once, so each that opens it must close its database or end the thread before the next
 * test starts.
 */
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import { createDatabaseFolder } from './embedded.ts'
import { createStore } from './open.ts'
import { workerDatabase } from './worker-client.ts'

let folder: string
let dataDir: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'worker-'))
  dataDir = join(folder, 'postgres')
  await prepareDatabaseFolder(dataDir)
})
afterAll(() => rm(folder, { recursive: true, force: true }))

it('runs operations in the order of their calls, a transaction as one, and close as the last', async () => {
  const db = await workerDatabase(dataDir)
  const order: string[] = []
  const transaction = (name: string) =>
    db.transaction(async (query) => {
      order.push(`${name} begins`)
      await query('select 1')
      order.push(`${name} ends`)
    })

  const calls = [transaction('first'), db.query('select 1').then(() => order.push('query')), transaction('second')]
  // Called while the earlier operations still wait. It takes its place behind them in the queue
  // and doesn't cut them off.
  const closing = db.close()

  expect(db.close()).toBe(closing)
  // This query is queued behind the close, so by its turn the thread is marked closed and the call
  // is refused.
  await expect(db.query('select 1')).rejects.toThrow('Database worker is closed')
  await Promise.all([...calls, closing])
  expect(order).toEqual(['first begins', 'first ends', 'query', 'second begins', 'second ends'])
})

it('dumps a folder from which a new one opens', async () => {
  const store = await createStore({ dataDir, embeddedWorker: true })
  await store.put('me', 'notes', { id: 'a', text: '备份' })
  const restoredDir = join(folder, 'restored', 'postgres')
  await store.dump((dump) => createDatabaseFolder(restoredDir, dump))
  await store.close()
  const restored = await createStore({ dataDir: restoredDir })
  onTestFinished(() => restored.close())

  expect(await restored.get('me', 'notes', 'a')).toEqual({ id: 'a', text: '备份' })
})

it('fails waiting and later calls when the thread dies', async () => {
  // Node announces a new thread on `process`. The listener has to be there before the database
  // opens, or the event is missed.
  const started = once(process, 'worker')
  const db = await workerDatabase(dataDir)
  const [worker]: Worker[] = await started

  // The first query keeps the engine busy, so the second is still in the client's queue when the
  // thread dies. One fails as a pending call, the other when its turn comes, both with the same
  // reason.
  const waiting = Promise.allSettled([db.query('select from generate_series(1, 1e9) offset 1e9'), db.query('select 1')])
  // Gives the queue time to send the first query.
  await new Promise(setImmediate)
  await worker?.terminate()

  const failed = { status: 'rejected', reason: new Error('Database worker exited (1)') }
  expect(await waiting).toEqual([failed, failed])
  await expect(db.transaction(async () => {})).rejects.toThrow('Database worker exited (1)')
})

it("fails to open with the thread's own error", async () => {
  await writeFile(join(folder, 'file'), '')

  // A plain file stands where a folder is needed. The failure comes before the ready message, so
  // it arrives through the thread's `error` event, not a reply.
  await expect(workerDatabase(join(folder, 'file', 'in', 'postgres'))).rejects.toMatchObject({ code: 'ENOTDIR' })
})
