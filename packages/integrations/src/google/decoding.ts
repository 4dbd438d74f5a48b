/** The encodings in which mail arrives. All of it is a stranger's text. */
import { MailLimitError } from './errors.ts'
import { MAX_ATTACHMENT_BYTES } from './request.ts'

export const ENCODED_WORD = /=\?([^?\s]+)\?([bq])\?([^?]*)\?=/gi
/** Neighbouring words of one charset: a character may begin in one and end in the next. */
const ENCODED_RUN = /=\?([^?\s]+)\?[bq]\?[^?]*\?=(?:=\?\1\?[bq]\?[^?]*\?=)*/gi
const BETWEEN_ENCODED_WORDS = /(?<=\?=)(?:[ \t]|\r\n[ \t])+(?==\?)/g

const ENTITY = /&(?:(amp|lt|gt|quot|apos|nbsp)|#(\d+|x[\da-f]+));/gi
const NAMED_ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** Takes only the canonical encoding, padded or not, of at most `cap` bytes. */
export function decodeBase64Url(text: string, cap = MAX_ATTACHMENT_BYTES): Buffer {
  const invalid = 'Invalid base64url attachment or message body'
  if (text.length > Math.ceil((cap * 4) / 3) + 4) {
    throw new MailLimitError('Attachment or message body exceeds the size limit')
  }
  if (!/^[\w-]*={0,2}$/.test(text)) throw new Error(invalid)
  const bytes = Buffer.from(text, 'base64url')
  if (bytes.length > cap) throw new MailLimitError('Attachment or message body is too large')
  if (bytes.toString('base64url') !== text.replace(/=+$/, '')) throw new Error(invalid)
  return bytes
}

/** `undefined` for a charset that isn't known. Malformed sequences become U+FFFD. */
export function decodeText(bytes: Uint8Array, charset: string): string | undefined {
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return undefined
  }
}

/** RFC 2047. A word in an unknown charset stays as it is. */
export function decodeMimeWords(text: string): string {
  return text.replace(BETWEEN_ENCODED_WORDS, '').replace(ENCODED_RUN, (run, charset: string) => {
    const words = Array.from(run.matchAll(ENCODED_WORD), ([, , encoding, content = '']) =>
      encoding?.toLowerCase() === 'b' ? Buffer.from(content, 'base64') : quotedPrintable(content),
    )
    // A language may follow the charset: "utf-8*zh".
    return decodeText(Buffer.concat(words), charset.replace(/\*.*/, '')) ?? run
  })
}

/** The few entities that Gmail uses in a snippet. */
export function decodeHtmlEntities(text: string): string {
  return text.replace(ENTITY, (entity, name: string | undefined, digits: string | undefined) => {
    if (name) return NAMED_ENTITIES[name.toLowerCase()] ?? entity
    const point = Number(`0${digits}`)
    return point > 0x10ffff || (point >= 0xd800 && point <= 0xdfff) ? entity : String.fromCodePoint(point)
  })
}

function quotedPrintable(content: string): Buffer {
  const oneCharacterPerByte = content
    .replaceAll('_', ' ')
    .replace(/=([\da-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(oneCharacterPerByte, 'latin1')
}
