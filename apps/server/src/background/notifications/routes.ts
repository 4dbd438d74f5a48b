/*
 * Lists the notifications of the request's owner and marks one of them as read, leaving the 404
 * for an unknown id to markRead.
 */
import { Hono } from 'hono'
import type { AppEnv } from '#core/http/env.ts'
import type { Notifications } from './notifications.ts'

/** Mounted at "/api/agent". */
export function notificationListRoutes({ notifications }: { notifications: Notifications }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/notifications', async (c) => c.json(await notifications.list(c.var.owner)))
    .post('/notifications/:id/read', async (c) => c.json(await notifications.markRead(c.var.owner, c.req.param('id'))))
}
