import type { MiddlewareHandler } from 'hono'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import type { AppEnv } from '../http/env.ts'

interface RateLimitOptions {
  windowMs?: number
  maxRequests?: number
  /** A table this full refuses new keys until a window ends. */
  maxEntries?: number
}

/** Counts in memory. Each key has a fixed window that begins with its first request. */
export function createRateLimitStore({
  windowMs = 60_000,
  maxRequests = 120,
  maxEntries = 10_000,
}: RateLimitOptions = {}) {
  const windows = new Map<string, { count: number; expiresAt: number }>()

  function hasRoom(now: number): boolean {
    if (windows.size < maxEntries) return true
    for (const [key, { expiresAt }] of windows) if (expiresAt <= now) windows.delete(key)
    return windows.size < maxEntries
  }

  return {
    /** Counts one request and says whether it may pass. */
    take(key: string, now: number): boolean {
      let window = windows.get(key)
      if (!window || window.expiresAt <= now) {
        if (!hasRoom(now)) return false
        window = { count: 0, expiresAt: now + windowMs }
        windows.set(key, window)
      }
      return ++window.count <= maxRequests
    },
    size: () => windows.size,
  }
}

/** Answers 429 to an owner who is over the limit. Goes behind authentication. */
export function rateLimit(options?: RateLimitOptions): MiddlewareHandler<AppEnv> {
  const store = createRateLimitStore(options)
  return (c, next) => {
    if (!store.take(c.var.owner, Date.now())) throw new AppError(zhCN.server.tooManyRequests, 429)
    return next()
  }
}
