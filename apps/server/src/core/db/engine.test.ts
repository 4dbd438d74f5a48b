/*
 * Drives the embedded engine into failures and checks what the caller sees and what the folder
 * still holds afterwards. The crash and folder tests open a store, break something, then open the
 * same folder again to prove that saved data survived. The last two tests look at prepared
 * statements: their names after a failure, and their plans after a table has grown.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { emptyStore, prepareDatabaseFolder } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { createStore } from './open.ts'
import type { Store } from './store.ts'
import { tidy } from './upkeep.ts'

/**
 * Each entry crashes the engine of a store that already holds the record `a`. The second one needs
 * that row: its update builds 200000 nested brackets for each record, and parsing them recurses
 * until the stack is used up.
 */
const crashes: Record<string, (store: Store) => Promise<unknown>> = {
  async 'a full disk'(store) {
    const sync = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
      throw Object.assign(new Error('No space left on device'), { code: 'ENOSPC' })
    })
    // Modules that import `fsyncSync` by name see the mock only after this call, and the real
    // function again only after the second one below.
    syncBuiltinESMExports()
    try {
      // The `await` matters: without it `finally` would put the real sync back before the commit
      // gets there.
      return await store.transaction((query) => store.within(query).put('ann', 'notes', { id: 'b' }))
    } finally {
      sync.mockRestore()
      syncBuiltinESMExports()
    }
  },
  'an overflow of its stack': (store) =>
    store.query(`update records set data = (repeat('[', 200000) || id)::jsonb returning id`),
}

test.each(Object.entries(crashes))(
  'after %s the engine neither reports success nor hangs, and the next start has what was saved',
  async (_, crash) => {
    const log = captureLog()
    const dataDir = join(temporaryFolder(), 'postgres')
    await prepareDatabaseFolder(dataDir)
    const store = await createStore({ dataDir })
    await store.put('ann', 'notes', { id: 'a' })

    const crashed = { name: 'DatabaseCrashError' }
    await expect(crash(store)).rejects.toMatchObject(crashed)
    await expect(store.put('ann', 'notes', { id: 'c' })).rejects.toMatchObject(crashed)
    await store.close()
    // One line, although two statements failed: the second is refused with the crash that was
    // kept, without another report.
    expect(log.lines()).toMatchObject([{ error: crashed.name, message: expect.stringContaining('disk') }])

    const next = await createStore({ dataDir })
    onTestFinished(() => next.close())
    // `c` was refused after the crash, so it must not turn up. `b` isn't asked about, as its
    // commit broke off at the sync.
    expect(await next.listByIds('ann', 'notes', ['a', 'c'])).toEqual([{ id: 'a' }])
  },
)

test.each([false, true])('a folder that the engine can not open is to be kept (worker: %s)', async (embeddedWorker) => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  const away = join(temporaryFolder(), 'global')
  fs.renameSync(join(dataDir, 'global'), away)
  await expect(createStore({ dataDir, embeddedWorker })).rejects.toThrow('数据文件夹请留着')

  // With the missing part back in place the folder opens, so the failed attempt has not replaced
  // or emptied it.
  fs.renameSync(away, join(dataDir, 'global'))
  const store = await createStore({ dataDir, embeddedWorker })
  await store.close()
})

test("a folder that holds another user's files, as after a start with sudo, says how to get them back", async () => {
  const dataDir = join(temporaryFolder(), 'postgres')
  await prepareDatabaseFolder(dataDir)
  // Ownership is looked at only after the engine has failed to open, so the folder has to be
  // broken first.
  fs.rmSync(join(dataDir, 'global'), { recursive: true })
  using _ = vi.spyOn(process, 'getuid').mockReturnValue(12_345)
  await expect(createStore({ dataDir })).rejects.toThrow(`sudo chown -R "$USER" '${dirname(dataDir)}'`)
})

test('a statement that fails at its first use spoils neither its own next one nor another statement', async () => {
  const { query } = await emptyStore()
  const dividing = 'select 6 / $1::integer as result'
  // This fails when it runs, after the engine has taken the statement's name, but the name isn't
  // recorded. With three texts kept, it was `s3`, and the next new text is `s3` again, so that has
  // to be closed before it is parsed.
  await expect(query(dividing, [0])).rejects.toThrow('division by zero')
  await expect(query('select $1 from nowhere', [1])).rejects.toThrow('nowhere')
  await expect(query(dividing, ['two'])).rejects.toThrow('invalid input')

  // The first round prepares both statements, the second uses them by name.
  for (let round = 0; round < 2; round++) {
    expect((await query('select 6 * $1::integer as result', [2])).rows).toEqual([{ result: 12 }])
    expect((await query(dividing, [2])).rows).toEqual([{ result: 3 }])
  }
})

test('a plan that was kept for a small table goes with the upkeep after the table has grown', async () => {
  const store = await emptyStore()
  const scans = async () => {
    // Without this the counters could lag behind the scans just made, and the comparison would
    // prove nothing.
    await store.query('select pg_stat_force_next_flush()')
    const { rows } = await store.query(`select seq_scan from pg_stat_user_tables where relname = 'records'`)
    return rows
  }
  await store.put('ann', 'notes', { id: 'first' })
  // Leaves the table as small as its one row and tells the planner so, which makes reading it
  // whole the cheapest plan. Ten uses are enough for PostgreSQL to settle on a kept plan, as it
  // plans the first five anew.
  await store.query('vacuum (full, analyze) records')
  for (let use = 0; use < 10; use++) await store.get('ann', 'notes', 'first')

  await store.query(
    `insert into records (owner, kind, id, data) select 'ann', 'notes', id::text, '{}' from generate_series(1, 5000) id`,
  )
  await tidy(store.query)
  const before = await scans()
  expect(await store.get('ann', 'notes', 'first')).toEqual({ id: 'first' })
  // An unchanged count means that the last `get` went through an index instead of reading 5001
  // rows.
  expect(await scans()).toEqual(before)
})
