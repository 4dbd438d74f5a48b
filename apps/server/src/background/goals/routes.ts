/*
 * Turns HTTP calls into calls on `goals`: creating, changing and removing a goal, and ticking a
 * milestone. A handler takes the owner from the request's context and the ids from the path, and
 * where there is a body it goes through a schema first, so `goals` gets only parsed input. Nothing
 * is kept here between requests.
 */
import { goalInputSchema } from '@assistant/domain/tasks'
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { agentSelector } from '../agent-selector.ts'
import { agentOf } from '../tasks/types.ts'
import type { Goals } from './goals.ts'
import { GOAL_STATUSES } from './types.ts'

const createBody = goalInputSchema.extend(agentSelector.shape)
const milestone = z.object({
  id: z.string().min(1).max(200),
  title: z.string().trim().min(1).max(200),
  done: z.boolean(),
})
/**
 * Both fields may be left out, so `{}` passes as well. Milestones come as a list of at most 100
 * whole entries, each with its id, title and state.
 */
const updateBody = z.object({ status: z.enum(GOAL_STATUSES), milestones: z.array(milestone).max(100) }).partial()
const doneBody = milestone.pick({ done: true })

/** Mounted at "/api/agent". */
export function goalRoutes({ goals }: { goals: Goals }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/goals', async (c) => {
      // `agentId` is taken out of the body because `create` expects the agent apart from the
      // goal's own fields.
      const { agentId, ...input } = await readJson(c, createBody)
      return c.json(await goals.create(c.var.owner, input, { agentId: agentOf({ agentId }) }), 201)
    })
    .delete('/goals/:id', async (c) => {
      await goals.remove(c.var.owner, c.req.param('id'))
      return c.json({ ok: true })
    })
    .post('/goals/:id', async (c) =>
      c.json(await goals.update(c.var.owner, c.req.param('id'), await readJson(c, updateBody))),
    )
    .post('/goals/:id/milestones/:milestoneId', async (c) => {
      const { done } = await readJson(c, doneBody)
      return c.json(await goals.setMilestoneDone(c.var.owner, c.req.param('id'), c.req.param('milestoneId'), done))
    })
}
