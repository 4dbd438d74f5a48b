/** Reads a ZIP archive that anybody may have made: only the entries that are asked for, and never without bounds. */
import { constants, inflateRawSync } from 'node:zlib'
import { DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER } from '#core/export/zip-format.ts'
import { hasCode } from '#core/util/error-code.ts'

/** A reader for each entry, by name. Every call reads the entry anew, and draws on the archive's budget. */
export type Entries = ReadonlyMap<string, () => Buffer>

interface Archive {
  files: Entries
  /** An entry that was read so far was cut short. */
  cut: boolean
}

interface Read {
  content: Buffer
  cut: boolean
  /** The bytes gone through. An entry can be made to give none for much work, and be named any number of times. */
  cost: number
}

const MAX_ENTRY_BYTES = 67_108_864
const MAX_ARCHIVE_BYTES = 268_435_456
const MAX_COMMENT_BYTES = 65_535
const STORED = 0
const DEFLATED = 8
const NOTHING = Buffer.alloc(0)

/** Fails on a malformed archive, as do its entries when they are read. */
export function unzip(bytes: Buffer, budget = MAX_ARCHIVE_BYTES): Archive {
  const files = new Map<string, () => Buffer>()
  const archive = { files, cut: false }
  let left = budget

  const end = findEndRecord(bytes)
  let at = bytes.readUInt32LE(end + 16)
  for (let count = bytes.readUInt16LE(end + 10); count > 0; count--) {
    const header = at
    if (bytes.readUInt32LE(header) !== DIRECTORY_ENTRY.signature) throw new Error('broken zip directory')
    const nameStart = header + DIRECTORY_ENTRY.length
    const nameEnd = nameStart + bytes.readUInt16LE(header + 28)
    files.set(bytes.toString('utf8', nameStart, nameEnd), () => {
      const { content, cut, cost } = readEntry(bytes, header, left)
      left -= cost
      archive.cut ||= cut
      return content
    })
    at = nameEnd + bytes.readUInt16LE(header + 30) + bytes.readUInt16LE(header + 32)
  }
  return archive
}

/** A missing entry is empty. */
export function textOf(files: Entries, name: string): string {
  return files.get(name)?.().toString() ?? ''
}

function findEndRecord(bytes: Buffer): number {
  const last = bytes.length - END_RECORD.length
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT_BYTES); at--) {
    if (bytes.readUInt32LE(at) === END_RECORD.signature) return at
  }
  throw new Error('not a zip archive')
}

function readEntry(bytes: Buffer, header: number, budget: number): Read {
  const local = bytes.readUInt32LE(header + 42)
  if (bytes.readUInt32LE(local) !== LOCAL_HEADER.signature) throw new Error('broken zip entry')
  const start = local + LOCAL_HEADER.length + bytes.readUInt16LE(local + 26) + bytes.readUInt16LE(local + 28)
  const data = bytes.subarray(start, start + bytes.readUInt32LE(header + 20))
  const method = bytes.readUInt16LE(header + 10)
  if (method !== STORED && method !== DEFLATED) throw new Error(`unsupported zip method ${method}`)
  if (budget <= 0) return { content: NOTHING, cut: data.length > 0, cost: 0 }
  if (method === STORED) return { content: data, cut: false, cost: data.length }
  const cap = Math.min(MAX_ENTRY_BYTES, budget)
  const { content, cut } = inflateCapped(data, cap)
  return { content, cut, cost: cut ? cap : Math.max(content.length, data.length) }
}

/** Data that is too large once inflated gives a beginning that fits. */
function inflateCapped(data: Buffer, cap: number): Omit<Read, 'cost'> {
  for (let length = data.length; ; length >>= 1) {
    const cut = length < data.length
    if (cut && length === 0) return { content: NOTHING, cut }
    const finishFlush = cut ? constants.Z_SYNC_FLUSH : constants.Z_FINISH
    try {
      return { content: inflateRawSync(data.subarray(0, length), { maxOutputLength: cap, finishFlush }), cut }
    } catch (error) {
      if (!hasCode(error, 'ERR_BUFFER_TOO_LARGE')) throw error
    }
  }
}
