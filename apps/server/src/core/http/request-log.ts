import type { MiddlewareHandler } from 'hono'
import { z } from 'zod'
import { log } from '../log/index.ts'

/**
 * One line for each answer, failures included. Never the query: it carries tokens and signatures. `wrong` names the
 * members of a body that were refused, since the answer doesn't.
 */
export function requestLog(): MiddlewareHandler {
  return async (c, next) => {
    const started = performance.now()
    await next()
    const ms = Math.round(performance.now() - started)
    const wrong = c.error instanceof z.core.$ZodError ? c.error.issues.map(({ path }) => path.join('.')) : undefined
    log('info', 'request', { method: c.req.method, path: c.req.path, status: c.res.status, ms, wrong })
  }
}
