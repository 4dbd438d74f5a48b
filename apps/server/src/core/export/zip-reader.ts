/** Reads what `ZipWriter` wrote, an entry at a time, and believes nothing that it can check. */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { crc32, createInflateRaw } from 'node:zlib'
import { DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER, type ZipEntry } from './zip-format.ts'

const NOT_A_BACKUP = '这不是墨萤导出的备份。'
const DAMAGED = '备份文件已损坏，不能恢复。'

/**
 * Works from the back: the end record is looked for exactly 22 bytes before the end of the file,
 * which holds because the writer puts no archive comment after it. That record gives the offset
 * and length of the directory.
 */
export async function readDirectory(archive: string): Promise<ZipEntry[]> {
  const endOffset = (await stat(archive)).size - END_RECORD.length
  const end = endOffset < 0 ? undefined : await readRange(archive, endOffset, END_RECORD.length)
  if (end?.readUInt32LE(0) !== END_RECORD.signature) throw new Error(NOT_A_BACKUP)

  const entries: ZipEntry[] = []
  let rest = await readRange(archive, end.readUInt32LE(16), end.readUInt32LE(12))
  while (rest.length >= DIRECTORY_ENTRY.length && rest.readUInt32LE(0) === DIRECTORY_ENTRY.signature) {
    const nameEnd = DIRECTORY_ENTRY.length + rest.readUInt16LE(28)
    entries.push({
      name: rest.toString('utf8', DIRECTORY_ENTRY.length, nameEnd),
      crc: rest.readUInt32LE(16),
      compressedSize: rest.readUInt32LE(20),
      size: rest.readUInt32LE(24),
      offset: rest.readUInt32LE(42),
    })
    const extraAndComment = rest.readUInt16LE(30) + rest.readUInt16LE(32)
    rest = rest.subarray(nameEnd + extraAndComment)
  }
  // The loop stops quietly at the first bytes that are no entry, so only this count reveals a
  // directory that breaks off early.
  if (entries.length !== end.readUInt16LE(10)) throw new Error(DAMAGED)
  return entries
}

/** Streams the entry's bytes, and fails at their end unless they are the ones that went in. */
export async function* readEntry(archive: string, entry: ZipEntry): AsyncGenerator<Buffer> {
  const header = await readRange(archive, entry.offset, LOCAL_HEADER.length)
  const nameOffset = entry.offset + LOCAL_HEADER.length
  const nameLength = header.readUInt16LE(26)
  // No checksum covers a name, but it is written twice.
  const name = await readRange(archive, nameOffset, nameLength)
  if (name.toString() !== entry.name) throw new Error(DAMAGED)

  // The extra length is taken from the local header, since the directory keeps its own.
  const start = nameOffset + nameLength + header.readUInt16LE(28)
  let size = 0
  let crc = 0
  try {
    // `end` is inclusive: 20 bytes from 100 end at 119.
    const compressed = createReadStream(archive, { start, end: start + entry.compressedSize - 1 })
    for await (const bytes of pipeline(compressed, createInflateRaw(), () => {})) {
      size += bytes.length
      crc = crc32(bytes, crc)
      // Stops inflating once there is more than the directory promised. The surplus chunk isn't
      // yielded, and the size check below then throws.
      if (size > entry.size) break
      yield bytes
    }
  } catch (cause) {
    throw new Error(DAMAGED, { cause })
  }
  // Earlier chunks are already with the caller by now, so they count as verified only once the
  // generator has finished without throwing.
  if (size !== entry.size || crc !== entry.crc) throw new Error(DAMAGED)
}

async function readRange(archive: string, start: number, length: number): Promise<Buffer> {
  // An empty range has no inclusive end, as it would lie before the start.
  if (length === 0) return Buffer.alloc(0)
  const bytes = await buffer(createReadStream(archive, { start, end: start + length - 1 }))
  // A stream that meets the end of the file just ends, without an error.
  if (bytes.length < length) throw new Error(DAMAGED)
  return bytes
}
