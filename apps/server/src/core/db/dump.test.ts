/*
 * Checks dumps of the embedded store by a round trip through a restored folder, by the order of
 * reader and writer, and by an archive with a bad path. openStore gives the first two tests a
 * store on a real folder, with a leftover copy beside it that has to be gone when they list the
 * parent folder.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { Header } from 'tar'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import * as diskRoom from '../util/disk-room.ts'
import { unpackDump } from './dump.ts'
import { createDatabaseFolder } from './embedded.ts'
import { createStore } from './open.ts'

async function openStore() {
  const dataDir = join(temporaryFolder(), 'data', 'postgres')
  await prepareDatabaseFolder(dataDir)
  // What a kill in the middle of a dump leaves.
  await mkdir(`${dataDir}.1234.tmp/base`, { recursive: true })
  const store = await createStore({ dataDir })
  onTestFinished(() => store.close())
  return { dataDir, store }
}

it('lets the store go on while its dump is read, and leaves no copy', async () => {
  const { dataDir, store } = await openStore()
  const restoredDir = join(temporaryFolder(), 'postgres')
  await store.put('ann', 'notes', { id: 'before' })

  await store.dump(async (dump) => {
    // With room for a copy, the transaction is over before this callback runs. Were it still open,
    // this put would wait for a turn that the callback itself holds, and neither would end.
    await store.put('ann', 'notes', { id: 'after' })
    await createDatabaseFolder(restoredDir, dump)
  })

  expect(await readdir(dirname(dataDir))).toEqual(['postgres'])
  const restored = await createStore({ dataDir: restoredDir })
  onTestFinished(() => restored.close())
  expect(await restored.list('ann', 'notes')).toEqual([{ id: 'before' }])
})

it('has the store wait for the reader of its dump when the disk has no room for a copy', async () => {
  const { dataDir, store } = await openStore()
  const hasRoom = vi.spyOn(diskRoom, 'hasRoom').mockResolvedValue(false)
  onTestFinished(() => hasRoom.mockRestore())
  const order: string[] = []

  // The put stays outside this callback: without room the callback runs inside the transaction,
  // and the put has to wait for that.
  const reading = store.dump(async (dump) => {
    for await (const _ of dump ?? []);
    order.push('read', ...(await readdir(dirname(dataDir))))
  })
  await Promise.all([reading, store.put('ann', 'notes', { id: 'a' }).then(() => order.push('written'))])

  expect(order).toEqual(['read', 'postgres', 'written'])
})

it('unpacks nothing outside its folder', async () => {
  const folder = join(temporaryFolder(), 'inner')
  await mkdir(folder)
  // An empty file whose path leads one level up, as a bare header block. The 1024 zero bytes sent
  // after it end a tar archive.
  const header = new Header({ path: '../escaped', type: 'File', size: 0, mode: 0o600 })
  header.encode()

  await expect(unpackDump(Readable.from([header.block, Buffer.alloc(1024)]), folder)).rejects.toThrow("contains '..'")
  expect(existsSync(join(folder, '../escaped'))).toBe(false)
})
