/*
 * Lets the owner in a request's context renew the digest, change its topics or dismiss a post,
 * each through the one `Feed` handed in.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { Feed } from './feed.ts'

const topicsBody = z.object({ topics: z.string().max(600) })

/** Mounted at "/api/agent". No route waits for a run: "feed.updated" tells when it has ended. */
export function feedRoutes({ feed }: { feed: Feed }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/digest/refresh', async (c) => {
      feed.start(c.var.owner, 'digest')
      // `start` marks the run before it returns, so this answer can already show `digestRunning`.
      return c.json(await feed.state(c.var.owner))
    })
    .post('/digest/topics', async (c) =>
      c.json(await feed.setTopics(c.var.owner, (await readJson(c, topicsBody)).topics)),
    )
    .post('/digest/:id/dismiss', async (c) => {
      await feed.dismiss(c.var.owner, c.req.param('id'))
      return c.json({ ok: true })
    })
}
