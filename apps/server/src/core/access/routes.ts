import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { DEFAULT_OWNER } from '../identity.ts'
import type { Auth } from './auth.ts'
import { createRateLimitStore } from './rate-limit.ts'

const signInSchema = z.object({ accessKey: z.string().optional() })

/** POST /session, open to anybody. `onSignIn` readies the owner's workspace before the token goes out. */
export function signInRoutes(auth: Pick<Auth, 'session'>, onSignIn: (owner: string) => Promise<void>): Hono<AppEnv> {
  const attempts = createRateLimitStore({ maxRequests: 30 })
  return new Hono<AppEnv>().post('/session', async (c) => {
    // One count for all clients: on the user's own machine they all have the same address.
    if (!attempts.take('everybody', Date.now())) throw new AppError(zhCN.server.tooManySignIns, 429)
    const { accessKey } = await readJson(c, signInSchema)
    const session = await auth.session(accessKey)
    await onSignIn(DEFAULT_OWNER)
    return c.json(session)
  })
}

/** DELETE /session, behind authentication. */
export function signOutRoutes(auth: Pick<Auth, 'revoke'>): Hono<AppEnv> {
  return new Hono<AppEnv>().delete('/session', async (c) => {
    await auth.revoke(c.req.header('Authorization'))
    return c.json({ ok: true })
  })
}
