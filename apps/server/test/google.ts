/** Google's sign-in, Gmail and Calendar, as far as the server uses them. A path begins with the real host's name. */
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { serve } from '@hono/node-server'
import { Hono } from 'hono'
import { onTestFinished, vi } from 'vitest'

export const GOOGLE_CLIENT = { googleClientId: 'client-id', googleClientSecret: 'client-secret-of-the-test' }

/**
 * Each prefix is the real address without its "https:/", which leaves one slash in front of the
 * host. Both ways in, the stubbed `fetch` and the listening server, produce such paths.
 */
const OAUTH = '/oauth2.googleapis.com'
const GMAIL = '/gmail.googleapis.com/gmail/v1/users/me'
const CALENDAR = '/www.googleapis.com/calendar/v3'

/**
 * One Hono app plays all the hosts, over state that tests can read and change. `consent` stores
 * what was asked under a new code, "/token" exchanges that code for tokens, and Gmail and Calendar
 * accept only access tokens listed in `issued.access`. Taking a token out of that list makes the
 * next call with it fail with 401.
 */
export class GoogleStandIn {
  /** What the next grant is like. */
  account = 'ann@example.com'
  /**
   * Only announced to the client, in seconds: nothing here expires by itself. It applies to the
   * exchange of a code, while a refresh always announces 3600.
   */
  expiresIn = 3600
  givesRefreshToken = true

  /** Each as "METHOD /host/path". */
  readonly requests: string[] = []
  readonly issued = { access: [] as string[], refresh: [] as string[] }
  readonly revoked: string[] = []
  readonly sent: { raw: string; threadId?: string }[] = []
  readonly events = new Map<string, Record<string, unknown>>()
  /** Runs when a request has taken effect and before it is answered. What it yields is the answer instead. */
  beforeAnswer?: (request: string) => Promise<Response | undefined> | Response | undefined

