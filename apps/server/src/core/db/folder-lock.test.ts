/*
 * Checks that a data folder has one server at a time, and that killing this server frees the
 * folder without losing saved records. Real child processes play the other server, because a lock
 * that belongs to a process can't be proved from within that process alone. Each test gets a fresh
 * folder.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { hasPostgres, newPostgresDatabase, prepareDatabaseFolder } from '../../../test/database.ts'
import { lockDataFolder } from './folder-lock.ts'
import { createStore, type StoreOptions } from './open.ts'

const WRITER = join(import.meta.dirname, '../../../test/store-writer.ts')

let folder: string
beforeEach(() => {
  folder = temporaryFolder()
})

function startWriter(options: StoreOptions) {
  const writer = spawn(process.execPath, [WRITER, folder, JSON.stringify(options)])
  onTestFinished(() => void writer.kill('SIGKILL'))
  return writer
}

it('keeps everybody else out until it is released, also after a refused attempt of its own process', async () => {
  const lock = lockDataFolder(folder)
  expect(() => lockDataFolder(folder)).toThrow(`Another server is using the data folder ${folder}`)

  // The refused attempt above has closed its own connection to the lock file. Had that ended this
  // process's lock, the child would now get in.
  const second = startWriter({})
  const [printed, [exitCode]] = await Promise.all([second.stderr.toArray(), once(second, 'exit')])
  expect(printed.join('')).toContain(`Another server is using the data folder ${folder}`)
  expect(exitCode).toBe(1)

  lock.release()
  // The second call finds the connection already taken out of the held set and does nothing.
  lock.release()
  lockDataFolder(folder).release()
})

it("leaves another user's folder alone, unless it runs as root", () => {
  // A folder owned by root is accepted for everybody, so a run as root has to give it to some
  // other user for the refusal below to happen.
  if (process.getuid?.() === 0) chownSync(folder, 1234, 1234)
  const { uid: owner } = statSync(folder)
  const getuid = vi.spyOn(process, 'getuid')
  onTestFinished(() => getuid.mockRestore())
  // The owner passes because the ids match, and 0 because root is never refused. With owner 1234,
  // the 1235 below is.
  for (const user of [owner, 0]) {
    getuid.mockReturnValue(user)
    lockDataFolder(folder).release()
  }
  getuid.mockReturnValue(owner + 1)
  expect(() => lockDataFolder(folder)).toThrow(`The data folder ${folder} belongs to another user`)
})

describe('kill -9 of a writing server frees the folder at once and loses nothing that was saved', () => {
  async function killAndRestart(options: StoreOptions) {
    const writer = startWriter(options)
    // Waits for the exit from the start, so that the event can't pass unseen while the output is
    // read.
    const exited = once(writer, 'exit')
    const saved: string[] = []
    for await (const id of createInterface(writer.stdout)) {
      // `push` answers the new length, so the kill comes once, at the 100th id. Ids that were
      // still in the pipe are collected after it, and they count as saved too.
      if (saved.push(id) !== 100) continue
      expect(() => lockDataFolder(folder)).toThrow('Another server')
      writer.kill('SIGKILL')
    }
    expect(await exited).toEqual([null, 'SIGKILL'])

    // Taken without a retry: the lock must have gone with the process.
    const lock = lockDataFolder(folder)
    const store = await createStore(options)
    const found = await store.listByIds('me', 'notes', saved)
    await store.close()
    lock.release()
    expect(found).toHaveLength(saved.length)
  }

  it('on a new folder of the embedded engine', () => killAndRestart({ dataDir: join(folder, 'postgres') }))

  it('on the embedded engine in a worker thread', async () => {
    const dataDir = join(folder, 'postgres')
    await prepareDatabaseFolder(dataDir)
    await killAndRestart({ dataDir, embeddedWorker: true })
  })

  // The folder lock is checked here too, though the records are in the server's database.
  it.skipIf(!hasPostgres)('on a PostgreSQL server', async () =>
    killAndRestart({ databaseUrl: await newPostgresDatabase() }),
  )
})
