/*
 * Tests the pipeline that every request passes before and after its route: origin check, headers,
 * limits, authentication, logging and the answers to errors. `setUp` builds the app afresh for
 * each test, with its own store and captured log, around a route that answers any path with the
 * owner's name. A 200 therefore means that the pipeline let the request through, and its text
 * tells as whom. Tests replace single options or the routes where they need a webhook, a reader of
 * bodies or a failure.
 */
import { Hono } from 'hono'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { createAuth } from '../access/auth.ts'
import { AppError } from '../errors.ts'
import { createHttpApp, type HttpAppOptions } from './app.ts'
import { readJson } from './body.ts'
import type { AppEnv } from './env.ts'
import { MAX_BODY_BYTES, MAX_CHAT_BODY_BYTES, MAX_OPEN_BODY_BYTES } from './limits.ts'

const texts = zhCN.server
const accessKey = 'the-access-key-of-this-test'
const page = 'http://localhost:8081'

/** The pipeline in front of `routes`; by default one that answers every path with its owner. */
async function setUp(
  options: Partial<HttpAppOptions> = {},
  routes = new Hono<AppEnv>().all('*', (c) => c.text(c.var.owner)),
) {
  const log = captureLog()
  const config = testConfig({ accessKey })
  const auth = await createAuth(await emptyStore(), config)
  const app = createHttpApp({
    config,
    auth,
    agentConfigured: async () => true,
    onSignIn: async () => {},
    webhooks: new Hono<AppEnv>(),
    google: { callback: async () => {} },
    routes: [['/api', routes]],
    ...options,
  })
  // Opened on `auth` directly and not over HTTP, so it uses up none of the sign-ins that the limit
  // counts.
  const { token } = await auth.session(accessKey)
  // Headers of the test come last and can replace the token. They must be a plain object, as
  // spreading a `Headers` instance yields nothing.
  const signedIn = (path: string, init: RequestInit = {}) =>
    app.request(path, { ...init, headers: { Authorization: `Bearer ${token}`, ...init.headers } })
  // Without a key, `JSON.stringify` drops the property and the body is `{}`.
  const signIn = (key?: string) =>
    app.request('/api/session', { method: 'POST', body: JSON.stringify({ accessKey: key }) })
  return { app, auth, token, signedIn, signIn, log }
}

async function answer(pending: Response | Promise<Response>) {
  const response = await pending
  return [response.status, await response.json()]
}

// Runs after a failed test too, so a frozen clock can't reach the next one.
afterEach(() => void vi.useRealTimers())

describe('public routes', () => {
  test('root and health need no session', async () => {
    const { app } = await setUp()
    expect(await answer(app.request('/'))).toMatchObject([200, { name: 'Kelvarn', health: '/api/health' }])
    expect(await answer(app.request('/api/health'))).toEqual([
      200,
      { ok: true, mode: 'live', agentConfigured: true, browserConfigured: false },
    ])
  })

  test('the access key opens a session that lasts until sign-out', async () => {
    const onSignIn = vi.fn(async () => {})
    const { app, signIn } = await setUp({ onSignIn })
    expect(await answer(signIn())).toEqual([401, { error: texts.accessKeyWrong, code: 'OV-AUTH-401' }])

    const { token } = z.object({ token: z.string() }).parse(await (await signIn(accessKey)).json())
    const headers = { Authorization: `Bearer ${token}` }
    // Exactly one call, which also shows that the refused attempt above didn't trigger it.
    expect(onSignIn.mock.calls).toEqual([['local-user']])
    expect(await (await app.request('/api/usage', { headers })).text()).toBe('local-user')

    expect(await answer(app.request('/api/session', { method: 'DELETE', headers }))).toEqual([200, { ok: true }])
    // The token itself is unchanged, so the refusal shows that signing out ends the session on the
    // server.
    expect(await answer(app.request('/api/usage', { headers }))).toMatchObject([401, { error: texts.sessionExpired }])
  })

  // The first row has a state and a code as well, yet the error wins and the callback isn't
  // called. The last column lists the expected calls, with the state before the code.
  test.each([
    ['?error=access_denied&state=s&code=c', 400, texts.googleCancelledPage, []],
    ['?state=s', 400, texts.googleCallbackIncomplete, []],
    ['?state=s&code=c', 200, texts.googleConnectedPage, [['s', 'c']]],
  ])("Google's callback with %s", async (query, status, text, calls) => {
    const callback = vi.fn(async () => {})
    const { app } = await setUp({ google: { callback } })
    const response = await app.request(`/api/google/callback${query}`)
    expect([response.status, await response.text()]).toEqual([status, expect.stringContaining(text)])
    expect(callback.mock.calls).toEqual(calls)
  })
})

