/*
 * Offers Codex's status, sign-in and its cancelling over HTTP, each for the owner found in the
 * request's context.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import type { CodexRuntime } from './runtime.ts'

const cancelSchema = z.object({ loginId: z.string().min(1) })

/** Mounted at "/api". */
export function codexRoutes({
  codex,
}: {
  codex: Pick<CodexRuntime, 'status' | 'login' | 'loginCancel'>
}): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/codex', async (c) => c.json(await codex.status(c.var.owner)))
    .post('/codex/login', async (c) => c.json(await codex.login(c.var.owner)))
    .post('/codex/cancel', async (c) => {
      const { loginId } = await readJson(c, cancelSchema)
      // An id other than that of the owner's waiting sign-in is no error: it answers `cancelled:
      // false`.
      return c.json(codex.loginCancel(c.var.owner, loginId))
    })
}
