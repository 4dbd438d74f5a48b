/** What the name of a field, a variable or an option says of its value. */

const SECRET_WORDS = new Set(['authorization', 'cookie', 'password', 'passwd', 'secret'])
const SECRET_LAST_WORDS = new Set(['key', 'ak', 'apikey', 'token', 'signature', 'credentials'])
/**
 * How names end that tell of what lies beside a secret, or of a key that opens nothing. `PRIMARY_KEY` is no such name: some
 * clouds call an account's key so.
 */
const NAMES_NO_SECRET =
  /(?:file|path|dir|folder|domain|type|policy|\b(?:project|sort|partition|object|cache|hot) ?key)$/

const KEY_NAMES = /pass|pwd|psw|token|secret|credential|code|码|钥|口令|令牌|凭证|凭据/i
const KEY_WORDS = /\b(?:key|auth|pat|pin|pw)\b/

/** `apiKey` and `Set-Cookie` name a secret; `keyName`, `tokenCount` and `COOKIE_FILE` only speak of one. */
export function isSecretField(name: string): boolean {
  const text = wordsOf(name)
  const words = text.split(' ')
  const speaksOfOne = words.some((word) => SECRET_WORDS.has(word)) || SECRET_LAST_WORDS.has(words.at(-1) ?? '')
  return speaksOfOne && !NAMES_NO_SECRET.test(text)
}

export function isSecretVariable(name: string): boolean {
  return /KEY|TOKEN|SECRET|PASSWORD|_(?:PASS|PWD|PAT)$/i.test(name) && !NAMES_NO_SECRET.test(wordsOf(name))
}

/** For a card's field, which whoever made the service has named: `GITHUB_PAT` and 授权码 take a key, too. */
export function mayTakeKey(name: string): boolean {
  const words = wordsOf(name)
  return (KEY_NAMES.test(name) || KEY_WORDS.test(words)) && !NAMES_NO_SECRET.test(words)
}

/** As in "api key" for `apiKey`, `API_KEY` and `--api-key`. */
function wordsOf(name: string): string {
  const words = name
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .match(/[a-z0-9]+/g)
  return words?.join(' ') ?? ''
}
