/**
 * What a text is encoded in, as far as its bytes tell: old Chinese files are in GBK, which is a part of GB 18030, German
 * or French ones in Windows-1252.
 */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252' | 'gb18030'

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what tells a program from a text.
const NO_TEXT = /[\0-\x08\x0e-\x1f\x7f\x81\x8d\x8f\x90\x9d]/

/** `undefined` for what is no text in any of them, or can't be told. The last two may be a wrong guess. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  const mark = `${bytes[0]} ${bytes[1]}`
  if (mark === '255 254') return 'utf-16le'
  if (mark === '254 255') return 'utf-16be'
  if (isIn('utf-8', bytes)) return 'utf-8'
  const mayBeChinese = isIn('gb18030', bytes)
  if (isWestern(bytes, mayBeChinese ? ACCENT_IN_WORD : ACCENT)) return 'windows-1252'
  return mayBeChinese && isChinese(bytes) ? 'gb18030' : undefined
}

/** Accented letters mostly stand alone, among more plain ones; a Chinese character is two bytes. */
const ACCENT = /(?<![\x80-\xff])[\x80-\xff](?![\x80-\xff])/g
/**
 * What counts as an accent where the text may also be Chinese. The second byte of a character such as 東 reads as a
 * plain sign or letter.
 */
const ACCENT_IN_WORD = /(?<=[A-Za-z])[\x80-\xff](?=[a-z])/g

/** GB 18030 takes nearly all bytes for some character. The everyday ones come first in it, and a text has one of them. */
const EVERYDAY_CHARACTER = /[\xb0-\xd7][\xa1-\xfe]/
/** A name or a traditional word may have none: 電話. Two accents that are read so stand within a word: Gr鲞e. */
const CHINESE_WORD = /(?<![A-Za-z])\p{Script=Han}{2,}(?![A-Za-z])/u

function isChinese(bytes: Uint8Array): boolean {
  const hasEveryday = EVERYDAY_CHARACTER.test(Buffer.from(bytes).toString('latin1'))
  return hasEveryday || CHINESE_WORD.test(new TextDecoder('gb18030').decode(bytes))
}

function isWestern(bytes: Uint8Array, accent: RegExp): boolean {
  const text = Buffer.from(bytes).toString('latin1')
  const accented = text.match(/[\x80-\xff]+/g) ?? []
  const alone = text.match(accent) ?? []
  const isMostlyPlain = accented.join('').length * 2 < text.length
  return isMostlyPlain && alone.length * 2 >= accented.length && !NO_TEXT.test(text)
}

function isIn(encoding: TextEncoding, bytes: Uint8Array): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes)
    return true
  } catch {
    return false
  }
}
