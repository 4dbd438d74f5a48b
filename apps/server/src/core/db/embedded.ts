import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { PGlite, type Transaction } from '@electric-sql/pglite'
import type { DatabaseHandle, Query } from './database.ts'
import { withUpkeep } from './upkeep.ts'

/** Opens the embedded engine in this thread, on `dataDir` (created when missing) or, without one, in memory. */
export async function embeddedDatabase(dataDir?: string): Promise<DatabaseHandle> {
  if (dataDir && !existsSync(dataDir)) await createDatabaseFolder(dataDir)
  return withUpkeep(engineHandle(await PGlite.create({ dataDir: dataDir && resolve(dataDir) })))
}

/**
 * Creates the embedded engine's folder, empty or from the bytes of `Store.dump`, and leaves it closed.
 * The folder appears whole or not at all: a half-written one would never open again.
 */
export async function createDatabaseFolder(dataDir: string, dump?: Uint8Array): Promise<void> {
  const draft = `${resolve(dataDir)}.tmp`
  await mkdir(dirname(draft), { recursive: true, mode: 0o700 })
  await rm(draft, { recursive: true, force: true })
  const engine = await PGlite.create({ dataDir: draft, loadDataDir: dump && new Blob([dump]) })
  await engine.close()
  await rename(draft, dataDir)
}

export function engineHandle(engine: PGlite): DatabaseHandle {
  let closing: Promise<void> | undefined
  return {
    query: queryOn(engine),
    transaction: (work) => engine.transaction((transaction) => work(queryOn(transaction))),
    dump: async () => (await engine.dumpDataDir('gzip')).bytes(),
    close: () => (closing ??= engine.close()),
  }
}

function queryOn(target: Pick<Transaction, 'query'>): Query {
  return async <Row>(sql: string, params: readonly unknown[] = []) => {
    const { rows } = await target.query<Row>(sql, [...params])
    return { rows }
  }
}
