import { Hono } from 'hono'
import { z } from 'zod'
import { available } from '#core/http/available.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** A known service with the user's key, a server by its address, or a pasted configuration. */
export type ConnectionInput = z.output<ReturnType<typeof connectionInput>>

export interface McpRoutesOptions {
  connections?: {
    hub: { status(reload?: boolean): Promise<unknown> }
    save(owner: string, input: ConnectionInput): Promise<unknown>
    disconnect(owner: string, name: string): Promise<unknown>
  }
  /** The services that need nothing but a key. */
  connectedServiceIds?: readonly string[]
}

/** Mounted at "/api". Every route answers the state of all MCP servers. */
export function mcpRoutes(options: McpRoutesOptions): Hono<AppEnv> {
  const connections = () => available(options.connections)
  const body = connectionInput(options.connectedServiceIds ?? [])

  return new Hono<AppEnv>()
    .get('/mcp', async (c) => c.json(await connections().hub.status(c.req.query('reload') === '1')))
    .post('/mcp', async (c) => {
      await connections().save(c.var.owner, await readJson(c, body))
      return c.json(await connections().hub.status())
    })
    .delete('/mcp/:name', async (c) => {
      await connections().disconnect(c.var.owner, c.req.param('name'))
      return c.json(await connections().hub.status())
    })
}

function connectionInput(serviceIds: readonly string[]) {
  const { badInput, badUrl } = zhCN.mcp
  // A body that nearly fits one form fails with that form's messages, not with the union's.
  return z.union(
    [
      z.object({ provider: z.enum(serviceIds), key: z.string().min(1, badInput) }),
      z.object({
        name: z.string().trim().min(1, badInput),
        url: z.url({ protocol: /^https?$/, error: badUrl }),
        key: z.string().optional(),
      }),
      z.object({ config: z.string().min(1, badInput) }),
    ],
    badInput,
  )
}
