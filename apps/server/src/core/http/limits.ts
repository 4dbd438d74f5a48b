import type { MiddlewareHandler } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { rateLimit } from '../access/rate-limit.ts'
import { AppError } from '../errors.ts'
import { ARTIFACT_CONTENT_PATH } from './authenticate.ts'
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

/** Artifact content counts apart, and more of it is allowed: a panel full of images must not lock its owner out. */
export function limitRequests(): MiddlewareHandler<AppEnv> {
  const ordinary = rateLimit()
  const artifactContent = rateLimit({ maxRequests: 1200 })
  return (c, next) => (ARTIFACT_CONTENT_PATH.test(c.req.path) ? artifactContent : ordinary)(c, next)
}
