/*
 * Follows an owner's model settings from saving to the resolved model, through the resolver and
 * the HTTP routes. Settings and secrets go into a store, and some tests write damaged rows to it
 * directly, to reach failures that the normal calls don't produce. Owners without saved settings
 * get the profile seeded from `env`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { redactText } from '#core/log/index.ts'
import { labelledReferenceTo } from '#core/secrets/notation.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testModels } from '../../../test/models.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { modelRoutes } from './routes.ts'

/**
 * The spaces around the key are deliberate: `resolveKey` trims them, and the first test expects
 * the bare value.
 */
const env = { MODEL: 'openai/seeded', OPENAI_API_KEY: ' key-from-environment ' }

const only = (fields: object) => ({
  profiles: [{ id: 'a', model: 'm', vision: false, ...fields }],
  roles: { chat: 'a', task: 'a', summary: 'a' },
})
const withSavedKey = only({ kind: 'anthropic', apiKeyRef: 'secret:claude', baseUrl: 'http://h/v1/' })

test('the environment serves an owner until they save settings of their own', async () => {
  const { store, secrets } = await emptySecrets()
  const models = testModels(store, env, secrets)
  await secrets.set('ann', 'claude', 'key-from-the-vault')
  await models.save('ann', withSavedKey)

  expect(await models.resolve('ann', 'chat')).toMatchObject({ profile: { id: 'a' }, apiKey: 'key-from-the-vault' })
  expect(await models.resolve('bob', 'chat')).toMatchObject({
    profile: { model: 'seeded' },
    apiKey: 'key-from-environment',
  })
  // `resolveKey` passes the key to `rememberSecret` before returning it, so the log can redact it
  // from then on.
  expect(redactText('key-from-the-vault')).toBe('[redacted]')
})

test('no profile, and a key that cannot be read, answer 503', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warned.mockRestore())
  const { store, secrets } = await emptySecrets()
  const models = testModels(store, env, secrets)

  // An empty list is saved like any other settings, so the owner gets 503 and not the
  // environment's profile.
  await models.save('ann', { ...withSavedKey, profiles: [] })
  await expect(models.resolve('ann', 'chat')).rejects.toMatchObject({ status: 503, message: zhCN.models.notConfigured })

  await models.save('ann', withSavedKey)
  // With profiles present but neither a search role nor one called "default", the message names
  // the role instead.
  const searchless = { status: 503, message: zhCN.models.roleNotConfigured('search') }
  await expect(models.resolve('ann', 'search')).rejects.toMatchObject(searchless)
  // The damaged ciphertext makes the read throw; the resolver logs that and goes on as if the key
  // were absent.
  await store.query(`insert into secrets (owner, name, ciphertext) values ('ann', 'claude', 'damaged')`)
  const message = zhCN.models.missingKey('a', 'secret:claude')
  await expect(models.resolve('ann', 'chat')).rejects.toMatchObject({ status: 503, message })
  expect(warned).toHaveBeenCalledWith('[Kelvarn] saved secret "claude" could not be read: Invalid encrypted secret')
})

// A Gemini profile may name OPENAI_API_KEY, since the allowed references don't depend on the kind.
test.each([
  ['a provider', only({ kind: 'gemini', apiKeyRef: 'env:OPENAI_API_KEY' }), {}],
  ['Codex', only({ kind: 'codex' }), { service: 'codex' }],
])(
  'a model of %s redacts the credentials of an earlier process, without those that are lost',
  async (_, settings, expected) => {
    // The credential is saved through one `secrets` and the model resolved with the restarted one,
    // so its value has to come from the store, which `resolve` reads before it returns. The
    // damaged row must not prevent that.
    const { store, secrets, restarted } = await emptySecrets()
    await secrets.set('ann', 'MCP_A', 'never-to-a-model')
    await store.query(`insert into secrets (owner, name, ciphertext) values ('ann', 'MCP_LOST', 'damaged')`)
    const models = testModels(store, env, restarted().secrets)
    await models.save('ann', settings)

    const model = await models.resolve('ann', 'chat')
    expect(model).toMatchObject(expected)
    // Calling it on a copy shows that the function works apart from the object that `resolve`
    // returned.
    expect({ ...model }.redactCredentials(['never-to-a-model'])).toEqual([labelledReferenceTo('MCP_A')])
  },
)

test('in sample mode, where anybody may sign in, no profile gets a key of the environment', async () => {
  const { store, secrets } = await emptySecrets()
  const models = testModels(store, env, secrets, 'sample')
  // These settings are valid in themselves. The mode check refuses them before anything is
  // written, so "ann" still gets the seeded profile.
  const mine = only({ kind: 'gemini', apiKeyRef: 'env:OPENAI_API_KEY', baseUrl: 'https://mine.example' })
  await expect(models.save('ann', mine)).rejects.toMatchObject({ status: 403 })
  expect(await models.resolve('ann', 'chat')).toMatchObject({ profile: { model: 'seeded' } })
})

test('PUT /api/models stores the completed settings, and a refused one leaves them', async () => {
  const { store } = await emptySecrets()
  const { call } = mountRoutes('/api', modelRoutes({ models: testModels(store, env) }))
  const saved = await call('PUT', '/api/models', withSavedKey)
  expect(saved.body).toEqual({
    profiles: [{ ...withSavedKey.profiles[0], baseUrl: 'http://h', thinking: false, reasoningField: null }],
    roles: { ...withSavedKey.roles, vision: 'a' },
  })

  expect(await call('PUT', '/api/models', only({ kind: 'gemini', apiKeyRef: 'env:HOME' }))).toMatchObject({
    status: 422,
    body: { error: zhCN.models.keyRefNotAllowed },
  })
  // GET parses the stored document again, so parsing settings that are already complete must leave
  // them unchanged.
  expect(await call('GET', '/api/models')).toEqual(saved)
})
