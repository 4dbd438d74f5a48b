/*
 * Runs real embedded databases in temporary folders, and judges upkeep by what it leaves behind:
 * sizes of tables and log, query plans, vacuum counts and the raw bytes of files. Most tests call
 * `tidy` themselves, while the first lets the store's own timer do it. The folder is prepared
 * before a store opens on it, and where a test opens a second store, the first is closed before,
 * so that the second begins as a new session.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import disk from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import { createStore } from './open.ts'
import type { Store } from './store.ts'
import { tidy, UPKEEP_INTERVAL_MS } from './upkeep.ts'

test('the embedded engine comes to use the room of deleted rows again, and to find a record by its key', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  // Faked before the store opens, since its upkeep interval is set then. Timers of other kinds
  // stay real, so whatever waits on them still goes on.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())

  const before = await createStore({ dataDir })
  await addNotes(before, 1, 2000)
  await before.query('delete from records where id::integer > 1000')
  // Taken before the vacuum, with the 1000 deleted rows still in the file. The 900 rows added
  // later have to fit into that.
  const size = await sizeOfRecords(before)
  // Starts a single round of upkeep without waiting for it. The `close` that follows waits,
  // because it is chained to the running `tidy`.
  vi.advanceTimersByTime(UPKEEP_INTERVAL_MS)
  await before.close()

  const after = await createStore({ dataDir })
  onTestFinished(() => after.close())
  await addNotes(after, 1001, 1900)
  expect(await sizeOfRecords(after)).toBeLessThanOrEqual(size)
  // The name of the primary key's index in the plan shows that the planner no longer takes the
  // table for empty and reads all of it.
  const plan = await after.query(`explain select data from records where owner = 'ann' and kind = 'notes' and id = '7'`)
  expect(JSON.stringify(plan.rows)).toContain('records_pkey')
})

test('a table that changes a little in each session is looked after too', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const before = await createStore({ dataDir })
  // Random bytes hardly compress, so each version really takes its 133,336 characters. They are
  // stored outside the row, in the part of the table that `sizeOfRecords` adds through
  // `reltoastrelid`.
  const rewriteLongRow = (store: Store) =>
    store.put('ann', 'notes', { id: 'long', text: randomBytes(100_000).toString('base64') })
  // Twenty changes stay below `MIN_CHANGED_ROWS`. Only the condition that the table has no vacuum
  // yet in the new session makes `tidy` take it.
  for (let change = 0; change < 20; change++) await rewriteLongRow(before)
  await before.close()

  const after = await createStore({ dataDir })
  onTestFinished(() => after.close())
  const size = await sizeOfRecords(after)
  await tidy(after.query)
  // Ten more versions beside about twenty dead ones would add about half to the size if their room
  // weren't used again, far beyond the tenth allowed.
  for (let change = 0; change < 10; change++) await rewriteLongRow(after)
  expect(await sizeOfRecords(after)).toBeLessThan(size * 1.1)
})

test('a large table is left alone until a hundredth of it has changed', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const store = await createStore({ dataDir })
  onTestFinished(() => store.close())
  // Counts the vacuums of `records` so far, after adding rows and tidying once. The three calls
  // depend on each other and must run in this order.
  const vacuumsAfter = async (first: number, last: number) => {
    await addNotes(store, first, last)
    await tidy(store.query)
    const { rows } = await store.query(`select vacuum_count from pg_stat_user_tables where relname = 'records'`)
    return rows[0]?.vacuum_count
  }
  // The first round vacuums because the table never was. Then 60 new rows stay below the limit of
  // 50 + 5060 / 100 = 100, and aren't forgotten: with the next 60 they make 120, above 101.
  expect([await vacuumsAfter(1, 5000), await vacuumsAfter(5001, 5060), await vacuumsAfter(5061, 5120)]).toEqual([
    1, 1, 2,
  ])
})

test('what the planner knows of the tables takes no more room with each upkeep', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const store = await createStore({ dataDir })
  onTestFinished(() => store.close())
  await addNotes(store, 1, 1000)
  const sizeAfter = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      // The round's number goes into the hash, so the rows hold new values each time and `analyze`
      // has new samples to store.
      await store.query(`update records set data = to_jsonb(repeat(md5(id || $1), 20))`, [String(round)])
      await tidy(store.query)
    }
    return (await store.query(`select pg_total_relation_size('pg_statistic') as bytes`)).rows[0]?.bytes
  }
  // The second call goes on in the same database, so this compares the size after 10 rounds with
  // that after 30.
  expect(await sizeAfter(10)).toBe(await sizeAfter(20))
})

test('the write-ahead log gives its room back', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const store = await createStore({ dataDir })
  onTestFinished(() => store.close())
  const megabytes = async () => {
    const { rows } = await store.query<{ size: number }>(
      'select (sum(size) / 1e6)::integer as size from pg_ls_waldir()',
    )
    return rows[0]?.size
  }

  // Writes 120 messages of a million bytes into the log and into no table, so only the log grows,
  // by at least 120 MB.
  await store.query(`select pg_logical_emit_message(true, 'filler', repeat('x', 1000000)) from generate_series(1, 120)`)
  expect(await megabytes()).toBeGreaterThan(120)
  await tidy(store.query)
  expect(await megabytes()).toBeLessThan(90)
})

test.each([false, true])(
  'what a row used to hold is shredded, also in the planner’s samples, in log files that wait for reuse and in what a kill has left (worker: %s)',
  async (embeddedWorker) => {
    const dataDir = join(temporaryFolder(), 'postgres')
    await prepareDatabaseFolder(dataDir)
    const store = await createStore({ dataDir, embeddedWorker })
    onTestFinished(() => store.close())
    const old = 'what-the-row-used-to-hold'
    // Searches the raw bytes of every file, because a query would no longer show a replaced value
    // that is still on the disk.
    const holding = () =>
      readdirSync(dataDir, { recursive: true, withFileTypes: true }).filter(
        (entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes(old),
      )
    // Each round ends by switching to a new log file, which spreads the old name over several of
    // them.
    for (let round = 0; round < 3; round++) {
      await store.query(`insert into threads (id, owner, name) values ($1, 'ann', $2)`, [`t${round}`, old])
      await store.query('select pg_switch_wal()')
    }
    // Copies the name into the planner's samples. The checkpoint then brings the pages to the disk
    // before the update replaces the rows.
    await store.query('analyze threads')
    await store.query('checkpoint')
    await store.query(`update threads set name = 'new'`)
    // Proves that the old name can be found at all; otherwise the empty result after shredding
    // would mean nothing.
    expect(holding()).not.toEqual([])
    const { rows } = await store.query<{ path: string }>(`select pg_relation_filepath('threads') as path`)
    // Imitates what a killed rewrite leaves. A path such as `base/5/16400` becomes
    // `base/5/16400000`, a numeric name that belongs to no table.
    for (const { path } of rows) writeFileSync(join(dataDir, `${path}000`), old)

    await store.shred()
    expect(holding()).toEqual([])
    expect((await store.query(`select from threads where name = 'new'`)).rows).toHaveLength(3)
  },
)

test('no shredding begins on a disk that it could fill', async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const store = await createStore({ dataDir })
  // Leaves 1000 blocks of 4096 bytes, about 4 MB, which is less than twice the size of the
  // database.
  const nearlyFull = { ...(await disk.statfs(dataDir)), bavail: 1000, bsize: 4096 }
  const statfs = vi.spyOn(disk, 'statfs').mockResolvedValue(nearlyFull)
  syncBuiltinESMExports()
  onTestFinished(() => {
    statfs.mockRestore()
    syncBuiltinESMExports()
    return store.close()
  })
  // A full vacuum gives a table a new file number, so an unchanged one shows that the refusal came
  // before any rewrite.
  const fileOfRecords = async () => (await store.query(`select pg_relation_filenode('records')`)).rows

  const before = await fileOfRecords()
  await expect(store.shred()).rejects.toThrow('free disk')
  expect(await fileOfRecords()).toEqual(before)
})

/**
 * Adds the rows in one statement, with both ends included: 5001 to 5060 makes 60 rows.
 */
function addNotes(store: Store, first: number, last: number) {
  return store.query(
    `insert into records (owner, kind, id, data)
     select 'ann', 'notes', id::text, '{}' from generate_series($1::integer, $2::integer) id`,
    [first, last],
  )
}

async function sizeOfRecords(store: Store): Promise<number> {
  const { rows } = await store.query<{ bytes: number }>(
    `select pg_relation_size(oid) + pg_relation_size(reltoastrelid) as bytes from pg_class where relname = 'records'`,
  )
  // `NaN` fails every comparison of size, so a missing table can't pass for a small one.
  return rows[0]?.bytes ?? Number.NaN
}
