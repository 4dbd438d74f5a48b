/** Keeps the server's secrets out of its database: one file for each, encrypted by the system's secure storage. */
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '@assistant/server/core/errors'
import type { Keychain } from '@assistant/server/core/secrets/secrets'
import { settlesWithin } from '@assistant/server/core/util/abort'
import { unlessMissing } from '@assistant/server/core/util/error-code'
import { sha256Hex } from '@assistant/server/core/util/hash'
import { replaceFile } from '@assistant/server/core/util/private-file'
import { messageOf } from '@assistant/server/core/util/text'
import type { SecureStorage } from '../framework.ts'

/** The system may be asking the user for access, who may be away. */
const KEYCHAIN_TIMEOUT_MS = 30_000

interface KeychainOptions {
  dir: string
  safeStorage: SecureStorage
  timeoutMs?: number
}

/** A keychain, or the reason why there is none. Each of its operations fails with an `AppError` of status 503. */
export function openKeychain({ dir, safeStorage, timeoutMs = KEYCHAIN_TIMEOUT_MS }: KeychainOptions): {
  keychain?: Keychain
  reason?: string
} {
  const encrypt = safeStorage.encryptStringAsync?.bind(safeStorage)
  const decrypt = safeStorage.decryptStringAsync?.bind(safeStorage)
  // Linux without a password manager encrypts with a password that everybody knows.
  if (!encrypt || !decrypt || safeStorage.getSelectedStorageBackend?.() === 'basic_text') {
    return { reason: 'safeStorage 异步接口不可用' }
  }

  const fileOf = (name: string) => join(dir, `${sha256Hex(name)}.bin`)
  /**
   * Those under way, and those that were refused a moment ago: the system may ask the user each time. Whoever joins one
   * waits no longer than the first, since the user may be away.
   */
  const reads = new Map<string, { value: Promise<string | undefined>; deadline: number }>()

  const decrypted = async (name: string) => {
    const ciphertext = await unlessMissing(readFile(fileOf(name)))
    return ciphertext && (await decrypt(ciphertext)).result
  }

  function read(name: string) {
    const earlier = reads.get(name)
    if (earlier) return earlier
    const reading = { value: decrypted(name), deadline: Date.now() + timeoutMs }
    const forget = () => reads.delete(name)
    reading.value.then(forget, () => setTimeout(forget, timeoutMs).unref())
    reads.set(name, reading)
    return reading
  }

  async function attempt<T>(action: string, operation: () => Promise<T>, patience = timeoutMs): Promise<T> {
    try {
      const running = operation()
      if (!(await settlesWithin(running, patience))) throw new Error(`系统钥匙串 ${timeoutMs / 1000} 秒没有响应`)
      return await running
    } catch (error) {
      throw new AppError(`系统钥匙串${action}失败:${messageOf(error)}`, 503)
    }
  }

  return {
    keychain: {
      get(name) {
        const { value, deadline } = read(name)
        return attempt('读取', () => value, Math.max(deadline - Date.now(), 0))
      },
      set: (name, value) =>
        attempt('保存', async () => {
          const ciphertext = await encrypt(value)
          await mkdir(dir, { recursive: true, mode: 0o700 })
          await replaceFile(fileOf(name), ciphertext)
          reads.delete(name)
        }),
      delete: (name) => attempt('删除', () => rm(fileOf(name), { force: true })),
    },
  }
}
