/*
 * Serves the snapshot of an owner's background work and takes changes to the identity, answering
 * with the whole identity as it is afterwards.
 */
import { Hono } from 'hono'
import type { Store } from '#core/db/store.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { agentSelector } from '../agent-selector.ts'
import { identitySchema, updateIdentity } from './identity.ts'
import type { Overview } from './overview.ts'

interface OverviewRoutesOptions {
  store: Pick<Store, 'insertIfAbsent' | 'compareAndSwap'>
  overview: Pick<Overview, 'snapshot'>
}

/** Mounted at "/api/agent". */
export function overviewRoutes({ store, overview }: OverviewRoutesOptions): Hono<AppEnv> {
  // Both routes take the owner from the request's context, not from the query or body.
  return new Hono<AppEnv>()
    .get('/', async (c) => c.json(await overview.snapshot(c.var.owner, agentSelector.parse(c.req.query()).agentId)))
    .post('/identity', async (c) => c.json(await updateIdentity(store, c.var.owner, await readJson(c, identitySchema))))
}
