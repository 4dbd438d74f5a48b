/*
 * Answers the HTTP requests for mail, calendar and connections by handing them to the workspace,
 * browser and google objects it is given. Each route takes the owner from the request context,
 * never from the input, and checks query or body against a schema before it calls on. Reads and
 * the attachment import are the same in both modes. Connecting and disconnecting Google branch on
 * config.mode.
 */
import { randomUUID } from 'node:crypto'
import { calendarRangeSchema } from '@assistant/domain/calendar'
import { Hono } from 'hono'
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { SAMPLE_CONNECTION } from './types.ts'

/**
 * The type parameter carries a session from snapshot to decorate, so the routes need not know its
 * shape.
 */
export interface WorkspaceRoutesOptions<BrowserSession> {
  config: Pick<ServerConfig, 'mode'>
  store: Pick<Store, 'put'>
  workspace: {
    snapshot(owner: string, mailQuery?: string): Promise<{ browsers: BrowserSession[]; connections: Connection[] }>
    calendars(owner: string): Promise<unknown>
    events(owner: string, range: z.output<typeof eventsQuery>): Promise<unknown>
    thread(owner: string, id: string): Promise<unknown>
    importAttachment(owner: string, reference: string): Promise<unknown>
  }
  browser: {
    reachable(): Promise<boolean>
    decorate(owner: string, session: BrowserSession): unknown
  }
  google: {
    connect(owner: string, write: boolean): Promise<{ url: string }>
    disconnect(owner: string): Promise<unknown>
  }
}

interface Connection {
  id: string
  status: string
}

/**
 * Takes "Z" or an offset such as "+08:00". A time without either is refused, as it would name no
 * definite instant.
 */
const instant = z.iso.datetime({ offset: true })
const eventsQuery = z.object({
  calendarId: z.string().min(1).max(1024).optional(),
  timeMin: instant.optional(),
  timeMax: instant.optional(),
})
const attachmentBody = z.object({ reference: z.string() })
const connectBody = z.object({ capability: z.enum(['read', 'write']) })

/** Mounted at "/api". In sample mode the Google connection is only a switch in the owner's settings. */
export function workspaceRoutes<BrowserSession>(options: WorkspaceRoutesOptions<BrowserSession>): Hono<AppEnv> {
  const { config, store, workspace, browser, google } = options

  return new Hono<AppEnv>()
    .get('/workspace', async (c) => {
      const { owner } = c.var
      // Both run at the same time, and if either rejects, the whole request fails.
      const [snapshot, reachable] = await Promise.all([
        workspace.snapshot(owner, c.req.query('q')),
        browser.reachable(),
      ])
      // The spread comes first, so that the two keys after it replace those of the snapshot.
      return c.json({
        ...snapshot,
        browsers: snapshot.browsers.map((session) => browser.decorate(owner, session)),
        connections: reachable ? snapshot.connections : snapshot.connections.map(withBrowserUnavailable),
      })
    })
    .get('/calendars', async (c) => c.json(await workspace.calendars(c.var.owner)))
    .get('/calendar/events', async (c) => {
      const range = eventsQuery.parse(c.req.query())
      // The order of the bounds can be checked only when both are given. The parse is there for
      // its error alone: its result is dropped, and range goes on as it is.
      if (range.timeMin && range.timeMax) calendarRangeSchema.parse(range)
      return c.json(await workspace.events(c.var.owner, range))
    })
    .get('/mail/threads/:id', async (c) => c.json(await workspace.thread(c.var.owner, c.req.param('id'))))
    .post('/mail/import-attachment', async (c) => {
      const { reference } = await readJson(c, attachmentBody)
      return c.json(await workspace.importAttachment(c.var.owner, reference), 201)
    })
    .post('/google/connect', async (c) => {
      const { capability } = await readJson(c, connectBody)
      if (config.mode === 'live') return c.json(await google.connect(c.var.owner, capability === 'write'))
      // A new connectionId each time, so switching off and on again counts as another connection,
      // as a new sign-in would.
      await store.put(c.var.owner, SAMPLE_CONNECTION, { id: 'google', enabled: true, connectionId: randomUUID() })
      return c.json({ url: null, connected: true })
    })
    .post('/google/disconnect', async (c) => {
      // Nothing is caught here: if this fails, the caller does not get "ok".
      if (config.mode === 'live') await google.disconnect(c.var.owner)
      else await store.put(c.var.owner, SAMPLE_CONNECTION, { id: 'google', enabled: false })
      return c.json({ ok: true })
    })
}

/** The snapshot calls the browser "connected" as soon as a worker is configured, whether or not it answers. */
function withBrowserUnavailable(connection: Connection): Connection {
  // Only "connected" is replaced. A status such as "unconfigured" tells the user more and stays.
  const { id, status } = connection
  return id === 'browser' && status === 'connected' ? { ...connection, status: 'unavailable' } : connection
}
