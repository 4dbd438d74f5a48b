import type { HonoRequest, MiddlewareHandler } from 'hono'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Auth } from '../access/auth.ts'
import { AppError } from '../errors.ts'
import type { AppEnv } from './env.ts'

type Verifier = Pick<Auth, 'owner' | 'verify'>

/** The bytes of artifacts, and the pictures and videos of posts. */
export const CARD_CONTENT_PATHS = [
  /^\/api\/artifacts\/[^/]+\/versions\/\d+\/content$/,
  /^\/api\/social-post\/media\/[^/]+$/,
]

/** All that a signed link can open, by method. */
const SIGNABLE_PATHS: Record<string, RegExp[]> = {
  GET: [...CARD_CONTENT_PATHS, /^\/api\/files\/[^/]+\/content$/, /^\/api\/browsers\/[^/]+\/(preview|console)$/],
  POST: [/^\/api\/browsers\/[^/]+\/console$/],
}

/** Sets the request's owner, from a signed link where one is accepted and else from the session, or refuses it. */
export function authenticate(auth: Verifier): MiddlewareHandler<AppEnv> {
  return async (c, next) => {
    c.set('owner', await ownerOf(c.req, auth))
    await next()
  }
}

async function ownerOf(request: HonoRequest, auth: Verifier): Promise<string> {
  const { path } = request
  const method = request.method === 'HEAD' ? 'GET' : request.method
  const signature = request.query('signature')

  // The media route fetches what its path names, so even a session may only ask for paths that the server signed.
  if (method === 'GET' && path.startsWith('/api/social-post/media/') && !signature) {
    throw new AppError(zhCN.server.mediaSignatureNeeded, 401)
  }
  if (signature !== undefined && SIGNABLE_PATHS[method]?.some((pattern) => pattern.test(path))) {
    return auth.verify(request.url)
  }

  return auth.owner(authorizationOf(request))
}

/** What names the request's session. */
export function authorizationOf(request: HonoRequest): string | undefined {
  // A page's EventSource can't send headers.
  const mayAsk = ['GET', 'HEAD'].includes(request.method) && request.path === '/api/events'
  const queryToken = mayAsk ? request.query('access_token') : undefined
  return request.header('Authorization') ?? (queryToken && `Bearer ${queryToken}`)
}
