import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { mcpRoutes } from './routes.ts'

const { badInput, badUrl } = zhCN.mcp

/** The status tells which changes were finished when it was asked for. */
function setUp() {
  const changes: unknown[] = []
  const change = async (...asked: unknown[]) => changes.push(await Promise.resolve(asked))
  const hub = { status: async (reload = false) => ({ reload, changes: [...changes] }) }
  const connections = { hub, save: change, disconnect: change }
  return { changes, ...mountRoutes('/api', mcpRoutes({ connections, connectedServiceIds: ['maps'] }), 'ann') }
}

test.each([
  ['GET', '?reload=1', undefined, true, []],
  ['GET', '?reload=0', undefined, false, []],
  ['POST', '', { provider: 'maps', key: 'k' }, false, [['ann', { provider: 'maps', key: 'k' }]]],
  ['POST', '', { name: ' A ', url: 'http://localhost:9' }, false, [['ann', { name: 'A', url: 'http://localhost:9' }]]],
  ['POST', '', { config: '{}' }, false, [['ann', { config: '{}' }]]],
  ['DELETE', '/my%20maps', undefined, false, [['ann', 'my maps']]],
])('%s %s %j answers the status after it', async (method, path, body, reload, changes) => {
  expect(await setUp().call(method, `/api/mcp${path}`, body)).toEqual({ status: 200, body: { reload, changes } })
})

test.each([
  [{ name: 'A', url: 'ftp://a.example' }, badUrl],
  [{ name: 'A', url: 'a.example' }, badUrl],
  [{ name: ' ', url: 'https://a.example' }, badInput],
  [{ provider: 'unknown', key: 'k' }, badInput],
  [{ provider: 'maps', key: '' }, badInput],
  [{ config: '' }, badInput],
  [null, badInput],
])('%j is refused with %s', async (body, error) => {
  const { call, changes } = setUp()
  expect(await call('POST', '/api/mcp', body)).toMatchObject({ status: 422, body: { error } })
  expect(changes).toEqual([])
})

test('without connections a known service is not set up, rather than wrong', async () => {
  const { call } = mountRoutes('/api', mcpRoutes({}))
  expect((await call('POST', '/api/mcp', { provider: 'maps', key: 'k' })).status).toBe(503)
})
