/**
 * Chromium can't load a private scheme, so it is shown the pages under another origin. All its requests pass this
 * proxy, which translates: the shell and the server see only their own origin.
 */
import { once } from 'node:events'
import { createServer, request as forward, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream'
import { isLoopbackHost } from '@assistant/server/core/config'
import { APP_ORIGIN } from '../../src/window/addresses.ts'

export type SchemeHandler = (request: Request) => Response | Promise<Response>

/** A secure context, like the scheme. */
const SHOWN_ORIGIN = 'http://orvanel.localhost'

const translator = (from: string, to: string) => (url: string) =>
  url === from || url.startsWith(`${from}/`) ? to + url.slice(from.length) : url

export const asChromiumSees = translator(APP_ORIGIN, SHOWN_ORIGIN)
export const asShellSees = translator(SHOWN_ORIGIN, APP_ORIGIN)

/** Answers its port. Nothing gets beyond loopback. */
export async function startProxy(schemeHandler: SchemeHandler): Promise<number> {
  const proxy = createServer((request, response) => {
    const url = URL.parse(request.url ?? '')
    if (url?.origin === SHOWN_ORIGIN) serve(schemeHandler, request, response).catch(() => response.destroy())
    else if (url && isLoopbackHost(url.hostname)) passOn(url, request, response)
    else response.destroy()
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  return (proxy.address() as AddressInfo).port
}

async function serve(schemeHandler: SchemeHandler, { url = '', method }: IncomingMessage, response: ServerResponse) {
  const answer = await schemeHandler(new Request(asShellSees(url), { method }))
  response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(await answer.bytes())
}

function passOn(url: URL, request: IncomingMessage, response: ServerResponse): void {
  const { method, headers } = request
  if (headers.origin) headers.origin = asShellSees(headers.origin)
  const onward = forward(url, { method, headers, agent: false }, (answer) => {
    const allowed = answer.headers['access-control-allow-origin']
    if (allowed) answer.headers['access-control-allow-origin'] = asChromiumSees(allowed)
    response.writeHead(answer.statusCode ?? 502, answer.headers).flushHeaders()
    pipeline(answer, response, () => {})
  })
  onward.on('error', () => response.destroy())
  request.pipe(onward)
}
