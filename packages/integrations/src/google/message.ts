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
/** A plain version may be a mere stub when it is this short, and the other one so many times as long. */
const MAX_STUB = 1000
const STUB_FACTOR = 4
/** What is longer may be the mail itself, of which the plain version has only the first line. */
const MAX_SIGNATURE = 300
/** Stands for a subject that is missing, also in the reply that a model words. */
export const NO_SUBJECT = '(No subject)'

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
interface Part extends GmailPart {
  parts: Part[]
}
export type GmailMessage = z.output<typeof gmailMessageSchema>
type FetchPart = (attachmentId: string) => Promise<Uint8Array>

/** Fails with `MailLimitError` rather than cut anything. `fetchPart` brings a text that Gmail stores apart. */
export async function mapMessage(message: GmailMessage, fetchPart: FetchPart): Promise<MailMessage> {
  const content = partTree(message.payload, 0)
  const attachments = [...attachmentsIn(content)].flatMap((part): AttachmentReference[] =>
    part.body.attachmentId ? [`${message.id}:${part.body.attachmentId}:${encodedName(part)}`] : [],
  )
  const outline = outlineOf(message)
  const body = (await readableText(content, fetchPart)) || outline.body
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
  const addresses = (name: string) => parseAddressList(headers.get(name) ?? '')
  const [cc, bcc, replyTo] = [addresses('cc'), addresses('bcc'), addresses('reply-to')]
  const date = new Date(internalDate ? Number(internalDate) : (headers.get('date') ?? Number.NaN))
  return {
    id,
    threadId,
    from,
    sender: displayName || from,
    to: addresses('to'),
    ...(cc.length > 0 && { cc }),
    ...(bcc.length > 0 && { bcc }),
    ...(replyTo.length > 0 && { replyTo }),
    subject: decodeMimeWords(headers.get('subject') ?? NO_SUBJECT),
    body: decodeHtmlEntities(snippet),
    date: Number.isNaN(date.getTime()) ? '' : date.toISOString(),
    unread: labelIds.includes('UNREAD'),
    label: labelOf(labelIds),
    attachments: [],
  }
}

/** The headers by lower-case name. Of repeated ones the last wins. */
export function partHeaders({ headers }: GmailPart): Map<string, string> {
  return new Map(headers.map(({ name, value }) => [name.toLowerCase(), value]))
}

/** The parts of an attachment, such as a forwarded mail, are not the mail's own. */
function partTree(part: GmailPart, level: number): Part {
  if (level > MAX_LEVEL) throw new MailLimitError('Gmail message MIME nesting exceeds the limit')
  const children = isAttachment(part) ? [] : part.parts
  return { ...part, parts: children.map((child) => partTree(gmailPartSchema.parse(child), level + 1)) }
}

function* attachmentsIn(part: Part): Generator<Part> {
  if (isAttachment(part)) yield part
  for (const child of part.parts) yield* attachmentsIn(child)
}

/** All texts in their order, but of alternative versions only one. */
async function readableText(part: Part, fetchPart: FetchPart): Promise<string> {
  if (isAttachment(part)) return ''
  if (part.mimeType === 'text/plain') return (await textOf(part, fetchPart)) ?? ''
  if (part.mimeType === 'text/html') return fromHtml((await textOf(part, fetchPart)) ?? '')
  if (part.mimeType === 'multipart/alternative') return bestVersion(part.parts, fetchPart)

  const texts: string[] = []
  for (const child of part.parts) texts.push(await readableText(child, fetchPart))
  return texts.filter((text) => text.trim()).join('\n\n')
}

/** Plain text, unless that is blank, or just a line which says that the mail is in HTML. */
async function bestVersion(versions: Part[], fetchPart: FetchPart): Promise<string> {
  const isPlain = ({ mimeType }: Part) => mimeType === 'text/plain'
  const plain = await firstText(versions.filter(isPlain), fetchPart)
  if (plain.length > MAX_STUB) return plain
  const rich = await firstText(
    versions.filter((version) => !isPlain(version)),
    fetchPart,
  ).catch((error: unknown) => {
    if (plain && error instanceof MailLimitError) return ''
    throw error
  })
  const addsSignature = rich.length <= plain.length + MAX_SIGNATURE && squeezed(rich).includes(squeezed(plain))
  return !plain || (rich.length > STUB_FACTOR * plain.length && !addsSignature) ? rich : plain
}

/** The two versions break their lines differently. */
function squeezed(text: string): string {
  return text.replace(/\s+/g, '')
}

async function firstText(versions: Part[], fetchPart: FetchPart): Promise<string> {
  for (const version of versions) {
    const text = await readableText(version, fetchPart)
    if (text.trim()) return text
  }
  return ''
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
async function fromHtml(html: string): Promise<string> {
  const { htmlToText } = await import('./html-text.ts')
  await nextTurn()
  return htmlToText(html)
}

function checkTextSize(size: number): void {
  if (size > MAX_TEXT) throw new MailLimitError('Gmail message text exceeds the 1 MiB limit')
}

function labelOf(labelIds: string[]): string {
  // A thread holds them too, and an answer that was only begun isn't one.
  if (labelIds.includes('DRAFT')) return 'Draft'
  if (labelIds.includes('INBOX')) return 'Inbox'
  return labelIds.includes('SENT') ? 'Sent' : 'Mail'
}
