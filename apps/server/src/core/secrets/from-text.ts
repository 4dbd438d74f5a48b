import { escapePattern } from '../util/pattern.ts'
import { mayBeKey, standsForKey } from './may-be-key.ts'
import { referredName, withBareReferences } from './notation.ts'
import { isInternalSecret } from './references.ts'
import { isSecretField, isSecretVariable } from './secret-names.ts'
import type { Secrets } from './secrets.ts'

/** How a credential is announced in a sentence, and what it may look like. The first two are patterns. */
interface Announced {
  keyWord: string
  value: string
  /** Whether "… 是 …" gives this value, and doesn't only speak of it. Behind a colon or in quotes it is always given. */
  isMeant(value: string): boolean
}

/** What a key may consist of. Chinese isn't part of it: "token 是什么" types none. */
const KEY = '(?:(?!["\'`,;])[!-~])+'
/** What any other field may consist of, such as a folder's name. */
const ANY_VALUE = '[^\\s"\'`,，;；。！？“”「」『』（）【】《》]+'
const REFERRED = '\\$\\{[\\w.-]+\\}'
/** As in an address that the user has copied. */
const PLACEHOLDER = '<[^<>]+>'
const PLAIN_NAME = /^[\w.-]+$/
/** As in "key 是 DeepSeek 官网申请的" and "token 是 read-only 的吗". */
const NAME = /^[a-z]{1,15}(?:[-_][a-z]{1,15})*\.?$/i

const NAMELESS_KEY: Announced = {
  keyWord: 'api[ _-]?key|token|密钥|key',
  // "申请 key：https://…" is where to get one.
  value: `(?!https?:)${KEY}`,
  // "key 是 3 月那次给的" and "key 是 ann@163.com 那个账号的" give none.
  isMeant: (value) => mayBeKey(value) && !NAME.test(value),
}
const COMMON_WORD = new RegExp(`^(?:${NAMELESS_KEY.keyWord})$`, 'i')

/**
 * Picks credentials out of what a user typed ("token 是 …"). A field is announced by the part of its name after the
 * last dot; when only one is asked for, any common word for a key will do. Of two different values, such as an old key
 * and a new one, neither is taken. A reference there stands for a saved secret; without `secrets` it stands for nothing.
 */
export async function credentialFieldsFromText(
  secrets: Pick<Secrets, 'get'> | undefined,
  owner: string,
  fields: readonly string[],
  text: string,
): Promise<Record<string, string>> {
  const typed = withBareReferences(text)
  const keyWords = fields.map(keyWordOf)
  const found: [string, string][] = []
  for (const field of fields) {
    const keyWord = keyWordOf(field)
    // "GITHUB_TOKEN=…" isn't for TOKEN, too.
    const longer = keyWords.filter((other) => other.length > keyWord.length)
    const rest = longer.reduce((left, other) => without(announcedBy(other), left), typed)
    const announced = announcedBy(keyWord)
    // Nor is "SECRET_KEY=…" beside "API_KEY=…" another value for API_KEY, which any word for a key may announce.
    const named = valuesIn(typed, { ...announced, keyWord: `(?<![\\w-])${escapePattern(keyWord)}` })
    const own = named.size > 0 ? named : valuesIn(rest, announced)
    const [written = '', another] = own.size === 0 && fields.length === 1 ? valuesIn(rest, NAMELESS_KEY) : own
    if (another !== undefined) continue
    const name = referredName(written)
    const meant = name ? !isInternalSecret(name) && (await secrets?.get(owner, name)) : written
    if (meant) found.push([field, meant])
  }
  return Object.fromEntries(found)
}

/** The text without the credentials that a user typed for these fields, nor the words that announce them. */
export function withoutCredentialFields(fields: readonly string[], text: string): string {
  const names = fields.map(keyWordOf).filter((name) => PLAIN_NAME.test(name))
  return [...names.map(announcedKey), NAMELESS_KEY].reduce(
    (rest, announced) => without(announced, rest),
    withBareReferences(text),
  )
}

function keyWordOf(field: string): string {
  return field.slice(field.lastIndexOf('.') + 1)
}

function announcedBy(keyWord: string): Announced {
  if (isSecretField(keyWord) || isSecretVariable(keyWord)) return announcedKey(keyWord)
  return { keyWord: escapePattern(keyWord), value: ANY_VALUE, isMeant: () => true }
}

function announcedKey(keyWord: string): Announced {
  if (COMMON_WORD.test(keyWord)) return NAMELESS_KEY
  return { keyWord: escapePattern(keyWord), value: KEY, isMeant: (value) => !NAME.test(value) }
}

function valuesIn(text: string, announced: Announced): Set<string> {
  const values = [...text.matchAll(patternOf(announced))].flatMap(([, ...found]) => meantValue(found, announced) ?? [])
  return new Set(values.map((value) => value.replace(/\.$/, '')).filter((value) => !standsForKey(value)))
}

function without(announced: Announced, text: string): string {
  return text.replace(patternOf(announced), (all, ...found) => (meantValue(found, announced) === undefined ? all : ' '))
}

function patternOf({ keyWord, value }: Announced): RegExp {
  const typed = (value: string) => `(${REFERRED}|(?!${PLACEHOLDER})${value})`
  const sign = '(?:(?:[是为]\\s*)?[:：=]\\s*["\'`“「]?|[是为]\\s*["\'`“「])'
  // The question mark of "key 是 sk-1?" is the sentence's.
  const spoken = `[是为]\\s*${typed(`${value}(?<!\\?)`)}`
  return new RegExp(`(?:${keyWord})["'\`]?\\s*(?:${sign}${typed(value)}|${spoken})`, 'gi')
}

function meantValue([written, spoken]: (string | undefined)[], { isMeant }: Announced): string | undefined {
  if (written !== undefined || spoken === undefined) return written
  return referredName(spoken) !== undefined || isMeant(spoken) ? spoken : undefined
}
