/**
 * All local data as one ZIP file, made while the server works: the files of the data folder, then a dump in place of
 * the database's own folder, then a manifest. The key files go in too, since the secrets are nothing without them.
 */
import { randomUUID } from 'node:crypto'
import { constants, lstatSync, renameSync, rmSync } from 'node:fs'
import { lstat, open, readdir, realpath, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ServerConfig } from '../config.ts'
import type { Dump } from '../db/database.ts'
import type { Store } from '../db/store.ts'
import { syncFolder } from '../db/synced-fs.ts'
import { AppError } from '../errors.ts'
import { hasRoom } from '../util/disk-room.ts'
import { unlessMissing } from '../util/error-code.ts'
import { isWithin } from '../util/paths.ts'
import { MAX_ENTRIES, MAX_EXPORT_BYTES, tooLarge, ZipWriter } from './zip-writer.ts'

export const DATABASE_FOLDER = 'postgres'
export const DUMP_ENTRY = 'postgres.tar.gz'
export const MANIFEST_ENTRY = 'manifest.json'
/** Whatever was looked at for an extension lies there in copy, even a folder of many gigabytes. */
const LOOKED_AT = join('extensions', 'staging')

interface ExportResult {
  path: string
  bytes: number
  /** The names of the entries, in order. */
  files: string[]
}

interface DataFile {
  path: string
  size: number
  mtime: Date
}

/**
 * Writes the archive to `path`, a new ".zip" file outside the data folder (else 400, or 409 when it exists).
 * More than `limit` bytes of data fail with 413. A failure leaves no archive, and never touches another export's.
 */
export async function exportData(
  config: Pick<ServerConfig, 'dataDir'>,
  store: Pick<Store, 'dump'>,
  path: string,
  limit = MAX_EXPORT_BYTES,
): Promise<ExportResult> {
  const dataDir = await realpath(config.dataDir).catch(() => config.dataDir)
  const target = await checkedTarget(path, dataDir)

  // The dump comes first: a file is written before its record, so the walk finds every file that the dump names.
  return store.dump(async (dump) => {
    const files = await dataFiles(dataDir)
    const left = files.reduce((rest, file) => rest - file.size, limit)
    if (left < 0 || files.length + 2 > MAX_ENTRIES) throw tooLarge()

    return writeArchive(target, async (zip) => {
      for (const file of files) await addFile(zip, relative(dataDir, file.path).replaceAll(sep, '/'), file)
      const now = new Date()
      if (dump) await zip.add(DUMP_ENTRY, atMost(left, dump), now)
      await zip.add(MANIFEST_ENTRY, [manifest(now, dump !== undefined)], now)
    })
  })
}

async function* atMost(limit: number, dump: Dump): Dump {
  let left = limit
  for await (const bytes of dump) {
    left -= bytes.length
    if (left < 0) throw tooLarge()
    yield bytes
  }
}

async function checkedTarget(path: string, dataDir: string): Promise<string> {
  if (!isAbsolute(path) || !/\.zip$/i.test(path)) throw new AppError(zhCN.exportData.badPath)
  const folder = await realpath(dirname(path)).catch(() => undefined)
  if (!folder || !(await stat(folder)).isDirectory()) throw new AppError(zhCN.exportData.noFolder)
  if (isWithin(dataDir, folder)) throw new AppError(zhCN.exportData.insideData)
  const target = join(folder, basename(path))
  if (await unlessMissing(lstat(target))) throw targetExists()
  return target
}

/** The regular files, sorted by path. Links aren't followed, and what the server deletes meanwhile is left out. */
async function dataFiles(dataDir: string): Promise<DataFile[]> {
  const files: DataFile[] = []
  const folders = [dataDir]
  const leftOut = [DATABASE_FOLDER, LOOKED_AT].map((folder) => join(dataDir, folder))
  for (const folder of folders) {
    for (const name of (await unlessMissing(readdir(folder))) ?? []) {
      // The folder's lock is a ".tmp" file too. It must not even be opened: closing it would end the lock.
      const path = join(folder, name)
      if (name.endsWith('.tmp') || leftOut.includes(path)) continue
      const stats = await unlessMissing(lstat(path))
      if (stats?.isDirectory()) folders.push(path)
      else if (stats?.isFile()) files.push({ path, size: stats.size, mtime: stats.mtime })
    }
  }
  return files.sort((a, b) => (a.path < b.path ? -1 : 1))
}

/** The archive gets its own name only once it is whole: nothing would tell half of one from a backup. */
async function writeArchive(path: string, addEntries: (zip: ZipWriter) => Promise<void>): Promise<ExportResult> {
  const draft = `${path}.${randomUUID()}.tmp`
  const file = await open(draft, 'wx', 0o600)
  // A host that is told to stop doesn't wait for this.
  const discard = () => rmSync(draft, { force: true })
  process.once('exit', discard)
  try {
    const folder = dirname(path)
    const zip = new ZipWriter({
      async appendFile(bytes) {
        if (!(await hasRoom(folder))) throw new AppError(zhCN.exportData.diskFull, 507)
        await file.appendFile(bytes)
      },
    })
    await addEntries(zip)
    const bytes = await zip.finish()
    await file.sync()
    await file.close()
    publish(draft, path)
    return { path, bytes, files: zip.names }
  } finally {
    await file.close().catch(() => {})
    discard()
    process.off('exit', discard)
  }
}

/**
 * Looks and renames in one go, so that no other export comes between. A link would refuse by itself, but USB drives
 * often know none.
 */
function publish(draft: string, path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })) throw targetExists()
  renameSync(draft, path)
  try {
    // The user may pull the drive as soon as the answer is there.
    syncFolder(dirname(path))
  } catch {
    // Some network drives have no such call.
  }
}

async function addFile(zip: ZipWriter, name: string, { path, mtime }: DataFile): Promise<void> {
  const file = await unlessMissing(open(path, constants.O_RDONLY | constants.O_NOFOLLOW))
  if (file) await zip.add(name, file.createReadStream(), mtime).finally(() => file.close())
}

function manifest(createdAt: Date, hasDump: boolean): string {
  const database = hasDump ? `${DUMP_ENTRY} (PGlite data-folder dump)` : 'external (DATABASE_URL), not included'
  return JSON.stringify({ app: 'orvanel-tamsk', createdAt, database, excluded: [DATABASE_FOLDER] }, null, 2)
}

function targetExists(): AppError {
  return new AppError(zhCN.exportData.exists, 409)
}
