/** Our tools as a Model Context Protocol server, for Codex to call. */
import { randomUUID } from 'node:crypto'
import type { CallToolResult, McpServer, WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/server'
import { backgroundFailure } from '#core/log/index.ts'
import { jsonSchemaOf, type ToolDefinition } from '../../engine/tool.ts'

export interface BridgedTools {
  list(): ToolDefinition[]
  call(name: string, args: unknown): Promise<CallToolResult>
}

interface Connection {
  mcp: McpServer
  transport: WebStandardStreamableHTTPServerTransport
}

export class ToolBridge {
  readonly #tools: BridgedTools
  readonly #connections = new Map<string, Connection>()

  constructor(tools: BridgedTools) {
    this.#tools = tools
  }

  async handle(request: Request): Promise<Response> {
    // A request without a known session id gets a fresh connection. That one enters the map only
    // when its transport reports an initialized session, so later requests with the new id find it
    // there.
    const { transport } = this.#connections.get(request.headers.get('mcp-session-id') ?? '') ?? (await this.#connect())
    return transport.handleRequest(request)
  }

  toolsChanged(): void {
    for (const { mcp } of this.#connections.values()) {
      // Nobody awaits the notice, so each connection catches its own error: one that has gone is
      // logged and doesn't keep the others from being told.
      mcp.server.sendToolListChanged().catch((error: unknown) => backgroundFailure('Codex tool list', error))
    }
  }

  async close(): Promise<void> {
    // With `allSettled`, one close that fails neither hides the others nor keeps the map from
    // being cleared.
    await Promise.allSettled([...this.#connections.values()].map(({ mcp }) => mcp.close()))
    this.#connections.clear()
  }

  /** A protocol server speaks to one transport only, so every connection gets its own. */
  async #connect(): Promise<Connection> {
    // Loaded here, because most servers never meet Codex.
    const sdk = await import('@modelcontextprotocol/server')
    const mcp = new sdk.McpServer({ name: 'orvanel', version: '0.1.0' })
    // The SDK refuses handlers for tool requests unless the capability is declared first.
    // `listChanged` announces the notice that `toolsChanged` sends.
    mcp.server.registerCapabilities({ tools: { listChanged: true } })
    // The tools are read anew at each request, so a client that lists them after a notice gets the
    // current ones.
    mcp.server.setRequestHandler('tools/list', () => ({
      tools: this.#tools.list().map((tool) => ({
        name: tool.name,
        description: tool.description,
        inputSchema: { ...jsonSchemaOf(tool), type: 'object' as const },
      })),
    }))
    mcp.server.setRequestHandler('tools/call', ({ params }) => this.#tools.call(params.name, params.arguments ?? {}))

    const transport = new sdk.WebStandardStreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      enableJsonResponse: true,
      // `connection` is declared further down, which works because the transport calls this only
      // once it handles a request.
      onsessioninitialized: (id) => void this.#connections.set(id, connection),
      onsessionclosed: (id) => void this.#connections.delete(id),
    })
    const connection: Connection = { mcp, transport }
    // The transport must be attached before `handle` passes it the request, or no server would be
    // there to answer.
    await mcp.connect(transport)
    return connection
  }
}
