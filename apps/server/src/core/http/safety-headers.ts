import type { MiddlewareHandler } from 'hono'

/** Keeps answers out of caches, unless a route says otherwise, and signed links out of `Referer`. */
export function safetyHeaders(): MiddlewareHandler {
  return async (c, next) => {
    await next()
    c.header('X-Content-Type-Options', 'nosniff')
    c.header('Referrer-Policy', 'no-referrer')
    if (!c.res.headers.has('Cache-Control')) c.header('Cache-Control', 'no-store')
  }
}
