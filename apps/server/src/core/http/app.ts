/**
 * The road of every request, top to bottom. The order is part of the contract: the first route that matches
 * answers, so whatever stands above `authenticate` is open to anybody.
 */
import { Hono } from 'hono'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Auth } from '../access/auth.ts'
import { signInRoutes, signOutRoutes } from '../access/routes.ts'
import type { ServerConfig } from '../config.ts'
import { AppError } from '../errors.ts'
import { DEFAULT_OWNER } from '../identity.ts'
import { authenticate } from './authenticate.ts'
import type { AppEnv } from './env.ts'
import { answerError } from './errors.ts'
import { type GoogleSignIn, googleCallback } from './google-callback.ts'
import { limitBodies, limitBody, limitRequests, MAX_OPEN_BODY_BYTES } from './limits.ts'
import { allowedOrigins, crossOrigin, originGate } from './origins.ts'
import { requestLog } from './request-log.ts'
import { safetyHeaders } from './safety-headers.ts'

export interface HttpAppOptions {
  config: Pick<ServerConfig, 'mode' | 'publicUrl' | 'allowedOrigins' | 'workerUrl' | 'workerToken'>
  auth: Pick<Auth, 'session' | 'owner' | 'revoke' | 'verify'>
  /** Whether the owner could chat now; the health route tells it. */
  agentConfigured(owner: string): Promise<boolean>
  /** Readies the owner's workspace at every sign-in. */
  onSignIn(owner: string): Promise<void>
  google: GoogleSignIn
  /** Mounted at "/hooks". No session and no `owner`: each receiver checks a key of its own. */
  webhooks: Hono<AppEnv>
  /** Authenticated route modules, in the order in which they are tried. */
  routes: readonly (readonly [prefix: `/api${'' | `/${string}`}`, routes: Hono<AppEnv>])[]
}

export function createHttpApp(options: HttpAppOptions): Hono<AppEnv> {
  const { config, auth } = options
  const origins = allowedOrigins(config)
  const app = new Hono<AppEnv>()
  app.onError(answerError)
  app.notFound((c) => answerError(new AppError(zhCN.server.noSuchRoute, 404), c))

  app.use(originGate(origins), safetyHeaders(), crossOrigin(origins))
  app.use(limitBodies())
  app.use('/api/*', requestLog())

  app.get('/', (c) => c.json({ name: 'Kelvarn', app: 'http://localhost:8081', health: '/api/health' }))
  app.get('/api/health', async (c) =>
    c.json({
      ok: true,
      mode: config.mode,
      agentConfigured: await options.agentConfigured(DEFAULT_OWNER),
      browserConfigured: Boolean(config.workerUrl && config.workerToken),
    }),
  )
  app.use('/api/session', limitBody(MAX_OPEN_BODY_BYTES, zhCN.server.badRequest))
  app.route('/api', signInRoutes(auth, options.onSignIn))
  app.get('/api/google/callback', googleCallback(options.google))

  app.use('/hooks/*', limitBody(MAX_OPEN_BODY_BYTES, zhCN.routines.hookTooLarge))
  app.route('/hooks', options.webhooks)

  app.use('/api/*', authenticate(auth), limitRequests())
  app.route('/api', signOutRoutes(auth))
  for (const [prefix, routes] of options.routes) app.route(prefix, routes)

  return app
}
