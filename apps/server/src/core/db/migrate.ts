import type { DatabaseHandle, Query } from './database.ts'
import { baseTables, type Migration, migrations } from './schema.ts'

/** Any number does, as long as every release takes the same. */
const BASE_TABLES_LOCK = 4_713_001
const LONG = { long: true }

/**
 * Applies the migrations that the database lacks, each in a transaction of its own: one that fails is rolled back
 * whole and raised. Servers that share a database may do this at the same time. Data of a newer release is refused.
 */
export async function migrate(db: DatabaseHandle, known: readonly Migration[] = migrations): Promise<void> {
  await db.transaction(async (query) => {
    // `create table if not exists` fails when another server is creating the same table.
    await query('select pg_advisory_xact_lock($1)', [BASE_TABLES_LOCK])
    for (const statement of baseTables) await query(statement)
  }, LONG)
  let current = false
  while (!current) current = await db.transaction((query) => applyNext(query, known), LONG)
}

/** Tells whether there was nothing left to apply. */
async function applyNext(query: Query, known: readonly Migration[]): Promise<boolean> {
  const { rows } = await query<{ version: number }>('select version from schema_version where id = 1 for update')
  const version = rows[0]?.version ?? 0
  if (version > known.length) throw new Error('数据来自更新的版本，请使用新版墨萤打开。')
  const migration = known[version]
  if (!migration) return true
  for (const statement of migration) await query(statement)
  await query('update schema_version set version = $1 where id = 1', [version + 1])
  return false
}
