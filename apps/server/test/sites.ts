/** Stand-ins for sites on the web, on loopback, behind a real HTTP client. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer as createHttpServer } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import { onTestFinished } from 'vitest'
import { temporaryFolder } from './config.ts'
import { onSocket } from './socket.ts'

/** By host and path, without the query: "x.com/ann/status/1". Any other address gets 404. */
export type Sites = Record<string, (url: URL, request: Request) => Response | Promise<Response>>

function answerOf(sites: Sites, url: URL, request: Request) {
  return sites[url.host + url.pathname]?.(url, request) ?? new Response(null, { status: 404 })
}

/** A `fetch` that reaches these sites in place of the real ones, and what it was asked for. */
export async function standInSites(sites: Sites) {
  // The caller holds this same array, so it keeps growing with each request after the function has
  // returned.
  const requests: { url: string; headers: Headers }[] = []
  const socket = await onSocket((request) => {
    const url = decodeURIComponent(new URL(request.url).pathname.slice(1))
    requests.push({ url, headers: request.headers })
    // A site gets the address that was asked for as `url`, while `request.url` still names the
    // loopback server.
    return answerOf(sites, new URL(url), request)
  })
  const fetchSite: typeof fetch = (url, init) => fetch(`${socket.url}/${encodeURIComponent(String(url))}`, init)
  return { fetch: fetchSite, requests }
}

/** The variables with which a started server reaches these sites through a proxy. Needs `openssl`. */
export async function sitesBehindProxy(sites: Sites): Promise<Record<string, string>> {
  const folder = temporaryFolder()
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')]
  // A client checks the host it dials against these names, so each site's host must be in the
  // certificate. The array turns into a comma-separated list inside the template below.
  const names = Object.keys(sites).map((address) => `DNS:${address.split('/')[0]}`)
  const selfSigned = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=sites'.split(' ')
  execFileSync('openssl', [...selfSigned, '-addext', `subjectAltName=${names}`, '-keyout', key, '-out', cert], {
    stdio: 'pipe',
  })

  // This server never listens on a port. Its connections are handed to it by the proxy below.
  const tls = createHttpsServer(
    { key: readFileSync(key), cert: readFileSync(cert) },
    getRequestListener((request) => answerOf(sites, new URL(request.url), request), { overrideGlobalObjects: false }),
  )
  const proxy = createHttpServer().listen(0, '127.0.0.1')
  proxy.on('connect', (_request, tunnel) => {
    // The client starts its TLS handshake only after this answer, so it has to be written before
    // the socket changes hands. Whatever host was asked for, the tunnel ends at `tls`, which finds
    // the site by the decrypted request.
    tunnel.write('HTTP/1.1 200 OK\r\n\r\n')
    tls.emit('connection', tunnel)
  })
  onTestFinished(() => void proxy.close())
  // Port 0 lets the system choose, and the address is known only once the server listens.
  await once(proxy, 'listening')
  const HTTPS_PROXY = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  // Node reads the extra certificates when a process starts, so these belong in the environment of
  // a new process.
  return { NODE_USE_ENV_PROXY: '1', HTTPS_PROXY, NO_PROXY: '127.0.0.1,localhost', NODE_EXTRA_CA_CERTS: cert }
}

export function served(
  body: ConstructorParameters<typeof Response>[0],
  type: string,
  init: ResponseInit = {},
): Response {
  // Headers in `init` are spread last, so a 'Content-Type' there wins over `type`.
  return new Response(body, { ...init, headers: { 'Content-Type': type, ...init.headers } })
}

/** A body that begins and never ends. */
export function stalling(beginning: string): ReadableStream<Uint8Array> {
  return new ReadableStream({ start: (controller) => controller.enqueue(Buffer.from(beginning)) })
}

/** One post of X with a picture and a video. */
export const X_POST = 'https://x.com/ann/status/1800000000000000001'

/**
 * `id_str` repeats the last segment of `X_POST`; change them together.
 */
export const xMetadata = {
  id_str: '1800000000000000001',
  created_at: '2026-01-02T03:04:05.000Z',
  user: {
    name: 'Ann',
    screen_name: 'ann',
    profile_image_url_https: 'https://pbs.twimg.com/ann.png',
    is_blue_verified: true,
    highlighted_label: { description: 'Club', badge: { url: 'https://pbs.twimg.com/club.png' } },
  },
  photos: [{ url: 'https://pbs.twimg.com/photo.png' }],
  video: {
    poster: 'https://pbs.twimg.com/poster.png',
    durationMs: 5000,
    variants: [
      { type: 'video/mp4', src: 'https://video.twimg.com/small.mp4' },
      { type: 'video/mp4', src: 'https://video.twimg.com/large.mp4' },
      { type: 'application/x-mpegURL', src: 'https://video.twimg.com/list.m3u8' },
    ],
  },
  favorite_count: 7,
  conversation_count: 2,
}

/**
 * The post's own words contain `on X: "`, a line break and an entity, so a reader that cuts at the
 * wrong quote or skips decoding gives a different text.
 */
export const xSite: Sites = {
  'x.com/ann/status/1800000000000000001': () =>
    new Response('<h1>Ann on X: "Said on X: "hi"<br><b>&amp; bye</b>"</h1>'),
  'cdn.syndication.twimg.com/tweet-result': () => Response.json(xMetadata),
}
