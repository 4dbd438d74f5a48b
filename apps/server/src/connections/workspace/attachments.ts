/** Brings a mail's PDF into the files library, once for each connection. */
import type { MailMessage } from '@assistant/domain/mail'
import type { GoogleClient } from '@assistant/integrations/google'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Bound, MAIL, type StoredMail } from './types.ts'

interface AttachmentsOptions {
  store: Pick<Store, 'get' | 'listByIds' | 'put'>
  files: Pick<Files, 'get' | 'signed' | 'import'>
  google(bound: Bound): Pick<GoogleClient, 'getAttachment'>
}

/** Its `id` is the attachment's reference. */
interface ImportRecord {
  id: string
  artifactId: string
  connectionId: string
}

const IMPORTS = 'imports'

export class Attachments {
  readonly #options: AttachmentsOptions

  constructor(options: AttachmentsOptions) {
    this.#options = options
  }

  /** Only of a mail that was read over this connection. A file that a failure has left is found again by its key. */
  async import(bound: Bound, reference: string): Promise<FileRecord> {
    const { store, files, google } = this.#options
    const { owner, connectionId } = bound
    const earlier = (await this.#fileIds(bound, [reference])).get(reference)
    if (earlier) return files.signed(owner, await files.get(owner, earlier))

    const [messageId, attachmentId, encodedName] = reference.split(':')
    if (!messageId || !attachmentId || !encodedName) throw new AppError(zhCN.server.attachmentRefInvalid)
    const mail = await store.get<StoredMail>(owner, MAIL, messageId)
    if (mail?.connectionId !== connectionId || !mail.attachments.includes(reference)) {
      throw new AppError(zhCN.server.attachmentNotFound, 404)
    }

    const bytes = await google(bound).getAttachment(messageId, attachmentId)
    const key = JSON.stringify(['attachment', connectionId, reference])
    const file = await files.import(owner, decodeURIComponent(encodedName), bytes, `Gmail · ${mail.subject}`, { key })
    await store.put<ImportRecord>(owner, IMPORTS, { id: reference, artifactId: file.id, connectionId })
    return file
  }

  /** The mails with a file id in place of each reference that has been imported. */
  async withImported(bound: Bound, mails: MailMessage[]): Promise<MailMessage[]> {
    const references = mails.flatMap(({ attachments }) => attachments)
    const fileIds = await this.#fileIds(bound, references)
    return mails.map((mail) => ({ ...mail, attachments: mail.attachments.map((each) => fileIds.get(each) ?? each) }))
  }

  async #fileIds({ owner, connectionId }: Bound, references: string[]): Promise<Map<string, string>> {
    const imports = await this.#options.store.listByIds<ImportRecord>(owner, IMPORTS, references)
    const ours = imports.filter((record) => record.connectionId === connectionId)
    return new Map(ours.map(({ id, artifactId }) => [id, artifactId]))
  }
}
