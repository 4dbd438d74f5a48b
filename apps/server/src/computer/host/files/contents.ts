/** What is in the files of the user's own computer: reading, writing and editing. */
import { randomUUID } from 'node:crypto'
import { open, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { encodingOf } from '#core/util/encoding.ts'
import { quoted } from '#core/util/shell.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { officeKind } from '../../office/kind.ts'
import { isPdf, MAX_PDF_BYTES, MAX_TEXT_BYTES } from '../../service/file-limits.ts'
import type { FileContent, FileRequest } from '../../service/file-request.ts'
import { checkAccess, checkEntry, HostPathError, statusOf } from '../paths.ts'
import { notAutorun } from './autorun.ts'
import { existing, type HostFiles, mustBeNew, mustHaveFolder } from './guards.ts'
import { headOf, type ImageScaler, isImage } from './images.ts'

const MAX_IMAGE_BYTES = 31_457_280
const MAX_IMAGE_SIDE = 1024
const MAX_OFFICE_BYTES = 52_428_800
const MAX_OFFICE_TEXT = 65_536
const NEW_FILE_MODE = 0o644
const texts = zhCN.computerHost

/** Answers a picture, the text of an office document, or any other text. */
export async function read({ path: shown }: FileRequest, { access, images }: HostFiles): Promise<FileContent> {
  const path = await checkAccess(shown, access)
  const size = await sizeOfFile(path, shown)
  const head = await headOf(path)
  if (isImage(head)) return readImage(path, shown, size, images)
  if (isPdf(head)) throw new HostPathError(texts.pdfAsText(quoted(path)))

  const kind = officeKind(path)
  checkSize(size, kind ? MAX_OFFICE_BYTES : MAX_TEXT_BYTES)
  const bytes = await readFile(path)
  if (!kind) {
    const encoding = encodingOf(bytes)
    if (!encoding) throw new HostPathError(texts.notText(shown))
    const text = new TextDecoder(encoding).decode(bytes)
    return encoding === 'utf-8' ? { path, text } : { path, message: texts.otherEncoding(shown, encoding), text }
  }
  // Loaded only here: the first call waits until all that the process loads is there.
  const { readOfficeText } = await import('../../office/read.ts')
  try {
    const { text, cut, tracked, notes: remarks } = await readOfficeText(kind, bytes, MAX_OFFICE_TEXT)
    const notes = [
      ...((await isOpen(path)) ? [texts.officeOpen] : []),
      ...(tracked ? [texts.officeTracked(shown, quoted(path))] : []),
      ...remarks,
      ...(cut ? [texts.officeCut(shown, MAX_OFFICE_TEXT)] : []),
    ]
    return { path, ...(cut && { truncated: true }), ...(notes.length > 0 && { message: notes.join('\n') }), text }
  } catch {
    throw new HostPathError(texts.badOffice(shown))
  }
}

/** Whether an office program keeps its own file beside this one. Word's is named without its first characters. */
async function isOpen(path: string): Promise<boolean> {
  const name = basename(path)
  const beside = [`.~lock.${name}#`, ...[0, 1, 2].map((missing) => `~$${name.slice(missing)}`)]
  const found = await Promise.all(beside.map((other) => statusOf(join(dirname(path), other))))
  return found.some((status) => status !== undefined)
}

export async function readPdf({ path: shown }: FileRequest, { access }: HostFiles) {
  const path = await checkAccess(shown, access)
  checkSize(await sizeOfFile(path, shown), MAX_PDF_BYTES)
  const bytes = await readFile(path)
  if (!isPdf(bytes)) throw new HostPathError(texts.notPdf)
  return { path, base64: bytes.toString('base64') }
}

export async function write(request: FileRequest, host: HostFiles) {
  const path = await checkAccess(request.path, host.access)
  const bytes = textFor(path, request)
  await notAutorun(path, request.path, host.access)
  await mustReplaceText(path, request.path)
  await replaceFile(path, bytes, request.path)
  return { path }
}

export async function writePdf({ path: shown, base64 = '', isNew }: FileRequest, { access }: HostFiles) {
  const path = await checkAccess(shown, access)
  const bytes = Buffer.from(base64, 'base64')
  checkSize(bytes.length, MAX_PDF_BYTES)
  if (!isPdf(bytes)) throw new HostPathError(texts.notPdf)
  if (isNew) await mustBeNew(path, shown)
  await notAutorun(path, shown, access)
  await replaceFile(path, bytes, shown)
  return { path }
}

/** Never overwrites. */
export async function createFile(request: FileRequest, host: HostFiles) {
  const path = await checkEntry(request.path, host.access)
  const bytes = textFor(path, request)
  await mustBeNew(path, request.path)
  await notAutorun(path, request.path, host.access)
  await writeFile(path, bytes, { flag: 'wx', mode: NEW_FILE_MODE })
  return { path }
}

export async function edit({ path: shown, find, replace = '', all }: FileRequest, { access }: HostFiles) {
  const path = await checkAccess(shown, access)
  const status = await existing(path, shown)
  if (!status.isFile()) throw new HostPathError(texts.notAFile(shown))
  if (officeKind(path)) throw new HostPathError(texts.officeAsText(shown))
  await notAutorun(path, shown, access)
  checkSize(status.size, MAX_TEXT_BYTES)
  if (!find) throw new HostPathError(texts.operations.emptyFind)

  const before = await readFile(path)
  const encoding = encodingOf(before)
  if (!encoding) throw new HostPathError(texts.notText(shown))
  if (encoding !== 'utf-8') throw new HostPathError(texts.operations.notUtf8(shown, encoding))
  const parts = new TextDecoder(encoding, { ignoreBOM: true }).decode(before).split(find)
  const replacements = parts.length - 1
  if (replacements === 0) throw new HostPathError(texts.operations.notFound)
  if (replacements > 1 && !all) throw new HostPathError(texts.operations.ambiguous(replacements))
  // Before the text is built: every character of the file may be replaced by as many again.
  checkSize(replacements * replace.length, MAX_TEXT_BYTES)
  const bytes = Buffer.from(parts.join(replace))
  checkSize(bytes.length, MAX_TEXT_BYTES)
  await replaceFile(path, bytes, shown)
  return { path, replacements }
}

async function readImage(path: string, shown: string, size: number, images: ImageScaler): Promise<FileContent> {
  checkSize(size, MAX_IMAGE_BYTES)
  try {
    const { bytes, ...picture } = await images.fit(path, MAX_IMAGE_SIDE)
    return { path, image: { ...picture, base64: bytes.toString('base64') } }
  } catch {
    throw new HostPathError(texts.operations.badImage(shown))
  }
}

function textFor(path: string, { path: shown, text = '' }: FileRequest): Buffer {
  if (officeKind(path)) throw new HostPathError(texts.officeAsText(shown))
  const bytes = Buffer.from(text)
  checkSize(bytes.length, MAX_TEXT_BYTES)
  return bytes
}

/** How a ZIP begins, which newer documents are too, and an old Office file. */
const CONTAINERS = ['PK\x03\x04', '\xd0\xcf\x11\xe0']

/** A model that has read a document by a command may write back its text, which would be all that is left of it. */
async function mustReplaceText(path: string, shown: string): Promise<void> {
  if (!(await statusOf(path))?.isFile()) return
  const head = await headOf(path)
  const start = head.toString('latin1')
  const isDocument = isPdf(head) || isImage(head) || CONTAINERS.some((container) => start.startsWith(container))
  if (isDocument) throw new HostPathError(texts.documentAsText(shown))
}

/** The file is whole at every moment, the old one or the new, and keeps its permissions. */
async function replaceFile(path: string, bytes: Uint8Array, shown: string): Promise<void> {
  const replaced = await statusOf(path)
  if (replaced && !replaced.isFile()) throw new HostPathError(texts.notAFile(shown))
  if (!replaced) await mustHaveFolder(path, shown)
  const mode = replaced ? Number(replaced.mode) & 0o777 : NEW_FILE_MODE
  const temporary = join(dirname(path), `.kelvarn-${randomUUID()}`)
  try {
    await using file = await open(temporary, 'wx', mode)
    // The umask has had its say in the mode that it was opened with.
    await file.chmod(mode)
    await file.writeFile(bytes)
    await file.sync()
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

async function sizeOfFile(path: string, shown: string): Promise<number> {
  const status = await existing(path, shown)
  if (!status.isFile()) throw new HostPathError(texts.notAFile(shown))
  return Number(status.size)
}

function checkSize(bytes: number | bigint, limit: number): void {
  if (bytes > limit) throw new HostPathError(texts.tooLarge(limit))
}
