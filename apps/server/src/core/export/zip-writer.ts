import type { FileHandle } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { crc32, createDeflateRaw } from 'node:zlib'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import { DATA_DESCRIPTOR, DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER, type ZipEntry } from './zip-format.ts'

const GIB = 1024 ** 3
export const MAX_EXPORT_BYTES = 2 * GIB
export const MAX_ENTRIES = 0xffff
const MAX_ARCHIVE_BYTES = 0xffff_ffff

const VERSION = 20
const SIZES_FOLLOW_DATA = 0x0008
const UTF8_NAME = 0x0800
const DEFLATE = 8

type Source = AsyncIterable<Uint8Array | string> | Iterable<Uint8Array | string>

export function tooLarge(): AppError {
  return new AppError(zhCN.exportData.tooLarge(MAX_EXPORT_BYTES / GIB), 413)
}

/**
 * Streams entries into a ZIP file, one call at a time; only the central directory stays in memory.
 * Fails with 413 at the limits above. After any failure the file is no archive.
 */
export class ZipWriter {
  readonly #file: Pick<FileHandle, 'appendFile'>
  readonly #names: string[] = []
  readonly #central: Buffer[] = []
  #offset = 0

  constructor(file: Pick<FileHandle, 'appendFile'>) {
    this.#file = file
  }

  get names(): string[] {
    return [...this.#names]
  }

  async add(name: string, source: Source, time: Date): Promise<void> {
    if (this.#names.length >= MAX_ENTRIES) throw tooLarge()
    const entry: ZipEntry = { name, crc: 0, compressedSize: 0, size: 0, offset: this.#offset }
    await this.#write(Buffer.concat([u32(LOCAL_HEADER.signature), sharedFields(entry, time), Buffer.from(name)]))

    await pipeline(
      async function* () {
        for await (const chunk of source) {
          entry.size += Buffer.byteLength(chunk)
          if (entry.size > MAX_EXPORT_BYTES) throw tooLarge()
          entry.crc = crc32(chunk, entry.crc)
          yield chunk
        }
      },
      createDeflateRaw(),
      async (compressed: AsyncIterable<Buffer>) => {
        for await (const chunk of compressed) {
          entry.compressedSize += chunk.length
          await this.#write(chunk)
        }
      },
    )

    await this.#write(u32(DATA_DESCRIPTOR.signature, entry.crc, entry.compressedSize, entry.size))
    this.#central.push(directoryEntry(entry, time))
    this.#names.push(name)
  }

  /** Writes the central directory and yields the size of the archive. */
  async finish(): Promise<number> {
    const directory = Buffer.concat(this.#central)
    const count = this.#central.length
    const end = [u32(END_RECORD.signature), u16(0, 0, count, count), u32(directory.length, this.#offset), u16(0)]
    await this.#write(Buffer.concat([directory, ...end]))
    return this.#offset
  }

  async #write(bytes: Uint8Array): Promise<void> {
    if (this.#offset + bytes.length > MAX_ARCHIVE_BYTES) throw tooLarge()
    // Unlike `write`, this goes on until every byte is out.
    await this.#file.appendFile(bytes)
    this.#offset += bytes.length
  }
}

function directoryEntry(entry: ZipEntry, time: Date): Buffer {
  return Buffer.concat([
    u32(DIRECTORY_ENTRY.signature),
    u16(VERSION),
    sharedFields(entry, time),
    Buffer.alloc(10), // no comment, disk 0, no attributes
    u32(entry.offset),
    Buffer.from(entry.name),
  ])
}

/** The run of fields that a local header and a directory entry have in common. */
function sharedFields({ name, crc, compressedSize, size }: ZipEntry, time: Date): Buffer {
  return Buffer.concat([
    u16(VERSION, SIZES_FOLLOW_DATA | UTF8_NAME, DEFLATE, dosTime(time), dosDate(time)),
    u32(crc, compressedSize, size),
    u16(Buffer.byteLength(name), 0),
  ])
}

function dosTime(time: Date): number {
  return (time.getHours() << 11) | (time.getMinutes() << 5) | (time.getSeconds() >> 1)
}

/** The format knows the years 1980 to 2107; a file with a wrong clock must not stop the export. */
function dosDate(time: Date): number {
  const years = Math.min(Math.max(time.getFullYear() - 1980, 0), 127)
  return (years << 9) | ((time.getMonth() + 1) << 5) | time.getDate()
}

function u16(...values: number[]): Buffer {
  return littleEndian(2, values)
}

function u32(...values: number[]): Buffer {
  return littleEndian(4, values)
}

function littleEndian(width: number, values: number[]): Buffer {
  const bytes = Buffer.alloc(width * values.length)
  for (const [index, value] of values.entries()) bytes.writeUIntLE(value, index * width, width)
  return bytes
}
