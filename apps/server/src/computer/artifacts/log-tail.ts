import { open } from 'node:fs/promises'

const TAIL_BYTES = 2 * 1024 * 1024

/** The end of a command's log, begun at a line or at least at a character. A log that isn't there is empty. */
export async function logTail(path: string): Promise<Buffer<ArrayBuffer>> {
  await using file = await open(path).catch(() => undefined)
  if (!file) return Buffer.alloc(0)
  const { size } = await file.stat()
  const length = Math.min(size, TAIL_BYTES)
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
  const tail = buffer.subarray(0, bytesRead)
  return size > TAIL_BYTES ? tail.subarray(cleanStart(tail)) : tail
}

function cleanStart(tail: Buffer): number {
  const lineBreak = tail.subarray(0, -1).indexOf('\n')
  if (lineBreak >= 0) return lineBreak + 1
  const character = tail.findIndex((byte) => (byte & 0xc0) !== 0x80)
  return character >= 0 ? character : tail.length
}
