/*
 * Puts the gateway connection on HTTP: each route takes the owner from the request's context,
 * calls one method of the service and answers its result as JSON.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { modelSource, type Vorlix } from './service.ts'

const activateBody = z.object({ source: modelSource })

/** Mounted at "/api/vorlix". */
export function vorlixRoutes({ vorlix }: { vorlix: Vorlix }): Hono<AppEnv> {
  // Only `refresh=1` makes the status ask the gateway for the balance. `/activate` alone reads a
  // body, and its source is checked before the service sees it.
  return new Hono<AppEnv>()
    .get('/status', async (c) => c.json(await vorlix.status(c.var.owner, c.req.query('refresh') === '1')))
    .post('/connect', async (c) => c.json(await vorlix.connect(c.var.owner)))
    .post('/cancel', async (c) => c.json(await vorlix.cancelConnect(c.var.owner)))
    .post('/activate', async (c) =>
      c.json(await vorlix.activate(c.var.owner, (await readJson(c, activateBody)).source)),
    )
    .post('/disconnect', async (c) => c.json(await vorlix.disconnect(c.var.owner)))
}
