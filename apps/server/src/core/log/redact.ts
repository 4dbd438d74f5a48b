/**
 * Keeps secrets out of whatever the server writes as text. It knows them by three signs: values that the process
 * has seen, field names that look secret, and the shapes of common tokens.
 */
import { inspect } from 'node:util'
import { REFERENCE, referenceTo } from '../secrets/notation.ts'
import { escapePattern } from '../util/pattern.ts'

/** Shorter values ("1", "user", "default") stand in ordinary texts too, so no text is searched for them. */
export const MIN_SECRET_LENGTH = 8

/** Stands where a secret stood. */
export const REDACTED = '[redacted]'
const UNREADABLE = '[unreadable]'
const MAX_DEPTH = 8

/** Its groups: what tells that a value begins with it, and the word behind it. */
const BEARER = /(?<=(["'`“‘「:：=]\s{0,9})?)\bBearer\s+([\w.~+/=-]+)/gi
const TOKEN_SHAPES = [BEARER, /\b(?:sk-|xai-|gsk_|AIza)[\w-]{12,}/g, /(?<![\w-])eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]*/g]

/** Such as the password "postgres": ordinary texts hold it too. */
const PLAIN_WORD = /^(?:\p{L}\p{Ll}{0,14}|\p{Lu}{1,15})$/u
/** As in "Bearer YOUR_TOKEN". */
const PLACEHOLDER = /^[A-Z]+(?:_[A-Z]+)+$/

const SECRET_WORDS = new Set(['authorization', 'cookie', 'password', 'passwd', 'secret'])
const SECRET_LAST_WORDS = new Set(['key', 'ak', 'apikey', 'token', 'signature', 'credentials'])

const secrets = new Set<string>()
let secretsPattern: RegExp | undefined

/** Remembers a value exactly as it stands, for the life of the process. */
export function rememberCredential(value: string): void {
  if (value.length < MIN_SECRET_LENGTH || value.includes('${') || secrets.has(value)) return
  secrets.add(value)
  // Longest first, or a secret that begins with another one would leave its tail behind.
  const longestFirst = [...secrets].sort((a, b) => b.length - a.length)
  secretsPattern = new RegExp(longestFirst.map(escapePattern).join('|'), 'g')
}

/** For tests, whose files share a process. */
export function forgetSecrets(): void {
  secrets.clear()
  secretsPattern = undefined
}

/** Remembers a value without the white space around it. */
export function rememberSecret(value: string | undefined): void {
  if (value) rememberCredential(value.trim())
}

/** Remembers a setting's value when its name says that it is secret, with the other forms in which it travels. */
export function rememberNamedSecret(kind: string, name: string, value: string): void {
  if (value.includes('${')) return
  if (!isSecretField(name) && !(kind === 'env' && isSecretVariable(name))) return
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

export function isSecretVariable(name: string): boolean {
  return /KEY|TOKEN|SECRET|PASSWORD/i.test(name)
}

/** `apiKey` and `Set-Cookie` name a secret; `keyName` and `tokenCount` only speak of one. */
export function isSecretField(name: string): boolean {
  const words =
    name
      .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
      .toLowerCase()
      .match(/[a-z0-9]+/g) ?? []
  return words.some((word) => SECRET_WORDS.has(word)) || SECRET_LAST_WORDS.has(words.at(-1) ?? '')
}

/** The text without secrets. Credential references stay whole, so it still says which credential was meant. */
export function redactText(text: string): string {
  return besideReferences(text, (piece) => replaceSecrets(piece, TOKEN_SHAPES, () => REDACTED))
}

/**
 * The same for whoever goes on to work with the text: "Bearer token" in a draft stays, where a log would rather lose a
 * word. `hide` answers what is put in a secret's place.
 */
export function maskText(text: string, hide: (secret: string) => string = () => REDACTED): string {
  const hideBearer = (found: string, beginsValue: string | undefined, word: string) =>
    isHarmless(word.replace(/\.+$/, ''), beginsValue !== undefined) ? found : hide(found)
  const others = TOKEN_SHAPES.filter((shape) => shape !== BEARER)
  return besideReferences(text, (piece) => replaceSecrets(piece, others, hide).replace(BEARER, hideBearer))
}

function isHarmless(word: string, beginsValue: boolean): boolean {
  return PLACEHOLDER.test(word) || (!beginsValue && isPlainWord(word))
}

export function isPlainWord(text: string): boolean {
  return PLAIN_WORD.test(text)
}

function besideReferences(text: string, change: (piece: string) => string): string {
  return text
    .split(REFERENCE)
    .map((piece, index) => (index % 2 === 1 ? referenceTo(piece) : change(piece)))
    .join('')
}

function replaceSecrets(text: string, shapes: readonly RegExp[], hide: (secret: string) => string): string {
  const patterns = secretsPattern ? [secretsPattern, ...shapes] : shapes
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
