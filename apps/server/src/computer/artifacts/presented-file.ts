import { constants, type Stats } from 'node:fs'
import { type FileHandle, open, realpath, stat } from 'node:fs/promises'
import { hasCode } from '#core/util/error-code.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ArtifactNotFoundError, ArtifactRefusedError } from './types.ts'

const MEBIBYTE = 1024 * 1024
const MAX_PRESENT_BYTES = 50 * MEBIBYTE

/**
 * The bytes of the file that has this real path and no other name. The path was judged before the call, and an agent's
 * command may have put something else there since: so every check is made on the file once it is open.
 */
export async function readPresentedFile(path: string): Promise<Buffer> {
  await using file = await openItself(path)
  const opened = await file.stat()
  if (!opened.isFile()) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
  if (opened.nlink > 1) throw new ArtifactRefusedError(zhCN.artifacts.linked(path))
  refuseIfTooLarge(opened.size)
  if (!(await leadsStraightTo(path, opened))) throw new ArtifactRefusedError(zhCN.artifacts.changed(path))

  const bytes = await file.readFile()
  refuseIfTooLarge(bytes.length)
  return bytes
}

async function openItself(path: string): Promise<FileHandle> {
  try {
    // A blocking open of a FIFO would wait for a writer for ever.
    return await open(path, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOFOLLOW)
  } catch (error) {
    const isOneOf = (...codes: string[]) => codes.some((code) => hasCode(error, code))
    if (isOneOf('ENOENT', 'ENOTDIR')) throw new ArtifactNotFoundError(zhCN.artifacts.missing(path))
    if (isOneOf('ELOOP')) throw new ArtifactRefusedError(zhCN.artifacts.changed(path))
    if (isOneOf('EISDIR', 'ENXIO')) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
    throw error
  }
}

async function leadsStraightTo(path: string, opened: Stats): Promise<boolean> {
  try {
    if ((await realpath(path)) !== path) return false
    const { dev, ino } = await stat(path)
    return dev === opened.dev && ino === opened.ino
  } catch {
    return false
  }
}

function refuseIfTooLarge(size: number): void {
  if (size > MAX_PRESENT_BYTES) {
    throw new ArtifactRefusedError(zhCN.artifacts.tooLarge(MAX_PRESENT_BYTES / MEBIBYTE), 413)
  }
}
