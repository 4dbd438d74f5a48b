import { constants } from 'node:fs'
import { type FileHandle, open, readlink } from 'node:fs/promises'
import { hasCode, unlessMissing } from '#core/util/error-code.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ArtifactNotFoundError, ArtifactRefusedError } from './types.ts'

const MEBIBYTE = 1024 * 1024
const MAX_PRESENT_BYTES = 50 * MEBIBYTE

/** On a Mac, nothing is opened that a link leads to, wherever in the path it stands. Linux takes no notice of it. */
const O_NOFOLLOW_ANY = 0x20000000

/**
 * The bytes of the file that has this real path and no other name. The path was judged before the call, and an agent's
 * command may have put something else there since: so every check is made on the file once it is open.
 */
export async function readPresentedFile(path: string): Promise<Buffer> {
  await using file = await openItself(path)
  if (await wasLedAway(file, path)) throw new ArtifactRefusedError(zhCN.artifacts.changed(path))
  const opened = await file.stat()
  if (!opened.isFile()) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
  if (opened.nlink > 1) throw new ArtifactRefusedError(zhCN.artifacts.linked(path))
  refuseIfTooLarge(opened.size)
  const bytes = await file.readFile()
  refuseIfTooLarge(bytes.length)
  return bytes
}

async function openItself(path: string): Promise<FileHandle> {
  try {
    // A blocking open of a FIFO would wait for a writer for ever.
    return await open(path, constants.O_RDONLY | constants.O_NONBLOCK | O_NOFOLLOW_ANY)
  } catch (error) {
    const isOneOf = (...codes: string[]) => codes.some((code) => hasCode(error, code))
    if (isOneOf('ENOENT', 'ENOTDIR')) throw new ArtifactNotFoundError(zhCN.artifacts.missing(path))
    if (isOneOf('ELOOP')) throw new ArtifactRefusedError(zhCN.artifacts.changed(path))
    if (isOneOf('EISDIR', 'ENXIO')) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
    throw error
  }
}

/** Linux knows where an open file is. To look at the path again would tell only what is there by now. */
async function wasLedAway(file: FileHandle, path: string): Promise<boolean> {
  const place = await unlessMissing(readlink(`/proc/self/fd/${file.fd}`))
  return place !== undefined && place !== path
}

function refuseIfTooLarge(size: number): void {
  if (size > MAX_PRESENT_BYTES) {
    throw new ArtifactRefusedError(zhCN.artifacts.tooLarge(MAX_PRESENT_BYTES / MEBIBYTE), 413)
  }
}
