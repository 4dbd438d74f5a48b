import { existsSync, lstatSync, readdirSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { PGlite, parse } from '@electric-sql/pglite'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { SerialQueues } from '../util/serial.ts'
import { quoted } from '../util/shell.ts'
import type { DatabaseHandle, Dump, Query, SqlValue } from './database.ts'
import { unpackDump } from './dump.ts'
import { Engine } from './engine.ts'
import { SyncedFS, syncFolder, syncTree } from './synced-fs.ts'
import { shred, withUpkeep } from './upkeep.ts'

const SETTINGS = [
  // The engine's `fdatasync` does nothing, whatever its file system.
  'wal_sync_method=fsync',
  'max_wal_size=64MB',
  'min_wal_size=32MB',
  // The system caches the files anyway, and the default of 128 MB is cleared at every start.
  'shared_buffers=16MB',
]

/** "-F" turns syncing off. */
const START_PARAMS = [
  ...PGlite.defaultStartParams.filter((param) => param !== '-F'),
  ...SETTINGS.flatMap((setting) => ['-c', setting]),
]

/**
 * Opens the embedded engine in this thread, on `dataDir` (created when missing) or, without one, in memory.
 * In a folder, a commit is on the disk before it is answered.
 */
export async function embeddedDatabase(dataDir?: string): Promise<DatabaseHandle> {
  if (dataDir && !existsSync(dataDir)) await createDatabaseFolder(dataDir)
  const options = dataDir ? { fs: new SyncedFS(dataDir), startParams: START_PARAMS } : {}
  const engine = await Engine.open(options).catch((cause: unknown) => {
    const user = process.getuid?.()
    // Root may open everybody's files.
    if (!dataDir || !user || !holdsFilesOfOthers(dataDir, user)) throw cause
    throw new Error(zhCN.server.databaseOfAnotherUser(quoted(dirname(resolve(dataDir)))), { cause })
  })
  const db = withUpkeep(engineHandle(engine))
  return dataDir ? { ...db, shred: () => shred(db.query, dataDir) } : db
}

/** As after a start with `sudo`. */
function holdsFilesOfOthers(path: string, user: number): boolean {
  const status = lstatSync(path)
  if (status.uid !== user) return true
  return status.isDirectory() && readdirSync(path).some((name) => holdsFilesOfOthers(join(path, name), user))
}

/**
 * Creates the embedded engine's folder, empty or from what `Store.dump` has given, and leaves it closed.
 * The folder appears whole or not at all: a half-written one would never open again.
 */
export async function createDatabaseFolder(dataDir: string, dump?: Dump): Promise<void> {
  const draft = `${resolve(dataDir)}.tmp`
  await rm(draft, { recursive: true, force: true })
  await mkdir(draft, { recursive: true, mode: 0o700 })
  if (dump) await unpackDump(dump, draft)
  const engine = await Engine.open({ dataDir: draft })
  await engine.close()
  await syncTree(draft)
  await rename(draft, dataDir)
  syncFolder(dirname(draft))
}

/** The engine has one connection, so statements and transactions take turns. */
export function engineHandle(engine: Engine): DatabaseHandle {
  const turns = new SerialQueues()
  const inTurn = <T>(job: () => Promise<T>) => turns.run('connection', job)
  const query: Query = async <Row>(sql: string, params?: readonly SqlValue[]) => {
    const [result] = parse.parseResults(await engine.exchange(sql, params?.map(asText)), engine.parsers)
    return { rows: (result?.rows ?? []) as Row[] }
  }

  async function transaction<T>(work: (query: Query) => Promise<T>): Promise<T> {
    await query('begin')
    const result = await work(query).catch(async (error: unknown) => {
      await query('rollback')
      throw error
    })
    // So ends a transaction whose work has caught the failure of a statement.
    const rolledBack = (await engine.exchange('commit')).some((reply) => 'text' in reply && reply.text === 'ROLLBACK')
    if (rolledBack) throw new Error('The transaction was rolled back, because one of its statements failed')
    return result
  }

  let closing: Promise<void> | undefined
  return {
    query: (sql, params) => inTurn(() => query(sql, params)),
    transaction: (work) => inTurn(() => transaction(work)),
    close: () => (closing ??= inTurn(() => engine.close())),
  }
}

/** The value as the driver of an external server sends it: the statement says which type it is read as. */
function asText(value: SqlValue): string | null {
  if (value === null || value === undefined) return null
  if (value instanceof Date) return value.toISOString()
  if (typeof value !== 'object') return String(value)
  return `{${value.map((item) => `"${String(item).replace(/["\\]/g, '\\$&')}"`).join()}}`
}
