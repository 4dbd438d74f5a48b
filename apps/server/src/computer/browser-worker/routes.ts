/*
 * Maps HTTP requests to calls on the browser service, with the owner taken from the request
 * context and never from the path or body. Addresses are checked for form here, while ownership
 * and permitted schemes are left to the service, whose errors pass through these handlers
 * uncaught.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { jsonBody, readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { BrowserService } from './service.ts'

/**
 * Scripts and styles run only inline in the page, since neither directive lists an origin. Images
 * may also be blob: URLs.
 */
const CONSOLE_POLICY =
  "default-src 'self'; img-src 'self' blob:; script-src 'unsafe-inline'; style-src 'unsafe-inline'; connect-src 'self'"

const urlBody = z.object({ url: z.url().max(4096) })
const reopenBody = urlBody.partial()

/** Mounted at "/api". */
export function browserRoutes({ browser }: { browser: BrowserService }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/browsers', async (c) => {
      const { url } = await readJson(c, urlBody)
      return c.json(await browser.create(c.var.owner, url), 201)
    })
    .get('/browsers/:id', async (c) => {
      const session = await browser.get(c.var.owner, c.req.param('id'))
      // The stored record has no links, so they are added here. The other calls that answer with a
      // session return it decorated.
      return c.json(browser.decorate(c.var.owner, session))
    })
    .post('/browsers/:id/navigate', async (c) => {
      const { url } = await readJson(c, urlBody)
      return c.json(await browser.navigate(c.var.owner, c.req.param('id'), url))
    })
    .post('/browsers/:id/close', async (c) => c.json(await browser.close(c.var.owner, c.req.param('id'))))
    .get('/browsers/:id/read', async (c) => c.json(await browser.read(c.var.owner, c.req.param('id'))))
    .post('/browsers/:id/reopen', async (c) => {
      // A request without a body counts as {}, which leaves url undefined and reopens the last
      // address.
      const { url } = reopenBody.parse(await jsonBody(c, {}))
      return c.json(await browser.reopen(c.var.owner, c.req.param('id'), url))
    })
    .post('/browsers/:id/import-downloads', async (c) => c.json(await browser.imports(c.var.owner, c.req.param('id'))))
    .get('/browsers/:id/preview', async (c) =>
      c.body(await browser.preview(c.var.owner, c.req.param('id')), 200, { 'Content-Type': 'image/png' }),
    )
    .get('/browsers/:id/console', async (c) =>
      c.html(await browser.console(c.var.owner, c.req.param('id')), 200, { 'Content-Security-Policy': CONSOLE_POLICY }),
    )
    .post('/browsers/:id/console', async (c) => {
      await browser.input(c.var.owner, c.req.param('id'), await jsonBody(c))
      return c.json({ ok: true })
    })
}
