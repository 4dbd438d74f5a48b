import { lstatSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export interface FolderLock {
  /** May be called more than once. */
  release(): void
}

// A process loses its lock on a file as soon as it closes any descriptor of that file, so nothing in the server may
// read this one. The ending keeps the data export away from it.
const LOCK_FILE = 'server-lock.tmp'
const SQLITE_BUSY = 5

/** Keeps the connections from the garbage collector, which would close them and so end their locks. */
const held = new Set<DatabaseSync>()

/**
 * Takes the data folder (created when missing) for this server alone, or raises at once when another one has it.
 * Two servers on one folder would corrupt the embedded database and take over each other's running actions.
 *
 * The lock is the operating system's, taken through SQLite because Node has no call for it. It ends with the
 * process, however that ends.
 */
export function lockDataFolder(dataDir: string): FolderLock {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  // What lies there says which programs to start.
  if (isAnothers(dataDir)) {
    throw new Error(`The data folder ${dataDir} belongs to another user. Set DATA_DIR to a folder of your own.`)
  }
  const file = new DatabaseSync(join(dataDir, LOCK_FILE), { timeout: 0 })
  try {
    file.exec('pragma journal_mode = memory; begin exclusive')
  } catch (error) {
    file.close()
    if (!(error instanceof Error && 'errcode' in error && error.errcode === SQLITE_BUSY)) throw error
    throw new Error(`Another server is using the data folder ${dataDir}. Stop it, or set DATA_DIR to another folder.`)
  }
  held.add(file)
  return {
    release() {
      if (held.delete(file)) file.close()
    },
  }
}

/** Or the link to it, which could lead elsewhere in a moment. Root may use whatever folder it is given. */
function isAnothers(folder: string): boolean {
  const user = process.getuid?.()
  return !!user && [lstatSync(folder), statSync(folder)].some(({ uid }) => uid !== user && uid !== 0)
}
