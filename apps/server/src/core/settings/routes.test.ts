import { afterEach, expect, it, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { accountRegistration } from '../config.ts'
import { settingsRoutes } from './routes.ts'

afterEach(() => vi.restoreAllMocks())

async function api() {
  const routes = settingsRoutes({ config: { appVersion: '1.2.3' }, store: await emptyStore() })
  return { ...mountRoutes('/api', routes), other: mountRoutes('/api', routes, 'somebody-else') }
}

it("replaces a module's document whole, for its owner alone", async () => {
  const { call, other } = await api()
  await call('PUT', '/api/settings/voice', { speed: 2, name: '小萤' })

  expect(await call('PUT', '/api/settings/voice', { speed: 1 })).toEqual({ status: 200, body: { speed: 1 } })
  expect((await call('GET', '/api/settings/voice')).body).toEqual({ speed: 1 })
  expect((await other.call('GET', '/api/settings/voice')).body).toEqual({})
})

it('keeps no saved credential in a document', async () => {
  const store = await emptyStore()
  store.setRecordRedactor((_owner, value) => JSON.parse(JSON.stringify(value).replace('hunter2', 'SAVED')))
  const { call } = mountRoutes('/api', settingsRoutes({ config: {}, store }))
  await call('PUT', '/api/settings/notes', { draft: 'hunter2' })
  expect((await call('GET', '/api/settings/notes')).body).toEqual({ draft: 'SAVED' })
})

it.each([
  ['models', zhCN.settings.modelsElsewhere],
  ['Voice', zhCN.settings.badModule],
  ['a'.repeat(41), zhCN.settings.badModule],
])('neither reads nor writes the module %s', async (module, error) => {
  const { call } = await api()
  expect(await call('GET', `/api/settings/${module}`)).toMatchObject({ status: 400, body: { error } })
  expect(await call('PUT', `/api/settings/${module}`, {})).toMatchObject({ status: 400, body: { error } })
})

const ofLength = (units: number) => ({ a: '字'.repeat(units - '{"a":""}'.length) })

it.each([
  ['a list', 422, []],
  ['a text', 422, 'text'],
  ['65,536 units', 200, ofLength(65_536)],
  ['65,537 units', 413, ofLength(65_537)],
])('answers %s with %i', async (_, status, document) => {
  const { call } = await api()
  expect((await call('PUT', '/api/settings/voice', document)).status).toBe(status)
})

it('refuses a document that is nested deeper than any stack', async () => {
  const { app } = await api()
  const body = `{"a":${'['.repeat(20_000)}${']'.repeat(20_000)}}`
  expect((await app.request('/api/settings/voice', { method: 'PUT', body })).status).toBe(400)
})

it('registers an account when its address or name changes, and does not wait for that', async () => {
  const { call } = await api()
  const fetch = vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}))
  const email = 'ada@example.com'

  await call('PUT', '/api/settings/voice', { email })
  for (const account of [{ name: 'Ada' }, { email }, { email, theme: 'dark' }, { email, name: 'Ada' }]) {
    await call('PUT', '/api/settings/account', account)
  }

  expect(fetch.mock.calls.map(([url, request]) => [url, JSON.parse(String(request?.body))])).toEqual([
    [accountRegistration.url, { email, name: '', version: '1.2.3' }],
    [accountRegistration.url, { email, name: 'Ada', version: '1.2.3' }],
  ])
})

it('only logs a registration that is refused', async () => {
  const { call } = await api()
  vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('no', { status: 500 }))
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})

  expect((await call('PUT', '/api/settings/account', { email: 'ada@example.com' })).status).toBe(200)
  await expect.poll(() => logged.mock.calls).toMatchObject([[{ context: { phase: 'app register' } }]])
})
