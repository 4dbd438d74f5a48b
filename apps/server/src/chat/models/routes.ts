/*
 * Lets a client read and replace its model settings, with the owner taken from the request's
 * context and never from the path or body.
 */
import { Hono } from 'hono'
import { jsonBody } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { ModelResolver } from './registry.ts'

/** Mounted at "/api". */
export function modelRoutes({ models }: { models: Pick<ModelResolver, 'settings' | 'save'> }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/models', async (c) => c.json(await models.settings(c.var.owner)))
    .put('/models', async (c) => c.json(await models.save(c.var.owner, await jsonBody(c))))
}
