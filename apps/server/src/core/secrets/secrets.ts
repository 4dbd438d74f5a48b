import { decryptSecret, encryptSecret } from '@assistant/integrations/vault'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Query, Store } from '../db/store.ts'
import { AppError } from '../errors.ts'

/** What a name that comes from outside must look like. */
export const secretName = /^[\w.-]{1,128}$/

/** The operating system's keychain, as the desktop host hands it in. */
export interface Keychain {
  get(account: string): Promise<string | undefined>
  set(account: string, value: string): Promise<void>
  delete(account: string): Promise<void>
}

export interface SavedSecret {
  name: string
  value: string
}

interface SecretsOptions {
  store: Pick<Store, 'query'>
  encryptionKey?: string
  keychain?: Keychain
}

/**
 * The owners' named secrets. Each has a row; its value is in the keychain when there is one, and otherwise
 * encrypted in that row.
 */
export class Secrets {
  readonly #options: SecretsOptions
  readonly #listeners: ((owner: string, secret: SavedSecret) => void)[] = []

  constructor(options: SecretsOptions) {
    this.#options = options
  }

  /** Fails when the keychain does, or when the value can't be decrypted. */
  async get(owner: string, name: string): Promise<string | undefined> {
    const { store, keychain } = this.#options
    const { rows } = await store.query<{ ciphertext: string | null }>(
      'select ciphertext from secrets where owner = $1 and name = $2',
      [owner, name],
    )
    const [row] = rows
    if (!row) return undefined
    return row.ciphertext === null ? keychain?.get(accountOf(owner, name)) : decryptSecret(row.ciphertext, this.#key())
  }

  /** Fails with 503 when none can be saved, as in sample mode: for work whose end is a secret. */
  checkSavable(): void {
    if (!this.#options.keychain) this.#key()
  }

  async set(owner: string, name: string, value: string): Promise<void> {
    const { store, keychain } = this.#options
    await keychain?.set(accountOf(owner, name), value)
    await store.query(
      `insert into secrets (owner, name, ciphertext) values ($1, $2, $3)
       on conflict (owner, name) do update set ciphertext = excluded.ciphertext, updated_at = now()`,
      [owner, name, keychain ? null : encryptSecret(value, this.#key())],
    )
    for (const listener of this.#listeners) listener(owner, { name, value })
  }

  /** The listener hears of every saved secret before `set` returns. */
  onSet(listener: (owner: string, secret: SavedSecret) => void): void {
    this.#listeners.push(listener)
  }

  remove(owner: string, name: string): Promise<void> {
    return this.removeIn(this.#options.store.query, owner, name)
  }

  /** Removes a secret as part of the caller's transaction. */
  async removeIn(query: Query, owner: string, name: string): Promise<void> {
    try {
      await this.#options.keychain?.delete(accountOf(owner, name))
    } catch {
      // Without its row the entry is never read again.
    }
    await query('delete from secrets where owner = $1 and name = $2', [owner, name])
  }

  /** Ordered by name, and without the values. */
  async list(owner: string): Promise<{ name: string; updatedAt: string }[]> {
    const { rows } = await this.#options.store.query<{ name: string; updated_at: Date }>(
      'select name, updated_at from secrets where owner = $1 order by name collate "C"',
      [owner],
    )
    return rows.map((row) => ({ name: row.name, updatedAt: row.updated_at.toISOString() }))
  }

  #key(): string {
    const { encryptionKey } = this.#options
    if (!encryptionKey) throw new AppError(zhCN.settings.noEncryptionKey, 503)
    return encryptionKey
  }
}

function accountOf(owner: string, name: string): string {
  return `kelvarn/${owner}/${name}`
}
