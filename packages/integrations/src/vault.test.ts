/*
 * Covers the round trip, the stored format and the refusals: a misshapen text is turned down
 * before decryption, a well-formed one with the wrong key or content during it.
 */
import { expect, test } from 'vitest'
import { decryptSecret, encryptSecret } from './vault.ts'

/**
 * These bytes encode with `+` and a closing `=`, so both replacements in the last test really
 * change the key.
 */
const key = Buffer.alloc(32, 0xfb).toString('base64')
const [, iv, tag, ciphertext] = encryptSecret('口令', key).split('.')

test.each(['', '口令 😀 $&'])('%j comes back, and never encrypts the same way twice', (text) => {
  const stored = encryptSecret(text, key)
  expect(decryptSecret(stored, key)).toBe(text)
  expect(encryptSecret(text, key)).not.toBe(stored)
})

test('what an earlier release stored can still be read', () => {
  expect(decryptSecret('v1.nge__4_TwQJez4n7.AURnGYI6BR9h5dn5cwsUuA.zJE-IfCN', key)).toBe('口令')
})

// Apart from the padded tag, the parts still decode: the vector grows to 13 bytes, and 16
// characters of tag give 12.
test.each([
  ['a fifth part', `v1.${iv}.${tag}.${ciphertext}.AA`],
  ['another version', `v2.${iv}.${tag}.${ciphertext}`],
  ['a longer vector', `v1.${iv}AA.${tag}.${ciphertext}`],
  ['a shortened tag', `v1.${iv}.${tag?.slice(0, 16)}.${ciphertext}`],
  ['padding', `v1.${iv}.${tag}==.${ciphertext}`],
])('a text with %s is malformed', (_, text) => {
  expect(() => decryptSecret(text, key)).toThrow('Invalid encrypted secret')
})

test.each([
  ['another key', `v1.${iv}.${tag}.${ciphertext}`, Buffer.alloc(32, 1).toString('base64')],
  ['a changed text', `v1.${iv}.${tag}.${ciphertext}AAAA`, key],
])('%s is noticed', (_, text, otherKey) => {
  expect(() => decryptSecret(text, otherKey)).toThrow('Unable to authenticate or decrypt credential')
})

test.each([Buffer.alloc(31).toString('base64'), key.replaceAll('+', '-'), key.replace('=', '')])(
  'the key %s is refused in both directions',
  (badKey) => {
    expect(() => encryptSecret('x', badKey)).toThrow('requires a 32-byte base64 key')
    // Encrypting with the good key leaves `decryptSecret` as the one that throws.
    expect(() => decryptSecret(encryptSecret('x', key), badKey)).toThrow('requires a 32-byte base64 key')
  },
)
