/** The source of a regular expression that matches exactly this text. */
export function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
}

/**
 * The same for a lowercase text that PostgreSQL is to find in any case, with `~*`. A database whose locale is "C" knows
 * the cases of ASCII letters only, so the others are spelled out.
 */
export function inAnyCase(term: string): string {
  return escapePattern(term).replace(/(?![a-z])\p{Ll}/gu, (letter) => `(?:${letter}|${letter.toUpperCase()})`)
}
