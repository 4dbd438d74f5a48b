/*
 * Lets an owner create a monitor, control it and, in sample mode, set the text of the sample page.
 * Each handler checks its body against a schema before it acts, and hands on the owner from the
 * request's context, so the body has no say in whose records are touched.
 */
import { monitorInputSchema } from '@assistant/domain/tasks'
import { Hono } from 'hono'
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentSelector } from '../agent-selector.ts'
import { agentOf } from '../tasks/types.ts'
import { MONITOR_CONTROLS, type Monitors } from './monitors.ts'
import { SAMPLE_PAGE } from './types.ts'

interface MonitorRoutesOptions {
  config: Pick<ServerConfig, 'mode'>
  store: Pick<Store, 'put'>
  monitors: Pick<Monitors, 'create' | 'control'>
}

const createBody = monitorInputSchema.safeExtend(agentSelector.shape)
const controlBody = z.object({ action: z.enum(MONITOR_CONTROLS) })
const pageBody = z.object({ text: z.string().max(100_000) })

/** Mounted at "/api/agent". */
export function monitorRoutes({ config, store, monitors }: MonitorRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/monitors', async (c) => {
      // The agent is split off so that the input holds just the monitor's own fields; it goes to
      // create as a separate option.
      const { agentId, ...input } = await readJson(c, createBody)
      return c.json(await monitors.create(c.var.owner, input, { agentId: agentOf({ agentId }) }), 201)
    })
    .post('/monitors/:id/control', async (c) => {
      const { action } = await readJson(c, controlBody)
      return c.json(await monitors.control(c.var.owner, c.req.param('id'), action))
    })
    .post('/sample-page', async (c) => {
      // Checked before the body is read, so outside sample mode the answer is 404 whatever was
      // posted.
      if (config.mode !== 'sample') throw new AppError(zhCN.tasks.pageNotFound, 404)
      const { text } = await readJson(c, pageBody)
      await store.put(c.var.owner, SAMPLE_PAGE.kind, { id: SAMPLE_PAGE.id, text })
      return c.json({ ok: true })
    })
}
