import { z } from 'zod'
import { cleanText } from './clean-text.ts'

const addresses = z.array(z.email()).max(50)

export const emailDraftSchema = z.object({
  to: addresses.min(1),
  cc: addresses.default([]),
  bcc: addresses.default([]),
  // A line break would start another header.
  subject: cleanText
    .trim()
    .min(1)
    .max(998)
    .refine((subject) => !/[\r\n]/.test(subject), 'Subject must be a single line'),
  body: cleanText.min(1).max(100_000),
  /** Any text: an id that names no file is "not found" when it is looked up, not invalid input. */
  attachmentIds: z.array(z.string()).max(10).default([]),
  /** The mail thread that is answered. */
  threadId: z.string().optional(),
  replyToMessageId: z.string().optional(),
})

export type EmailDraft = z.output<typeof emailDraftSchema>

/** A mail as the workspace shows it. */
export interface MailMessage {
  id: string
  threadId: string
  /** The address; `sender` is the display name. */
  from: string
  sender: string
  to: string[]
  cc?: string[]
  /** Only a mail that the user has sent tells them. */
  bcc?: string[]
  /** Where the sender wants the answers, if not at `from`. */
  replyTo?: string[]
  subject: string
  /** Plain text. */
  body: string
  /** ISO 8601 in UTC, or empty when the mail tells no valid time. */
  date: string
  unread: boolean
  label: string
  /** Each is the id of a file in the library, or an `AttachmentReference` that is yet to be imported. */
  attachments: string[]
  /** What those were called in the mail, in the same order. Absent while none is in the library. */
  attachmentNames?: string[]
}

/** Whether the user has written it. One to themselves counts as received. */
export function isSent({ label }: Pick<MailMessage, 'label'>): boolean {
  return /^sent\b/i.test(label)
}

/** "<message id>:<attachment id>:<percent-encoded file name>". */
export type AttachmentReference = `${string}:${string}:${string}`

/**
 * What a model is told in place of an `AttachmentReference`: "<message id>:<file name>". Gmail's ids have hundreds of
 * characters, and an encoded name can't be read. Anything else stays as it is.
 */
export function legibleReference(attachment: string): string {
  const [, messageId, name] = /^([^:]+):[^:]+:([^:]+)$/.exec(attachment) ?? []
  return name ? `${messageId}:${decodeURIComponent(name)}` : attachment
}
