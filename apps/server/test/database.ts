import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import pg from 'pg'
import { inject } from 'vitest'
import type { DatabaseHandle } from '#core/db/database.ts'
import { createDatabaseFolder, engineHandle } from '#core/db/embedded.ts'
import { Engine } from '#core/db/engine.ts'
import { Store } from '#core/db/store.ts'

let engine: Promise<Engine> | undefined

/**
 * A new store, without a record redactor, over the test process's one embedded engine, emptied. Stores from earlier
 * calls see the same data. Closing it does nothing.
 */
export async function emptyStore(): Promise<Store> {
  return new Store(await emptyDatabase())
}

export async function emptyDatabase(): Promise<DatabaseHandle> {
  engine ??= readFile(inject('databaseDump')).then((dump) => Engine.open({ loadDataDir: new Blob([dump]) }))
  const db = engineHandle(await engine)
  await deleteAllRows(db)
  return { ...db, close: async () => {} }
}

/** Puts a migrated, empty database at `dataDir`, in a fraction of the time that the engine needs for a new one. */
export async function prepareDatabaseFolder(dataDir: string): Promise<void> {
  await createDatabaseFolder(dataDir, createReadStream(inject('databaseDump')))
}

/** Whether `PGHOST` and its siblings name a throw-away PostgreSQL server, as under `pg_virtualenv`. */
export const hasPostgres = Boolean(process.env.PGHOST)

/** The URL of a new database without tables on that server. It goes when the server goes. */
export async function newPostgresDatabase(): Promise<string> {
  const name = `test_${randomUUID().replaceAll('-', '')}`
  const admin = new pg.Client()
  await admin.connect()
  await admin.query(`create database ${name}`).finally(() => admin.end())
  return `postgresql:///${name}`
}

export async function deleteAllRows(db: Pick<DatabaseHandle, 'query'>): Promise<void> {
  await db.query(`do $$ declare name text; begin
    for name in select tablename from pg_tables where schemaname = 'public' and tablename <> 'schema_version' loop
      execute format('delete from %I', name);
    end loop;
  end $$`)
}
