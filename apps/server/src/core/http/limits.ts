import type { MiddlewareHandler } from 'hono'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { rateLimit } from '../access/rate-limit.ts'
import { AppError } from '../errors.ts'
import { CARD_CONTENT_PATHS } from './authenticate.ts'
import type { AppEnv } from './env.ts'

/** Room for a PDF of 10 MB and the form around it. */
export const MAX_BODY_BYTES = 12 * 1024 * 1024
/** A chat page sends its whole thread with every message, photos included. */
export const MAX_CHAT_BODY_BYTES = 256 * 1024 * 1024
/** For routes that read a body before anybody has shown a session. */
export const MAX_OPEN_BODY_BYTES = 64 * 1024

const CHAT_PATH = /^\/api\/copilotkit\/agent\/[^/]+\/(run|connect)$/

/** What any request may bring. It takes no memory before a route asks for it, which most do behind a session only. */
export function limitBodies(): MiddlewareHandler {
  const ordinary = limitBody(MAX_BODY_BYTES, zhCN.server.requestTooLarge)
  const chat = limitBody(MAX_CHAT_BODY_BYTES, zhCN.server.chatTooLarge)
  return (c, next) => (CHAT_PATH.test(c.req.path) ? chat : ordinary)(c, next)
}

/** Answers 413 to a larger body: at once when it announces its length, else as soon as that much of it was read. */
export function limitBody(maxSize: number, message: string): MiddlewareHandler {
  return (c, next) => {
    const { raw } = c.req
    const announced = raw.headers.has('transfer-encoding') ? null : raw.headers.get('content-length')
    if (Number(announced) > maxSize) throw new AppError(message, 413)
    if (announced === null && raw.body) {
      // Made of the members, since a host may hand over an object that only looks like a `Request`.
      const { url, method, headers, signal } = raw
      const body = raw.body.pipeThrough(countingBytes(maxSize, () => new AppError(message, 413)))
      c.req.raw = new Request(url, { method, headers, signal, body, duplex: 'half' })
    }
    return next()
  }
}

function countingBytes(maxSize: number, tooMany: () => Error): TransformStream<Uint8Array, Uint8Array> {
  let size = 0
  return new TransformStream({
    transform(chunk, passed) {
      size += chunk.length
      if (size > maxSize) throw tooMany()
      passed.enqueue(chunk)
    },
  })
}

/** What cards show counts apart, and more of it is allowed: a panel full of images must not lock its owner out. */
export function limitRequests(): MiddlewareHandler<AppEnv> {
  const ordinary = rateLimit()
  const shown = rateLimit({ maxRequests: 1200 })
  return (c, next) => (CARD_CONTENT_PATHS.some((path) => path.test(c.req.path)) ? shown : ordinary)(c, next)
}
