/**
 * Brings a mail's PDF into the files library, once for each connection. Gmail gives attachments a new id whenever their
 * mail is read, and goes on taking the earlier ones.
 */
import { createHash } from 'node:crypto'
import { legibleReference, type MailMessage } from '@assistant/domain/mail'
import { type GoogleClient, MailLimitError, UnreadableAnswerError } from '@assistant/integrations/google'
import { hasPdfHeader } from '@assistant/integrations/pdf/limits'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Bound, MAIL } from './types.ts'

interface AttachmentsOptions {
  store: Pick<Store, 'get' | 'listByIds' | 'put'>
  files: Pick<Files, 'get' | 'signed' | 'import'>
  google(bound: Bound): Pick<GoogleClient, 'getAttachment'>
}

/** Which file an attachment has become. `id` is what lasts of its reference. Of two with one name in a mail, none is noted. */
interface ImportRecord {
  id: string
  artifactId: string
  connectionId: string
}

const IMPORTS: Kind<ImportRecord> = 'imports'

export class Attachments {
  readonly #options: AttachmentsOptions

  constructor(options: AttachmentsOptions) {
    this.#options = options
  }

  /**
   * Takes the whole reference, or the legible one, of an attachment in a mail that was read over this connection. A file
   * that a failure has left is found again by its key.
   */
  async import(bound: Bound, given: string): Promise<FileRecord> {
    const { store, files, google } = this.#options
    const { owner, connectionId } = bound
    const mail = await store.get(owner, MAIL, given.split(':', 1)[0] ?? '')
    const reference = mail?.attachments.find((each) => legibleReference(each) === given) ?? given
    const [messageId, attachmentId, encodedName] = reference.split(':')
    if (!messageId || !attachmentId || !encodedName) throw new AppError(zhCN.server.attachmentRefInvalid)
    const id = lastingId(reference)
    const namesakes = mail?.attachments.filter((each) => lastingId(each) === id) ?? []
    if (mail?.connectionId !== connectionId || namesakes.length === 0) {
      throw new AppError(zhCN.server.attachmentNotFound, 404)
    }
    const isOnlyOne = namesakes.length === 1
    const earlier = isOnlyOne && (await this.#fileIds(bound, [id])).get(id)
    if (earlier) return files.signed(owner, await files.get(owner, earlier))

    const bytes = await google(bound).getAttachment(messageId, attachmentId).catch(refuseTooLarge)
    if (!hasPdfHeader(bytes)) throw new AppError(zhCN.server.attachmentNotPdf, 415)
    const content = createHash('sha256').update(bytes).digest('hex')
    const key = JSON.stringify(['attachment', connectionId, id, content])
    const file = await files.import(owner, decodeURIComponent(encodedName), bytes, `Gmail · ${mail.subject}`, { key })
    if (isOnlyOne) await store.put(owner, IMPORTS, { id, artifactId: file.id, connectionId })
    return file
  }

  /** The mails with a file id in place of each reference that has been imported. */
  async withImported(bound: Bound, mails: MailMessage[]): Promise<MailMessage[]> {
    const namesakes = Map.groupBy(
      mails.flatMap(({ attachments }) => attachments),
      lastingId,
    )
    const unmistakable = [...namesakes].flatMap(([id, { length }]) => (length === 1 ? id : []))
    const fileIds = await this.#fileIds(bound, unmistakable)
    return mails.map((mail) => {
      if (!mail.attachments.some((each) => fileIds.has(lastingId(each)))) return mail
      const attachments = mail.attachments.map((each) => fileIds.get(lastingId(each)) ?? each)
      return { ...mail, attachments, attachmentNames: mail.attachments.map(nameIn) }
    })
  }

  async #fileIds({ owner, connectionId }: Bound, ids: string[]): Promise<Map<string, string>> {
    const imports = await this.#options.store.listByIds(owner, IMPORTS, ids)
    const ours = imports.filter((record) => record.connectionId === connectionId)
    return new Map(ours.map(({ id, artifactId }) => [id, artifactId]))
  }
}

/** The part of a reference that lasts: the mail's id and the file's name. */
function lastingId(reference: string): string {
  return reference.replace(/:[^:]*:/, ':')
}

function nameIn(reference: string): string {
  return legibleReference(reference).replace(/^[^:]*:/, '')
}

/** An attachment that is larger still comes in an answer that isn't even read to its end. */
function refuseTooLarge(error: unknown): never {
  const isTooLarge = error instanceof MailLimitError || error instanceof UnreadableAnswerError
  throw isTooLarge ? new AppError(zhCN.computerErrors.pdfLimit, 413) : error
}
