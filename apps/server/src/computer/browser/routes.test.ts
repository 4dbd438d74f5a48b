/*
 * Checks the HTTP layer alone, against a fake browser that answers with the name of the operation
 * and its arguments. A test can thus read from the body which method a route called, for which
 * owner and with what. The same routes are also mounted without a browser, where they must answer
 * 503.
 */
import { expect, test } from 'vitest'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { browserRoutes, type RemoteBrowser } from './routes.ts'

const url = 'https://a.example/'

function setUp() {
  const inputs: unknown[] = []
  function echo(operation: string) {
    // join turns an undefined argument into an empty string and trim drops the space it leaves, so
    // a reopen without an address gives "reopen ann b1".
    return async (...asked: unknown[]) => [operation, ...asked].join(' ').trim()
  }
  const browser: RemoteBrowser<string> = {
    async get(_owner, id) {
      // "b1" is the only session that exists. The echoing methods accept any id, so a 404 can come
      // only from here.
      if (id !== 'b1') throw new AppError(zhCN.computerErrors.browserNotFound, 404)
      return id
    },
    decorate: (owner, session) => `decorate ${owner} ${session}`,
    create: echo('create'),
    navigate: echo('navigate'),
    close: echo('close'),
    read: echo('read'),
    reopen: echo('reopen'),
    imports: echo('imports'),
    preview: async () => new Uint8Array([0, 255]),
    console: echo('console'),
    // Keeps the arguments as they came, since the route's answer doesn't show them.
    input: async (...asked) => inputs.push(asked),
  }
  return { inputs, ...mountRoutes('/api', browserRoutes({ browser }), 'ann') }
}

test.each([
  ['POST', '', { url }, 201, `create ann ${url}`],
  ['GET', '/b1', undefined, 200, 'decorate ann b1'],
  ['POST', '/b1/navigate', { url }, 200, `navigate ann b1 ${url}`],
  ['POST', '/b1/close', undefined, 200, 'close ann b1'],
  ['GET', '/b1/read', undefined, 200, 'read ann b1'],
  ['POST', '/b1/reopen', undefined, 200, 'reopen ann b1'],
  ['POST', '/b1/reopen', { url }, 200, `reopen ann b1 ${url}`],
  ['POST', '/b1/import-downloads', undefined, 200, 'imports ann b1'],
])('%s %s %j reaches the browser, and is not set up without one', async (method, path, sent, status, body) => {
  expect(await setUp().call(method, `/api/browsers${path}`, sent)).toEqual({ status, body })
  expect(await mountRoutes('/api', browserRoutes({})).call(method, `/api/browsers${path}`, sent)).toMatchObject({
    status: 503,
    body: { error: zhCN.computerErrors.browserUnconfigured },
  })
})

test.each([
  ['', 'nowhere'],
  ['/b1/navigate', undefined],
  ['/b1/reopen', url.padEnd(4097, 'a')],
])('POST %s refuses a bad address', async (path, url) => {
  // JSON drops an undefined member, so the second case sends {} and tests a missing address.
  expect((await setUp().call('POST', `/api/browsers${path}`, { url })).status).toBe(422)
})

test('the console is a confined page of an existing session, with a preview and input', async () => {
  const { app, call, inputs } = setUp()
  const page = await app.request('/api/browsers/b1/console')
  expect(await page.text()).toBe('console ann b1')
  expect(page.headers.get('Content-Type')).toContain('text/html')
  expect(page.headers.get('Content-Security-Policy')).toContain("default-src 'self'")
  // The fake console would answer for b2 as well, so the 404 shows that the route looks the
  // session up first.
  expect((await call('GET', '/api/browsers/b2/console')).status).toBe(404)

  const preview = await app.request('/api/browsers/b1/preview')
  expect([preview.headers.get('Content-Type'), ...(await preview.bytes())]).toEqual(['image/png', 0, 255])

  expect((await call('POST', '/api/browsers/b1/console', { type: 'key' })).body).toEqual({ ok: true })
  // Exactly one entry, with the event unchanged behind owner and id.
  expect(inputs).toEqual([['ann', 'b1', { type: 'key' }]])
})
