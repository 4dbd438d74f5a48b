import { randomBytes } from 'node:crypto'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ServerConfig } from '#core/config.ts'
import { redactText } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { GOOGLE_CLIENT, GoogleStandIn } from '../../../test/google.ts'
import { GoogleAuth } from './google-auth.ts'

const texts = zhCN.server
const newKey = () => randomBytes(32).toString('base64')

/**
 * `consent` ends with the arguments for `callback`, so a test can delay, repeat or reorder the
 * last step. `signIn` goes all the way.
 */
async function setUp(overrides: Partial<ServerConfig> = {}) {
  const store = await emptyStore()
  const google = GoogleStandIn.behindFetch()
  const config = testConfig({ ...GOOGLE_CLIENT, encryptionKey: newKey(), ...overrides })
  const auth = new GoogleAuth(store, config)
  const consent = async (write = false) => google.consent(await auth.connect('ann', write))
  const signIn = async (write = false) => auth.callback(...(await consent(write)))
  const failing = (path: string, status: number) => {
    google.beforeAnswer = (request) => (request.endsWith(path) ? new Response(null, { status }) : undefined)
  }
  return { store, google, config, auth, consent, signIn, failing }
}

function stopClock() {
  // Only `Date` is faked. Real timers go on, so awaited work that needs them can't hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  return (ms: number) => vi.setSystemTime(Date.now() + ms)
}

describe('signing in', () => {
  test('the tokens are stored encrypted and kept out of the log, and granted scopes are asked for again', async () => {
    const { auth, google, store, signIn } = await setUp()
    await signIn()
    // Reading takes three scopes and writing two more. The third sign-in doesn't ask for writing,
    // but `connect` adds what was granted before, so five remain.
    expect((await auth.tokens('ann'))?.scopes).toHaveLength(3)
    await signIn(true)
    await signIn()
    expect(await auth.tokens('ann')).toMatchObject({ account: 'ann@example.com', scopes: { length: 5 } })
    expect(await auth.tokens('bob')).toBeUndefined()

    const stored = JSON.stringify((await store.query('select data from records')).rows)
    for (const token of [...google.issued.access, ...google.issued.refresh]) {
      expect(stored).not.toContain(token)
      expect(redactText(token)).toBe('[redacted]')
    }
  })

  test('it needs a client', async () => {
    const { auth } = await setUp({ googleClientSecret: '' })
    await expect(auth.connect('ann', false)).rejects.toMatchObject({ status: 503, message: texts.googleNotConfigured })
  })

  test('a state counts once, for ten minutes, and only for the latest sign-in', async () => {
    const pass = stopClock()
    const { auth, consent } = await setUp()
    // The second `connect` draws a new generation, which outdates the first state. The later one
    // then works once, and its second use finds the state already taken.
    const [earlier, later] = [await consent(), await consent()]
    await expect(auth.callback(...earlier)).rejects.toThrow(texts.googleChanged)
    await auth.callback(...later)
    await expect(auth.callback(...later)).rejects.toThrow(texts.googleSignInExpired)

    const slow = await consent()
    // One millisecond past the limit: `callback` refuses when `expiresAt` is less than now, so at
    // exactly 600,000 ms the state would still count.
    pass(600_001)
    await expect(auth.callback(...slow)).rejects.toThrow(texts.googleSignInExpired)
  })

  test.each([
    ['/token', texts.googleSignInFailed],
    ['/profile', texts.googleNoGmailRead],
  ])('a refusal at %s leaves the previous account connected', async (path, message) => {
    const { auth, signIn, failing } = await setUp()
    await signIn()
    const before = await auth.tokens('ann')
    // Both requests come before `#save`, the one step of a sign-in that replaces the tokens. Until
    // then only the generation has changed.
    failing(path, 403)
    await expect(signIn()).rejects.toThrow(message)
    expect(await auth.tokens('ann')).toEqual(before)
  })

  test('an old refresh token is kept only for the same account', async () => {
    const { auth, google, signIn } = await setUp()
    await signIn()
    // With a life of zero, each `accessToken` call has to refresh. That works only if the refresh
    // token of the first sign-in was carried over.
    Object.assign(google, { givesRefreshToken: false, expiresIn: 0 })
    await signIn()
    // Indexes 0 and 1 went to the two sign-ins, and 2 to the refresh.
    expect(await auth.accessToken('ann')).toBe(google.issued.access[2])
    google.account = 'other@example.com'
    await signIn()
    await expect(auth.accessToken('ann')).rejects.toMatchObject({ status: 401, message: texts.googleSessionExpired })
  })
})

