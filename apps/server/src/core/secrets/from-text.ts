import { escapePattern } from '../util/pattern.ts'
import { referredName, withBareReferences } from './notation.ts'
import type { Secrets } from './secrets.ts'

const ANY_KEY_WORD = 'api[ _-]?key|token|密钥|key'
const QUOTE = '["\'`]?'
const VALUE = '[^\\s"\'`,，;；。！？“”]+'

/**
 * Picks credentials out of what a user typed ("token 是 …"). A field is announced by the part of its name after the
 * last dot; when only one is asked for, any common word for a key will do, as long as it stands there once.
 */
export async function credentialFieldsFromText(
  secrets: Pick<Secrets, 'get'>,
  owner: string,
  fields: readonly string[],
  text: string,
): Promise<Record<string, string>> {
  const typed = withBareReferences(text)
  const keys = valuesAfter(ANY_KEY_WORD, typed)
  const onlyKey = fields.length === 1 && keys.length === 1 ? keys[0] : undefined

  const found: [string, string][] = []
  for (const field of fields) {
    const keyWord = field.slice(field.lastIndexOf('.') + 1)
    const written = (valuesAfter(escapePattern(keyWord), typed)[0] ?? onlyKey ?? '').replace(/\.$/, '')
    const name = referredName(written)
    const value = name ? await secrets.get(owner, name) : written
    if (value) found.push([field, value])
  }
  return Object.fromEntries(found)
}

function valuesAfter(keyWord: string, text: string): string[] {
  const pattern = new RegExp(`(?:${keyWord})${QUOTE}\\s*[:=：是为]\\s*${QUOTE}(${VALUE})`, 'gi')
  return [...text.matchAll(pattern)].map(([, value = '']) => value)
}
