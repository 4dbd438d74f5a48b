import type { SqlValue } from './database.ts'

// PostgreSQL refuses NUL characters and half surrogate pairs, and tool output is full of both.
// U+FFFD goes in their place, so that a save doesn't fail after the work was done.
const REPLACEMENT = '\ufffd'

// JSON.stringify escapes a surrogate only when it stands alone. An escaped backslash is matched to be stepped over.
const ESCAPES = /\\(?:\\|u0000|ud[89a-f][0-9a-f]{2})/g

/**
 * The one way to pass a JSON document: `query('… $1::jsonb', [jsonb(value)])`.
 * `undefined` is SQL null, `null` is JSON null.
 */
export function jsonb(value: unknown): string | undefined {
  const text: string | undefined = JSON.stringify(value)
  return text?.replace(ESCAPES, (found) => (found === '\\\\' ? found : REPLACEMENT))
}

/** A parameter as every engine takes it. */
export function storable(value: SqlValue): SqlValue {
  if (typeof value === 'string') return storableText(value)
  if (Array.isArray(value)) return value.map((item) => (typeof item === 'string' ? storableText(item) : item))
  return value ?? null
}

function storableText(text: string): string {
  return text.toWellFormed().replaceAll('\0', REPLACEMENT)
}
