/** Writes an RFC 5322 message. It checks nothing: whatever goes into a header has passed `headerSafe`. */
import { randomUUID } from 'node:crypto'
import type { EmailDraft } from '@assistant/domain/mail'

export interface Attachment {
  name: string
  mimeType: string
  bytes: Uint8Array
}

/** The message ids that tie a reply to its conversation. */
export interface Threading {
  inReplyTo: string
  references: string
}

interface OutgoingMail extends Pick<EmailDraft, 'to' | 'cc' | 'bcc' | 'subject' | 'body'> {
  from: string
  threading?: Threading
  attachments: readonly Attachment[]
}

const CRLF = '\r\n'
/** Makes an encoded word of 68 characters, so that the first line stays within 78. */
const SUBJECT_CHUNK_BYTES = 42

export function buildMessage(mail: OutgoingMail): string {
  const text = base64Part(
    ['Content-Type: text/plain; charset=UTF-8'],
    Buffer.from(mail.body.replace(/\r\n?|\n/g, CRLF)),
  )
  if (mail.attachments.length === 0) return [...headerLines(mail), text].join(CRLF)

  const boundary = `kelvarn_${randomUUID()}`
  return [
    ...headerLines(mail),
    `Content-Type: multipart/mixed; boundary="${boundary}"`,
    '',
    ...[text, ...mail.attachments.map(attachmentPart)].flatMap((part) => [`--${boundary}`, part]),
    `--${boundary}--`,
    '',
  ].join(CRLF)
}

function headerLines({ from, to, cc, bcc, subject, threading }: OutgoingMail): string[] {
  const recipients = (name: string, addresses: string[]) =>
    addresses.length > 0 ? [`${name}: ${addresses.join(`,${CRLF} `)}`] : []
  return [
    `From: ${from}`,
    ...recipients('To', to),
    ...recipients('Cc', cc),
    // Gmail has no envelope: it reads the blind copies here, and removes the line before it delivers.
    ...recipients('Bcc', bcc),
    `Subject: ${encodeMimeSubject(subject)}`,
    `Date: ${new Date().toUTCString()}`,
    `Message-ID: <${randomUUID()}@kelvarn.invalid>`,
    ...(threading ? [`In-Reply-To: ${threading.inReplyTo}`, `References: ${threading.references}`] : []),
    'MIME-Version: 1.0',
  ]
}

/** RFC 2047: each encoded word holds whole characters. */
function encodeMimeSubject(subject: string): string {
  const chunks: string[] = []
  let chunk = ''
  for (const character of subject) {
    if (Buffer.byteLength(chunk + character) > SUBJECT_CHUNK_BYTES) {
      chunks.push(chunk)
      chunk = ''
    }
    chunk += character
  }
  return [...chunks, chunk].map((text) => `=?UTF-8?B?${Buffer.from(text).toString('base64')}?=`).join(`${CRLF} `)
}

function attachmentPart({ name, mimeType, bytes }: Attachment): string {
  // RFC 5987 reserves four characters that a URI component may hold.
  const encodedName = encodeURIComponent(name.toWellFormed()).replace(
    /['()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  )
  return base64Part(
    [`Content-Type: ${mimeType}`, `Content-Disposition: attachment; filename*=UTF-8''${encodedName}`],
    bytes,
  )
}

function base64Part(headers: string[], bytes: Uint8Array): string {
  return [...headers, 'Content-Transfer-Encoding: base64', '', base64Lines(bytes)].join(CRLF)
}

function base64Lines(bytes: Uint8Array): string {
  const lines = Buffer.from(bytes)
    .toString('base64')
    .match(/.{1,76}/g)
  return lines?.join(CRLF) ?? ''
}
