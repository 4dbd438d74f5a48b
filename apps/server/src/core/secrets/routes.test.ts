/*
 * Calls the secret routes as a client would and compares their answers with what Secrets holds
 * afterwards. The callbacks onChanged and onSaved record what can be read at the moment they run,
 * so the tests check the order of steps inside a request as well as its result. The last test has
 * a Secrets without an encryption key and shows which check answers first.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { REDACTED, redactText } from '../log/index.ts'
import { secretRoutes } from './routes.ts'
import { Secrets } from './secrets.ts'

const onChanged = async () => {}

test('secrets are saved, listed by name without values or webhook keys, and removed', async () => {
  const { secrets } = await emptySecrets()
  const changes: [string, string | undefined][] = []
  // Reading the secret inside the callback proves that the change is stored before the notice: 'v'
  // after the PUT, undefined after the DELETE.
  const onChanged = async (name: string) => void changes.push([name, await secrets.get('ann', name)])
  const { call } = mountRoutes('/api', secretRoutes({ secrets, onChanged }), 'ann')
  for (const name of ['b.key', 'routine-webhook-1', 'a']) {
    expect((await call('PUT', `/api/secrets/${name}`, { value: ' v ' })).body).toEqual({ name, saved: true })
  }
  expect(await secrets.get('ann', 'a')).toBe('v')
  const updatedAt = expect.stringMatching(/^\d{4}-.*Z$/)
  expect((await call('GET', '/api/secrets')).body).toEqual({
    secrets: ['a', 'b.key'].map((name) => ({ name, updatedAt })),
  })

  expect((await call('DELETE', '/api/secrets/a')).body).toEqual({ name: 'a', removed: true })
  expect(changes.filter(([name]) => name === 'a')).toEqual([
    ['a', 'v'],
    ['a', undefined],
  ])
})

test("any value is kept out of texts at once; only a service's credential starts the scrub, which knows it by then", async () => {
  const { secrets, references } = await emptySecrets()
  const { call } = mountRoutes('/api', secretRoutes({ secrets, onChanged }))
  const seen: string[] = []
  // Sanitizing inside the callback shows whether the value is known by then. The array stays empty
  // for openai, whose name lacks the MCP_ prefix.
  references.onSaved = async (owner) => void seen.push(references.sanitize(owner, 'saved-by-route'))
  await call('PUT', '/api/secrets/openai', { value: ' a-model-key-2' })
  expect(redactText('OPENAI_API_KEY=a-model-key-2')).toBe(`OPENAI_API_KEY=${REDACTED}`)
  await call('PUT', '/api/secrets/MCP_A', { value: 'saved-by-route' })
  expect(seen).toEqual([expect.stringContaining('MCP_A')])
})

// The first two fail on the name, before the body is read. Two spaces are trimmed to an empty
// value, which the schema refuses. Only the last gets as far as saving.
test.each([
  ['PUT', 'a%20b', 'v', 400, zhCN.settings.badSecret],
  ['DELETE', 'a%2Fb', 'v', 400, zhCN.settings.badSecret],
  ['PUT', 'a', '  ', 422, expect.any(String)],
  ['PUT', 'a', 'v', 503, zhCN.settings.noEncryptionKey],
])('without an encryption key, %s %s of %j answers %i', async (method, name, value, status, error) => {
  const secrets = new Secrets({ store: await emptyStore() })
  const { call } = mountRoutes('/api', secretRoutes({ secrets, onChanged }), 'ann')
  expect(await call(method, `/api/secrets/${name}`, { value })).toMatchObject({ status, body: { error } })
  expect(await secrets.list('ann')).toEqual([])
})
