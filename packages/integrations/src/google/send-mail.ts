import { type EmailDraft, emailDraftSchema } from '@assistant/domain/mail'
import { z } from 'zod'
import { decodeMimeWords } from './decoding.ts'
import { gmailMessageSchema, NO_SUBJECT, partHeaders } from './message.ts'
import { type Attachment, buildMessage, type Threading } from './mime.ts'
import { checkAttachmentSize, messageUrl } from './read-mail.ts'
import {
  afterWrite,
  GMAIL,
  type GoogleRequest,
  headerSafe,
  MAX_ATTACHMENT_NAME_BYTES,
  MAX_TOTAL_ATTACHMENT_BYTES,
} from './request.ts'

const MAX_ATTACHMENTS = 10
/** With its name, a header of this length still fits a line of 998 characters. */
const MAX_REFERENCES_LENGTH = 950

const MEDIA_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+$/
// No "@" before the "@": with many ways to match an id, a stranger's could take quadratic time.
const MESSAGE_IDS = /<[^<>\s@]+@[^<>\s]+>/g
const ONE_MESSAGE_ID = new RegExp(`^${MESSAGE_IDS.source}$`)

const profileSchema = z.object({ emailAddress: z.email() })
const sentSchema = z.object({ id: z.string().min(1), threadId: z.string().optional() })

/** Only the last request is a write. Whatever fails before it has sent nothing. */
export async function sendEmail(
  request: GoogleRequest,
  given: EmailDraft,
  attachments: readonly Attachment[],
): Promise<z.output<typeof sentSchema>> {
  const draft = emailDraftSchema.parse(given)
  headerSafe(draft.subject, 'subject')
  for (const address of [...draft.to, ...draft.cc, ...draft.bcc]) headerSafe(address, 'recipient')
  checkAttachments(attachments)
  if (draft.threadId && !draft.replyToMessageId) {
    throw new Error('Replies require replyToMessageId to resolve the source message headers')
  }

  const reply = draft.replyToMessageId ? await replyTo(request, draft.replyToMessageId, draft) : undefined
  const from = headerSafe(profileSchema.parse(await request(`${GMAIL}/profile`)).emailAddress, 'sender')
  const raw = Buffer.from(buildMessage({ ...draft, from, threading: reply, attachments })).toString('base64url')

  const answer = await request(`${GMAIL}/messages/send`, 'POST', { raw, threadId: reply?.threadId })
  return afterWrite(() => sentSchema.parse(answer))
}

function checkAttachments(attachments: readonly Attachment[]): void {
  if (attachments.length > MAX_ATTACHMENTS) throw new Error('Attachment count exceeds the limit of 10')
  for (const { name, mimeType, bytes } of attachments) {
    headerSafe(name, 'attachment name')
    if (!name || Buffer.byteLength(name) > MAX_ATTACHMENT_NAME_BYTES) {
      throw new Error('Invalid attachment name length')
    }
    if (!MEDIA_TYPE.test(mimeType)) throw new Error('Invalid attachment MIME type')
    checkAttachmentSize(bytes.length)
  }
  if (attachments.reduce((sum, { bytes }) => sum + bytes.length, 0) > MAX_TOTAL_ATTACHMENT_BYTES) {
    throw new Error('Total attachment size exceeds the 20 MiB limit')
  }
}

/** A reply is threaded by the mail that it answers, not by what the draft says. That mail's headers are a stranger's. */
async function replyTo(
  request: GoogleRequest,
  sourceId: string,
  draft: EmailDraft,
): Promise<Threading & { threadId: string }> {
  const wanted = 'format=metadata&metadataHeaders=Message-ID&metadataHeaders=References&metadataHeaders=Subject'
  const { threadId, payload } = gmailMessageSchema.parse(await request(`${messageUrl(sourceId)}?${wanted}`))
  if (draft.threadId && draft.threadId !== threadId) throw new Error('Reply thread does not match the source message')
  const headers = partHeaders(payload)

  const inReplyTo = headerSafe(headers.get('message-id')?.trim() ?? '', 'Message-ID')
  if (!ONE_MESSAGE_ID.test(inReplyTo)) throw new Error('Source message has no valid Message-ID for reply threading')
  const topic = topicOf(headers.get('subject') ?? '')
  if (![topic, topic || NO_SUBJECT].includes(topicOf(draft.subject))) {
    throw new Error('Reply subject must match the source message subject')
  }

  // A long header is folded at any blank. Some programs put commas into it, or ids that are none.
  const earlier = headerSafe((headers.get('references') ?? '').replace(/\s+/g, ' ').trim(), 'References')
  const references = referenceList(earlier.match(MESSAGE_IDS) ?? [], inReplyTo)
  if (references.length > MAX_REFERENCES_LENGTH) throw new Error('Reply References header exceeds the supported length')
  return { threadId, inReplyTo, references }
}

/** The References header. If it is too long, the first and the newest ids: by those mail programs find the thread. */
function referenceList(earlier: string[], inReplyTo: string): string {
  const whole = [...new Set([...earlier, inReplyTo])].join(' ')
  if (whole.length <= MAX_REFERENCES_LENGTH) return whole

  const [first = '', ...later] = new Set(earlier.filter((id) => id !== inReplyTo))
  const firstFits = first.length + 1 + inReplyTo.length <= MAX_REFERENCES_LENGTH
  const ends = firstFits ? [first, inReplyTo] : [inReplyTo]
  let room = MAX_REFERENCES_LENGTH - ends.join(' ').length
  const oldest = later.findLastIndex((id) => {
    room -= id.length + 1
    return room < 0
  })
  return [...ends.slice(0, -1), ...later.slice(oldest + 1), inReplyTo].join(' ')
}

/** Mail programs write "Re:" in their own language, with a wide colon, and some count the answers: "回复(2)：". */
function topicOf(subject: string): string {
  return decodeMimeWords(subject)
    .normalize('NFKC')
    .replace(/^(?:\s*(?:re|回复|答复|回覆|答覆)\s*(?:(?:\(\d+\)|\[\d+\])\s*)?:)+/i, '')
    .replace(/\s+/g, ' ')
    .trim()
}
