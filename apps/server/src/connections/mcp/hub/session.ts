/** One connection to one server. Only this module and its transports load the MCP library, which takes its time. */
import {
  Client,
  InsufficientScopeError,
  ProtocolError,
  SdkError,
  SdkErrorCode,
  SdkHttpError,
  SseError,
  type Transport,
  UnauthorizedError,
} from '@modelcontextprotocol/client'
import { z } from 'zod'
import { redactText } from '#core/log/index.ts'
import { hasCode } from '#core/util/error-code.ts'
import { MAX_JSON_DEPTH, nestsDeeperThan } from '#core/util/json.ts'
import { messageOf } from '#core/util/text.ts'
import { isLocal, type McpEntry } from '../config/entries.ts'
import { httpTransport, REPLY_LOST } from './http.ts'
import { callResult, clip } from './results.ts'
import { StdioTransport } from './stdio.ts'
import { type Challenge, type FailureSigns, type McpCallResult, McpFailure, type ServerAccess } from './types.ts'

// The library's own schemas are strict: one odd tool would cost all the others, and a call that has run would fail.
const listedTool = z.object({
  name: z.string(),
  description: z.string().catch(''),
  inputSchema: z
    .record(z.string(), z.unknown())
    .refine((schema) => !nestsDeeperThan(schema, MAX_JSON_DEPTH))
    .catch({ type: 'object' }),
  annotations: z
    .object({ destructiveHint: z.boolean().catch(false), readOnlyHint: z.boolean().catch(false) })
    .catch({ destructiveHint: false, readOnlyHint: false }),
})
const toolPage = z.object({ tools: z.array(listedTool), nextCursor: z.string().nullish() })
const anyResult = z.looseObject({})

export type ListedTool = z.output<typeof listedTool>

const MAX_PAGES = 10
const NEVER_SENT = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'UND_ERR_CONNECT_TIMEOUT']

export class McpSession {
  readonly #client = new Client({ name: 'kelvarn', version: '1.0.0' })
  readonly #transport: Transport
  readonly #calls = new Set<Promise<unknown>>()
  #challenge: Challenge = {}

  /** `onClosed` is told when the connection has ended, whoever ended it. */
  constructor(entry: McpEntry, access: ServerAccess | undefined, onClosed: () => void) {
    this.#client.onclose = onClosed
    this.#transport = isLocal(entry)
      ? new StdioTransport(entry)
      : httpTransport(entry, access, (challenge) => {
          this.#challenge = challenge
        })
  }

  /** Connects, and answers what the server offers. Fails with a `McpFailure`. */
  async open(timeout: number): Promise<{ tools: ListedTool[]; instructions?: string }> {
    try {
      await this.#client.connect(this.#transport, { timeout })
    } catch (error) {
      throw this.#failure(error)
    }
    return { tools: await this.list(timeout), instructions: this.#client.getInstructions() }
  }

  /** Fails with a `McpFailure`. */
  async list(timeout: number): Promise<ListedTool[]> {
    try {
      const tools: ListedTool[] = []
      let cursor: string | undefined
      for (let pages = 0; pages < MAX_PAGES && (pages === 0 || cursor); pages++) {
        const page = await this.#client.request({ method: 'tools/list', params: { cursor } }, toolPage, { timeout })
        tools.push(...page.tools)
        cursor = page.nextCursor ?? undefined
      }
      return tools
    } catch (error) {
      throw this.#failure(error)
    }
  }

  /** Fails with a `McpFailure`, or with the signal's reason. */
  async call(name: string, args: object, options: { timeout: number; signal?: AbortSignal }): Promise<McpCallResult> {
    const call = this.#client.request({ method: 'tools/call', params: { name, arguments: args } }, anyResult, options)
    this.#calls.add(call)
    try {
      return callResult(await call)
    } catch (error) {
      options.signal?.throwIfAborted()
      throw this.#failure(error)
    } finally {
      this.#calls.delete(call)
    }
  }

  /** Settles when the calls that are under way have their own answers. */
  async idle(): Promise<void> {
    await Promise.allSettled(this.#calls)
  }

  /** May be called while it connects. Settles when a local server has ended, and never fails. */
  async close(): Promise<void> {
    await this.#transport.close().catch(() => {})
  }

  #failure(error: unknown): McpFailure {
    return new McpFailure(clip(redactText(messageOf(error))), signsOf(error, this.#challenge))
  }
}

function signsOf(error: unknown, challenge: Challenge): FailureSigns {
  if (error instanceof ProtocolError) return error.data === REPLY_LOST ? { broken: true, outcomeUnknown: true } : {}
  const status = statusOf(error)
  if (status === 401 || status === 403) return { broken: true, challenge }
  if (status !== undefined) {
    const sessionLost = status === 404 && error instanceof SdkHttpError
    return { broken: true, sessionLost, outcomeUnknown: status < 400 || status === 408 || status >= 500 }
  }
  if (error instanceof SdkError && error.code === SdkErrorCode.RequestTimeout) return { outcomeUnknown: true }
  const neverSent = error instanceof Error && NEVER_SENT.some((code) => hasCode(error.cause, code))
  return { broken: true, outcomeUnknown: !neverSent }
}

function statusOf(error: unknown): number | undefined {
  if (error instanceof UnauthorizedError) return 401
  if (error instanceof InsufficientScopeError) return 403
  if (error instanceof SdkHttpError) return error.status
  if (error instanceof SseError) return error.code
  // The SSE transport tells the status only in its words.
  const [, status] = /^Error POSTing to endpoint \(HTTP (\d+)\)/.exec(messageOf(error)) ?? []
  return status === undefined ? undefined : Number(status)
}
