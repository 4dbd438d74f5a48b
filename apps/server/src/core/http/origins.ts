import type { MiddlewareHandler } from 'hono'
import { cors } from 'hono/cors'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ServerConfig } from '../config.ts'
import { AppError } from '../errors.ts'

/** The pages that may call the API. Never "null": every sandboxed frame and local file has that origin. */
export function allowedOrigins(config: Pick<ServerConfig, 'allowedOrigins' | 'publicUrl'>): string[] {
  return [...config.allowedOrigins, new URL(config.publicUrl).origin].filter((origin) => origin !== 'null')
}

/** Refuses the requests of other pages. CORS alone would let them take effect and only hide the answer. */
export function originGate(origins: string[]): MiddlewareHandler {
  return (c, next) => {
    const origin = c.req.header('Origin')
    if (origin === undefined || origins.includes(origin)) return next()
    throw new AppError(zhCN.server.originNotAllowed, 403, 'ORIGIN')
  }
}

/** Lets the allowed pages read every answer, refusals too, and answers their preflights. */
export function crossOrigin(origins: string[]): MiddlewareHandler {
  return cors({
    origin: origins,
    credentials: true,
    allowHeaders: ['Content-Type', 'Authorization', 'Last-Event-ID'],
    allowMethods: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS'],
  })
}
