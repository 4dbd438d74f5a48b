import { statfs } from 'node:fs/promises'

/** A few files of the embedded database's log. When the log can't be written, the database crashes. */
const SPARE_BYTES = 64 * 1024 * 1024

/** Whether the folder's disk takes so many bytes and leaves the database enough. */
export async function hasRoom(folder: string, bytes = 0): Promise<boolean> {
  const { bavail, bsize } = await statfs(folder)
  return bavail * bsize >= bytes + SPARE_BYTES
}
