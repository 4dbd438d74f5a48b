/** The small HTTP server by which a Codex program calls back. Only who knows its random path gets an answer. */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { getRequestListener } from '@hono/node-server'
import { redactText } from '../../log/index.ts'
import { settlesWithin } from '../../util/abort.ts'
import { messageOf } from '../../util/text.ts'

export interface LoopbackHandlers {
  mcp(request: Request): Promise<Response>
  /** Gets the body as text: curl calls its JSON a form. */
  policy(body: string): Promise<object>
  failed(error: unknown): void
}

export interface Loopback {
  /** Followed by "/mcp" or "/policy". */
  endpoint: string
  close(): Promise<void>
}

const LAST_ANSWERS_MS = 1000

export async function listenOnLoopback(handlers: LoopbackHandlers): Promise<Loopback> {
  const base = `/${randomUUID()}`
  const unanswered = new Set<Promise<unknown>>()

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
    if (request.url === `${base}/policy`) {
      const sent = new Promise((resolve) => response.once('close', resolve))
      unanswered.add(sent)
      void sent.then(() => unanswered.delete(sent))
    }
    void listener(request, response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error('The loopback server has no port')

  return {
    endpoint: `http://127.0.0.1:${address.port}${base}`,
    async close() {
      // A hook that is cut off hears no objection either.
      await settlesWithin(Promise.all(unanswered), LAST_ANSWERS_MS)
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}
