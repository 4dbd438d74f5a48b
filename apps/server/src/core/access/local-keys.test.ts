/*
 * Checks where localKeys and signingKey get their keys: from the configuration, from files in the
 * data folder, or newly made. A second call with the same folder stands for a later start of the
 * server. Damaged access and encryption keys must stop the start, whereas a damaged signing key is
 * replaced.
 */
import { chmodSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, testConfig } from '../../../test/config.ts'
import { captureLog } from '../../../test/log.ts'
import { redactText } from '../log/index.ts'
import { keyFiles, localKeys, signingKey } from './local-keys.ts'

/**
 * The mask drops the file type bits and keeps the permissions.
 */
const modeOf = (path: string) => statSync(path).mode & 0o777

test('the first start makes the keys; later ones reuse them and make them private again', async () => {
  const config = testConfig()
  const first = await localKeys(config)
  const signing = await signingKey(config.dataDir)
  const files = Object.values(keyFiles).map((name) => join(config.dataDir, name))
  // A trailing newline, as an editor may leave, must not change the key that is read.
  writeFileSync(join(config.dataDir, keyFiles.access), '\n', { flag: 'a' })
  // Opens up the folder and files, so that the private modes expected below can only come from the
  // later calls.
  for (const path of [config.dataDir, ...files]) chmodSync(path, 0o755)

  expect(first.accessKey).toMatch(/^[\w-]{43}$/)
  expect(await localKeys(config)).toEqual(first)
  expect(await signingKey(config.dataDir)).toBe(signing)
  expect([config.dataDir, ...files].map(modeOf)).toEqual([0o700, 0o600, 0o600, 0o600])
  // None of the three keys may survive in text that goes through the log's redaction.
  expect(redactText(`${first.accessKey} ${first.encryptionKey} ${signing}`)).toBe('[redacted] [redacted] [redacted]')
})

test('keys from the environment need no files', async () => {
  const encryptionKey = Buffer.alloc(32, 91).toString('base64')
  const config = testConfig({ accessKey: 'an-access-key-from-a-variable', encryptionKey })
  expect(await localKeys(config)).toEqual(config)
  expect(readdirSync(config.dataDir)).toEqual([])
})

test('a sample workspace, where anybody may sign in, never starts in a live folder', async () => {
  const { dataDir } = await localKeys(testConfig())
  await expect(localKeys(testConfig({ mode: 'sample', dataDir }))).rejects.toThrow(dataDir)
})

test('a folder in which anybody could sign in doesn’t go live until its mark is deleted', async () => {
  const { dataDir } = await localKeys(testConfig({ mode: 'sample' }))
  // The mark's name is read from the folder, not fixed here; the error must give its full path, so
  // that the user knows what to delete.
  const [mark = ''] = readdirSync(dataDir)
  await expect(localKeys(testConfig({ dataDir }))).rejects.toThrow(join(dataDir, mark))
  rmSync(join(dataDir, mark))
  expect(await localKeys(testConfig({ dataDir }))).toHaveProperty('accessKey')
})

// A key of 23 characters, an empty file and 31 bytes in place of 32. The file must keep its text,
// since overwriting it would destroy what is left of the key.
test.each([
  [keyFiles.access, 'k'.repeat(23)],
  [keyFiles.encryption, ''],
  [keyFiles.encryption, Buffer.alloc(31).toString('base64')],
])('a damaged %s stops the start and is left as it is', async (name, text) => {
  const config = testConfig()
  writeFileSync(join(config.dataDir, name), text)
  await expect(localKeys(config)).rejects.toThrow(`数据目录里的 ${name} 文件`)
  expect(readFileSync(join(config.dataDir, name), 'utf8')).toBe(text)
})

// The second value decodes to 32 bytes, so its length is right; it is refused for its base64url
// letters, "_" where standard base64 has "/".
test.each([
  ['KELVARN_ACCESS_KEY', { accessKey: 'short' }],
  ['TOKEN_ENCRYPTION_KEY', { encryptionKey: `${Buffer.alloc(32, 0xff).toString('base64url')}=` }],
])('a bad %s is blamed on the variable', async (variable, overrides) => {
  await expect(localKeys(testConfig(overrides))).rejects.toThrow(`环境变量 ${variable} `)
})

test.each(['', 'guessable'])('the signing key %j is replaced for good', async (text) => {
  captureLog()
  const dataDir = temporaryFolder()
  writeFileSync(join(dataDir, keyFiles.signing), text)

  const key = await signingKey(dataDir)

  // The new key is 32 bytes in base64. Getting the same one from the next call shows that it was
  // saved and not just made for this call.
  expect(Buffer.from(key, 'base64')).toHaveLength(32)
  expect(await signingKey(dataDir)).toBe(key)
})
