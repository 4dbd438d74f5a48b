/*
 * Lets an owner list, create, change, delete and steer routines over HTTP. The owner comes from
 * the request's context, never from the body, and is passed on with each call. Plain changes go to
 * the store, while whatever touches tasks, such as running, waking or deleting, goes through
 * routineRuns.
 */
import { type Context, Hono } from 'hono'
import { z } from 'zod'
import type { Agents } from '#chat/agents/registry.ts'
import type { ServerConfig } from '#core/config.ts'
import { jsonBody, readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { agentSelector } from '../agent-selector.ts'
import type { RoutineRuns } from './runs.ts'
import type { Routines } from './store.ts'
import type { Routine } from './types.ts'
import { webhookUrl } from './webhook.ts'

interface RoutineRoutesOptions {
  config: Pick<ServerConfig, 'publicUrl'>
  routines: Pick<Routines, 'list' | 'runs' | 'create' | 'update' | 'webhookKey'>
  routineRuns: Pick<RoutineRuns, 'runNow' | 'wakeWebhook' | 'remove'>
  agents: Pick<Agents, 'holding'>
}

const RECENT_RUNS = 5

/** The rest of it is the store's to judge. */
const createBody = agentSelector.loose()
/**
 * Anything but these three actions is refused before a routine is touched.
 */
const controlBody = z.object({ action: z.enum(['enable', 'disable', 'run-now']) })

/** Mounted at "/api/agent". */
export function routineRoutes({ config, routines, routineRuns, agents }: RoutineRoutesOptions): Hono<AppEnv> {
  async function webhookOf(c: Context<AppEnv>, id: string, options: { regenerate: boolean }) {
    return c.json({ url: webhookUrl(config.publicUrl, id), key: await routines.webhookKey(c.var.owner, id, options) })
  }

  // One query for each routine listed, all at the same time.
  async function withRecentRuns(routine: Routine) {
    return { ...view(routine), recentRuns: await routines.runs(routine.owner, routine.id, RECENT_RUNS) }
  }

  return new Hono<AppEnv>()
    .get('/routines', async (c) => {
      const listed = await routines.list(c.var.owner, agentSelector.parse(c.req.query()))
      return c.json({ routines: await Promise.all(listed.map(withRecentRuns)) })
    })
    .post('/routines', async (c) => {
      const { owner } = c.var
      // The loose schema lets unknown keys through, so a misspelt field reaches the store's strict
      // check instead of being dropped in silence.
      const { agentId = DEFAULT_AGENT, ...input } = await readJson(c, createBody)
      return c.json(view(await agents.holding(owner, agentId, () => routines.create(owner, input, agentId))), 201)
    })
    .post('/routines/:id', async (c) =>
      c.json(view(await routines.update(c.var.owner, c.req.param('id'), await jsonBody(c)))),
    )
    .delete('/routines/:id', async (c) => {
      // Not the store's own removal, since questions that the routine's tasks still ask have to
      // end with it.
      await routineRuns.remove(c.var.owner, c.req.param('id'))
      return c.json({ ok: true })
    })
    .post('/routines/:id/control', async (c) => {
      const [owner, id] = [c.var.owner, c.req.param('id')]
      const { action } = await readJson(c, controlBody)
      // Returns before the update, so a run by hand leaves the routine switched on or off as it
      // was.
      if (action === 'run-now') return c.json({ task: await routineRuns.runNow(owner, id) })
      const routine = await routines.update(owner, id, { enabled: action === 'enable' })
      // Requests may have been waiting for a run, and no schedule would ever start one for them.
      if (routine.enabled && routine.trigger === 'webhook') await routineRuns.wakeWebhook(owner, id)
      return c.json(view(routine))
    })
    .get('/routines/:id/webhook', (c) => webhookOf(c, c.req.param('id'), { regenerate: false }))
    .post('/routines/:id/webhook/regenerate', (c) => webhookOf(c, c.req.param('id'), { regenerate: true }))
}

/**
 * Leaves out the owner, so that replies don't carry it.
 */
function view({ owner, ...routine }: Routine) {
  return routine
}