describe('origins and headers', () => {
  test.each([
    ['https://evil.example', 403],
    ['null', 403],
    [page, 401],
    ['http://localhost:8787', 401],
  ])('a page at %s gets %i', async (Origin, status) => {
    // No request here has a session. A 401 thus means that the origin was accepted and
    // authentication came next, while a 403 means that it stopped at the origin.
    const { app } = await setUp()
    const response = await app.request('/api/usage', { headers: { Origin } })
    expect(await answer(response)).toMatchObject([status, { code: status === 403 ? 'OV-ORIGIN-403' : 'OV-AUTH-401' }])
    // Without this header the browser keeps the answer from the foreign page.
    expect(response.headers.get('Access-Control-Allow-Origin')).toBe(status === 403 ? null : Origin)
  })

  test.each([
    [204, 'OPTIONS', 0],
    [401, 'GET', 0],
    [413, 'POST', MAX_BODY_BYTES + 1],
  ])('the page can read a %i, and no cache keeps it', async (status, method, bytes) => {
    const { app } = await setUp()
    // Only announces a length and sends no body. There is no token either, so the 413 shows that
    // an announced size is checked before the session.
    const headers = { 'Content-Length': `${bytes}`, Origin: page }
    const response = await app.request('/api/files', { method, headers })
    expect(response.status).toBe(status)
    expect(Object.fromEntries(response.headers)).toMatchObject({
      'access-control-allow-origin': page,
      'access-control-allow-credentials': 'true',
      'x-content-type-options': 'nosniff',
      'referrer-policy': 'no-referrer',
      'cache-control': 'no-store',
    })
  })

  test('a route may allow caching, but not other origins', async () => {
    const headers = { 'Cache-Control': 'private, max-age=60', 'Access-Control-Allow-Origin': '*' }
    const { signedIn } = await setUp(
      {},
      new Hono<AppEnv>().get('/image', () => new Response('', { headers })),
    )
    const response = await signedIn('/api/image', { headers: { Origin: page } })
    // The route's own caching rule survives, but its `*` is replaced by the origin that was
    // admitted.
    expect(Object.fromEntries(response.headers)).toMatchObject({
      'cache-control': 'private, max-age=60',
      'access-control-allow-origin': page,
    })
  })
})

describe('authentication', () => {
  // Each link carries a valid signature for its path, so the method and the path alone decide. The
  // two rows for `preview` show it: GET is open to a link, POST is not.
  test.each([
    ['GET', '/api/files/f/content', 200],
    ['HEAD', '/api/files/f/content', 200],
    ['GET', '/api/artifacts/a/versions/2/content', 200],
    ['GET', '/api/social-post/media/m', 200],
    ['GET', '/api/browsers/b/preview', 200],
    ['POST', '/api/browsers/b/console', 200],
    ['POST', '/api/browsers/b/preview', 401],
    ['DELETE', '/api/files/f/content', 401],
    ['GET', '/api/secrets', 401],
  ])('a signed link to %s %s gets %i', async (method, path, status) => {
    const { app, auth } = await setUp()
    expect((await app.request(auth.sign('guest', path), { method })).status).toBe(status)
  })

  test("a link's signature decides, even beside a session", async () => {
    const { auth, signedIn } = await setUp()
    const link = auth.sign('guest', '/api/files/a/content')
    // The request has the session of `local-user` too, but the link's owner is the one who counts.
    expect(await (await signedIn(link)).text()).toBe('guest')
    // The signature covers the path. One that doesn't fit is refused outright, without falling
    // back on the valid session.
    expect((await signedIn(link.replace('/a/', '/b/'))).status).toBe(403)
  })

  // An empty signature counts as none. Both cases get a message of their own, which asks for a
  // signed link, although the session is valid.
  test.each(['', '?signature='])('a session alone does not open post media%s', async (query) => {
    const { signedIn } = await setUp()
    const refusal = { error: texts.mediaSignatureNeeded, code: 'OV-AUTH-401' }
    expect(await answer(signedIn(`/api/social-post/media/m${query}`))).toEqual([401, refusal])
  })

  test('only the event stream takes its token from the query, and the log never shows it', async () => {
    const { app, token, log } = await setUp()
    // The same valid token goes to both paths, and only the first accepts it there.
    for (const path of ['/api/events', '/api/usage']) await app.request(`${path}?access_token=${token}`)
    const line = {
      timestamp: expect.any(String),
      level: 'info',
      message: 'request',
      method: 'GET',
      ms: expect.any(Number),
    }
    // The whole lines are compared, so a path with its query or an additional field with the token
    // would fail the test.
    expect(log.lines()).toEqual([
      { ...line, path: '/api/events', status: 200 },
      { ...line, path: '/api/usage', status: 401 },
    ])
  })
})