  readonly #consents = new Map<string, URLSearchParams>()
  readonly #mails = new Map<string, { threadId: string; pdfs: Uint8Array[] }>()
  #reads = 0
  /**
   * The middleware is registered before the routes, so it wraps all of them. Calling the private
   * methods in an initializer works because a class installs them before its fields.
   */
  readonly #app = new Hono()
    .use(async (c, next) => {
      const request = `${c.req.method} ${c.req.path}`
      this.requests.push(request)
      const token = c.req.header('Authorization')?.replace('Bearer ', '') ?? ''
      // The sign-in paths are exempt, as a client has no token yet when it calls them. A refused
      // request is already recorded in `requests`, but never reaches `beforeAnswer`.
      if (!c.req.path.startsWith(OAUTH) && !this.issued.access.includes(token)) return c.body(null, 401)
      await next()
      // By now the handler has done its work. A hook that yields a 500 for a new event thus leaves
      // the event stored while the client sees a failure, which is how a lost answer can be
      // played.
      c.res = (await this.beforeAnswer?.(request)) ?? c.res
      return undefined
    })
    .route(OAUTH, this.#oauth())
    .route(GMAIL, this.#gmail())
    .route(CALENDAR, this.#calendar())

  /** Takes the place of this process's `fetch` until the test ends. */
  static behindFetch(): GoogleStandIn {
    const google = new GoogleStandIn()
    vi.stubGlobal('fetch', async (url: string, init: RequestInit) =>
      google.#app.request(url.replace('https:/', ''), init),
    )
    onTestFinished(() => void vi.unstubAllGlobals())
    return google
  }

  /** Listens on loopback until the test ends. `env` makes a started server use it. */
  async listen() {
    // Port 0 lets the system choose a free port, known only once the server listens.
    // `overrideGlobalObjects` is off so that the adapter leaves this process's own `Request` and
    // `Response` alone.
    const server = serve({ fetch: this.#app.fetch, hostname: '127.0.0.1', port: 0, overrideGlobalObjects: false })
    await once(server, 'listening')
    const cutConnections = () => 'closeAllConnections' in server && server.closeAllConnections()
    // `close` only stops new connections; those kept alive would stay open, so they are cut as
    // well.
    onTestFinished(() => {
      server.close()
      cutConnections()
    })
    // The started server preloads the redirect, which puts `GOOGLE_STAND_IN` in place of
    // "https:/". The host's name thereby becomes the first part of the path, as the routes expect.
    const env = {
      NODE_OPTIONS: `--import=${new URL('google-redirect.ts', import.meta.url)}`,
      GOOGLE_STAND_IN: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      GOOGLE_CLIENT_ID: GOOGLE_CLIENT.googleClientId,
      GOOGLE_CLIENT_SECRET: GOOGLE_CLIENT.googleClientSecret,
    }
    return { env, cutConnections }
  }

  /** The user agrees on the consent page. Yields what the browser brings back. */
  consent({ url }: { url: string }): [state: string, code: string] {
    // The code leads back to the whole query of the consent page. "/token" later compares its
    // challenge and redirect address with the form, and returns its scope.
    const code = randomUUID()
    const asked = new URL(url).searchParams
    this.#consents.set(code, asked)
    return [asked.get('state') ?? '', code]
  }

  /** A mail from the school with PDFs, all called "同意书 (1).pdf". */
  receive(id: string, ...pdfs: Uint8Array[]): void {
    this.#mails.set(id, { threadId: `thread-${id}`, pdfs })
  }

  /** Adds or changes an event, which gives it a new version. */
  putEvent(id: string, change: object = {}) {
    const usual = { start: { dateTime: '2030-05-01T09:00:00Z' }, end: { dateTime: '2030-05-01T10:00:00Z' } }
    // Later spreads win: the usual times, then the stored event, then the change. Changing only a
    // summary therefore keeps the stored start and end. The id and etag come last, so no change
    // can set them.
    const event = { ...usual, ...this.events.get(id), ...change, id, etag: `"${randomUUID()}"` }
    this.events.set(id, event)
    return event
  }

  /**
   * Matches against texts such as "POST /host/path". The pattern shouldn't have the `g` flag, with
   * which `test` remembers its position from one request to the next and would miss some.
   */
  count(pattern: RegExp): number {
    return this.requests.filter((request) => pattern.test(request)).length
  }

  #oauth() {
    const issue = (kind: 'access' | 'refresh') => {
      this.issued[kind].push(`${kind}-${randomUUID()}`)
      return this.issued[kind].at(-1)
    }
    return new Hono()
      .post('/token', async (c) => {
        const form = await c.req.parseBody<Record<string, string>>()
        if (form.client_secret !== GOOGLE_CLIENT.googleClientSecret) return c.body(null, 401)
        // A refresh answers with a new access token alone, so the client has to keep the refresh
        // token it has.
        if (form.grant_type === 'refresh_token') {
          if (!this.issued.refresh.includes(String(form.refresh_token))) return c.body(null, 400)
          return c.json({ access_token: issue('access'), expires_in: 3600 })
        }
        const asked = this.#consents.get(String(form.code))
        const challenge = createHash('sha256').update(String(form.code_verifier)).digest('base64url')
        // PKCE: the hash of the verifier must equal the challenge from the consent page. An
        // unknown code has no challenge and fails here too, so `asked` is certain to exist below.
        if (asked?.get('code_challenge') !== challenge || asked.get('redirect_uri') !== form.redirect_uri) {
          return c.body(null, 400)
        }
        return c.json({
          access_token: issue('access'),
          refresh_token: this.givesRefreshToken ? issue('refresh') : undefined,
          expires_in: this.expiresIn,
          scope: asked.get('scope'),
        })
      })
      .post('/revoke', async (c) => {
        this.revoked.push(String((await c.req.parseBody()).token))
        return c.json({})
      })
  }

  #gmail() {
    // Builds the mail anew at each read, with new attachment ids. An id that was never received
    // still gives a message, without thread or PDFs.
    const message = (id: string) => ({
      id,
      threadId: this.#mails.get(id)?.threadId,
      labelIds: ['INBOX'],
      payload: {
        headers: Object.entries({
          From: 'School <office@school.example>',
          Subject: '参观同意书',
          'Message-ID': `<${id}@school.example>`,
        }).map(([name, value]) => ({ name, value })),
        parts: [
          { mimeType: 'text/plain', body: { data: Buffer.from('请填好交回。').toString('base64url') } },
          ...(this.#mails.get(id)?.pdfs ?? []).map((_, index) => ({
            mimeType: 'application/pdf',
            filename: '同意书 (1).pdf',
            // Gmail's ids change with every read.
            body: { attachmentId: `${index}-${++this.#reads}` },
          })),
        ],
      },
    })
    // A sent mail is numbered by the new length of `sent`, which `push` returns, so the first one
    // is "sent-1".
    return new Hono()
      .get('/profile', (c) => c.json({ emailAddress: this.account }))
      .get('/messages', (c) => c.json({ messages: [...this.#mails.keys()].map((id) => ({ id })) }))
      .get('/messages/:id', (c) => c.json(message(c.req.param('id'))))
      .get('/messages/:id/attachments/:attachment', (c) => {
        // An attachment id is the PDF's index, a dash and the read's number. `parseInt` stops at
        // the dash, so "0-7" gives 0 and ids from earlier reads still work.
        const pdf = this.#mails.get(c.req.param('id'))?.pdfs[Number.parseInt(c.req.param('attachment'), 10)]
        return c.json({ data: Buffer.from(pdf ?? []).toString('base64url') })
      })
      .get('/threads/:id', (c) => {
        const id = c.req.param('id')
        return c.json({ id, messages: [...this.#mails.keys()].map(message).filter(({ threadId }) => threadId === id) })
      })
      .post('/messages/send', async (c) => c.json({ id: `sent-${this.sent.push(await c.req.json())}` }))
  }

  #calendar() {
    const events = '/calendars/primary/events'
    return new Hono()
      .get('/users/me/calendarList/primary', (c) => c.json({ timeZone: 'Asia/Shanghai' }))
      .get(events, (c) => c.json({ items: [...this.events.values()] }))
      .post(events, async (c) => c.json(this.putEvent(`event-${this.events.size + 1}`, await c.req.json())))
      .all(`${events}/:id`, async (c) => {
        const id = c.req.param('id')
        const event = this.events.get(id)
        if (!event) return c.body(null, 404)
        if (c.req.method === 'GET') return c.json(event)
        // Without an If-Match header the event's own etag is compared with itself and passes. An
        // etag from before the last change gives 412, and the event stays untouched.
        if ((c.req.header('If-Match') ?? event.etag) !== event.etag) return c.body(null, 412)
        // A null in a patch removes its member.
        const patch = async () => JSON.parse(await c.req.text(), (_, value) => value ?? undefined)
        // The merge in `putEvent` goes one level deep: a patch with a `start` replaces that object
        // whole and leaves `end` alone. The answer carries the new etag.
        if (c.req.method === 'PATCH') return c.json(this.putEvent(id, await patch()))
        // Reached by whatever is neither a GET nor a PATCH.
        this.events.delete(id)
        return c.body(null, 204)
      })
  }
}
