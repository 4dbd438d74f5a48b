/** The small HTTP server by which a Codex program calls back. Only who knows its random path gets an answer. */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { getRequestListener } from '@hono/node-server'
import { redactText } from '#core/log/index.ts'
import { messageOf } from '#core/util/text.ts'

interface LoopbackHandlers {
  mcp(request: Request): Promise<Response>
  /** Gets the body as text: curl calls its JSON a form. */
  policy(body: string): Promise<object>
  failed(error: unknown): void
}

interface Loopback {
  /** Followed by "/mcp" or "/policy". */
  endpoint: string
  close(): void
}

export async function listenOnLoopback(handlers: LoopbackHandlers): Promise<Loopback> {
  const base = `/${randomUUID()}`

  async function answer(request: Request): Promise<Response> {
    const { pathname } = new URL(request.url)
    try {
      if (pathname === `${base}/mcp`) return await handlers.mcp(request)
      if (pathname === `${base}/policy`) return Response.json(await handlers.policy(await request.text()))
      return new Response(null, { status: 404 })
    } catch (error) {
      handlers.failed(error)
      // With any other status curl would print nothing, and Codex would hear no objection.
      return Response.json({ continue: false, stopReason: redactText(messageOf(error)) })
    }
  }

  const listener = getRequestListener(answer, { overrideGlobalObjects: false })
  const server = createServer((request, response) => {
    // A hook that is cut off hears no objection either, so Codex must not go on.
    response.once('close', () => {
      if (request.url !== `${base}/policy` || response.writableEnded) return
      handlers.failed(new Error('Codex 没有等到安全检查的结果，这一轮已停下。'))
    })
    void listener(request, response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error('The loopback server has no port')

  return {
    endpoint: `http://127.0.0.1:${address.port}${base}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
