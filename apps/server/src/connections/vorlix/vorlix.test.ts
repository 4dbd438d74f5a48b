import { get } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { gatewayStandIn } from '../../../test/gateway.ts'
import { testModels } from '../../../test/models.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { recoveryFor, VORLIX_MODEL, vorlixFetch } from './protocol.ts'
import { Vorlix } from './service.ts'

const refusal = (action: string) => new Response('no', { status: 402, headers: { 'Vorlix-Recovery-Action': action } })

/**
 * The loopback host is the default because `connect` refuses any other. Closing the service at the
 * end stops listeners and timers of sign-ins that a test left open.
 */
async function setUp({ host = '127.0.0.1', flowMs }: { host?: string; flowMs?: number } = {}) {
  const [gateway, { store, secrets }] = [await gatewayStandIn(), await emptySecrets()]
  const config = { host, vorlixOrigin: gateway.origin, vorlixApp: 'https://app.example' }
  const custom = testModels(store, { MODEL: 'openai/own', OPENAI_API_KEY: 'k' }, secrets)
  const vorlix = new Vorlix({ store, secrets, custom, config, flowMs })
  onTestFinished(() => vorlix.close())

  const page = async () => (await vorlix.connect(owner)).authorizationUrl
  // Stops at the gateway's redirect and takes the callback's address from it, so that a test can
  // alter it or visit it later. `signIn` follows the redirect instead and completes the flow.
  const callback = async () => (await fetch(await page(), { redirect: 'manual' })).headers.get('location') ?? ''
  const signIn = async () => expect(await (await fetch(await page())).text()).toContain('鹭桥已连接')
  const model = async () => (await vorlix.resolve(owner, 'summary', 'default')).profile.model
  // Reads all secrets of the owner, not just the one in use, so a key left behind shows up.
  const keys = async () => Promise.all((await secrets.list(owner)).map(({ name }) => secrets.get(owner, name)))
  return { gateway, store, secrets, config, vorlix, callback, signIn, model, keys }
}

test('a key goes to the model endpoint and nowhere else', async () => {
  const { gateway, config } = await setUp()
  const other = await gatewayStandIn()
  const send = vorlixFetch(config, 'k', 'abc')
  // The first has the right path on a wrong origin. The second starts with `/gateway/` only as
  // text: parsing resolves it to `/portal/x`, which the check refuses.
  for (const url of [`${other.origin}/gateway/v1`, `${gateway.origin}/gateway/../portal/x`]) {
    await expect(send(url)).rejects.toThrow('鹭桥模型请求地址不正确。')
  }
  // The request reaches the gateway, but the redirect makes the fetch reject, so the other server
  // sees nothing.
  gateway.intercept = () => Response.redirect(`${other.origin}/gateway/v1`, 307)
  // `B` is in both places and the one from `init` wins, while `A` survives from the request. The
  // caller's own session id gives way to the digest of `abc`.
  const request = new Request(`${gateway.origin}/gateway/v1`, { headers: { A: 'request', B: 'request' } })
  await expect(send(request, { headers: { B: 'init', 'X-Session-ID': 'own' } })).rejects.toThrow()
  expect(other.requests).toEqual([])
  expect(gateway.requests.map(({ headers }) => Object.fromEntries(headers))).toMatchObject([
    { a: 'request', b: 'init', 'x-session-id': sha256Hex('abc'), 'x-app-url': 'https://app.example' },
  ])
})

test('a refusal that the user can mend says how, and is remembered until a request works', async () => {
  const { gateway, config } = await setUp()
  const ask = (answer: Response) => {
    gateway.intercept = () => answer
    return vorlixFetch(config, 'poor-key')(`${gateway.origin}/gateway/v1`)
  }
  // Every object inherits `constructor`, so a plain lookup would take it for a known action. Only
  // own names count: the body comes through as it was, and nothing is remembered.
  expect([await (await ask(refusal('constructor'))).text(), recoveryFor('poor-key')]).toEqual(['no', undefined])
  const refused = await ask(refusal('top_up_balance'))
  expect([refused.status, await refused.json(), recoveryFor('poor-key')]).toEqual([
    402,
    { error: { type: 'top_up_balance', message: expect.stringContaining('余额不足') } },
    'top_up_balance',
  ])
  await ask(new Response('ok'))
  expect(recoveryFor('poor-key')).toBeUndefined()
})

