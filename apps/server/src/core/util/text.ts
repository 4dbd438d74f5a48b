const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff

/** At most the first `units` UTF-16 units. Never half an emoji: providers refuse a call that holds one. */
export function head(text: string, units: number): string {
  if (text.length <= units) return text
  return text.slice(0, Math.max(0, isLowSurrogate(text.charCodeAt(units)) ? units - 1 : units))
}

/** At most the last `units` UTF-16 units, never half an emoji. */
export function tail(text: string, units: number): string {
  if (text.length <= units) return text
  const start = text.length - units
  return text.slice(isLowSurrogate(text.charCodeAt(start)) ? start + 1 : start)
}

/** At most the first `bytes` bytes in UTF-8, without a character cut apart. */
export function headBytes(text: string, bytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(Math.max(0, bytes))).read)
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Up to the first blank line. */
export function firstParagraph(text: string): string {
  return text.trim().split(/\n\s*\n/, 1)[0] ?? ''
}
