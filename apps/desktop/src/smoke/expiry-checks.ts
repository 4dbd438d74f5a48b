/** The page outlives its session. These checks only watch the server's requests: the page must renew by itself. */
import { setTimeout as sleep } from 'node:timers/promises'
import { poll } from './page.ts'
import { type RequestRecord, recordRequests, type SelfTest, signIn } from './self-test.ts'

/**
 * Lets the session run out and reads from the recorded requests whether the page got itself a new
 * token. Each step notes the length of the list first and then polls only what came after it, so
 * that earlier requests cannot satisfy a later check. An ordinary call is looked at first, then
 * the event stream, whose connection has to be cut for that.
 */
const EVENTS = '/api/events'
const SESSION = '/api/session'

export async function checkExpiry(test: SelfTest): Promise<void> {
  const { config, server } = await test.backend
  const lifetime = config.sessionTtlSeconds
  const shortened = lifetime > 0 && lifetime <= 10
  test.check('session lifetime shortened for the test', shortened, `${lifetime} s`)
  // The usual lifetime is a day.
  if (!shortened) return

  const requests = recordRequests(server)
  async function watch(name: string, since: number, find: (seen: RequestRecord[]) => unknown, tries: number) {
    // The slice is taken anew on each try, because the list grows while the page works.
    const found = await poll(() => find(requests.slice(since)), Boolean, tries)
    test.check(name, found, found ?? requests.slice(since).slice(-45))
  }

  await signIn(test)
  await watch('event stream connected before expiry', 0, (seen) => seen.find(answered(EVENTS, 200)), 40)

  // Noted before the wait, so a renewal that happens during it is found as well.
  const beforeExpiry = requests.length
  // One second longer than the lifetime: 5 s gives a wait of 6000 ms.
  await sleep((lifetime + 1) * 1000)
  await watch('expired request renewed: 401, session(), then 200 with a new token', beforeExpiry, renewedCall, 40)

  const beforeCut = requests.length
  // Ends the open stream, so the page has to request it again.
  server.closeAllConnections()
  await watch('event stream after expiry: 401, then reconnected 200 with a new token', beforeCut, renewedStream, 60)
}

function answered(path: string, status: number) {
  return (request: RequestRecord) => request.path === path && request.status === status
}

function renewedCall(seen: RequestRecord[]): RequestRecord[] | undefined {
  // The stream has its own check, and a refused session request is no call that could be repeated.
  const refusedAt = seen.findIndex(({ path, status }) => status === 401 && path !== EVENTS && path !== SESSION)
  // Without a refusal `refusedAt` is -1 and any session request matches here, but `seen[-1]` is
  // undefined and `repeated` then answers undefined.
  const sessionAt = seen.findIndex((request, index) => index > refusedAt && answered(SESSION, 200)(request))
  return sessionAt < 0 ? undefined : repeated(seen[refusedAt], seen.slice(sessionAt))
}

function renewedStream(seen: RequestRecord[]): RequestRecord[] | undefined {
  const refusedAt = seen.findIndex(answered(EVENTS, 401))
  return repeated(seen[refusedAt], seen.slice(refusedAt))
}

/** The refused request and its repetition with another token, if there is one. */
function repeated(refused: RequestRecord | undefined, later: RequestRecord[]): RequestRecord[] | undefined {
  // The same token answered with 200 would prove no renewal, so the tags have to differ.
  const again = refused && later.find((request) => answered(refused.path, 200)(request) && request.tag !== refused.tag)
  return again && [refused, again]
}
