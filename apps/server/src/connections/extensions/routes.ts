import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { Extensions } from './extensions.ts'
import { inspectRequest } from './sources/inspect.ts'

const installBody = z.object({ fields: z.record(z.string(), z.string()).default({}) })
const switchBody = z.object({ enabled: z.boolean() })

/** Mounted at "/api". An install card posts its keys here. A page that goes away ends the work that it began. */
export function extensionRoutes({ extensions }: { extensions: Extensions }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/extensions', async (c) => c.json({ extensions: await extensions.list(c.var.owner) }))
    .post('/extensions/inspect', async (c) => {
      const request = { ...(await readJson(c, inspectRequest)), signal: c.req.raw.signal }
      return c.json({ candidates: await extensions.inspect(c.var.owner, request) })
    })
    .post('/extensions/import', async (c) =>
      c.json({ candidates: await extensions.importLocal(c.var.owner, c.req.raw.signal) }),
    )
    .get('/extensions/candidates/:id', async (c) =>
      c.json(await extensions.getCandidate(c.var.owner, c.req.param('id'))),
    )
    .post('/extensions/candidates/:id/install', async (c) => {
      const { fields } = await readJson(c, installBody)
      return c.json({ installed: await extensions.install(c.var.owner, c.req.param('id'), fields, c.req.raw.signal) })
    })
    .put('/extensions/:id', async (c) => {
      const { enabled } = await readJson(c, switchBody)
      return c.json(await extensions.enabled(c.var.owner, c.req.param('id'), enabled))
    })
    .delete('/extensions/:id', async (c) => {
      await extensions.remove(c.var.owner, c.req.param('id'))
      return c.json({ removed: true })
    })
}
