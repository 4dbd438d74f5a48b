import { escapePattern } from '../util/pattern.ts'
import { referredName, withBareReferences } from './notation.ts'
import { isInternalSecret } from './references.ts'
import type { Secrets } from './secrets.ts'

const ANY_KEY_WORD = 'api[ _-]?key|token|密钥|key'
const QUOTE = '["\'`]?'
/** Not the "<API_KEY>" in an address that the user has copied. */
const VALUE = '\\$\\{[\\w.-]+\\}|(?!<[^<>]+>)[^\\s"\'`,，;；。！？“”「」『』（）【】《》]+'
/** No sentence in Chinese, and no question mark: "token 是什么" types none. */
const TYPED_VALUE = '(?:(?!["\'`,;])[!-~])*(?!["\'`,;?])[!-~]'
const PLAIN_NAME = /^[\w.-]+$/

/**
 * Picks credentials out of what a user typed ("token 是 …"). A field is announced by the part of its name after the
 * last dot; when only one is asked for, any common word for a key will do, as long as it stands there once. A reference
 * there stands for a saved secret; without `secrets` it stands for nothing.
 */
export async function credentialFieldsFromText(
  secrets: Pick<Secrets, 'get'> | undefined,
  owner: string,
  fields: readonly string[],
  text: string,
): Promise<Record<string, string>> {
  const typed = withBareReferences(text)
  const keys = valuesAfter(ANY_KEY_WORD, typed)
  const onlyKey = fields.length === 1 && keys.length === 1 ? keys[0] : undefined

  const found: [string, string][] = []
  for (const field of fields) {
    const written = (valuesAfter(escapePattern(keyWordOf(field)), typed)[0] ?? onlyKey ?? '').replace(/\.$/, '')
    const name = referredName(written)
    const value = name ? !isInternalSecret(name) && (await secrets?.get(owner, name)) : written
    if (value) found.push([field, value])
  }
  return Object.fromEntries(found)
}

/** The text without the credentials that a user typed for these fields, nor the words that announce them. */
export function withoutCredentialFields(fields: readonly string[], text: string): string {
  const names = fields.map(keyWordOf).filter((name) => PLAIN_NAME.test(name))
  const keyWords = [...names.map(escapePattern), ANY_KEY_WORD].join('|')
  return withBareReferences(text).replace(announced(keyWords, `${TYPED_VALUE}${QUOTE}`), ' ')
}

function keyWordOf(field: string): string {
  return field.slice(field.lastIndexOf('.') + 1)
}

function valuesAfter(keyWord: string, text: string): string[] {
  return [...text.matchAll(announced(keyWord, `(${VALUE})`))].map(([, value = '']) => value)
}

function announced(keyWord: string, value: string): RegExp {
  return new RegExp(`(?:${keyWord})${QUOTE}\\s*[:=：是为]\\s*${QUOTE}${value}`, 'gi')
}
