import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { sha256Hex } from '@assistant/server/core/util/hash'
import { assert, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { secureStorage } from '../../test/chromium/stand-ins.ts'
import type { SecureStorage } from '../framework.ts'
import { openKeychain } from './keychain.ts'

/**
 * Each call gets a folder of its own. `dir` doesn't exist yet: tests that plant a file make it
 * first.
 */
function open(changes: SecureStorage = {}, timeoutMs?: number) {
  const data = temporaryFolder()
  const dir = join(data, 'keychain')
  return { dir, ...openKeychain({ dir, timeoutMs, safeStorage: { ...secureStorage(() => data), ...changes } }) }
}

test('keeps one private, encrypted file for each name', async () => {
  const { dir, keychain } = open()
  assert(keychain)
  // A name that was never saved reads as undefined, and deleting it is no error.
  expect(await keychain.get('kelvarn/me/key')).toBeUndefined()
  await keychain.delete('kelvarn/me/key')
  await keychain.set('kelvarn/me/key', 'first value')
  await keychain.set('kelvarn/me/key', 'second value')

  const file = `${sha256Hex('kelvarn/me/key')}.bin`
  expect(await keychain.get('kelvarn/me/key')).toBe('second value')
  expect(readdirSync(dir)).toEqual([file])
  expect(readFileSync(join(dir, file), 'utf8')).not.toContain('value')
  // The mask leaves only the permission bits, without the file type.
  expect([dir, join(dir, file)].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600])

  // An unreadable value is an error, not a missing one, but it can still be deleted.
  writeFileSync(join(dir, file), 'damaged')
  await expect(keychain.get('kelvarn/me/key')).rejects.toThrow(/^系统钥匙串读取失败:./)
  await keychain.delete('kelvarn/me/key')
  expect(readdirSync(dir)).toEqual([])
})

test("gives up on a system that doesn't answer", async () => {
  // The limit of 20 ms appears in the message as 0.02 seconds.
  const { keychain } = open({ encryptStringAsync: () => new Promise(() => {}) }, 20)
  const failure = { status: 503, message: '系统钥匙串保存失败:系统钥匙串 0.02 秒没有响应' }
  await expect(keychain?.set('name', 'value')).rejects.toMatchObject(failure)
})

test('waits only once for a system that is asking the user', async () => {
  const answer = Promise.withResolvers<{ result: string; shouldReEncrypt: boolean }>()
  const decryptStringAsync = vi.fn(() => answer.promise)
  const { dir, keychain } = open({ decryptStringAsync }, 300)
  mkdirSync(dir)
  // Empty will do, since the replaced decryption ignores its input.
  writeFileSync(join(dir, `${sha256Hex('name')}.bin`), '')
  // Both reads time out after 300 ms, but the second waits on the decryption that the first began.
  for (let time = 0; time < 2; time++) await expect(keychain?.get('name')).rejects.toThrow('没有响应')
  expect(decryptStringAsync).toHaveBeenCalledOnce()

  // The late answer isn't lost: the next read gets it.
  answer.resolve({ result: 'value', shouldReEncrypt: false })
  expect(await keychain?.get('name')).toBe('value')
})

test('a refusal is not asked for twice in a row, and ends when the value is saved anew', async () => {
  const decryptStringAsync = vi.fn(() => Promise.reject(new Error('denied')))
  const { dir, keychain } = open({ decryptStringAsync })
  mkdirSync(dir)
  writeFileSync(join(dir, `${sha256Hex('name')}.bin`), '')
  for (let time = 0; time < 3; time++) await expect(keychain?.get('name')).rejects.toThrow('denied')
  expect(decryptStringAsync).toHaveBeenCalledOnce()

  // Saving forgets the remembered refusal, so the next read asks again: one call before, two
  // after.
  await keychain?.set('name', 'new')
  await expect(keychain?.get('name')).rejects.toThrow('denied')
  expect(decryptStringAsync).toHaveBeenCalledTimes(2)
})

test.for<SecureStorage>([{ decryptStringAsync: undefined }, { getSelectedStorageBackend: () => 'basic_text' }])(
  'stays off with %o',
  (changes) => {
    // `toEqual` ignores undefined members, so a `keychain` that is present but undefined passes
    // too.
    expect(open(changes)).toEqual({ dir: expect.any(String), reason: 'safeStorage 异步接口不可用' })
  },
)
