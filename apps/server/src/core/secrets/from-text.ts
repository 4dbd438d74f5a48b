import { isSecretField, isSecretVariable } from '../log/index.ts'
import { escapePattern } from '../util/pattern.ts'
import { referredName, withBareReferences } from './notation.ts'
import { isInternalSecret } from './references.ts'
import type { Secrets } from './secrets.ts'

const ANY_KEY_WORD = 'api[ _-]?key|token|密钥|key'
const QUOTE = '["\'`]?'
/** As in "key 是 expired 了吗" and "token 是 GitHub 上那个". */
const SPEAKS_OF_KEY = '(?:[a-z]{1,15}|\\d{1,5})\\s?[了的吗么还上里中端位版这那]'
/** Of a key. No sentence in Chinese, and no question mark: "token 是什么" types none. */
const TYPED_VALUE = `(?!${SPEAKS_OF_KEY})(?:(?!["'\`,;])[!-~])*(?!["'\`,;?])[!-~]`
/** Of another field, which may be a folder's name. */
const ANY_VALUE = '[^\\s"\'`,，;；。！？“”「」『』（）【】《》]+'
const REFERRED = '\\$\\{[\\w.-]+\\}'
/** As in an address that the user has copied. */
const PLACEHOLDER = '<[^<>]+>'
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
  // "申请 key：https://…" is where to get one.
  const keys = valuesAfter(ANY_KEY_WORD, `(?!https?:)${TYPED_VALUE}`, typed)
  const onlyKey = fields.length === 1 && keys.length === 1 ? keys[0] : undefined

  const found: [string, string][] = []
  for (const field of fields) {
    const keyWord = keyWordOf(field)
    const value = isSecretField(keyWord) || isSecretVariable(keyWord) ? TYPED_VALUE : ANY_VALUE
    const written = (valuesAfter(escapePattern(keyWord), value, typed)[0] ?? onlyKey ?? '').replace(/\.$/, '')
    const name = referredName(written)
    const meant = name ? !isInternalSecret(name) && (await secrets?.get(owner, name)) : written
    if (meant) found.push([field, meant])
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

function valuesAfter(keyWord: string, value: string, text: string): string[] {
  const typed = `(${REFERRED}|(?!${PLACEHOLDER})${value})`
  return [...text.matchAll(announced(keyWord, typed))].map(([, found = '']) => found)
}

function announced(keyWord: string, value: string): RegExp {
  return new RegExp(`(?:${keyWord})${QUOTE}\\s*[:=：是为]\\s*${QUOTE}${value}`, 'gi')
}
