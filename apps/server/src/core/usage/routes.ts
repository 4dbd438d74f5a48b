/*
 * Answers a query for the signed-in owner's usage, by default over the last 30 days, with the
 * listed runs and their totals.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import type { AppEnv } from '../http/env.ts'
import type { Usage } from './usage.ts'

const DEFAULT_PERIOD_MS = 30 * 24 * 60 * 60 * 1000

const usageQuery = z.object({
  since: z.iso.datetime({ offset: true }).optional(),
  limit: z.coerce.number().int().min(1).max(2000).optional(),
  agentId: z.string().min(1).max(200).optional(),
})

/** Mounted at "/api". */
export function usageRoutes({ usage }: { usage: Pick<Usage, 'since'> }): Hono<AppEnv> {
  return new Hono<AppEnv>().get('/usage', async (c) => {
    // Query values are text, hence the coerced limit. A bad one throws here, before the store is
    // asked.
    const { since, ...options } = usageQuery.parse(c.req.query())
    return c.json(await usage.since(c.var.owner, new Date(since ?? Date.now() - DEFAULT_PERIOD_MS), options))
  })
}
