import type { DatabaseHandle } from './database.ts'
import { removeCopies, withDump } from './dump.ts'
import { embeddedDatabase } from './embedded.ts'
import { migrate } from './migrate.ts'
import { createPool, poolDatabase } from './pool.ts'
import { Store } from './store.ts'
import { workerDatabase } from './worker-client.ts'

export interface StoreOptions {
  /** The embedded engine's own folder. Without one the database lives in memory. */
  dataDir?: string
  /** An external PostgreSQL server, used in place of the embedded engine. */
  databaseUrl?: string
  /** Runs the embedded engine in a worker thread, so that its work never blocks this event loop. */
  embeddedWorker?: boolean
}

/**
 * Opens the database and brings its schema up to date. When that fails, the database is closed again.
 * The embedded engine doesn't lock its folder: the host holds `lockDataFolder` first.
 */
export async function createStore(options: StoreOptions): Promise<Store> {
  const db = await openDatabase(options)
  try {
    await migrate(db)
  } catch (error) {
    await db.close().catch(() => {})
    throw error
  }
  return new Store(db)
}

async function openDatabase({ dataDir, databaseUrl, embeddedWorker }: StoreOptions): Promise<DatabaseHandle> {
  if (databaseUrl) return poolDatabase(createPool(databaseUrl))
  if (dataDir) await removeCopies(dataDir)
  const db = await (embeddedWorker ? workerDatabase(dataDir) : embeddedDatabase(dataDir))
  return dataDir ? { ...db, dump: (use) => withDump(db, dataDir, use) } : db
}
