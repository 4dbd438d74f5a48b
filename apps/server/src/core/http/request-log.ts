import type { MiddlewareHandler } from 'hono'
import { z } from 'zod'
import { log } from '../log/index.ts'
import { head } from '../util/text.ts'

/** A body may have thousands of wrong members, with names of any length. */
const MAX_WRONG = 8
const MAX_PATH_LENGTH = 80

/**
 * One line for each answer, failures included. Never the query: it carries tokens and signatures. `wrong` names the
 * members of a body that were refused, since the answer doesn't.
 */
export function requestLog(): MiddlewareHandler {
  return async (c, next) => {
    const started = performance.now()
    await next()
    const ms = Math.round(performance.now() - started)
    const issues = c.error instanceof z.core.$ZodError ? c.error.issues.slice(0, MAX_WRONG) : undefined
    const wrong = issues?.map(({ path }) => head(path.join('.'), MAX_PATH_LENGTH))
    log('info', 'request', { method: c.req.method, path: c.req.path, status: c.res.status, ms, wrong })
  }
}