describe('access tokens', () => {
  test('one refresh serves all who ask in the last minute, and a failed one is tried again', async () => {
    const pass = stopClock()
    const { auth, google, signIn, failing } = await setUp()
    await signIn()
    // Of 3,600 seconds 61 are left, just over the margin of 60. The next second leaves exactly 60,
    // which is no longer enough, so a refresh starts.
    pass(3_539_000)
    expect(await auth.accessToken('ann')).toBe(google.issued.access[0])
    pass(1000)
    failing('/token', 400)
    await expect(auth.accessToken('ann')).rejects.toThrow(texts.googleSessionExpired)

    google.beforeAnswer = undefined
    // Two calls at once share one refresh, and the third finds its result stored. With the sign-in
    // and the refused attempt that makes three token requests.
    const tokens = await Promise.all([auth.accessToken('ann'), auth.accessToken('ann')])
    expect([...tokens, await auth.accessToken('ann')]).toEqual(Array(3).fill(google.issued.access[2]))
    expect(google.count(/token$/)).toBe(3)
  })

  test('a token that was got while the clock was ahead is refreshed', async () => {
    const pass = stopClock()
    const { auth, google, signIn } = await setUp()
    // Signed in a day ahead, the token seems to have 25 hours left once the clock is back, more
    // than any real one. The refresh stores a plausible expiry, so the second call needs no other.
    pass(86_400_000)
    await signIn()
    pass(-86_400_000)
    expect([await auth.accessToken('ann'), await auth.accessToken('ann')]).toEqual(
      Array(2).fill(google.issued.access[1]),
    )
  })

  test.each([429, 503])('a refresh that Google answers with %i asks for no new sign-in', async (status) => {
    const { auth, google, signIn, failing } = await setUp()
    google.expiresIn = 0
    await signIn()
    failing('/token', status)
    // The status is passed on as it is. A 400 would instead become the 401 that asks for a new
    // sign-in.
    await expect(auth.accessToken('ann')).rejects.toMatchObject({ name: 'GoogleApiError', status })
  })

  test('what was meant for an earlier connection gets none', async () => {
    const { auth, signIn } = await setUp()
    await signIn()
    const earlier = await auth.tokens('ann')
    await signIn()
    // The account is the same, but each sign-in draws a new `connectionId`, and that is what is
    // compared.
    await expect(auth.accessToken('ann', earlier?.connectionId)).rejects.toThrow(texts.googleAccountChanged)
  })
})

describe('signing out', () => {
  test.each([
    ['a refresh', texts.googleChangedDuringRefresh],
    ['a sign-in', texts.googleChanged],
  ])('%s that ends afterwards writes nothing', async (what, message) => {
    const { auth, google, signIn } = await setUp()
    google.expiresIn = 0
    await signIn()
    google.beforeAnswer = async (request) => void (request.endsWith('/token') && (await auth.disconnect('ann')))
    await expect(what === 'a refresh' ? auth.accessToken('ann') : signIn()).rejects.toThrow(message)
    await expect(auth.accessToken('ann')).rejects.toThrow(zhCN.google.disconnected)
  })

  test.each([
    [200, undefined],
    [400, undefined],
    [503, texts.googleRevokeFailed],
  ])('the account is forgotten when revoking answers %i', async (status, message) => {
    const { auth, google, store, signIn, failing } = await setUp()
    await signIn()
    failing('/revoke', status)
    // A sign-out that succeeds resolves to `undefined`, so one comparison covers both outcomes.
    expect(await auth.disconnect('ann').catch((error) => error.message)).toBe(message)
    expect(await store.get('ann', 'credentials', 'google')).toMatchObject({ connectionId: null, secret: null })
    // The second sign-out finds no tokens and returns before revoking, so the refresh token shows
    // up once, even after a 503.
    await auth.disconnect('ann')
    expect(google.revoked).toEqual(google.issued.refresh)
  })

  test('when Google can’t be reached, the user hears that the grant still stands', async () => {
    const { auth, signIn } = await setUp()
    await signIn()
    vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed')))
    await expect(auth.disconnect('ann')).rejects.toThrow(texts.googleRevokeFailed)
    expect(await auth.tokens('ann')).toBeUndefined()
  })

  test('it clears a secret that no longer decrypts', async () => {
    const { store, config, signIn } = await setUp()
    await signIn()
    // The same store under another key, so the secret saved above can't be read.
    const auth = new GoogleAuth(store, { ...config, encryptionKey: newKey() })
    await expect(auth.connect('ann', false)).rejects.toThrow('decrypt')
    // It fails too, but only after the record was cleared, which is why the next `connect`
    // succeeds. `connect` itself leaves the secret in place.
    await expect(auth.disconnect('ann')).rejects.toThrow('decrypt')
    await expect(auth.connect('ann', false)).resolves.toHaveProperty('url')
  })
})
