import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { createDatabaseFolder } from '../db/embedded.ts'
import { hasRoom } from '../util/disk-room.ts'
import { isWithin } from '../util/paths.ts'
import { DATABASE_FOLDER, DUMP_ENTRY, MANIFEST_ENTRY } from './export-data.ts'
import { readDirectory, readEntry } from './zip-reader.ts'

/**
 * Unpacks an archive of `exportData` into a new or empty folder, which a server can then take as its data folder.
 * `files` counts the archive's entries. When the archive is foreign or damaged, this fails and the folder is left
 * empty, so that half a backup is never taken for a whole one.
 */
export async function importData(archive: string, directory: string): Promise<{ directory: string; files: number }> {
  await mkdir(directory, { recursive: true, mode: 0o700 })
  if ((await readdir(directory)).length > 0) throw new Error('恢复目录必须为空。')

  const entries = await readDirectory(archive)
  // The export's own entries come last. Earlier ones of these names were ordinary files of the data folder.
  const manifest = entries.findLast(({ name }) => name === MANIFEST_ENTRY)
  const dump = entries.findLast(({ name }) => name === DUMP_ENTRY)
  try {
    for (const entry of entries) {
      const bytes = whileRoom(directory, readEntry(archive, entry))
      if (entry === dump) await createDatabaseFolder(join(directory, DATABASE_FOLDER), bytes)
      else if (entry !== manifest) await restoreFile(resolve(directory), entry.name, bytes)
    }
  } catch (error) {
    for (const name of await readdir(directory)) await rm(join(directory, name), { recursive: true, force: true })
    throw error
  }
  return { directory, files: entries.length }
}

/** A server may be at work on the same disk, and a full one crashes its database. */
async function* whileRoom(folder: string, bytes: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  for await (const chunk of bytes) {
    if (!(await hasRoom(folder))) throw new Error('磁盘快满了，恢复已停下。请先腾出空间，再重新恢复。')
    yield chunk
  }
}

async function restoreFile(directory: string, name: string, bytes: AsyncIterable<Buffer>): Promise<void> {
  const path = resolve(directory, name)
  if (path === directory || !isWithin(directory, path)) throw new Error('备份中的文件路径不正确。')
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await writeFile(path, bytes, { flag: 'wx', mode: 0o600 })
}
