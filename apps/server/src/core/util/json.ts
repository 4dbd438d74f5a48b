export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Whether a copy of the members is a copy of the value, which for an instance of a class it isn't. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))
}

/** The value of a JSON text, or `undefined` when it is none. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** `parseJson` for what a model wrote, which may stand in a Markdown code fence. */
export function parseFencedJson(text: string): unknown {
  return parseJson(text.trim().replace(/^```(?:json)?|```$/gi, ''))
}

/** A deeper value would overflow the stack of whatever walks it, in the server or the database. */
export const MAX_JSON_DEPTH = 256

/** Safe for a value of any depth: it looks no further than `levels`. */
export function nestsDeeperThan(value: unknown, levels: number): boolean {
  if (typeof value !== 'object' || value === null) return false
  return levels === 0 || Object.values(value).some((member) => nestsDeeperThan(member, levels - 1))
}

/** The object in a model's reply, from its first "{" to its last "}", whatever is written around it. */
export function jsonObjectIn(reply: string): Record<string, unknown> | undefined {
  const value = parseJson(reply.slice(reply.indexOf('{'), reply.lastIndexOf('}') + 1))
  return isRecord(value) ? value : undefined
}
