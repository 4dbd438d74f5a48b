import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { Notifier } from './notifier.ts'

const focusBody = z.object({ page: z.string().min(1).max(100), threadId: z.string().min(1).max(200).nullable() })

/** Mounted at "/api". A page tells which thread it shows, so that nobody is notified of what they are reading. */
export function notificationRoutes({ notifier }: { notifier: Pick<Notifier, 'setFocus'> }): Hono<AppEnv> {
  return new Hono<AppEnv>().put('/notifications/focus', async (c) => {
    const { page, threadId } = await readJson(c, focusBody)
    notifier.setFocus(c.var.owner, page, threadId)
    return c.json({ ok: true })
  })
}
