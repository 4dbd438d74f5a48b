/** Secrets at rest: AES-256-GCM, written as "v1.<iv>.<tag>.<ciphertext>" in base64url. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const VERSION = 'v1'
const CIPHER = 'aes-256-gcm'
export const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16

/** Never change it: no stored secret could be read again. */
const ASSOCIATED_DATA = Buffer.from('kelvarn:credentials:v1')

/** `key` is 32 bytes in base64. */
export function encryptSecret(text: string, key: string): string {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv(CIPHER, keyBytes(key), iv).setAAD(ASSOCIATED_DATA)
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return [VERSION, ...[iv, cipher.getAuthTag(), ciphertext].map((part) => part.toString('base64url'))].join('.')
}

/** Fails when the text is malformed, was changed, or was encrypted under another key. */
export function decryptSecret(vaultText: string, key: string): string {
  const secretKey = keyBytes(key)
  const [version, ...parts] = vaultText.split('.')
  const [iv, tag, ciphertext] = parts.map((part) => decodeExactly(part, 'base64url'))
  if (
    version !== VERSION ||
    parts.length !== 3 ||
    iv?.length !== IV_BYTES ||
    tag?.length !== TAG_BYTES ||
    !ciphertext
  ) {
    throw new Error('Invalid encrypted secret')
  }
  try {
    const decipher = createDecipheriv(CIPHER, secretKey, iv).setAAD(ASSOCIATED_DATA).setAuthTag(tag)
    return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString('utf8')
  } catch {
    throw new Error('Unable to authenticate or decrypt credential')
  }
}

export function isBase64Key(text: string): boolean {
  return decodeExactly(text, 'base64')?.length === KEY_BYTES
}

function keyBytes(key: string): Buffer {
  if (!isBase64Key(key)) throw new Error('Credential encryption requires a 32-byte base64 key')
  return Buffer.from(key, 'base64')
}

/** Node's decoder takes either alphabet and skips what it doesn't know. Only encoding back shows it. */
function decodeExactly(text: string, encoding: 'base64' | 'base64url'): Buffer | undefined {
  const bytes = Buffer.from(text, encoding)
  return bytes.toString(encoding) === text ? bytes : undefined
}
