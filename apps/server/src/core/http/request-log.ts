import type { MiddlewareHandler } from 'hono'
import { log } from '../log/index.ts'

/** One line for each answer, failures included. Never the query: it carries tokens and signatures. */
export function requestLog(): MiddlewareHandler {
  return async (c, next) => {
    const started = performance.now()
    await next()
    const ms = Math.round(performance.now() - started)
    log('info', 'request', { method: c.req.method, path: c.req.path, status: c.res.status, ms })
  }
}
