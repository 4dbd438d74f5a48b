import { Hono } from 'hono'
import type { AppEnv } from '#core/http/env.ts'
import { answerError } from '#core/http/errors.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'

/** A route module as the server runs it, signed in as `owner` and with the real error mapping. */
export function mountRoutes(prefix: string, routes: Hono<AppEnv>, owner = DEFAULT_OWNER) {
  const app = new Hono<AppEnv>()
  app.onError(answerError)
  app.use((c, next) => {
    c.set('owner', owner)
    return next()
  })
  app.route(prefix, routes)

  /** Sends `body` as JSON and reads the answer as JSON. For anything else there is `app.request`. */
  async function call(method: string, path: string, body?: unknown): Promise<{ status: number; body: unknown }> {
    const response = await app.request(path, {
      method,
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
    return { status: response.status, body: await response.json() }
  }

  return { app, call }
}
