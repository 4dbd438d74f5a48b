/*
 * Runs the browser service and its routes against a small fake worker on a real socket, with a
 * store that starts empty, so that requests, records and failures are seen end to end. Each test
 * calls setUp for its own worker, store and clock. The worker remembers the address last opened in
 * each session and notes each path it is asked for. A test changes its behaviour through
 * script.answer, then checks the HTTP answer, the stored record or the list of requests.
 */
import { randomUUID } from 'node:crypto'
import { createSamplePdf } from '@assistant/integrations/pdf'
import { Hono } from 'hono'
import { expect, test, vi } from 'vitest'
import { Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { Hold } from '../../../test/provider.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { stalling } from '../../../test/sites.ts'
import { onSocket } from '../../../test/socket.ts'
import { browserRoutes } from './routes.ts'
import { BrowserService } from './service.ts'

const texts = zhCN.computerErrors
/**
 * The signed link shows its owner in plain text, so a test can tell for whom it was made.
 */
const auth = { sign: (owner: string, path: string) => `${path}?owner=${owner}` }
const A = 'https://a.example/'
const B = 'https://b.example/'

/** A worker whose page says its own address. `script.answer` may answer a request in its place. */
async function setUp() {
  // Paths in order of arrival, without the session's id. Tests compare the whole list to prove
  // that a refused call never got as far as the worker.
  const requests: string[] = []
  const script: { answer?(path: string): Response | undefined | Promise<Response | undefined> } = {}
  // The address last opened in each session, by id. Only POST /sessions changes it, so an opening
  // that script.answer takes over leaves the old address in place.
  const pages = new Map<string, string>()
  const session = (id: string, status = 'active') => ({
    id,
    url: pages.get(id),
    title: 'T',
    status,
    updatedAt: 't',
    pid: 1,
  })
  const worker = new Hono()
    .use(async (c, next) => {
      // This comes before the path is noted, so a request without the right token doesn't appear
      // in requests.
      if (c.req.header('Authorization') !== 'Bearer token') return c.json({}, 401)
      // "/sessions/abc/read" becomes "/read", while a bare "/sessions" stays, because the pattern
      // needs a further segment. What follows the id keeps its percent-encoding.
      const path = c.req.path.replace(/^\/sessions\/[^/]+/, '')
      requests.push(path)
      // An undefined answer falls through to the normal handlers, so a script can replace one path
      // and leave the rest working.
      return (await script.answer?.(path)) ?? next()
    })
    .get('/health', (c) => c.json({}))
    .post('/sessions', async (c) => {
      const { id, url } = await c.req.json<{ id: string; url: string }>()
      pages.set(id, url)
      return c.json(session(id))
    })
    .get('/sessions/:id/read', (c) => {
      const url = pages.get(c.req.param('id'))
      return c.json({ url, title: 'Read', text: url, truncated: false })
    })
    .post('/sessions/:id/close', (c) => c.json(session(c.req.param('id'), 'closed')))
    .post('/sessions/:id/input', async (c) => c.json({ ...session(c.req.param('id')), title: await c.req.text() }))
    .get('/sessions/:id/screenshot', () => new Response(new Uint8Array([0, 255])))

  const { url, server } = await onSocket(worker.fetch)
  const store = await emptyStore()
  const config = testConfig({ workerUrl: `${url}/`, workerToken: 'token' })
  const files = new Files(store, config, auth)
  // Time moves only when a test sets it, so the age of a probe can be tested to the millisecond.
  const clock = { now: 0 }
  const browser = new BrowserService({ store, config, auth, files, now: () => clock.now })
  const routes = mountRoutes('/api', browserRoutes({ browser }), 'ann')
  return { browser, store, files, config, clock, requests, script, server, ...routes }
}

test('a session is opened, moved, read, driven, closed and opened again', async () => {
  const { call, app, store } = await setUp()
  const created = await call('POST', '/api/browsers', { url: A })
  // The id is read from the store, not from the answer, so the next check also proves that both
  // name the same session.
  const [{ id } = { id: '' }] = await store.list<{ id: string }>('ann', 'browsers')
  const at = `/api/browsers/${id}`
  const links = { consoleUrl: `${at}/console?owner=ann`, previewUrl: `${at}/preview?owner=ann` }
  expect(created).toEqual({ status: 201, body: { id, url: A, title: 'T', status: 'active', updatedAt: 't', ...links } })

  expect((await call('POST', `${at}/navigate`, { url: B })).body).toMatchObject({ url: B })
  expect((await call('GET', `${at}/read`)).body).toEqual({ url: B, title: 'Read', text: B, truncated: false })
  expect((await call('GET', at)).body).toMatchObject({ title: 'Read', ...links })

  expect((await call('POST', `${at}/console`, { type: 'key' })).body).toEqual({ ok: true })
  // The fake worker returns the event's JSON as the title. Finding it in the record shows that the
  // event arrived unchanged and that the worker's answer was saved.
  expect((await call('GET', at)).body).toMatchObject({ title: '{"type":"key"}' })
  // An array is valid JSON but no record, so the service refuses it before it asks the worker.
  expect(await call('POST', `${at}/console`, [])).toMatchObject({
    status: 422,
    body: { error: texts.browserInputObject },
  })
  const preview = await app.request(`${at}/preview`)
  expect([preview.headers.get('Content-Type'), ...(await preview.bytes())]).toEqual(['image/png', 0, 255])
  const page = await app.request(`${at}/console`)
  expect(page.headers.get('Content-Security-Policy')).toContain("default-src 'self'")
  expect(await page.text()).toContain(links.previewUrl)

  expect((await call('POST', `${at}/close`)).body).toMatchObject({ status: 'closed' })
  // No address is sent, so the one in the record is used. That is still B, which the answer to the
  // close carried.
  expect((await call('POST', `${at}/reopen`)).body).toMatchObject({ status: 'active', url: B })
  expect((await call('POST', `${at}/reopen`, { url: A })).body).toMatchObject({ url: A })
  // No URL at all, a missing one, and one of 4097 characters, a single character over the limit.
  for (const url of ['nowhere', undefined, A.padEnd(4097, 'a')]) {
    expect((await call('POST', `${at}/navigate`, { url })).status).toBe(422)
  }
})

test("nothing of another owner's session, or of none, reaches the worker", async () => {
  const { browser, call, requests } = await setUp()
  const { id: others } = await browser.create('bo', A)
  const asked = [
    'GET ',
    'GET /read',
    'GET /preview',
    'GET /console',
    'POST /console',
    'POST /close',
    'POST /reopen',
    'POST /import-downloads',
  ]
  // One id is a real session of another owner, the other fails the UUID check before the store is
  // asked. Both have to look the same from outside.
  for (const id of [others, 'no-uuid']) {
    // 'GET ' splits into 'GET' and an empty path, which asks for the session itself.
    for (const [method = '', path] of asked.map((line) => line.split(' '))) {
      const { status } = await call(method, `/api/browsers/${id}${path}`, method === 'POST' ? {} : undefined)
      expect(status, `${method} ${path}`).toBe(404)
    }
  }
  // The one request is the opening by "bo". Even a preview or console call looks the session up
  // first.
  expect(requests).toEqual(['/sessions'])
})

test.each(['file:///etc/passwd', 'view-source:https://a.example/', 'javascript:1'])(
  '%s is never opened',
  async (url) => {
    const { browser, store, requests } = await setUp()
    const { id } = await browser.create('ann', A)
    // These are called on the service directly, as observe and observeForThread have no route here
    // and the scheme check has to hold without one.
    for (const opening of [
      () => browser.create('ann', url),
      () => browser.navigate('ann', id, url),
      () => browser.observe('ann', url),
      () => browser.observeForThread('ann', 't', url),
    ]) {
      await expect(opening()).rejects.toMatchObject({ status: 422, message: texts.browserScheme })
    }
    expect(requests).toEqual(['/sessions'])
    // The scheme is checked before a record is added, so the refused address leaves neither a new
    // session nor a change to the first.
    expect((await store.query('select data from records')).rows).toMatchObject([{ data: { url: A, status: 'active' } }])
  },
)

test("a thread's first calls share one session, and each gets its own page", async () => {
  const { browser, requests } = await setUp()
  // Both calls start before the thread has a session, so they compete to reserve its id and must
  // end up with the same one.
  const pages = await Promise.all([A, B].map((url) => browser.observeForThread('ann', 't', url)))
  expect(pages.map(({ text }) => text)).toEqual([A, B])
  // Opening and reading are one step on the session's chain. Were they two, the order could be
  // open, open, read, read, and both calls would get the text of B.
  expect(requests).toEqual(['/sessions', '/read', '/sessions', '/read'])
  expect(pages[0]?.sessionId).toBe(pages[1]?.sessionId)
  expect((await browser.observeForThread('ann', 'other', A)).sessionId).not.toBe(pages[0]?.sessionId)
})

test('a long page is cut for the chat only', async () => {
  const { browser, script } = await setUp()
  // 40,000 characters lie between the chat's limit of 30,000 and the 100,000 that the schema for a
  // read page allows, so only observeForThread cuts the text and sets truncated.
  const page = { url: A, title: '', text: 'a'.repeat(40_000), truncated: false }
  script.answer = (path) => (path === '/read' ? Response.json(page) : undefined)
  expect(await browser.observeForThread('ann', 't', A)).toMatchObject({ text: 'a'.repeat(30_000), truncated: true })
  expect(await browser.observe('ann', A)).toMatchObject(page)
})

/**
 * Well formed, so it passes the schema and fails only at the comparison of ids.
 */
const stranger = { id: randomUUID(), url: B, title: '', status: 'active', updatedAt: 't' }

test.each([
  ['a refusal', () => Response.json({ error: '不能打开内网地址' }, { status: 401 }), '不能打开内网地址'],
  ['a bare error', () => new Response('oops', { status: 500 }), texts.browserFailed],
  ['a redirect', () => Response.redirect('http://127.0.0.1:1/', 307), texts.browserFailed],
  ['no JSON', () => new Response('<html>'), texts.browserFailed],
  ['another session', () => Response.json(stranger), texts.browserMismatch],
])('an opening that is answered with %s marks the session until a read works', async (_how, answer, error) => {
  const { browser, call, script } = await setUp()
  const { id } = await browser.create('ann', A)
  script.answer = answer
  expect(await call('POST', `/api/browsers/${id}/navigate`, { url: B })).toMatchObject({ status: 502, body: { error } })
  // The record keeps the address that was tried, so a later reopen without one tries B again.
  expect(await browser.get('ann', id)).toMatchObject({ status: 'error', url: B })
  script.answer = undefined
  await browser.read('ann', id)
  // The scripted answer kept the opening from the fake worker's handler, so its page is still at
  // A. The read brings the record back in line with it.
  expect(await browser.get('ann', id)).toMatchObject({ status: 'active', url: A })
})

test('a cancelled opening leaves the record alone', async () => {
  const { browser, script } = await setUp()
  const { id } = await browser.create('ann', A)
  const loading = new Hold()
  script.answer = (path) => (path === '/sessions' ? loading.wait().then(() => undefined) : undefined)
  const stop = new AbortController()
  const observing = browser.observe('ann', B, id, stop.signal)
  // Waits until the worker has the request, so that the abort falls in the middle of the opening
  // and not before it.
  await loading.reached
  stop.abort(new Error('stopped'))
  await expect(observing).rejects.toThrow('stopped')
  // An import changes no session, and waits for the cancelled step to end.
  await browser.imports('ann', id).catch(() => {})
  // Other failures store "error" and the new address. Here the signal is checked before that
  // write, so status and url stay as they were.
  expect(await browser.get('ann', id)).toMatchObject({ status: 'active', url: A })
})

test('a worker that is gone, or not set up, is unavailable; one probe serves for 15 seconds', async () => {
  const { browser, config, clock, server } = await setUp()
  expect(await browser.reachable()).toBe(true)
  server.close().closeAllConnections()
  // The probe was made at 0. At 14,999 its age is under 15,000 and the old answer stands, though
  // the server is gone; at 15,000 a new probe is made.
  clock.now = 14_999
  expect(await browser.reachable()).toBe(true)
  clock.now = 15_000
  expect(await browser.reachable()).toBe(false)
  await expect(browser.create('ann', A)).rejects.toMatchObject({ status: 503, message: texts.browserUnavailable })
  // The service holds this same config object, so the change takes effect without a new service.
  config.workerToken = undefined
  await expect(browser.create('ann', A)).rejects.toMatchObject({ status: 503, message: texts.browserUnconfigured })
})

test('a worker that dies in the middle of an answer is unavailable', async () => {
  const { browser, script, server } = await setUp()
  const { id } = await browser.create('ann', A)
  script.answer = () => new Response(stalling('{'))
  // The connection is ended only once the headers are out, so the failure comes while the body is
  // being read and not while connecting.
  server.on('request', (_request, response) => {
    void vi.waitUntil(() => response.headersSent, 120_000).then(() => response.socket?.end())
  })
  const unavailable = { status: 503, message: texts.browserUnavailable }
  await expect(browser.read('ann', id)).rejects.toMatchObject(unavailable)
  // The read expects JSON and the preview raw bytes, so both ways of taking an answer are covered.
  await expect(browser.preview('ann', id)).rejects.toMatchObject(unavailable)
})

test('each download is imported once, also after a kill and beside one that is refused', async () => {
  const { browser, store, files, script, requests } = await setUp()
  const { id } = await browser.create('ann', A)
  const pdf = await createSamplePdf()
  const failures = [{ id: 'f', name: 'big.zip', code: 'too_large', message: 'Too large', createdAt: 't' }]
  // The first download is not a PDF and will be refused. The slash in the second must be encoded
  // as a%2F1, or it would split the path in two.
  const ids = ['table', 'a/1']
  script.answer = (path) => {
    const downloads = ids.map((id) => ({ id, name: 'form.pdf', size: 1, mimeType: 'application/pdf' }))
    if (path === '/downloads') return Response.json({ downloads, failures })
    if (path === '/downloads/a%2F1') return new Response(pdf)
    if (path === '/downloads/table') return new Response('a workbook')
    // A stream that never closes, in chunks of 1 MiB, for an id that has no answer above.
    return new Response(new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1 << 20)) }))
  }

  // Stands for a kill between the import of a/1 and the record that links the download to its
  // file.
  vi.spyOn(store, 'put').mockRejectedValueOnce(new Error('killed'))
  // The 422 is for 'table', which comes first. The loop still goes on to a/1, whose file is in the
  // library although its record failed.
  await expect(browser.imports('ann', id)).rejects.toMatchObject({ status: 422 })
  expect(await files.list('ann')).toHaveLength(1)
  // Drops 'table', so the next import has nothing to refuse and can return its result.
  ids.shift()
  const imported = await browser.imports('ann', id)
  expect(imported).toMatchObject({ files: [{ name: 'form.pdf', source: `浏览器 · ${id}` }], failures })
  requests.length = 0
  expect(await browser.imports('ann', id)).toEqual(imported)
  // The download is known by now, so only the list is asked for and its bytes are not fetched
  // again.
  expect(requests).toEqual(['/downloads'])

  ids.push('endless')
  // The body has no end, so the call can finish only because reading stops at the byte limit.
  await expect(browser.imports('ann', id)).rejects.toMatchObject({ status: 413 })
  expect(await files.list('ann')).toEqual(imported.files)
})
