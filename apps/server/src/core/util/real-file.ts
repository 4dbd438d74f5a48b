/**
 * For files in folders that an agent's commands can write. A path is judged before it is used, and meanwhile a folder
 * on the way may have been exchanged for a link to what is hidden from them.
 */
import { constants } from 'node:fs'
import { type FileHandle, open, readlink } from 'node:fs/promises'
import { unlessMissing } from './error-code.ts'

/** A blocking open of a FIFO would wait for a writer for ever. */
const READ = constants.O_RDONLY | constants.O_NONBLOCK
const CREATE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL

/** On a Mac, nothing is opened that a link leads to, wherever in the path it stands. Linux takes no notice of it. */
const O_NOFOLLOW_ANY = 0x20000000

/** The file that has this real path itself. Fails with "ELOOP" when a link leads there by now. */
export function openReal(path: string): Promise<FileHandle> {
  return unlessLedAway(path, open(path, READ | O_NOFOLLOW_ANY))
}

export async function readReal(path: string): Promise<string> {
  await using file = await openReal(path)
  return await file.readFile('utf8')
}

/** As `openReal`, for a new file to write. */
export function createReal(path: string, mode: number): Promise<FileHandle> {
  return unlessLedAway(path, open(path, CREATE | O_NOFOLLOW_ANY, mode))
}

/** Linux knows where an open file is. To look at the path again would tell only what is there by now. */
async function unlessLedAway(path: string, opening: Promise<FileHandle>): Promise<FileHandle> {
  const file = await opening
  const place = await unlessMissing(readlink(`/proc/self/fd/${file.fd}`))
  if (place === undefined || place === path) return file
  await file.close()
  throw Object.assign(new Error(`A link leads to ${path}`), { code: 'ELOOP' })
}
