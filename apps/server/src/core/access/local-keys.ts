/** The server's three keys. Each is made at the first start and kept as a file in the data folder. */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isBase64Key, KEY_BYTES } from '@assistant/integrations/vault'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MIN_ACCESS_KEY_LENGTH, type ServerConfig } from '../config.ts'
import { log, rememberSecret } from '../log/index.ts'
import { readOrCreate, replaceFile } from '../util/private-file.ts'

export const keyFiles = {
  access: 'access-key',
  encryption: 'token-encryption-key',
  signing: 'session-signing-key',
} as const

/** Left in the folder by every start of a sample workspace. */
const SAMPLE_MARK = 'sample-workspace'

/**
 * In live mode, the configuration with its access and encryption keys, from the files where the environment gave
 * none. An unusable key stops the start, and the message names where it came from: whoever deletes a sound key file
 * loses every saved secret.
 *
 * A sample workspace, where anybody may sign in, keeps no secrets. It doesn't start where the user has worked: others
 * would read that, and could have the saved keys sent to them once the server is live again. Nor does the server go live
 * where a sample workspace was: what others have left there would act for the user.
 */
export async function localKeys(config: ServerConfig): Promise<ServerConfig> {
  const texts = zhCN.localKeys
  const sampleMark = join(config.dataDir, SAMPLE_MARK)
  if (config.mode === 'sample') {
    const isLive = [keyFiles.access, keyFiles.encryption].some((name) => existsSync(join(config.dataDir, name)))
    if (isLive) throw new Error(texts.sampleInLiveFolder(config.dataDir))
    await mkdir(config.dataDir, { recursive: true, mode: 0o700 })
    await writeFile(sampleMark, '')
    return { ...config, encryptionKey: undefined }
  }
  if (existsSync(sampleMark)) throw new Error(texts.liveInSampleFolder(config.dataDir, sampleMark))
  await mkdir(config.dataDir, { recursive: true, mode: 0o700 })
  await restrict(config.dataDir, 0o700)

  const accessKey = config.accessKey ?? (await keyFromFile(join(config.dataDir, keyFiles.access), 'base64url'))
  if (accessKey.length < MIN_ACCESS_KEY_LENGTH) {
    throw new Error(
      config.accessKey ? texts.accessVariableTooShort('KELVARN_ACCESS_KEY') : texts.accessTooShort(keyFiles.access),
    )
  }

  const encryptionKey = config.encryptionKey ?? (await keyFromFile(join(config.dataDir, keyFiles.encryption), 'base64'))
  if (!isBase64Key(encryptionKey)) {
    throw new Error(
      config.encryptionKey
        ? texts.encryptionVariableInvalid('TOKEN_ENCRYPTION_KEY')
        : texts.encryptionInvalid(keyFiles.encryption),
    )
  }

  rememberSecret(accessKey)
  rememberSecret(encryptionKey)
  return { ...config, accessKey, encryptionKey }
}

/**
 * The key of signed links. With an empty or damaged one anybody could forge links, and a new one costs only the
 * links of the last minutes, so it is replaced.
 */
export async function signingKey(dataDir: string): Promise<string> {
  await mkdir(dataDir, { recursive: true, mode: 0o700 })
  const path = join(dataDir, keyFiles.signing)
  let key = await readOrCreate(path, () => newKey('base64'))
  if (!isBase64Key(key.trim())) {
    key = newKey('base64')
    await replaceFile(path, key)
    log('warn', 'replaced a damaged key file', { file: keyFiles.signing })
  }
  await restrict(path, 0o600)
  rememberSecret(key)
  return key
}

async function keyFromFile(path: string, encoding: BufferEncoding): Promise<string> {
  const text = await readOrCreate(path, () => newKey(encoding))
  await restrict(path, 0o600)
  return text.trim()
}

function newKey(encoding: BufferEncoding): string {
  return randomBytes(KEY_BYTES).toString(encoding)
}

/** A restored backup may have come back readable for everyone. */
async function restrict(path: string, mode: number): Promise<void> {
  if (process.platform !== 'win32') await chmod(path, mode)
}
