/*
 * Calls the mounted workspace routes as owner "ann" and checks the status, the body and what
 * reaches the collaborators. The workspace double returns its own arguments, so a body such as
 * ['ann', 't1'] shows which owner and which input a route passed on. setUp gives a test its own
 * store and doubles, and the test overrides just the options it is about. The Google tests tell
 * the two modes apart by the stored record and by the recorded calls.
 */
import { describe, expect, test, vi } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { type WorkspaceRoutesOptions, workspaceRoutes } from './routes.ts'

async function setUp(options: Partial<WorkspaceRoutesOptions<string>> = {}) {
  const store = await emptyStore()
  // By default the browser does not answer, so a "connected" one is shown as unavailable. String
  // takes only its first argument, so this decorate yields the owner and drops the session.
  const browser = { reachable: async () => false, decorate: String }
  const routes = workspaceRoutes({
    config: { mode: 'live' },
    store,
    browser,
    workspace: echoingWorkspace(),
    google: signIn(),
    ...options,
  })
  return { store, ...mountRoutes('/api', routes, 'ann') }
}

/**
 * A function, not a shared object: the mocks of one test start with empty call lists.
 */
const signIn = () => ({
  connect: vi.fn(async () => ({ url: 'https://consent.example' })),
  disconnect: vi.fn(async () => {}),
})

/** Answers every read with what it was asked. */
function echoingWorkspace(browserStatus = 'connected') {
  const echo = async (...asked: unknown[]) => asked
  const connections = [
    { id: 'google', status: 'connected' },
    { id: 'browser', status: browserStatus },
  ]
  // The route maps over browsers and connections, so a bare echo would not do here.
  const snapshot = async (...asked: unknown[]) => ({ asked, browsers: ['b1'], connections })
  return { snapshot, calendars: echo, events: echo, thread: echo, importAttachment: echo }
}

describe('reading', () => {
  // Only the second row is rewritten. An unconfigured browser does not answer either, but keeps
  // its status.
  test.each([
    ['connected', true, 'connected'],
    ['connected', false, 'unavailable'],
    ['unconfigured', false, 'unconfigured'],
  ])('a %s browser whose reachability is %s shows as %s', async (configured, reachable, status) => {
    const { call } = await setUp({
      workspace: echoingWorkspace(configured),
      browser: { reachable: async () => reachable, decorate: (owner, session) => `${session} for ${owner}` },
    })
    expect((await call('GET', '/api/workspace?q=rent')).body).toEqual({
      asked: ['ann', 'rent'],
      browsers: ['b1 for ann'],
      connections: [
        { id: 'google', status: 'connected' },
        { id: 'browser', status },
      ],
    })
  })

  // One bound alone is accepted. Two bounds must be in order, a time without an offset is refused,
  // and an empty calendarId does not count as a missing one.
  test.each([
    [{}, 200],
    [{ calendarId: 'work', timeMin: '2026-05-02T00:00:00+08:00' }, 200],
    [{ timeMin: '2026-05-01T00:00:00Z', timeMax: '2026-05-02T00:00:00Z' }, 200],
    [{ timeMin: '2026-05-02T00:00:00Z', timeMax: '2026-05-01T00:00:00Z' }, 422],
    [{ timeMax: '2026-05-02T00:00:00' }, 422],
    [{ calendarId: '' }, 422],
  ])('events of %j: %i', async (range: Record<string, string>, status) => {
    const { call } = await setUp({ workspace: echoingWorkspace() })
    // URLSearchParams escapes the plus sign of "+08:00", which would otherwise arrive as a space.
    expect(await call('GET', `/api/calendar/events?${new URLSearchParams(range)}`)).toMatchObject({
      status,
      body: status === 200 ? ['ann', range] : { code: 'OV-INPUT-422' },
    })
  })

  test.each([
    ['GET', '/api/calendars', undefined, 200, ['ann']],
    ['GET', '/api/mail/threads/t1', undefined, 200, ['ann', 't1']],
    ['POST', '/api/mail/import-attachment', { reference: 'm:a:f.pdf' }, 201, ['ann', 'm:a:f.pdf']],
  ])('%s %s asks for its owner', async (method, path, sent, status, body) => {
    const { call } = await setUp()
    expect(await call(method, path, sent)).toEqual({ status, body })
  })
})

describe('the Google connection', () => {
  test('in sample mode it is a switch, and every connecting is a new connection', async () => {
    const google = signIn()
    const { call, store } = await setUp({ config: { mode: 'sample' }, google })
    const connect = () => call('POST', '/api/google/connect', { capability: 'read' })
    const record = () => store.get('ann', 'settings', 'google')

    expect((await connect()).body).toEqual({ url: null, connected: true })
    const first = await record()
    expect((await call('POST', '/api/google/disconnect')).body).toEqual({ ok: true })
    // Disconnecting puts no connectionId, yet the old one stays in the record: only enabled
    // differs.
    expect(await record()).toEqual({ ...first, enabled: false })
    await connect()
    expect(await record()).toMatchObject({ enabled: true, connectionId: expect.any(String) })
    expect(await record()).not.toEqual(first)
    expect([google.connect.mock.calls, google.disconnect.mock.calls]).toEqual([[], []])
  })

  test('in live mode it goes to Google, for writing only when asked', async () => {
    const google = signIn()
    const { call, store } = await setUp({ google })
    for (const capability of ['read', 'write']) {
      expect((await call('POST', '/api/google/connect', { capability })).body).toEqual({
        url: 'https://consent.example',
      })
    }
    await call('POST', '/api/google/disconnect')
    // Flattened, the two calls read as owner and write flag, twice.
    expect(google.connect.mock.calls.flat()).toEqual(['ann', false, 'ann', true])
    expect(google.disconnect.mock.calls).toEqual([['ann']])
    expect(await store.list('ann', 'settings')).toEqual([])
  })
})