describe('limits', () => {
  test('the 31st sign-in of a minute is refused, whatever its key', async () => {
    const { signIn } = await setUp()
    // Only the date is faked. Real timers go on, so nothing asynchronous in the app gets stuck.
    vi.useFakeTimers({ toFake: ['Date'] })
    // Wrong keys use up the allowance, and after 30 of them even the right key gets a 429.
    for (let n = 0; n < 30; n++) expect((await signIn('guess')).status).toBe(401)
    expect(await answer(signIn(accessKey))).toEqual([429, { error: texts.tooManySignIns, code: 'OV-GEN-429' }])
    // One millisecond more than a minute, so that the window has surely passed.
    vi.advanceTimersByTime(60_001)
    expect((await signIn(accessKey)).status).toBe(200)
  })

  test("an owner's 121st request is refused, while artifact content has its own allowance", async () => {
    const { signedIn } = await setUp()
    const content = '/api/artifacts/a/versions/1/content'
    // Both paths are called in each round, 240 requests in all. With a shared allowance the 429
    // would come in round 61.
    for (let n = 0; n < 120; n++) {
      expect([(await signedIn('/api/usage')).status, (await signedIn(content)).status]).toEqual([200, 200])
    }
    expect(await answer(signedIn('/api/usage'))).toEqual([429, { error: texts.tooManyRequests, code: 'OV-GEN-429' }])
    expect((await signedIn(content)).status).toBe(200)
  })

  // The default route never touches the body, so a limit that applies while reading needs this
  // one.
  const reading = new Hono<AppEnv>().all('*', async (c) => {
    await c.req.text()
    return c.json({ ok: true })
  })

  test('an endless body is read only behind a session, and only up to the limit', async () => {
    const { app, signedIn } = await setUp({}, reading)
    // Counts the bytes that the server has pulled, in steps of 1 MiB. Each `post` starts the count
    // anew, since a stream can be sent only once.
    let read = 0
    const post = () => {
      read = 0
      const pull = (stream: ReadableStreamDefaultController) => {
        read += 2 ** 20
        stream.enqueue(new Uint8Array(2 ** 20))
      }
      // With a high-water mark of 0 the stream produces nothing until somebody reads, so `read`
      // holds no chunk that was merely buffered ahead. `duplex` is required for a request whose
      // body is a stream.
      return { method: 'POST', body: new ReadableStream({ pull }, { highWaterMark: 0 }), duplex: 'half' } as const
    }
    expect((await app.request('/api/files', post())).status).toBe(401)
    expect((await app.request('/api/copilotkit/agent/default/run', post())).status).toBe(401)
    expect(read).toBeLessThan(2 ** 22)
    // Signing in is open to everybody, so its body has a much lower limit: the reading ends before
    // 4 MiB.
    expect((await app.request('/api/session', post())).status).toBe(413)
    expect(read).toBeLessThan(2 ** 22)
    expect(await answer(signedIn('/api/files', post()))).toEqual([
      413,
      { error: texts.requestTooLarge, code: 'OV-GEN-413' },
    ])
    // The limit is noticed only when a chunk has crossed it, hence the margin of 4 MiB.
    expect(read).toBeLessThan(MAX_BODY_BYTES + 2 ** 22)
  })

  // The limits are inclusive: exactly the maximum passes and one byte more doesn't. Both chat
  // paths have an allowance of their own.
  test.each([
    ['files', MAX_BODY_BYTES, 200],
    ['files', MAX_BODY_BYTES + 1, 413],
    ['copilotkit/agent/default/run', MAX_CHAT_BODY_BYTES, 200],
    ['copilotkit/agent/default/connect', MAX_CHAT_BODY_BYTES, 200],
    ['copilotkit/agent/default/run', MAX_CHAT_BODY_BYTES + 1, 413],
  ])('%s with an announced body of %i bytes gets %i', async (path, bytes, status) => {
    const { signedIn } = await setUp()
    const response = await signedIn(`/api/${path}`, { method: 'POST', headers: { 'Content-Length': `${bytes}` } })
    expect(response.status).toBe(status)
  })

  test('a webhook needs no session, but a small body', async () => {
    const { app } = await setUp({ webhooks: reading })
    const post = (bytes: number) =>
      answer(app.request('/hooks/routines/r', { method: 'POST', body: new Uint8Array(bytes) }))
    // Sent without a token. The refusal below has the webhooks' own text and not the general one.
    expect(await post(MAX_OPEN_BODY_BYTES)).toEqual([200, { ok: true }])
    expect(await post(MAX_OPEN_BODY_BYTES + 1)).toEqual([
      413,
      { error: zhCN.routines.hookTooLarge, code: 'OV-GEN-413' },
    ])
  })
})

