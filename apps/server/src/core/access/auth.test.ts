/*
 * Exercises sessions and signed links through the public methods of Auth, with a store and
 * configuration made for the test. The clock stands still unless a test advances it, so limits are
 * checked to the millisecond: valid at the exact expiry time, refused one millisecond later. Tests
 * about two servers either build a second Auth over the same store or call setUp twice for
 * separate data folders.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import type { ServerConfig } from '../config.ts'
import { sha256Hex } from '../util/hash.ts'
import { type Auth, createAuth } from './auth.ts'

const accessKey = 'the-access-key-of-this-test'

/**
 * Overrides are spread last, so a test can even take the access key away by passing undefined. The
 * store is returned for looking at records or for starting another server on it.
 */
async function setUp(overrides: Partial<ServerConfig> = {}) {
  const db = await emptyStore()
  return { db, auth: await createAuth(db, testConfig({ accessKey, sessionTtlSeconds: 60, ...overrides })) }
}

// Only Date is faked, so real timers still serve whatever the store awaits.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

describe('sessions', () => {
  test('last until they expire, are stored only as a digest, and go once presented too late', async () => {
    const { db, auth } = await setUp()
    const { token } = await auth.session(accessKey)
    expect(await db.list('system', 'sessions')).toEqual([
      { id: sha256Hex(token), owner: 'local-user', mode: 'live', expiresAt: Date.now() + 60_000 },
    ])

    // Exactly at expiresAt the session still works, because the check is a strict "less than". The
    // lowercase "bearer" fails earlier, before any lookup, hence the other message.
    vi.advanceTimersByTime(60_000)
    expect(await auth.owner(`Bearer ${token}`)).toBe('local-user')
    await expect(auth.owner(`bearer ${token}`)).rejects.toThrow(zhCN.server.signIn)

    vi.advanceTimersByTime(1)
    await expect(auth.owner(`Bearer ${token}`)).rejects.toThrow(zhCN.server.sessionExpired)
    // The refused request itself removed the record; no separate clean-up ran.
    expect(await db.list('system', 'sessions')).toEqual([])
  })

  // The last two rows have no usable key on the server. Two equal empty strings must not count as
  // a match.
  test.each([
    [accessKey, undefined],
    [accessKey, `${accessKey}x`],
    [undefined, undefined],
    ['', ''],
  ])('a live server with the key %j refuses %j', async (configured, given) => {
    const { auth } = await setUp({ accessKey: configured })
    await expect(auth.session(given)).rejects.toMatchObject({
      message: zhCN.server.accessKeyWrong,
      code: 'OV-AUTH-401',
    })
  })

  test('a sample server lets anybody in, but not into the live one of the same folder', async () => {
    const { db, auth } = await setUp({ mode: 'sample' })
    const session = await auth.session()
    // 32 random bytes make 43 base64url characters without padding.
    expect(session).toEqual({ token: expect.stringMatching(/^[\w-]{43}$/), mode: 'sample' })
    expect(await auth.owner(`Bearer ${session.token}`)).toBe('local-user')
    // The record is found in the shared store, but its mode is "sample" and this server is live.
    const live = await createAuth(db, testConfig({ accessKey }))
    await expect(live.owner(`Bearer ${session.token}`)).rejects.toMatchObject({ status: 401 })
  })

  test.each([
    ['is revoked', (auth: Auth, header: string) => auth.revoke(header)],
    ['expires', async () => void vi.advanceTimersByTime(60_001)],
  ])('whoever follows one hears when it %s, unless they have left', async (_, end) => {
    // follow relies on setTimeout, so it must be faked too, and before follow is called; otherwise
    // advancing the clock would never fire the expiry.
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
    const { auth } = await setUp()
    const header = `Bearer ${(await auth.session(accessKey)).token}`
    const [stays, leaves] = [vi.fn(), vi.fn()]
    const follow = await auth.follow(header)
    follow(stays)
    // Calling the returned function at once clears the timer and the revocation listener of this
    // follower only.
    follow(leaves)()
    await end(auth, header)
    expect([stays, leaves].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
  })
})

describe('signed links', () => {
  test('name their owner for fifteen minutes, at any host', async () => {
    const { auth } = await setUp()
    // The ampersand in the owner shows that it is encoded in the query; the path stays
    // percent-encoded, which is also how verify reads it back.
    const link = auth.sign('甲&乙', '/api/files/a%20b/content').replace('localhost:8787', 'elsewhere.example')

    vi.advanceTimersByTime(900_000)
    expect(auth.verify(link)).toBe('甲&乙')
    vi.advanceTimersByTime(1)
    expect(() => auth.verify(link)).toThrow(zhCN.server.linkExpired)
  })

  // The 403 rows remain well-formed and fail at the signature: "expires=9" puts a digit in front,
  // which moves the expiry further ahead, and "_" passes the pattern but is never a hex digit. The
  // 401 rows fail the format check first. "Infinity" would pass as a future time if only its
  // numeric value were compared.
  test.each([
    ['path', '/a/', '/b/', 'OV-AUTH-403'],
    ['owner', 'owner=me', 'owner=you', 'OV-AUTH-403'],
    ['expiry', 'expires=', 'expires=9', 'OV-AUTH-403'],
    ['signature', /.$/, '_', 'OV-AUTH-403'],
    ['signature of other letters', /.$/, 'é', 'OV-AUTH-401'],
    ['expiry that is no number', /expires=\d+/, 'expires=Infinity', 'OV-AUTH-401'],
  ])('refuse a changed %s', async (_, from, to, code) => {
    const { auth } = await setUp()
    const link = auth.sign('me', '/api/files/a/content').replace(from, to)
    expect(() => auth.verify(link)).toThrow(expect.objectContaining({ code }))
  })

  test('of another data folder are refused', async () => {
    const link = (await setUp()).auth.sign('me', '/api/files/a/content')
    const { auth } = await setUp()
    expect(() => auth.verify(link)).toThrow(zhCN.server.linkInvalid)
  })
})
