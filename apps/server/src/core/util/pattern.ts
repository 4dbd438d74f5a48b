/** The source of a regular expression that matches exactly this text. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
}

/** Where some put a space and others none: "1 月 30 日" is the same day as "1月30日". */
const SEAM = /(?<=\p{Script=Han})(?=[a-z\d])|(?<=[a-z\d])(?=\p{Script=Han})/u

/**
 * As `escapePattern`, for a lowercase word that is to be found however it is written, by PostgreSQL with `~*` or here
 * with `iu`. A database whose locale is "C" knows the cases of ASCII letters only, so the others are spelled out.
 */
export function howeverWritten(word: string): string {
  return word.split(SEAM).map(inAnyCase).join('\\s?')
}

function inAnyCase(text: string): string {
  return escapePattern(text).replace(/(?![a-z])\p{Ll}/gu, (letter) => `(?:${letter}|${letter.toUpperCase()})`)
}
