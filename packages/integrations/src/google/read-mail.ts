import type { MailMessage } from '@assistant/domain/mail'
import { z } from 'zod'
import { decodeBase64Url } from './decoding.ts'
import { GoogleApiError, MailLimitError, UnreadableAnswerError } from './errors.ts'
import { type GmailMessage, gmailMessageSchema, mapMessage, outlineOf } from './message.ts'
import { checkedResourceId, GMAIL, type GoogleRequest, MAX_ATTACHMENT_BYTES } from './request.ts'

const LISTING_SIZE = 30
/** Gmail refuses who asks for many at once. */
const READ_AT_ONCE = 10

const listingSchema = z.object({ messages: z.array(z.object({ id: z.string() })).default([]) })
const threadSchema = z.object({ id: z.string(), messages: z.array(gmailMessageSchema).default([]) })
const attachmentSchema = z.object({ data: z.string(), size: z.int().min(0).optional() })

/**
 * Lists mails in Gmail's order. No single one hides the others: one that is over the limits shows its snippet for a body,
 * and one that was deleted since the listing is left out.
 */
export async function listMail(request: GoogleRequest, query: string): Promise<MailMessage[]> {
  const parameters = new URLSearchParams({ maxResults: String(LISTING_SIZE), q: query })
  const { messages } = listingSchema.parse(await request(`${GMAIL}/messages?${parameters}`))
  const listed = messages.slice(0, LISTING_SIZE)
  const mails: (MailMessage | undefined)[] = []
  while (mails.length < listed.length) {
    const next = listed.slice(mails.length, mails.length + READ_AT_ONCE)
    mails.push(...(await Promise.all(next.map(({ id }) => listedMail(request, id)))))
  }
  return mails.filter((mail) => mail !== undefined)
}

/** Answers every mail whole, or fails. */
export async function getThread(request: GoogleRequest, threadId: string): Promise<MailMessage[]> {
  const thread = threadSchema.parse(await request(`${GMAIL}/threads/${checkedResourceId(threadId)}?format=full`))
  if (thread.id !== threadId || thread.messages.some((message) => message.threadId !== threadId)) {
    throw new Error('Google returned messages from a different thread')
  }
  return Promise.all(thread.messages.map((message) => wholeMail(request, message)))
}

export async function getAttachment(request: GoogleRequest, messageId: string, attachmentId: string): Promise<Buffer> {
  const url = `${messageUrl(messageId)}/attachments/${checkedResourceId(attachmentId)}`
  const { data, size } = attachmentSchema.parse(await request(url))
  if (size !== undefined) checkAttachmentSize(size)
  const bytes = decodeBase64Url(data)
  if (size !== undefined && size !== bytes.length) {
    throw new Error('Google attachment size does not match its actual byte length')
  }
  return bytes
}

export function messageUrl(id: string): string {
  return `${GMAIL}/messages/${checkedResourceId(id)}`
}

export function checkAttachmentSize(bytes: number): void {
  if (bytes > MAX_ATTACHMENT_BYTES) throw new MailLimitError('Attachment is too large (10 MiB limit)')
}

/** `undefined` for a mail that is gone. */
async function listedMail(request: GoogleRequest, id: string): Promise<MailMessage | undefined> {
  const read = async (format: string) => gmailMessageSchema.parse(await request(`${messageUrl(id)}?format=${format}`))
  let message: GmailMessage | undefined
  try {
    message = await read('full')
    return await wholeMail(request, message)
  } catch (error) {
    if (error instanceof GoogleApiError && error.status === 404) return undefined
    if (!(error instanceof MailLimitError || error instanceof UnreadableAnswerError)) throw error
    return outlineOf(message ?? (await read('metadata')))
  }
}

function wholeMail(request: GoogleRequest, message: GmailMessage): Promise<MailMessage> {
  return mapMessage(message, (attachmentId) => getAttachment(request, message.id, attachmentId))
}
