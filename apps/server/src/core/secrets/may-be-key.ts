/**
 * Whether what was saved as a key can be one. People paste the wrong thing, and services want folders and names beside
 * their keys. What is no key must stay readable: it stands in chats, files and addresses that have nothing to do with it.
 */

/** Shorter values ("1", "user", "default") stand in ordinary texts too. */
export const MIN_SECRET_LENGTH = 8
/** Longer ones are pasted texts, and too much for a pattern. */
export const MAX_SECRET_LENGTH = 10_000

/** Such as the password "postgres". */
const PLAIN_WORD = /^(?:\p{L}\p{Ll}{0,14}|\p{Lu}{1,15})$/u

const HOST = String.raw`(?:[a-z\d-]+\.)+[a-z]{2,}`
const HARMLESS = {
  host: new RegExp(String.raw`^(?:https?://)?\.?(?:${HOST}|(?:\d{1,3}\.){3}\d{1,3})(?::\d+)?/?$`),
  mailAddress: new RegExp(String.raw`^[\w.+-]+@${HOST}$`, 'i'),
  mobileNumber: /^(?:\+?86[ -]?)?1[3-9]\d[ -]?\d{4}[ -]?\d{4}$/,
  day: /^(?:19|20)\d\d([-/.]?)(?:0?[1-9]|1[0-2])\1(?:0?[1-9]|[12]\d|3[01])$/,
  path: /^(?:~|[A-Za-z]:|\/(?:Applications|Library|Users|Volumes|etc|home|media|mnt|opt|private|root|srv|tmp|usr|var))[\\/]/,
  signs: /^[^\p{L}\p{N}]+$/u,
}
/** A web address or Chinese text. A key may stand in it, as in a webhook's address or a cookie. */
const MAY_HOLD_KEY = /^https?:\/\/[^?@]+$|\p{Script=Han}/iu
const LONG_RUN = /[\w-]{16}/
const WORD = String.raw`(?:[A-Z]?[a-z]{1,15}(?:[A-Z][a-z]{0,14}){0,2}|[A-Z]{1,15})\d{0,4}`
const SHORT_NUMBER = String.raw`(?:\d{1,6}(?:[A-Za-z]{0,2}|x\d{1,5})|20\d{6})`
/** A key may have an "@" among its words, or more than two blanks, as what restores a wallet. */
const JOINED_WORDS = new RegExp(
  String.raw`^(?!(?:\S+\s+){3})(?:(?:${WORD}|${SHORT_NUMBER})(?![A-Za-z\d])|[^\p{L}\p{N}@])+$`,
  'u',
)
/** As in "Server=db;Uid=sa;Pwd=dragon". */
const NAMES_PASSWORD = /(?:pass(?:word|wd)?|pwd)\s*=/i
const STANDS_FOR_KEY = /x{4}$|^api[_-]?key$|^your[_\- ]|\*{3}/i

export function mayBeKey(value: string): boolean {
  return (
    value.length >= MIN_SECRET_LENGTH &&
    value.length <= MAX_SECRET_LENGTH &&
    !isPlainWord(value) &&
    !looksHarmless(value)
  )
}

export function isPlainWord(text: string): boolean {
  return PLAIN_WORD.test(text)
}

/** Whether the value looks like an address, a number, a folder or a text. A password that does counts as one, too. */
export function looksHarmless(value: string): boolean {
  return (
    Object.values(HARMLESS).some((pattern) => pattern.test(value)) ||
    (MAY_HOLD_KEY.test(value) && !LONG_RUN.test(value))
  )
}

/** As Asia/Shanghai, gpt-4o-mini, zhangsan1988, localhost:5432 and New York do. Many a password does, too. */
export function looksLikeSetting(value: string): boolean {
  return JOINED_WORDS.test(value) && !NAMES_PASSWORD.test(value)
}

/** What people leave in place of a key: sk-xxxxxxxx, YOUR_API_KEY. */
export function standsForKey(value: string): boolean {
  return STANDS_FOR_KEY.test(value)
}
