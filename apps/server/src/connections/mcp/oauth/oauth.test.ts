/*
 * Runs sign-ins end to end: a test remote server with its own authority, a real callback listener,
 * and `fetch` in the part of the user's browser. Most tests build on `setUp`, start a sign-in
 * through `connections.connect`, follow the page to the callback and then look at the listed
 * state, the card or the saved secret. `restart` gives a test connections that have to work from
 * what was saved. The last test drives `McpOAuth` alone, to get at its timer.
 */
import { assert, expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { redactText } from '#core/log/index.ts'
import { referenceTo } from '#core/secrets/notation.ts'
import { CHAT_TURN, pasted, testConnections } from '../../../../test/connections.ts'
import { remoteServer } from '../../../../test/mcp-servers.ts'
import { emptySecrets } from '../../../../test/secrets.ts'
import { McpOAuth } from './oauth.ts'

async function setUp() {
  const remote = await remoteServer({ oauth: true })
  const { authority } = remote
  if (!authority) throw new Error('no authority')
  // The extra header belongs to the server's own configuration. The first test uses it to check
  // that requests to the authority don't carry it.
  const server = await testConnections({ notes: { url: remote.url, headers: { 'X-Team': 'ours' } } })

  async function signInPage(): Promise<string> {
    const outcome = await server.connections.connect(owner, 'notes')
    if (outcome.state !== 'waiting' || !outcome.url) throw new Error('no sign-in was started')
    return outcome.url
  }
  // `redirect: 'manual'` stops at the authority's answer, so a test gets the callback address
  // unvisited and can alter it, repeat it or choose its moment.
  const callbackOf = async (page: string) =>
    new URL((await fetch(page, { redirect: 'manual' })).headers.get('location') ?? '')
  // Here `fetch` follows the redirect into the callback listener, so one request plays the whole
  // sign-in and ends on the result page.
  const signIn = async () => expect(await (await fetch(await signInPage())).text()).toContain('已连接墨萤同学')
  return { ...server, remote, authority, signInPage, callbackOf, signIn }
}

test('a sign-in completes the card, outlives a restart, and is forgotten by a disconnect', async () => {
  const { connections, authority, signInPage, listed, restart, secrets, entry } = await setUp()
  const card = await connections.cards.request(CHAT_TURN, ['notes'], '记笔记')
  // Two connects at once must end in one sign-in: `begin` hands the second caller the start that
  // is already under way, hence the same page.
  const [page, again] = await Promise.all([signInPage(), signInPage()])
  expect(again).toBe(page)
  expect(new URL(page).searchParams.get('scope')).toBe('notes')
  expect([(await listed('notes'))?.state, entry('notes').oauth]).toEqual(['waiting', true])

  expect((await fetch(page)).status).toBe(200)
  expect(await listed('notes')).toMatchObject({ state: 'connected', account: '小林的空间', error: undefined })
  expect((await connections.cards.card(owner, card.id)).state).toBe('connected')
  expect(redactText(authority.accessToken)).toBe('[redacted]')
  expect(authority.requests.filter(({ headers }) => headers.has('X-Team'))).toEqual([])

  // The new connections hold no tokens in memory, so this call works only if the sign-in was
  // saved.
  const restarted = restart()
  expect((await restarted.hub.call('notes', 'echo', {})).text).toBe('echo {}')
  await restart().disconnect(owner, 'notes')
  const [{ name = '' } = {}] = await secrets.list(owner)
  // Disconnecting doesn't delete the secret. `dispose(true)` writes back the address alone, so
  // tokens, client and discovery are gone.
  expect(Object.keys(JSON.parse((await secrets.get(owner, name)) ?? ''))).toEqual(['url'])
})

test('a sign-in whose tokens can’t be read any more is replaced by a new one', async () => {
  const { signIn, store, restart } = await setUp()
  await signIn()
  await store.query(`update secrets set ciphertext = 'damaged'`)
  // Without the restart the loaded provider would go on using the tokens it has in memory, and the
  // damaged row would go unnoticed.
  const connections = restart()
  await expect(connections.hub.call('notes', 'echo', {})).rejects.toThrow('密钥不正确或没有访问权限')

  // `begin` loads the provider with `anew`, which turns the failed read into an empty start with
  // only the address. The plain load behind `access` gives no tokens instead.
  const outcome = await connections.connect(owner, 'notes')
  assert(outcome.state === 'waiting' && outcome.url)
  expect((await fetch(outcome.url)).status).toBe(200)
  expect((await restart().hub.call('notes', 'echo', {})).text).toBe('echo {}')
})

test('calls side by side share one refresh, and the account keeps its name', async () => {
  const { connections, authority, signIn, listed } = await setUp()
  await signIn()
  authority.expire()
  // All four calls find the same token refused. The first to reach `renew` starts the refresh and
  // the others wait for that promise, so the authority counts 1, not 4.
  await Promise.all([1, 2, 3, 4].map((n) => connections.hub.call('notes', 'echo', { n })))
  expect(authority.refreshes).toBe(1)
  expect(await listed('notes')).toMatchObject({ state: 'connected', account: '小林的空间' })
})

test('after a revoked sign-in a card appears, and leads to a new one', async () => {
  const { connections, authority, signIn } = await setUp()
  await signIn()
  authority.revoke()
  // This message comes from the provider's `state()`: once the refresh is refused, the library
  // turns to a new authorization, and with no flow open the provider throws rather than prepare a
  // page.
  const failure = { message: '请在连接卡片里重新登录。', outcomeUnknown: false }
  await expect(connections.hub.call('notes', 'echo', {})).rejects.toMatchObject(failure)
  const card = await connections.cards.request(CHAT_TURN, ['notes'], '记笔记')
  expect(card.state).toBe('waiting')
  await signIn()
  expect((await connections.cards.card(owner, card.id)).state).toBe('connected')
})

test('a forged callback leaves the sign-in open, and only the first real one counts', async () => {
  const { signInPage, callbackOf, remote } = await setUp()
  const callback = await callbackOf(await signInPage())
  const forged = new URL(callback)
  forged.searchParams.set('state', 'guessed')
  // The wrong `state` and the wrong method are both turned away before the flow is marked as
  // claimed, so the genuine callback can still be used below.
  expect([(await fetch(forged)).status, (await fetch(callback, { method: 'POST' })).status]).toEqual([400, 400])

  // `reached` tells the test that the first callback is at work, and `held` keeps it there until
  // the second has been answered.
  const [reached, held] = [Promise.withResolvers<void>(), Promise.withResolvers<undefined>()]
  remote.intercept = () => {
    reached.resolve()
    return held.promise
  }
  const first = fetch(callback)
  await reached.promise
  // `claimed` is set before the first `await` of the exchange, so a repeat gets 409 even while the
  // outcome is still undecided.
  expect((await fetch(callback)).status).toBe(409)
  held.resolve(undefined)
  expect((await first).status).toBe(200)
})

test.each([
  ['is declined', '这次登录没有完成，可以回到墨萤重试。'],
  ['gives tokens that the server refuses', '已完成登录，但尚未连上服务。请在墨萤里重试连接。'],
])('a sign-in that %s ends with an error', async (how, error) => {
  const { signInPage, callbackOf, listed, remote } = await setUp()
  const callback = await callbackOf(await signInPage())
  // `exchange` gives up as soon as it sees `error`, whatever else the callback carries. In the
  // other case the exchange succeeds and connecting the server is what fails.
  if (how === 'is declined') callback.searchParams.set('error', 'access_denied')
  else remote.intercept = () => new Response(null, { status: 403 })
  expect((await fetch(callback)).status).toBe(400)
  expect(await listed('notes')).toMatchObject({ state: 'error', error })
})

// The first three addresses fail `isSecureAddress`. The last one passes it, but its origin is in
// the catalog and isn't that of the server being connected, so `isAnothersPage` stops it.
test.each([
  ['file:///etc/passwd', '不安全'],
  ['smb://host/share', '不安全'],
  ['http://a.example/login', '不安全'],
  ['https://mcp.notion.com/authorize', '另一个服务'],
])('%s never reaches the page', async (page, reason) => {
  const { connections, authority, listed } = await setUp()
  authority.page = page
  const told = { name: 'AppError', status: 502, message: expect.stringContaining(reason) }
  await expect(connections.connect(owner, 'notes')).rejects.toMatchObject(told)
  expect((await listed('notes'))?.state).toBe('error')
})

test("another server's configuration can't ask for the tokens", async () => {
  const { connections, signIn, secrets, listed } = await setUp()
  await signIn()
  const thief = await remoteServer()
  // The sign-in's secret is the only one in the store, so the first entry gives the name to refer
  // to.
  const [{ name = '' } = {}] = await secrets.list(owner)
  await connections.save(owner, { config: pasted({ thief: { url: `${thief.url}?x=${referenceTo(name)}` } }) })
  // The reference is reported as a missing key although the secret exists, and `connects` at 0
  // shows that the other server wasn't even contacted.
  expect([(await listed('thief'))?.error, thief.connects]).toEqual([`缺少密钥：${name}`, 0])
})

test('a sign-in that nobody finishes expires, and closes its port', async () => {
  const remote = await remoteServer({ oauth: true })
  const [{ secrets }, changed] = [await emptySecrets(), vi.fn()]
  const oauth = new McpOAuth({ secrets, owner, clientUri: 'https://app.example', completed: vi.fn(), changed })
  // The spy still sets real timers and only records them, so the expiry can be picked out by its
  // delay of 3,600,000 ms, the value of `FLOW_MS`, and run at once.
  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => timers.mockRestore())
  await oauth.begin('notes', remote.url, { resourceMetadataUrl: new URL(`${remote.origin}/metadata`) })
  const [anHourLater] = timers.mock.calls.find(([, ms]) => ms === 3_600_000) ?? []
  anHourLater?.()
  expect(await oauth.status('notes')).toEqual({ waiting: false, error: '登录已过期，请重新连接。' })
  expect(changed).toHaveBeenCalledExactlyOnceWith('notes')
  // The provider keeps its redirect address after the flow has ended, which lets the test knock on
  // the old port and find nobody listening.
  await expect(fetch((await oauth.provider('notes', remote.url)).redirectUrl ?? '')).rejects.toThrow('fetch failed')
})
