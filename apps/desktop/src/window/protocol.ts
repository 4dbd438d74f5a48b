/** Serves the window's pages on the private scheme: the files of one folder, and nothing beside them. */
import { readFile, realpath } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import { hasCode } from '@assistant/server/core/util/error-code'
import { isWithin } from '@assistant/server/core/util/paths'
import { APP_HOST } from './addresses.ts'

export type SchemeHandler = (request: Request) => Promise<Response>

/** Where embedded players and their videos may come from. */
export interface PlayerOrigins {
  frames?: readonly string[]
  media?: readonly string[]
}

const ENTRY_PAGE = '/index.html'

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
}

const forbidden = () => new Response('Forbidden', { status: 403 })
const notFound = () => new Response('Not found', { status: 404 })

export function createProtocolHandler({ webRoot, ...players }: PlayerOrigins & { webRoot: string }): SchemeHandler {
  const policy = contentSecurityPolicy(players)
  let realRoot: string | undefined

  /** Raises what the file system raises. */
  async function serve(path: string): Promise<Response> {
    const file = resolveWithinRoot(webRoot, path)
    if (!file) return forbidden()
    realRoot ??= await realpath(webRoot)
    const real = await realpath(file)
    return isWithin(realRoot, real) ? fileResponse(await readFile(real), file, policy) : forbidden()
  }

  return async (request) => {
    const url = URL.parse(request.url)
    if (!url || request.method !== 'GET' || url.host !== APP_HOST || url.search || url.hash) return forbidden()
    const path = url.pathname === '/' ? ENTRY_PAGE : url.pathname
    try {
      return await serve(path)
    } catch (error) {
      if (hasCode(error, 'ENOTDIR') || hasCode(error, 'ELOOP')) return forbidden()
      if (!hasCode(error, 'ENOENT') && !hasCode(error, 'EISDIR')) throw error
      // What has no extension is a route of the single page.
      return extname(path) ? notFound() : serve(ENTRY_PAGE).catch(notFound)
    }
  }
}

/** Serves a page that the shell makes itself. */
export function htmlResponse(text: string): Response {
  return fileResponse(Buffer.from(text), 'page.html', contentSecurityPolicy({}))
}

function resolveWithinRoot(root: string, path: string): string | undefined {
  let decoded: string
  try {
    decoded = decodeURIComponent(path)
  } catch {
    return undefined
  }
  if (!path.startsWith('/') || decoded.includes('\0')) return undefined
  const file = resolve(root, `.${decoded}`)
  return isWithin(root, file) ? file : undefined
}

function fileResponse(content: Uint8Array<ArrayBuffer>, name: string, policy: string): Response {
  return new Response(content, {
    headers: {
      'Content-Type': CONTENT_TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream',
      'Content-Length': String(content.length),
      'Content-Security-Policy': policy,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    },
  })
}

function contentSecurityPolicy({ frames = [], media = [] }: PlayerOrigins): string {
  const local = 'http://127.0.0.1:* http://localhost:*'
  return [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' https: data: blob: ${local}`,
    "font-src 'self' data:",
    [`media-src 'self' blob: ${local}`, ...media].join(' '),
    `connect-src 'self' blob: data: ${local} ws://127.0.0.1:* ws://localhost:*`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    [`frame-src ${local}`, ...frames].join(' '),
  ].join('; ')
}
