/** Searching through a public MCP service, which needs no key. Each search has a client of its own. */
import type { CallToolResult } from '@modelcontextprotocol/client'
import { z } from 'zod'
import type { SearchInput } from '#chat/engine/conversation/tools/web.ts'
import { abortable } from '#core/util/abort.ts'
import { parseJson } from '#core/util/json.ts'
import { head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import manifest from '../../../package.json' with { type: 'json' }
import {
  MAX_ANSWER_BYTES,
  MAX_WARNING_LENGTH,
  SEARCH_TIMEOUT_MS,
  sourceDateSchema,
  sourceUrlSchema,
  validItems,
  type WebSearchResult,
  withinLimits,
} from './result.ts'

interface RemoteSearchOptions {
  url: string
  /** Tells the service which searches belong together. */
  sessionId: string
  signal?: AbortSignal
  timeoutMs?: number
}

const CLIENT = { name: 'kelvarn', version: manifest.version }
/**
 * With no retries, a broken stream is not opened again, so the delays below have nothing to space
 * out.
 */
const NO_RECONNECTION = {
  maxRetries: 0,
  initialReconnectionDelay: 0,
  maxReconnectionDelay: 0,
  reconnectionDelayGrowFactor: 1,
}

/**
 * A warning may be plain text or an object. Both end as one string: { type: 'note', message:
 * 'partial' } becomes "note: partial".
 */
const warningSchema = z
  .string()
  .or(z.object({ type: z.string(), message: z.string() }).transform(({ type, message }) => `${type}: ${message}`))
/**
 * The results stay unchecked here, so that one malformed item costs only itself: validItems later
 * tests each one and counts what it drops.
 */
const answerSchema = z.object({ results: z.array(z.unknown()), warnings: z.array(warningSchema).nullish() })
/**
 * A source without excerpts doesn't fit and is dropped, while a missing title or date becomes
 * null.
 */
const itemSchema = z.object({
  url: sourceUrlSchema,
  title: z.string().nullable().default(null),
  excerpts: z.array(z.string()),
  publish_date: sourceDateSchema.default(null),
})

/** Fails with a message for the model, or with the signal's reason. */
export async function remoteSearch(input: SearchInput, options: RemoteSearchOptions): Promise<WebSearchResult> {
  options.signal?.throwIfAborted()
  // The timer is kept apart from the joined signal, because the catch below must tell which of the
  // two ended the search.
  const timer = AbortSignal.timeout(options.timeoutMs ?? SEARCH_TIMEOUT_MS)
  const signal = options.signal ? AbortSignal.any([timer, options.signal]) : timer
  try {
    // The await matters: a promise returned without it would reject past this catch, and its error
    // would reach the caller unworded.
    return resultOf(await callSearchTool(options.url, { ...input, session_id: options.sessionId }, signal))
  } catch (error) {
    // The order decides what is reported. The caller's own reason comes first and unwrapped, then
    // the time limit, then any other failure.
    options.signal?.throwIfAborted()
    if (timer.aborted) throw new Error(zhCN.search.timedOut)
    throw new Error(zhCN.search.failed(head(messageOf(error), MAX_WARNING_LENGTH) || zhCN.computerErrors.unknownError))
  }
}

async function callSearchTool(url: string, args: Record<string, unknown>, stop: AbortSignal): Promise<CallToolResult> {
  const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  // The client takes a cut event stream for a pause, and would wait out its time.
  const overflow = new AbortController()
  // A third cause to stop joins the two of the caller: sizeLimited fires it when a response grows
  // too large.
  const signal = AbortSignal.any([stop, overflow.signal])
  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers: { 'User-Agent': `${CLIENT.name}/${CLIENT.version}` } },
    reconnectionOptions: NO_RECONNECTION,
    // Each response gets a count of its own, so the limit holds for one response and not for the
    // whole exchange. A redirect makes fetch reject.
    fetch: async (address, init) => sizeLimited(await fetch(address, { ...init, redirect: 'error' }), overflow),
  })

  const client = new Client(CLIENT)
  try {
    const limits = { signal, timeout: SEARCH_TIMEOUT_MS }
    await abortable(client.connect(transport, limits), signal)
    return await abortable(client.callTool({ name: 'web_search', arguments: args }, limits), signal)
  } finally {
    // This also ends every request that is still on its way.
    await client.close().catch(() => {})
  }
}

/**
 * Counts the bytes as they pass, without collecting them. Exactly 1,048,576 bytes still go
 * through; one more fails.
 */
function sizeLimited(response: Response, overflow: AbortController): Response {
  let size = 0
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      size += chunk.length
      if (size <= MAX_ANSWER_BYTES) return controller.enqueue(chunk)
      // The abort comes first, since it sets the reason that the next line reads. An error in the
      // stream alone would not end the client's wait.
      overflow.abort(new Error(zhCN.search.tooLarge))
      controller.error(overflow.signal.reason)
    },
  })
  // The old response serves as the init, which keeps its status and headers. One without a body
  // stays without.
  return new Response(response.body?.pipeThrough(counter), response)
}

function resultOf({ isError, content, structuredContent }: CallToolResult): WebSearchResult {
  const text = content.find((part) => part.type === 'text')?.text ?? ''
  if (isError) throw new Error(text || zhCN.computerErrors.searchToolFailed)
  // The text is parsed only when there is no structured content.
  const { data: answer } = answerSchema.safeParse(structuredContent ?? parseJson(text))
  if (!answer) throw new Error(zhCN.search.invalid)

  const { valid: sources, dropped } = validItems(answer.results, itemSchema)
  return withinLimits('parallel', { sources, dropped, warnings: answer.warnings ?? [] })
}
