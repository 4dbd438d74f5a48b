/** The embedded engine's folder as a gzip-compressed tar archive, written and read as a stream, however large it is. */
import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { cp, readdir, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { pipeline } from 'node:stream'
import { pipeline as finished } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { hasRoom } from '../util/disk-room.ts'
import { unlessMissing } from '../util/error-code.ts'
import type { DatabaseHandle, Dump } from './database.ts'

/**
 * Has `use` read the database as it is now. That takes minutes for a large one, so it gets a copy, and everything else
 * waits only until that is made. Without room for the copy, and for a backup beside it, everything waits for `use`.
 */
export async function withDump<T>(db: DatabaseHandle, dataDir: string, use: (dump: Dump) => Promise<T>): Promise<T> {
  const copy = `${dataDir}.${randomUUID()}.tmp`
  try {
    const done = await db.transaction(async (query) => {
      await query('checkpoint')
      if (!(await hasRoom(dataDir, 2 * (await sizeOf(dataDir))))) return { result: await use(pack(dataDir)) }
      await cp(dataDir, copy, { recursive: true, mode: constants.COPYFILE_FICLONE })
      return undefined
    })
    return done ? done.result : await use(pack(copy))
  } finally {
    await rm(copy, { recursive: true, force: true })
  }
}

/** What a kill has left of such copies, and of a new database's folder. */
export async function removeCopies(dataDir: string): Promise<void> {
  const folder = dirname(dataDir)
  for (const name of (await unlessMissing(readdir(folder))) ?? []) {
    if (!name.startsWith(`${basename(dataDir)}.`) || !name.endsWith('.tmp')) continue
    await rm(join(folder, name), { recursive: true, force: true })
  }
}

/** Fails when anything in the archive can't be unpacked, or would land outside the folder. */
export async function unpackDump(dump: Dump, folder: string): Promise<void> {
  // Left to itself the library goes on without what it couldn't write, or waits for ever.
  const failure = new AbortController()
  const onwarn = (code: string, message: string) => {
    // Earlier releases wrote absolute names, which are taken for relative ones.
    if (code !== 'TAR_ENTRY_INFO') failure.abort(new Error(message))
  }
  const { extract } = await tar()
  const unpacking = finished(dump, extract({ cwd: folder, preserveOwner: false, onwarn }), { signal: failure.signal })
  await unpacking.catch((error) => {
    throw failure.signal.reason ?? error
  })
}

async function* pack(folder: string): Dump {
  const { create } = await tar()
  yield* pipeline(create({ cwd: folder, portable: true, strict: true }, await readdir(folder)), createGzip(), () => {})
}

/** Loaded at first use: the library would add a tenth of a second to every start. */
function tar() {
  return import('tar')
}

async function sizeOf(folder: string): Promise<number> {
  const names = await readdir(folder, { recursive: true })
  const sizes = await Promise.all(names.map(async (name) => (await stat(join(folder, name))).size))
  return sizes.reduce((sum, size) => sum + size, 0)
}
