import type { MiddlewareHandler } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { rateLimit } from '../access/rate-limit.ts'
import { AppError } from '../errors.ts'
import { CARD_CONTENT_PATHS } from './authenticate.ts'
import type { AppEnv } from './env.ts'

/** Room for a PDF of 10 MB and the form around it. */
export const MAX_BODY_BYTES = 12 * 1024 * 1024
export const MAX_WEBHOOK_BYTES = 64 * 1024

/** Answers 413 to a larger body, whether or not it announced its length. */
export function limitBody(maxSize: number, message: string): MiddlewareHandler {
  return bodyLimit({
    maxSize,
    onError() {
      throw new AppError(message, 413)
    },
  })
}

/** What cards show counts apart, and more of it is allowed: a panel full of images must not lock its owner out. */
export function limitRequests(): MiddlewareHandler<AppEnv> {
  const ordinary = rateLimit()
  const shown = rateLimit({ maxRequests: 1200 })
  return (c, next) => (CARD_CONTENT_PATHS.some((path) => path.test(c.req.path)) ? shown : ordinary)(c, next)
}
