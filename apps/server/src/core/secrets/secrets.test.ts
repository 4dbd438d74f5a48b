import { expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { type Keychain, Secrets } from './secrets.ts'

test('the vault keeps the newest value for its owner alone, and not in the clear', async () => {
  const { store, secrets } = await emptySecrets()
  await secrets.set('ann', 'key', 'first-value')
  await secrets.set('ann', 'key', 'second-value')
  await secrets.remove('bob', 'key')

  expect(await secrets.get('ann', 'key')).toBe('second-value')
  expect(await secrets.get('bob', 'key')).toBeUndefined()
  expect(await secrets.list('bob')).toEqual([])
  expect(JSON.stringify(await store.query('select * from secrets'))).not.toContain('second-value')
})

test('with a keychain the value lives only there, and its removal cannot fail on the keychain', async () => {
  const store = await emptyStore()
  const entries = new Map<string, string>()
  const keychain: Keychain = {
    get: async (account) => entries.get(account),
    set: async (account, value) => void entries.set(account, value),
    delete: () => Promise.reject(new Error('locked')),
  }
  const secrets = new Secrets({ store, keychain })
  await secrets.set('ann', 'key', 'value')

  expect([...entries]).toEqual([['kelvarn/ann/key', 'value']])
  expect((await store.query('select ciphertext from secrets')).rows).toEqual([{ ciphertext: null }])
  expect(await secrets.get('ann', 'key')).toBe('value')
  expect(await new Secrets({ store }).get('ann', 'key')).toBeUndefined()

  await secrets.remove('ann', 'key')
  expect(await secrets.get('ann', 'key')).toBeUndefined()
})

test('a removal inside a transaction is rolled back with it', async () => {
  const { store, secrets } = await emptySecrets()
  await secrets.set('ann', 'key', 'value')
  const failing = store.transaction(async (query) => {
    await secrets.removeIn(query, 'ann', 'key')
    throw new Error('later step')
  })
  await expect(failing).rejects.toThrow('later step')
  expect(await secrets.get('ann', 'key')).toBe('value')
})