describe('failures', () => {
  // A plain `Error` with only the name changed, so these rows hold only if the app recognizes
  // errors by name and not by class.
  const named = (name: string) => Object.assign(new Error('its own words'), { name })

  // The last column is what the log may hold. The 4xx answers log no error. `GoogleApiError` is
  // logged but may still show its message, while an unknown error gets a general text. A thrown
  // string is logged as `Error`.
  test.each([
    [new AppError('gone', 404, 'THREAD'), 404, 'gone', 'OV-THREAD-404', []],
    [named('PdfError'), 422, 'its own words', 'OV-INPUT-422', []],
    [named('RecurringEventError'), 422, 'its own words', 'OV-INPUT-422', []],
    [named('GoogleApiError'), 502, 'its own words', 'OV-GEN-502', ['GoogleApiError']],
    [new TypeError('private'), 502, texts.requestFailed, 'OV-GEN-502', ['TypeError']],
    ['private', 502, texts.requestFailed, 'OV-GEN-502', ['Error']],
  ])('%s is answered with %i', async (thrown, status, error, code, logged) => {
    const { signedIn, log } = await setUp(
      {},
      new Hono<AppEnv>().get('/fail', () => Promise.reject(thrown)),
    )
    expect(await answer(signedIn('/api/fail'))).toEqual([status, { error, code }])
    // Lines without an error add nothing, because `flatMap` drops the empty list.
    expect(log.lines().flatMap((line) => line.error ?? [])).toEqual(logged)
    // A message may quote a user's data, so only the name of the error reaches the log.
    expect(JSON.stringify(log.lines())).not.toContain('private')
  })

  // Broken JSON is a 400, and JSON that doesn't fit the schema a 422. In the second row `title` is
  // absent and `size` is under its minimum: the log names both fields, and the answer ends with
  // the schema's own words for `size`.
  test.each([
    ['/api/note', '{', 400, texts.badRequest, 'OV-INPUT-400', undefined],
    ['/api/note', '{"size":0}', 422, expect.stringMatching(/^无效输入.*；太小了$/), 'OV-INPUT-422', ['title', 'size']],
    ['/api/nothing', '{}', 404, texts.noSuchRoute, 'OV-GEN-404', undefined],
  ])('POST %s with %s is answered with %i', async (path, body, status, error, code, wrong) => {
    const schema = z.object({ title: z.string(), size: z.number().min(1, '太小了') })
    const { signedIn, log } = await setUp(
      {},
      new Hono<AppEnv>().post('/note', async (c) => c.json(await readJson(c, schema))),
    )
    expect(await answer(signedIn(path, { method: 'POST', body }))).toEqual([status, { error, code }])
    expect(log.lines().at(-1)?.wrong).toEqual(wrong)
  })

  // 256 levels are the last that pass. The body with 30,000 has just 60,000 characters, so no size
  // limit stops it, and an overflowing stack would show as a 502 instead of the 400.
  test.each([
    [256, 200],
    [257, 400],
    [30_000, 400],
  ])('a body that is nested %i deep is answered with %i', async (depth, status) => {
    const { signedIn } = await setUp(
      {},
      new Hono<AppEnv>().post('/echo', async (c) => c.json(await readJson(c, z.unknown()))),
    )
    // A depth of 2 gives `[[]]`, which is valid JSON, so only the nesting can be the reason for a
    // refusal.
    const body = '['.repeat(depth) + ']'.repeat(depth)
    expect((await signedIn('/api/echo', { method: 'POST', body })).status).toBe(status)
  })
})
