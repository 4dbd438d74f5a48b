/**
 * What a PostgreSQL server does in the background, and the embedded engine never does. Without it the room of replaced
 * rows is lost for good (the drafts of every turn), and the planner, which takes all tables for empty, finds a record by
 * its id by reading all of its kind. And without checkpoints the write-ahead log grows without end, and a start after a
 * kill replays all of it.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { backgroundFailure } from '../log/index.ts'
import { hasRoom } from '../util/disk-room.ts'
import type { DatabaseHandle, Query } from './database.ts'

export const UPKEEP_INTERVAL_MS = 5 * 60_000
const MIN_CHANGED_ROWS = 50

/** The same database, tidied now and then until it is closed. A failure is only logged. */
export function withUpkeep(db: DatabaseHandle): DatabaseHandle {
  let tidying = Promise.resolve()
  const timer = setInterval(() => {
    tidying = tidy(db.query).catch((error) => backgroundFailure('database upkeep', error))
  }, UPKEEP_INTERVAL_MS).unref()

  let closing: Promise<void> | undefined
  return {
    ...db,
    close() {
      clearInterval(timer)
      closing ??= tidying.then(db.close)
      return closing
    },
  }
}

/**
 * Vacuums the tables that have changed much for their size, since that holds up everything else for as long as they are
 * large. The first time it takes all: a start forgets what had changed.
 */
export async function tidy(query: Query): Promise<void> {
  await query('select pg_stat_force_next_flush()')
  const { rows } = await query<{ name: string }>(
    `select relid::regclass::text as name from pg_stat_user_tables
     where n_mod_since_analyze >= $1 + n_live_tup / 100 or last_vacuum is null`,
    [MIN_CHANGED_ROWS],
  )
  for (const { name } of rows) await query(`vacuum (analyze) ${name}`)
  // What the planner knows is replaced each time, and is no user's table.
  await query('vacuum pg_statistic')
  await query('checkpoint')
}

/**
 * A replaced value lives on in its row's old version, in the planner's samples and in the write-ahead log, and so in
 * every dump. This writes all three anew, which takes as long as the database is large.
 */
export async function shred(query: Query, dataDir: string): Promise<void> {
  await removeAbandonedCopies(query, dataDir)
  await requireRoomForCopy(query, dataDir)
  const tables = await query<{ name: string }>('select relid::regclass::text as name from pg_stat_user_tables')
  for (const { name } of tables.rows) await query(`vacuum (full, analyze) ${name}`)
  await query('vacuum full pg_statistic')

  // Old files of the log wait under new names to be used again. Those are passed too, and none is kept this time.
  const logFiles = `select name from pg_ls_waldir() where name ~ '^[0-9A-F]{24}$'`
  await query('set wal_recycle = off')
  try {
    const old = (await query<{ name: string }>(logFiles)).rows.map(({ name }) => name)
    do {
      await query('select pg_switch_wal()')
      await query('checkpoint')
    } while ((await query(`${logFiles} and name = any($1::text[])`, [old])).rows.length > 0)
  } finally {
    await query('reset wal_recycle')
  }
}

/** A kill in the middle of a rewrite leaves files that belong to no table, and the engine never removes them. */
async function removeAbandonedCopies(query: Query, dataDir: string): Promise<void> {
  const { rows } = await query<{ path: string }>(
    `select concat('base/', oid, '/', name) as path from pg_database, pg_ls_dir('base/' || oid) name
     where datname = current_database()
       and name ~ '^[0-9]' and pg_filenode_relation(0, substring(name from '^[0-9]+')::oid) is null`,
  )
  // After this the engine has nothing more to write to them.
  await query('checkpoint')
  for (const { path } of rows) await rm(join(dataDir, path), { force: true })
}

/** The copy is written twice, once into the log. An engine whose log fills the disk crashes, and won't start again. */
async function requireRoomForCopy(query: Query, dataDir: string): Promise<void> {
  const { rows } = await query<{ bytes: number }>('select pg_database_size(current_database()) as bytes')
  const needed = 2 * (rows[0]?.bytes ?? 0)
  if (await hasRoom(dataDir, needed)) return
  throw new Error(`Writing the database anew takes more than ${Math.ceil(needed / 1e6)} MB of free disk`)
}
