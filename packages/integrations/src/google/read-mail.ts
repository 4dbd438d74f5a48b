import type { MailMessage } from '@assistant/domain/mail'
import { z } from 'zod'
import { decodeBase64Url } from './decoding.ts'
import { GoogleApiError, MailLimitError, UnreadableAnswerError } from './errors.ts'
import { type GmailMessage, gmailMessageSchema, mapMessage, outlineOf } from './message.ts'
import { checkedResourceId, GMAIL, type GoogleRequest, MAX_ATTACHMENT_BYTES } from './request.ts'

const LISTING_SIZE = 30
/** Gmail refuses who asks for many at once. */
const READ_AT_ONCE = 10
const CUT_SHORT = '……（这封邮件太长，只读到这段开头，也没列出附件。）'

const listingSchema = z.object({ messages: z.array(z.object({ id: z.string() })).default([]) })
const threadSchema = z.object({ id: z.string(), messages: z.array(gmailMessageSchema).default([]) })
const attachmentSchema = z.object({ data: z.string(), size: z.int().min(0).optional() })

type Format = 'full' | 'metadata'

/**
 * Lists mails in Gmail's order. No single one hides the others: one that is over the limits shows its snippet for a body,
 * and one that was deleted since the listing is left out.
 */
export async function listMail(request: GoogleRequest, query: string): Promise<MailMessage[]> {
  const parameters = new URLSearchParams({ maxResults: String(LISTING_SIZE), q: query })
  const { messages } = listingSchema.parse(await request(`${GMAIL}/messages?${parameters}`))
  return readSingly(request, messages.slice(0, LISTING_SIZE))
}

/**
 * Answers every mail whole. Where they are too much for one answer, or one of them is over the limits, they are read
 * singly, and that one tells that it is cut short. A mail that stands alone fails instead.
 */
export async function getThread(request: GoogleRequest, threadId: string): Promise<MailMessage[]> {
  try {
    const messages = await messagesOf(request, threadId, 'full')
    return await Promise.all(messages.map((message) => wholeMail(request, message)))
  } catch (error) {
    if (!isTooMuch(error)) throw error
    const messages = await messagesOf(request, threadId, 'metadata')
    if (messages.length < 2) throw error
    return readSingly(request, messages, CUT_SHORT)
  }
}

async function messagesOf(request: GoogleRequest, threadId: string, format: Format): Promise<GmailMessage[]> {
  const url = `${GMAIL}/threads/${checkedResourceId(threadId)}?format=${format}`
  const { id, messages } = threadSchema.parse(await request(url))
  if (id !== threadId || messages.some((message) => message.threadId !== threadId)) {
    throw new Error('Google returned messages from a different thread')
  }
  return messages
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

/** Leaves out the mails that are gone. `cutShort` follows the snippet of one that is over the limits. */
async function readSingly(
  request: GoogleRequest,
  listed: readonly Pick<GmailMessage, 'id'>[],
  cutShort = '',
): Promise<MailMessage[]> {
  const mails: (MailMessage | undefined)[] = []
  while (mails.length < listed.length) {
    const next = listed.slice(mails.length, mails.length + READ_AT_ONCE)
    mails.push(...(await Promise.all(next.map(({ id }) => singleMail(request, id, cutShort)))))
  }
  return mails.filter((mail) => mail !== undefined)
}

async function singleMail(request: GoogleRequest, id: string, cutShort: string): Promise<MailMessage | undefined> {
  const read = async (format: Format) => gmailMessageSchema.parse(await request(`${messageUrl(id)}?format=${format}`))
  let message: GmailMessage | undefined
  try {
    message = await read('full')
    return await wholeMail(request, message)
  } catch (error) {
    if (error instanceof GoogleApiError && error.status === 404) return undefined
    if (!isTooMuch(error)) throw error
    const outline = outlineOf(message ?? (await read('metadata')))
    return { ...outline, body: outline.body + cutShort }
  }
}

function isTooMuch(error: unknown): boolean {
  return error instanceof MailLimitError || error instanceof UnreadableAnswerError
}

function wholeMail(request: GoogleRequest, message: GmailMessage): Promise<MailMessage> {
  return mapMessage(message, (attachmentId) => getAttachment(request, message.id, attachmentId))
}
