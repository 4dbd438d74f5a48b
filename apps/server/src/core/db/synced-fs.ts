/** The embedded engine's own file system answers every `fsync` without making one. This one reaches the disk. */
import { closeSync, fsyncSync, openSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { NodeFS } from '@electric-sql/pglite/nodefs'

/** What the engine's module has beyond its declared types. A folder's stream has no descriptor. */
interface HostFileSystem {
  stream_ops: { fsync?(stream: { nfd?: number; node: unknown }): number }
  realPath(node: unknown): string
  /** Turns a failure into the error number that the engine expects. */
  tryFSOperation(operation: () => void): void
}

export class SyncedFS extends NodeFS {
  override async init(...given: Parameters<NodeFS['init']>) {
    const { emscriptenOpts } = await super.init(...given)
    const preRun = [
      ...(emscriptenOpts.preRun ?? []),
      ({ NODEFS }: { NODEFS: unknown }) => addSync(NODEFS as HostFileSystem),
    ]
    return { emscriptenOpts: { ...emscriptenOpts, preRun } }
  }
}

function addSync(host: HostFileSystem): void {
  host.stream_ops.fsync = ({ nfd, node }) => {
    host.tryFSOperation(() => (nfd === undefined ? syncFolder(host.realPath(node)) : fsyncSync(nfd)))
    return 0
  }
}

/** Puts a folder on the disk with all that it holds. */
export async function syncTree(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isDirectory()) syncFolder(path)
    else syncPath(path, 'r+')
  }
  syncFolder(folder)
}

/** Puts the names in a folder on the disk. Windows has no such call. */
export function syncFolder(folder: string): void {
  if (process.platform !== 'win32') syncPath(folder, 'r')
}

function syncPath(path: string, flags: string): void {
  const descriptor = openSync(path, flags)
  try {
    fsyncSync(descriptor)
  } finally {
    closeSync(descriptor)
  }
}
