import { Hono } from 'hono'
import { z } from 'zod'
import { available } from '#core/http/available.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'

export interface NotificationRoutesOptions {
  notifier?: { setFocus(owner: string, page: string, threadId: string | null): void }
}

const focusBody = z.object({ page: z.string().min(1).max(100), threadId: z.string().min(1).max(200).nullable() })

/** Mounted at "/api". A page tells which thread it shows, so that nobody is notified of what they are reading. */
export function notificationRoutes({ notifier }: NotificationRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>().put('/notifications/focus', async (c) => {
    const { page, threadId } = await readJson(c, focusBody)
    available(notifier).setFocus(c.var.owner, page, threadId)
    return c.json({ ok: true })
  })
}