test('the source goes back and forth, and only one key is ever kept', async () => {
  const { vorlix, gateway, signIn, model, keys } = await setUp()
  await expect(vorlix.activate(owner, 'vorlix')).rejects.toMatchObject({ status: 409 })
  await signIn()
  // The second sign-in replaces the first, whose secret has to be gone: two would make the list
  // below longer.
  await signIn()
  expect([await model(), await keys()]).toEqual([VORLIX_MODEL, [gateway.key]])
  expect((await vorlix.settings(owner)).roles.search).toBe('vorlix')

  await vorlix.activate(owner, 'custom')
  // Still connected, though the own model answers: the key stays when only the source changes.
  expect([await model(), (await vorlix.status(owner)).connected]).toEqual(['own', true])
  await vorlix.activate(owner, 'vorlix')
  await vorlix.disconnect(owner)
  expect([await model(), await keys()]).toEqual(['own', []])
  await expect(vorlix.activate(owner, 'vorlix')).rejects.toMatchObject({ status: 409 })
})

test("a key that is gone fails the gateway's models rather than using the own ones", async () => {
  const { signIn, secrets, model } = await setUp()
  await signIn()
  // Removes the key without the service knowing, so the stored source still says "vorlix".
  for (const { name } of await secrets.list(owner)) await secrets.remove(owner, name)
  await expect(model()).rejects.toMatchObject({ status: 503 })
})

test('a balance that cannot be read leaves the last one', async () => {
  const { vorlix, gateway, signIn } = await setUp()
  await signIn()
  // Signing in reads no balance, so there is none before the first refresh.
  expect((await vorlix.status(owner)).balance).toBeNull()
  await vorlix.status(owner, true)
  // The refusal does two things: the balance can't be parsed, so the last 1.5 (1,500,000 units)
  // stays, and its header is recorded as the recovery action.
  gateway.intercept = () => refusal('reauthorize_api_key')
  expect(await vorlix.status(owner, true)).toMatchObject({
    balance: 1.5,
    balanceError: '余额暂时查不到，请稍后刷新。',
    recoveryAction: 'reauthorize_api_key',
  })
})

test('a callback by another path or host leaves the sign-in open, and a new sign-in closes the old one', async () => {
  const { callback } = await setUp()
  // The second call starts a new sign-in, which closes the listener of the first. Hence the old
  // address refuses the connection altogether.
  const [old, url] = [await callback(), await callback()]
  await expect(fetch(old)).rejects.toThrow()
  // Adds an `x` to the path, which no longer matches. Neither this nor the wrong host below uses
  // up the flow, so the last fetch still succeeds.
  expect((await fetch(url.replace('?', 'x?'))).status).toBe(404)
  const headers = { Host: `localhost:${new URL(url).port}` }
  expect(await new Promise((resolve) => get(url, { headers }, ({ statusCode }) => resolve(statusCode)))).toBe(400)
  expect((await fetch(url)).status).toBe(200)
})

// Two codes are refused before any exchange. A single altered code does go to the gateway and
// fails there, which gives the other message.
test.each([
  ['&code=second', '可重新连接'],
  ['-forged', '请重试'],
])('a code that ends in %s changes nothing', async (ending, error) => {
  const { vorlix, callback, keys } = await setUp()
  expect((await fetch((await callback()) + ending)).status).toBe(400)
  expect(await vorlix.status(owner)).toMatchObject({
    source: 'custom',
    connecting: false,
    error: expect.stringContaining(error),
  })
  expect(await keys()).toEqual([])
})

test('a cancel while the new key is being stored brings the old one back', async () => {
  const { vorlix, gateway, store, signIn, callback, keys } = await setUp()
  await signIn()
  const { key } = gateway
  const put = store.put.bind(store)
  // Starts the cancel just ahead of the write. Its first part runs at once and ends the flow,
  // while the rest waits for the queue that the sign-in still holds. Awaiting it here would
  // therefore never finish.
  vi.spyOn(store, 'put').mockImplementationOnce((...write) => {
    void vorlix.cancelConnect(owner)
    return put(...write)
  })
  expect((await fetch(await callback())).status).toBe(400)
  expect(await keys()).toEqual([key])
  // Resolving proves more than the list of secrets: the connection has to name the old secret
  // again.
  expect(await vorlix.resolve(owner, 'chat')).toMatchObject({ apiKey: key })
})

test('a sign-in expires, and none starts on a server that other machines reach', async () => {
  const { vorlix } = await setUp({ flowMs: 1 })
  await vorlix.connect(owner)
  // The timer reports the failure by itself, with no callback, so the status is polled until it
  // shows.
  await expect.poll(async () => (await vorlix.status(owner)).error).toContain('已超时')
  await expect((await setUp({ host: '0.0.0.0' })).vorlix.connect(owner)).rejects.toThrow(
    '请在本机运行的墨萤中连接鹭桥。',
  )
})
