/** Pictures are known by their first bytes, whatever they are called. */
import { open } from 'node:fs/promises'
import type { Picture } from '../../service/file-request.ts'

export interface ImageScaler {
  /** The picture in a format that models take, its longer side at most `longest` pixels. The file stays as it is. */
  fit(path: string, longest: number): Promise<Picture & { bytes: Buffer }>
}

const HEAD_BYTES = 18
const SIGNATURES = ['\xff\xd8\xff', '\x89PNG', 'GIF8', 'II*\0', 'MM\0*']
const CONTAINERS = /^(RIFF.{4}WEBP|.{4}ftyp(heic|heix|hevc|mif1|msf1|avif))/s
const BMP_HEADER_SIZES = [12, 40, 52, 56, 64, 108, 124]

/** As many of the file's first bytes as tell what it is. */
export async function headOf(path: string): Promise<Buffer> {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(HEAD_BYTES) })
  return buffer.subarray(0, bytesRead)
}

export function isImage(head: Buffer): boolean {
  const text = head.toString('latin1')
  if (SIGNATURES.some((signature) => text.startsWith(signature)) || CONTAINERS.test(text)) return true
  // A text may begin with "BM" too.
  const mayBeBitmap = head.length === HEAD_BYTES && text.startsWith('BM')
  return mayBeBitmap && head.readUInt32LE(6) === 0 && BMP_HEADER_SIZES.includes(head.readUInt32LE(14))
}
