/*
 * Turns HTTP requests into calls on the connections service, its hub and its cards, and answers
 * with JSON. One router reports the hub's status after a change, the other connection items, cards
 * or tool settings. The owner comes from the request context and goes to the service, which
 * refuses a foreign one. Hub methods take no owner, so a route that only talks to the hub has to
 * call `checkOwner` itself.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { Connections } from './service/connections.ts'
import { connectionInput, connectOptions } from './service/input.ts'

interface ConnectionRouteServices {
  connections: Connections
  /** A server that belongs to an extension is switched together with it. */
  extensions: {
    list(owner: string): Promise<{ id: string; connectionId?: string }[]>
    enabled(owner: string, extensionId: string, enabled: boolean): Promise<unknown>
  }
}

/**
 * An empty object passes too: `config` is then undefined and `fields` is {}.
 */
const configurationBody = z.object({
  config: z.string().optional(),
  fields: z.record(z.string(), z.string()).default({}),
})
const switchBody = z.object({ enabled: z.boolean() })
const toolSwitchBody = switchBody.extend({ tool: z.string().min(1) })

/** Mounted at "/api". Every route answers the state of all MCP servers. */
export function mcpRoutes({ connections }: Pick<ConnectionRouteServices, 'connections'>): Hono<AppEnv> {
  const { hub } = connections
  return new Hono<AppEnv>()
    .get('/mcp', async (c) => {
      connections.checkOwner(c.var.owner)
      // Only the exact value "1" asks for a reload; `?reload=true` counts as no.
      return c.json(await hub.status(c.req.query('reload') === '1'))
    })
    .post('/mcp', async (c) => {
      await connections.save(c.var.owner, await readJson(c, connectionInput))
      // A server that doesn't connect doesn't fail the request: `save` keeps it, and this status
      // shows its error.
      return c.json(await hub.status())
    })
    .delete('/mcp/:name', async (c) => {
      await connections.disconnect(c.var.owner, c.req.param('name'))
      return c.json(await hub.status())
    })
}

/** Mounted at "/api". */
export function connectionRoutes({ connections, extensions }: ConnectionRouteServices): Hono<AppEnv> {
  const { hub, cards } = connections
  // Maps connection id to extension id. Extensions without a connection share the key undefined,
  // which no lookup by a string id meets.
  const extensionIds = async (owner: string) =>
    new Map((await extensions.list(owner)).map(({ id, connectionId }) => [connectionId, id]))

  return new Hono<AppEnv>()
    .get('/connections', async (c) => {
      const [items, ids] = await Promise.all([connections.list(c.var.owner), extensionIds(c.var.owner)])
      // An undefined `extensionId` is dropped by JSON, so a connection without an extension has no
      // such field.
      return c.json({ connections: items.map((item) => ({ ...item, extensionId: ids.get(item.id) })) })
    })
    .get('/connections/cards', async (c) => c.json({ cards: await cards.list(c.var.owner, c.req.query('threadId')) }))
    .get('/connections/cards/:id', async (c) => c.json(await cards.card(c.var.owner, c.req.param('id'))))
    .post('/connections/cards/:id/cancel', async (c) => c.json(await cards.cancel(c.var.owner, c.req.param('id'))))
    .post('/connections/cards/:id/configuration', async (c) => {
      const { config, fields } = await readJson(c, configurationBody)
      return c.json(await cards.connectConfiguration(c.var.owner, c.req.param('id'), config, fields))
    })
    .put('/connections/:id', async (c) => {
      const [owner, id] = [c.var.owner, c.req.param('id')]
      const { enabled } = await readJson(c, switchBody)
      const extensionId = (await extensionIds(owner)).get(id)
      await (extensionId ? extensions.enabled(owner, extensionId, enabled) : connections.setEnabled(owner, id, enabled))
      return c.json({ connections: await connections.list(owner) })
    })
    .post('/connections/:id/connect', async (c) =>
      c.json(await connections.connect(c.var.owner, c.req.param('id'), await readJson(c, connectOptions))),
    )
    .delete('/connections/:id', async (c) =>
      c.json({ connections: await connections.disconnect(c.var.owner, c.req.param('id')) }),
    )
    .get('/connections/:id/tools', async (c) => {
      connections.checkOwner(c.var.owner)
      return c.json({ tools: await hub.toolSettings(c.req.param('id')) })
    })
    .put('/connections/:id/tools', async (c) => {
      // Comes before the body is read, so a foreign owner gets 403 even with a malformed body.
      connections.checkOwner(c.var.owner)
      const { tool, enabled } = await readJson(c, toolSwitchBody)
      const status = await hub.setToolEnabled(c.req.param('id'), tool, enabled)
      // The listeners have to be told here, because this switch goes through the hub. A failed
      // switch throws before this and announces nothing.
      connections.changed(c.req.param('id'))
      return c.json(status)
    })
}
