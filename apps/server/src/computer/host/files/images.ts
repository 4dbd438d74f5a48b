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

export async function isImage(path: string): Promise<boolean> {
  await using file = await open(path)
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(HEAD_BYTES) })
  const head = buffer.toString('latin1', 0, bytesRead)
  if (SIGNATURES.some((signature) => head.startsWith(signature)) || CONTAINERS.test(head)) return true
  // A text may begin with "BM" too.
  const mayBeBitmap = bytesRead === HEAD_BYTES && head.startsWith('BM')
  return mayBeBitmap && buffer.readUInt32LE(6) === 0 && BMP_HEADER_SIZES.includes(buffer.readUInt32LE(14))
}
