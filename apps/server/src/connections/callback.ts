/** Where the user's browser comes back to after a sign-in: a listener on loopback that lives for that one sign-in. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { backgroundFailure } from '#core/log/index.ts'

export interface CallbackRequest {
  method?: string
  host?: string
  /** The request's target. Absent when that is no address. */
  url?: URL
}

export interface CallbackReply {
  status: number
  headers?: Record<string, string>
  body?: string
}

interface CallbackListener {
  /** "127.0.0.1:<port>" */
  host: string
  /** Takes no more requests. One that is being answered still gets its reply. */
  close(): void
}

/** The listener doesn't keep the process alive. */
export async function listenForCallback(
  answer: (request: CallbackRequest) => Promise<CallbackReply>,
): Promise<CallbackListener> {
  const server = createServer(({ method, headers, url = '' }, response) => {
    answer({ method, host: headers.host, url: URL.parse(url, 'http://127.0.0.1') ?? undefined })
      .then((reply) => response.writeHead(reply.status, { ...reply.headers, Connection: 'close' }).end(reply.body))
      .catch((error: unknown) => {
        backgroundFailure('sign-in callback', error)
        response.destroy()
      })
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error('本机授权回调启动失败。')
  return { host: `127.0.0.1:${address.port}`, close: () => void server.close() }
}

/** What the browser shows at the end. Both texts go in as they stand. */
export function resultPage(status: number, heading: string, text: string): CallbackReply {
  return {
    status,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Content-Security-Policy': "default-src 'none'; frame-ancestors 'none'",
      'Referrer-Policy': 'no-referrer',
    },
    body: `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>墨萤同学</title><h1>${heading}</h1><p>${text}</p></html>`,
  }
}
