/**
 * The owner's PDF documents: the bytes in `<dataDir>/files`, the description in a record. A file never changes once
 * it is in, and filling its form makes a new one.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { PdfField, PdfValues } from '@assistant/integrations/pdf'
import { TooManyPagesError } from '@assistant/integrations/pdf/error'
import { MAX_PDF_BYTES } from '@assistant/integrations/pdf/limits'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Auth } from '../access/auth.ts'
import type { ServerConfig } from '../config.ts'
import type { Kind, Store } from '../db/store.ts'
import { AppError, unlessNotFound } from '../errors.ts'
import { sha256Hex } from '../util/hash.ts'
import { createFile } from '../util/private-file.ts'
import { withLocalTimes } from '../util/time.ts'
import { fillPdf, inspectPdf } from './pdf.ts'

export interface FileRecord {
  id: string
  name: string
  mimeType: 'application/pdf'
  size: number
  pageCount: number
  fields: PdfField[]
  /** Empty as stored: a signed link lasts only minutes. */
  url: string
  createdAt: string
  /** Where the file came from, in words for the user. */
  source: string
  /** The file that this one was filled from. */
  parentId?: string
}

interface ImportOptions {
  parentId?: string
  /** Imports with one key yield one file, the first, also when they run at once. */
  key?: string
}

type FileStore = Pick<Store, 'get' | 'list' | 'insertIfAbsent'>

export const FILES: Kind<FileRecord> = 'files'
const MAX_NAME_LENGTH = 180
const MAX_LISTED = 10
const FILE_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

export class Files {
  readonly #db: FileStore
  readonly #folder: string
  readonly #auth: Pick<Auth, 'sign'>

  constructor(db: FileStore, config: Pick<ServerConfig, 'dataDir'>, auth: Pick<Auth, 'sign'>) {
    this.#db = db
    this.#folder = resolve(config.dataDir, 'files')
    this.#auth = auth
  }

  /**
   * Yields the signed record. A document that is too large (413) or refused (422) leaves nothing behind.
   * The file is written before its record, so no record is ever without one; a file that was left without its
   * record gets it from the next import with the same key.
   */
  async import(
    owner: string,
    name: string,
    bytes: Uint8Array,
    source: string,
    { parentId, key }: ImportOptions = {},
  ): Promise<FileRecord> {
    const id = key ? deterministicFileId(owner, key) : randomUUID()
    const earlier = key && (await this.#db.get(owner, FILES, id))
    if (earlier) return this.signed(owner, earlier)

    if (bytes.length > MAX_PDF_BYTES) throw new AppError(zhCN.computerErrors.pdfLimit, 413)
    const inserted = await this.#db.insertIfAbsent(owner, FILES, {
      id,
      name: sanitizeFileName(name),
      mimeType: 'application/pdf',
      ...(await this.#keep(id, bytes)),
      url: '',
      createdAt: new Date().toISOString(),
      source,
      parentId,
    })
    return this.signed(owner, inserted ?? (await this.get(owner, id)))
  }

  signed(owner: string, record: FileRecord): FileRecord {
    return { ...record, url: this.#auth.sign(owner, `/api/files/${record.id}/content`) }
  }

  /** Signed, newest first. */
  async list(owner: string): Promise<FileRecord[]> {
    const records = await this.#db.list(owner, FILES)
    return records.map((record) => this.signed(owner, record))
  }

  /** The record as stored, without a link. 404 unless the file is this owner's. */
  async get(owner: string, id: string): Promise<FileRecord> {
    const record = await this.#db.get(owner, FILES, checkedId(id))
    if (!record) throw notFound()
    return record
  }

  /** As `get`, for a model that may know only a name: the 404 lists the files, those with such a name first. */
  async find(owner: string, id: string): Promise<FileRecord> {
    const file = await unlessNotFound(this.get(owner, id))
    if (file) return file
    const records = await this.#db.list(owner, FILES)
    const isAlike = ({ name }: FileRecord) => name.toLowerCase().includes(id.trim().toLowerCase())
    const listed = [...records.filter(isAlike), ...records.filter((record) => !isAlike(record))].slice(0, MAX_LISTED)
    throw new AppError(zhCN.computerErrors.fileNotFoundAmong(withLocalTimes(listed)), 404)
  }

  /** Knows no owner: `get` tells whose the file is. An id is a UUID, so the path can't leave the folder. */
  pathFor(id: string): string {
    return join(this.#folder, `${checkedId(id)}.pdf`)
  }

  async bytes(owner: string, id: string): Promise<Buffer<ArrayBuffer>> {
    await this.get(owner, id)
    return readFile(this.pathFor(id))
  }

  /** Saves a filled copy and yields its signed record. The same values with the same `key` yield the same copy. */
  async fill(owner: string, id: string, values: PdfValues, key?: string): Promise<FileRecord> {
    const { name } = await this.get(owner, id)
    const filled = await fillPdf(await readFile(this.pathFor(id)), values)
    const { filledName, filledFrom } = zhCN.computerErrors
    const sortedValues = Object.entries(values).sort(([a], [b]) => (a < b ? -1 : 1))
    return this.import(owner, filledName(name.replace(/\.pdf$/i, '')), filled, filledFrom(name), {
      parentId: id,
      key: key && JSON.stringify(['fill', key, id, sortedValues]),
    })
  }

  /** Writes an acceptable document unless another import of this id came first, and describes what is stored. */
  async #keep(id: string, bytes: Uint8Array) {
    const description = await describe(bytes)
    const path = this.pathFor(id)
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    return (await createFile(path, bytes)) ? description : describe(await readFile(path))
  }
}

/** The last step of a path from any system, without control characters and not too long to show. */
export function sanitizeFileName(name: string): string {
  const lastStep = name.split(/[/\\]/).at(-1) ?? ''
  const characters = [...lastStep].filter((character) => character >= ' ' && character !== '\x7f')
  return characters.slice(0, MAX_NAME_LENGTH).join('') || 'document.pdf'
}

/** A version 5 UUID that follows from the owner and the key alone. */
export function deterministicFileId(owner: string, key: string): string {
  const bytes = Buffer.from(sha256Hex(JSON.stringify([owner, key])), 'hex')
  bytes[6] = (bytes.readUInt8(6) & 0x0f) | 0x50
  bytes[8] = (bytes.readUInt8(8) & 0x3f) | 0x80
  return bytes.toString('hex', 0, 16).replace(/(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

async function describe(bytes: Uint8Array) {
  try {
    return { size: bytes.length, ...(await inspectPdf(bytes)) }
  } catch (error) {
    throw error instanceof TooManyPagesError ? new AppError(zhCN.computerErrors.pdfPages, 422, 'INPUT') : error
  }
}

function checkedId(id: string): string {
  if (!FILE_ID.test(id)) throw notFound()
  return id
}

function notFound(): AppError {
  return new AppError(zhCN.computerErrors.fileNotFound, 404)
}
