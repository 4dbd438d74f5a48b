/*
 * Answers JSON-RPC messages over HTTP by method: the handshake gets a plain JSON reply, a tool
 * call gets what `answer` returns, and other requests get an error. Tool calls are recorded in
 * `calls` in order of arrival, for a test to inspect.
 */
import { z } from 'zod'
import { onSocket } from './socket.ts'

const messageSchema = z.object({
  id: z.number().optional(),
  method: z.string(),
  params: z.record(z.string(), z.unknown()).default({}),
})

/**
 * A remote search service that speaks just enough MCP. `answer` gives the tool's result, which goes out as an event
 * stream, or a whole HTTP answer.
 */
export async function remoteSearchService(answer: () => object | Response) {
  const calls: { params: Record<string, unknown>; userAgent: string | null }[] = []
  const { url } = await onSocket(async (request) => {
    // Tells a client that tries GET that there is no standing event stream.
    if (request.method !== 'POST') return new Response(null, { status: 405 })
    const { id, method, params } = messageSchema.parse(await request.json())
    // A message without an id is a notification, which expects no result.
    if (id === undefined) return new Response(null, { status: 202 })
    if (method === 'initialize') {
      // Echoed, so the client's own version is accepted whatever it is.
      const { protocolVersion } = params
      const result = { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'search', version: '1' } }
      return Response.json({ jsonrpc: '2.0', id, result })
    }
    if (method !== 'tools/call') return Response.json({ jsonrpc: '2.0', id, error: { code: -32601, message: method } })

    // Recorded before `answer` runs, so a call whose answer throws is still listed.
    calls.push({ params, userAgent: request.headers.get('User-Agent') })
    const result = answer()
    if (result instanceof Response) return result
    const event = `data: ${JSON.stringify({ jsonrpc: '2.0', id, result: { content: [], ...result } })}\n\n`
    return new Response(event, { headers: { 'Content-Type': 'text/event-stream' } })
  })
  return { url, calls }
}
