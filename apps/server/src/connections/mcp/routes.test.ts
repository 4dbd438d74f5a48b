/*
 * Checks the MCP and connection routes as a client sees them: each test sends requests through
 * `call` and compares the answers with the configuration file, its entries or the calls that
 * reached the extensions. `setUp` puts both route sets under one "/api", on top of real test
 * connections. Only the extensions are faked, so that a switch handed over to them can be told
 * from one made here.
 */
import { writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { pasted, standInFor, testConnections } from '../../../test/connections.ts'
import { remoteServer } from '../../../test/mcp-servers.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { connectionRoutes, mcpRoutes } from './routes.ts'

const { badInput, badUrl } = zhCN.mcp

async function setUp(handWritten?: object, owner?: string) {
  const server = await testConnections(handWritten)
  // Ties the connection `ext_e1` to the extension `e1`. `enabled` only records its calls and
  // changes no entry.
  const extensions = { list: async () => [{ id: 'e1', connectionId: 'ext_e1' }], enabled: vi.fn() }
  const routes = mcpRoutes(server).route('/', connectionRoutes({ ...server, extensions }))
  return { ...server, extensions, ...mountRoutes('/api', routes, owner) }
}

test('every change answers the status after it, and an edit by hand shows on a reload', async () => {
  const remote = await remoteServer()
  // The `amap` form sends a provider and a key but no address, so the provider's own address has
  // to lead to the test server.
  standInFor('https://mcp.amap.com', remote)
  const { call, path } = await setUp()
  const servers = async (method: string, route: string, body?: object) =>
    (await call(method, `/api/mcp${route}`, body)).body

  expect(await servers('POST', '', { provider: 'amap', key: 'k' })).toMatchObject({
    servers: [{ name: 'amap', connected: true }],
  })
  expect(await servers('DELETE', '/amap')).toEqual({ servers: [] })
  expect(await servers('POST', '', { name: ' A ', url: remote.url })).toMatchObject({ servers: [{ displayName: 'A' }] })
  expect(await servers('POST', '', { config: pasted({ b: { url: remote.url } }) })).toMatchObject({
    servers: [{}, { name: 'b' }],
  })
  // Written behind the program's back. With `reload=0` both servers are still listed, and only
  // `reload=1` takes in the emptied file.
  writeFileSync(path, pasted({}))
  expect(await servers('GET', '?reload=0')).toMatchObject({ servers: [{}, {}] })
  expect(await servers('GET', '?reload=1')).toEqual({ servers: [] })
})

test.each([
  [{ name: 'A', url: 'ftp://a.example' }, badUrl],
  [{ name: 'A', url: 'a.example' }, badUrl],
  [{ name: ' ', url: 'https://a.example' }, badInput],
  [{ provider: 'unknown', key: 'k' }, badInput],
  [{ provider: 'amap', key: '' }, badInput],
  [{ config: '' }, badInput],
  [null, badInput],
])('%j is refused with %s', async (body, error) => {
  const { call, fileText } = await setUp()
  expect(await call('POST', '/api/mcp', body)).toMatchObject({ status: 422, body: { error } })
  // A refused body must leave the file exactly as it was, so the checks have to come before any
  // write.
  expect(fileText()).toBe(pasted({}))
})

test("a tool and a server are switched, and an extension's server through its extension", async () => {
  const { url } = await remoteServer()
  const { call, extensions, entry, connections } = await setUp({ own: { url }, ext_e1: { url } })
  const changed = vi.fn()
  connections.onChanged(changed)
  await call('PUT', '/api/connections/own/tools', { tool: 'echo', enabled: false })
  expect((await call('GET', '/api/connections/own/tools')).body).toMatchObject({
    tools: [{ tool: 'echo', enabled: false }],
  })
  await call('PUT', '/api/connections/own', { enabled: false })
  await call('PUT', '/api/connections/ext_e1', { enabled: false })
  // The count is 2, for the tool and for `own`. Switching `ext_e1` goes to its extension instead,
  // so its entry stays enabled and no change is announced from here.
  expect([entry('own').disabled, entry('ext_e1').disabled, changed.mock.calls.length]).toEqual([true, false, 2])
  expect(extensions.enabled).toHaveBeenCalledExactlyOnceWith(DEFAULT_OWNER, 'e1', false)
  expect((await call('GET', '/api/connections')).body).toEqual({
    connections: expect.arrayContaining([expect.objectContaining({ id: 'ext_e1', extensionId: 'e1' })]),
  })
  // A connection that isn't configured can't be switched on, even under a name the catalog may
  // offer.
  expect((await call('PUT', '/api/connections/notion', { enabled: true })).status).toBe(404)
})

test.each([
  ['GET', '/mcp'],
  ['GET', '/connections/own/tools'],
  ['PUT', '/connections/own/tools'],
  ['GET', '/connections/cards'],
  ['DELETE', '/connections/own'],
])('%s %s refuses another owner', async (method, path) => {
  // No server is configured here, yet the `own` routes answer 403 and not 404: the owner is
  // checked before the connection is looked up.
  expect((await (await setUp({}, 'ann')).call(method, `/api${path}`)).status).toBe(403)
})
