import type { FileHandle } from 'node:fs/promises'
import { hasCode } from '#core/util/error-code.ts'
import { openReal } from '#core/util/real-file.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ArtifactNotFoundError, ArtifactRefusedError } from './types.ts'

const MEBIBYTE = 1024 * 1024
const MAX_PRESENT_BYTES = 50 * MEBIBYTE

/**
 * The bytes of the file that has this real path and no other name. The path was judged before the call, and an agent's
 * command may have put something else there since: so every check is made on the file once it is open.
 */
export async function readPresentedFile(path: string): Promise<Buffer> {
  await using file = await opened(path)
  const status = await file.stat()
  if (!status.isFile()) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
  if (status.nlink > 1) throw new ArtifactRefusedError(zhCN.artifacts.linked(path))
  refuseIfTooLarge(status.size)
  const bytes = await file.readFile()
  refuseIfTooLarge(bytes.length)
  return bytes
}

async function opened(path: string): Promise<FileHandle> {
  try {
    return await openReal(path)
  } catch (error) {
    const isOneOf = (...codes: string[]) => codes.some((code) => hasCode(error, code))
    if (isOneOf('ENOENT', 'ENOTDIR')) throw new ArtifactNotFoundError(zhCN.artifacts.missing(path))
    if (isOneOf('ELOOP')) throw new ArtifactRefusedError(zhCN.artifacts.changed(path))
    if (isOneOf('EISDIR', 'ENXIO')) throw new ArtifactRefusedError(zhCN.artifacts.notAFile(path))
    throw error
  }
}

function refuseIfTooLarge(size: number): void {
  if (size > MAX_PRESENT_BYTES) {
    throw new ArtifactRefusedError(zhCN.artifacts.tooLarge(MAX_PRESENT_BYTES / MEBIBYTE), 413)
  }
}
