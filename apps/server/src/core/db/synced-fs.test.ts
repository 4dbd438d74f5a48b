/*
 * Counts the calls of `fsyncSync` while a database folder is made and while a store writes, reads
 * and checkpoints. The spy replaces the function on the module's default export, so the code under
 * test, which imports it by name, needs the exports synced again.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import { createStore } from './open.ts'

test('a new database and every commit reach the disk, and a read asks nothing of it', async () => {
  const sync = vi.spyOn(fs, 'fsyncSync')
  // Without this the named import would go on calling the real function, and no count would rise
  // above 0.
  syncBuiltinESMExports()
  onTestFinished(() => {
    sync.mockRestore()
    syncBuiltinESMExports()
  })
  const syncsOf = async (work: () => Promise<unknown>) => {
    sync.mockClear()
    await work()
    return sync.mock.calls.length
  }

  const dataDir = join(temporaryFolder(), 'postgres')
  const ofCreation = await syncsOf(() => prepareDatabaseFolder(dataDir))
  // The folder itself comes on top of its entries: 10 entries need at least 11 syncs.
  expect(ofCreation).toBeGreaterThan(fs.readdirSync(dataDir, { recursive: true }).length)

  const store = await createStore({ dataDir })
  onTestFinished(() => store.close())
  expect(await syncsOf(() => store.put('ann', 'notes', { id: 'a' }))).toBeGreaterThan(0)
  expect(await syncsOf(() => store.get('ann', 'notes', 'a'))).toBe(0)
  // A checkpoint also syncs folders, and fails when it can't.
  expect(await syncsOf(() => store.query('checkpoint'))).toBeGreaterThan(1)
})
