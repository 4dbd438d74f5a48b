/** From Gmail's message resource, a tree of MIME parts, to the system's mail record. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AttachmentReference, MailMessage } from '@assistant/domain/mail'
import { z } from 'zod'
import { parseAddressList } from './addresses.ts'
import { decodeBase64Url, decodeHtmlEntities, decodeMimeWords, decodeText } from './decoding.ts'
import { MailLimitError } from './errors.ts'
import { MIB } from './request.ts'

const MAX_TEXT = MIB
const MAX_LEVEL = 30

const gmailPartSchema = z.object({
  mimeType: z.string().optional(),
  filename: z.string().optional(),
  headers: z.array(z.object({ name: z.string(), value: z.string() })).default([]),
  body: z
    .object({ data: z.string(), size: z.number().min(0), attachmentId: z.string() })
    .partial()
    .default({}),
  /** Checked level by level as they are walked, so that the limit on nesting bounds the check too. */
  parts: z.array(z.unknown()).default([]),
})

export const gmailMessageSchema = z.object({
  id: z.string().min(1),
  threadId: z.string().min(1),
  snippet: z.string().default(''),
  internalDate: z.string().optional(),
  labelIds: z.array(z.string()).default([]),
  payload: gmailPartSchema.prefault({}),
})

type GmailPart = z.output<typeof gmailPartSchema>
export type GmailMessage = z.output<typeof gmailMessageSchema>
type FetchPart = (attachmentId: string) => Promise<Uint8Array>

/** Fails with `MailLimitError` rather than cut anything. `fetchPart` brings a text that Gmail stores apart. */
export async function mapMessage(message: GmailMessage, fetchPart: FetchPart): Promise<MailMessage> {
  const attachments: AttachmentReference[] = []
  const plain: string[] = []
  const html: string[] = []
  for (const part of [...walk(message.payload, 0)]) {
    if (isAttachment(part)) {
      if (part.body.attachmentId) attachments.push(`${message.id}:${part.body.attachmentId}:${encodedName(part)}`)
    } else if (part.mimeType === 'text/plain' || part.mimeType === 'text/html') {
      const text = await textOf(part, fetchPart)
      if (text !== undefined) (part.mimeType === 'text/plain' ? plain : html).push(text)
    }
  }

  const outline = outlineOf(message)
  const texts = plain.length > 0 || html.length === 0 ? plain : await readable(html)
  const body = texts.length > 0 ? texts.join('\n\n') : outline.body
  checkTextSize(body.length)
  return { ...outline, body, attachments }
}

/** The mail by its headers alone, with Gmail's snippet for a body. */
export function outlineOf({ id, threadId, snippet, internalDate, labelIds, payload }: GmailMessage): MailMessage {
  const headers = partHeaders(payload)
  const fromHeader = headers.get('from') ?? ''
  const shownFrom = decodeMimeWords(fromHeader)
  const from = parseAddressList(fromHeader)[0] ?? shownFrom
  const displayName = /^([^<]*)</.exec(shownFrom)?.[1]?.trim().replace(/^"|"$/g, '')
  const date = new Date(internalDate ? Number(internalDate) : (headers.get('date') ?? Number.NaN))
  return {
    id,
    threadId,
    from,
    sender: displayName || from,
    to: parseAddressList(headers.get('to') ?? ''),
    subject: decodeMimeWords(headers.get('subject') ?? '(No subject)'),
    body: decodeHtmlEntities(snippet),
    date: Number.isNaN(date.getTime()) ? '' : date.toISOString(),
    unread: labelIds.includes('UNREAD'),
    label: labelOf(labelIds),
    attachments: [],
  }
}

/** By lower-case name. Of repeated headers the last wins. */
export function partHeaders({ headers }: GmailPart): Map<string, string> {
  return new Map(headers.map(({ name, value }) => [name.toLowerCase(), value]))
}

/** Depth first. The parts of an attachment, such as a forwarded mail, are not the mail's own. */
function* walk(part: GmailPart, level: number): Generator<GmailPart> {
  if (level > MAX_LEVEL) throw new MailLimitError('Gmail message MIME nesting exceeds the limit')
  yield part
  if (isAttachment(part)) return
  for (const child of part.parts) yield* walk(gmailPartSchema.parse(child), level + 1)
}

function isAttachment(part: GmailPart): boolean {
  const disposition = partHeaders(part).get('content-disposition')?.split(';', 1)[0]?.trim().toLowerCase()
  return Boolean(part.filename) || part.mimeType === 'message/rfc822' || disposition === 'attachment'
}

function encodedName({ filename, mimeType }: GmailPart): string {
  const name = filename || (mimeType === 'message/rfc822' ? 'forwarded-message.eml' : 'attachment')
  return encodeURIComponent(name.toWellFormed())
}

async function textOf(part: GmailPart, fetchPart: FetchPart): Promise<string | undefined> {
  const bytes = await bytesOf(part, fetchPart)
  if (!bytes?.length) return undefined
  const charset = /;\s*charset\s*=\s*["']?([^\s;"']+)/i.exec(partHeaders(part).get('content-type') ?? '')?.[1]
  return decodeText(bytes, charset ?? 'utf-8') ?? new TextDecoder().decode(bytes)
}

async function bytesOf({ body }: GmailPart, fetchPart: FetchPart): Promise<Uint8Array | undefined> {
  if (body.data) return decodeBase64Url(body.data, MAX_TEXT)
  if (!body.attachmentId) return undefined
  checkTextSize(body.size ?? 0)
  const bytes = await fetchPart(body.attachmentId)
  checkTextSize(bytes.length)
  return bytes
}

/** A mail may have many parts, and the server has other things to do in between. */
async function readable(htmlParts: string[]): Promise<string[]> {
  const { htmlToText } = await import('./html-text.ts')
  const texts: string[] = []
  for (const html of htmlParts) {
    await nextTurn()
    texts.push(htmlToText(html))
  }
  return texts
}

function checkTextSize(size: number): void {
  if (size > MAX_TEXT) throw new MailLimitError('Gmail message text exceeds the 1 MiB limit')
}

function labelOf(labelIds: string[]): string {
  if (labelIds.includes('INBOX')) return 'Inbox'
  return labelIds.includes('SENT') ? 'Sent' : 'Mail'
}
