/**
 * Keeps secrets out of whatever the server writes as text. It knows them by three signs: values that the process
 * has seen, field names that look secret, and the shapes of common tokens.
 */
import { inspect } from 'node:util'
import {
  isPlainWord,
  looksHarmless,
  looksLikeSetting,
  MAX_SECRET_LENGTH,
  MIN_SECRET_LENGTH,
  mayBeKey,
} from '../secrets/may-be-key.ts'
import { REFERENCE, referenceTo } from '../secrets/notation.ts'
import { isSecretField, isSecretVariable, mayTakeKey } from '../secrets/secret-names.ts'
import { escapePattern } from '../util/pattern.ts'

/** Stands where a secret stood. */
export const REDACTED = '[redacted]'
const UNREADABLE = '[unreadable]'
const MAX_DEPTH = 8

/** The groups: the sign before it that a value begins here, if there is one, and the word behind "Bearer". */
const BEARER = /(?<=(["'`“‘「:：=]\s{0,9})?)\bBearer\s+([\w.~+/=-]+)/gi
const TOKEN_SHAPES = [BEARER, /\b(?:sk-|xai-|gsk_|AIza)[\w-]{12,}/g, /(?<![\w-])eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]*/g]

/** As in "Bearer YOUR_TOKEN". */
const PLACEHOLDER = /^[A-Z]+(?:_[A-Z]+)+$/

const NOTHING = /(?!)/g
const secrets = new Set<string>()
let anySecret = NOTHING
/** Finds only the secrets that can be a key, and not one that is a phone number. */
let anyKey = NOTHING

/** Remembers a value exactly as it stands, for the life of the process. */
export function rememberCredential(value: string): void {
  if (value.length < MIN_SECRET_LENGTH || value.length > MAX_SECRET_LENGTH) return
  if (value.includes('${') || secrets.has(value)) return
  secrets.add(value)
  anySecret = patternOf([...secrets])
  anyKey = patternOf([...secrets].filter(mayBeKey))
}

function patternOf(values: string[]): RegExp {
  if (values.length === 0) return NOTHING
  // Longest first, or a secret that begins with another one would leave its tail behind.
  const longestFirst = values.sort((a, b) => b.length - a.length)
  return new RegExp(longestFirst.map(escapePattern).join('|'), 'g')
}

/** For tests, whose files share a process. */
export function forgetSecrets(): void {
  secrets.clear()
  anySecret = anyKey = NOTHING
}

/** Remembers a value without the white space around it. */
export function rememberSecret(value: string | undefined): void {
  if (value) rememberCredential(value.trim())
}

/** Remembers what was typed into a card's field. Most take a setting, which stands in files and pages too. */
export function rememberTyped(field: string, value: string): void {
  const name = field.slice(field.lastIndexOf('.') + 1)
  if (isSecretField(name) || !isSetting(name, value)) rememberSecret(value)
}

function isSetting(name: string, value: string): boolean {
  return looksHarmless(value) || (looksLikeSetting(value.trim()) && !mayTakeKey(name))
}

/** Remembers a setting's value when its name says that it is secret, with the other forms in which it travels. */
export function rememberNamedSecret(kind: string, name: string, value: string): void {
  if (value.includes('${')) return
  if (!isSecretField(name) && !(kind === 'env' && isSecretVariable(name) && !isSetting(name, value))) return
  if (kind === 'url') {
    if (value.length < MIN_SECRET_LENGTH) return
    rememberCredential(value)
    rememberCredential(encodeURIComponent(value.toWellFormed()))
    return
  }
  rememberSecret(value)
  const afterScheme = /^\s*[a-z][\w-]*\s+(\S+)\s*$/i.exec(value)?.[1]
  rememberSecret(afterScheme)
}

/** Whether the whole text has the shape of a common token. */
export function isToken(text: string): boolean {
  return TOKEN_SHAPES.some((shape) => text.match(shape)?.[0] === text)
}

/** The text without secrets. Credential references stay whole, so it still says which credential was meant. */
export function redactText(text: string): string {
  return besideReferences(text, (piece) => replaceSecrets(piece, [anySecret, ...TOKEN_SHAPES], () => REDACTED))
}

/**
 * As `redactText`, for whoever goes on to work with the text: "Bearer token" in a draft stays, and so does the phone
 * number that is somebody's password, where a log would rather lose a word. `hide` answers what is put in a secret's
 * place.
 */
export function maskText(text: string, hide: (secret: string) => string = () => REDACTED): string {
  const hideBearer = (found: string, beginsValue: string | undefined, word: string) =>
    isHarmless(word.replace(/(?<!\.)\.+$/, ''), beginsValue !== undefined) ? found : hide(found)
  const others = TOKEN_SHAPES.filter((shape) => shape !== BEARER)
  // The file "xai-methods-2026.pdf" and the style "sk-folding-cube" are no keys.
  const hideToken = (found: string) => (looksLikeSetting(found) ? found : hide(found))
  return besideReferences(text, (piece) =>
    replaceSecrets(replaceSecrets(piece, [anyKey], hide), others, hideToken).replace(BEARER, hideBearer),
  )
}

function isHarmless(word: string, beginsValue: boolean): boolean {
  return PLACEHOLDER.test(word) || (!beginsValue && isPlainWord(word))
}

function besideReferences(text: string, change: (piece: string) => string): string {
  return text
    .split(REFERENCE)
    .map((piece, index) => (index % 2 === 1 ? referenceTo(piece) : change(piece)))
    .join('')
}

function replaceSecrets(text: string, patterns: readonly RegExp[], hide: (secret: string) => string): string {
  return patterns.reduce((rest, pattern) => rest.replace(pattern, (secret) => hide(secret)), text)
}

/** A deep copy without secrets that JSON can always serialise. Never throws, whatever the value does when read. */
export function redact(value: unknown): unknown {
  return redactRead(() => value, [])
}

function redactRead(read: () => unknown, parents: readonly object[]): unknown {
  try {
    return redactValue(read(), parents)
  } catch {
    return UNREADABLE
  }
}

function redactValue(value: unknown, parents: readonly object[]): unknown {
  if (typeof value === 'string') return redactText(value)
  if (value === undefined || value === null || typeof value === 'number' || typeof value === 'boolean') return value
  if (typeof value !== 'object') return inspected(value)
  // Followed down to the depth limit, a cycle would end in inspected text, which shows its secret fields.
  if (parents.includes(value)) return '[circular]'
  if (value instanceof Error) return redactError(value, parents)
  if (parents.length > MAX_DEPTH) return inspected(value)

  const path = [...parents, value]
  if (Array.isArray(value)) return value.map((item) => redactRead(() => item, path))
  if (![Object.prototype, null].includes(Object.getPrototypeOf(value))) return inspected(value)
  return Object.fromEntries(
    Object.keys(value).map((key) => [
      key,
      isSecretField(key) ? REDACTED : redactRead(() => Reflect.get(value, key), path),
    ]),
  )
}

function redactError(error: Error, parents: readonly object[]): Error {
  const path = [...parents, error]
  const followCause = error.cause !== undefined && parents.length < MAX_DEPTH
  const copy = new Error(redactText(error.message), followCause ? { cause: redactRead(() => error.cause, path) } : {})
  copy.name = error.name
  copy.stack = error.stack && redactText(error.stack)
  return 'code' in error ? Object.assign(copy, { code: redactRead(() => error.code, path) }) : copy
}

function inspected(value: unknown): string {
  return redactText(inspect(value, { depth: 2, breakLength: Number.POSITIVE_INFINITY, compact: true }))
}
