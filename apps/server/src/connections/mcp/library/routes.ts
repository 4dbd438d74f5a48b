/*
 * Serves the connector library over HTTP. Handlers take the owner from the request context rather
 * than from the path or body, let the library do the work, and wrap what it answers in JSON.
 */
import { Hono } from 'hono'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { connectOptions } from '../service/input.ts'
import { connectorCategories } from './directory.ts'
import type { ConnectorLibrary } from './library.ts'

const connectBody = connectOptions.omit({ cardId: true })

/** Mounted at "/api". */
export function connectorRoutes({ library }: { library: ConnectorLibrary }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/connectors', async (c) =>
      c.json({ items: await library.list(c.var.owner), categories: connectorCategories }),
    )
    .post('/connectors/:id/connect', async (c) =>
      c.json(await library.connect(c.var.owner, c.req.param('id'), await readJson(c, connectBody))),
    )
    .post('/connectors/:id/disconnect', async (c) => {
      // Awaited before answering: if the library fails, the error leaves the handler and nobody is
      // told `disconnected: true`.
      await library.disconnect(c.var.owner, c.req.param('id'))
      return c.json({ disconnected: true })
    })
    .delete('/connectors/:id', async (c) => {
      await library.remove(c.var.owner, c.req.param('id'))
      return c.json({ removed: true })
    })
}
