/**
 * A model provider on loopback that says what a script tells it to. It speaks chat completions; `raw` answers serve
 * the other APIs. The end-to-end tests and the benchmark use it too, so it imports nothing of the test runner.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ProviderModel, ProviderProfile } from '#chat/models/profile.ts'

export const PROVIDER_KEY = 'scripted-provider-key'

/** Answers in order (a request too many gets status 400), or a function that answers each request. */
export type Script = (Answer | string)[] | ((request: ProviderRequest) => Answer | string | Promise<Answer | string>)

/** A bare string stands for `{ text }`. */
export interface Answer {
  /** What follows it is only read once it is over. */
  reasoning?: string | Chunk[] | AsyncIterable<string>
  /** `['Hel', hold, 'lo']` stops in mid-answer. */
  text?: string | Chunk[]
  /** `args` given as a string is sent as it stands, JSON or not. */
  toolCalls?: { name: string; args?: unknown; id?: string }[]
  usage?: { prompt: number; completion: number }
  /** "stop" or "tool_calls" unless given. */
  finishReason?: string
  /** The answer ends before its finish reason: by an orderly end of the body, or by a dead connection. */
  breakOff?: 'end' | 'reset'
  /** Refuses the request. The client is told to retry at once, so 429 and 5xx take three answers and no time. */
  error?: { status: number; message?: string }
  /** Sent instead of all the above: a list as the events of a stream, an object as a JSON body, a string as a page. */
  raw?: object[] | object | string
}

type Chunk = string | { wait(): Promise<void> }

/** Keeps an answer waiting until the test lets it go on. */
export class Hold {
  readonly #reached = Promise.withResolvers<void>()
  readonly #released = Promise.withResolvers<void>()
  /** Settles when all that comes before the hold has been sent. */
  readonly reached = this.#reached.promise

  release(): void {
    this.#released.resolve()
  }

  wait(): Promise<void> {
    this.#reached.resolve()
    return this.#released.promise
  }
}

export const pause = (ms: number): Chunk => ({ wait: () => sleep(ms) })

export interface ProviderRequest {
  path: string
  headers: IncomingHttpHeaders
  /** Typed for chat completions. */
  body: { model: string; messages: WireMessage[]; tools?: WireTool[]; stream?: boolean; [member: string]: unknown }
  /** Settles when the answer is over or the client has hung up. */
  closed: Promise<void>
}

interface WireMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string | null | { type: string; text?: string; image_url?: { url: string } }[]
  tool_calls?: { id: string; function: { name: string; arguments: string } }[]
  tool_call_id?: string
  [member: string]: unknown
}

interface WireTool {
  function: { name: string; description: string; parameters: Record<string, unknown> }
}

export interface ScriptedProvider extends AsyncDisposable {
  /** The base URL for a model profile. */
  url: string
  requests: ProviderRequest[]
  /** The variables that make a started server use this provider. */
  env: Record<string, string>
  model(profile?: Partial<ProviderProfile>): ProviderModel
  close(): Promise<void>
}

/** `await using provider = await scriptedProvider([{ toolCalls: [{ name: 'list_dir' }] }, 'Done.'])` */
export async function scriptedProvider(script: Script): Promise<ScriptedProvider> {
  const requests: ProviderRequest[] = []
  const server = createServer(async (incoming, response) => {
    try {
      const closed = new Promise<void>((resolve) => response.once('close', resolve))
      const body = (await json(incoming)) as ProviderRequest['body']
      const request = { path: incoming.url ?? '', headers: incoming.headers, body, closed }
      const index = requests.push(request) - 1
      const answer = Array.isArray(script) ? script[index] : await script(request)
      if (answer === undefined) throw new Error(`no answer for request ${index + 1}`)
      await send(response, request, typeof answer === 'string' ? { text: answer } : answer)
    } catch (error) {
      if (response.headersSent) response.destroy()
      else sendJson(response, 400, { error: { message: `The script failed: ${error}` } })
    }
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const close = async () => {
    server.closeAllConnections()
    await new Promise((resolve) => server.close(resolve))
  }
  return {
    url,
    requests,
    env: {
      MODEL: 'openai/scripted',
      OPENAI_BASE_URL: url,
      OPENAI_API_KEY: PROVIDER_KEY,
      OPENAI_CHAT_COMPLETIONS: 'true',
      // It would take an answer out of the script after every turn.
      MEMORY_EXTRACTION: 'false',
    },
    model: (profile) => ({
      apiKey: PROVIDER_KEY,
      redactCredentials: (value) => value,
      profile: {
        id: 'default',
        kind: 'openai-compatible',
        baseUrl: url,
        apiKeyRef: 'env:OPENAI_API_KEY',
        model: 'scripted',
        chatCompletions: true,
        vision: true,
        thinking: false,
        reasoningField: null,
        ...profile,
      },
    }),
    close,
    [Symbol.asyncDispose]: close,
  }
}

async function send(response: ServerResponse, { body }: ProviderRequest, answer: Answer): Promise<void> {
  const { error, raw } = answer
  if (error) return sendJson(response, error.status, { error: { message: error.message ?? 'Refused' } })
  if (Array.isArray(raw)) return sendEvents(response, raw, answer)
  if (typeof raw === 'string') return void response.writeHead(200, { 'content-type': 'text/html' }).end(raw)
  if (raw) return sendJson(response, 200, raw)
  if (body.stream) return sendEvents(response, chunksOf(answer, body.model), answer)
  const completion = await completionOf(answer, body.model)
  if (answer.breakOff === 'reset') response.destroy()
  else sendJson(response, 200, completion)
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json', 'retry-after': '0' }).end(JSON.stringify(body))
}

async function sendEvents(
  response: ServerResponse,
  events: Iterable<unknown> | AsyncIterable<unknown>,
  answer: Answer,
) {
  response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
  for await (const event of events) {
    response.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`)
  }
  // Unlike `destroy`, this lets out what has been written.
  if (answer.breakOff === 'reset') response.socket?.end()
  else response.end()
}

async function* chunksOf(answer: Answer, model: string): AsyncGenerator<object | string> {
  const id = `chatcmpl-${randomUUID()}`
  const chunk = (delta: object, finish_reason?: string) => ({
    id,
    model,
    choices: [{ index: 0, delta, finish_reason }],
  })
  for await (const reasoning_content of wordsOf(answer.reasoning)) yield chunk({ reasoning_content })
  for await (const content of wordsOf(answer.text)) yield chunk({ content })
  for (const [index, call] of callsOf(answer).entries()) {
    yield chunk({ tool_calls: [{ ...call, index, function: { ...call.function, arguments: '' } }] })
    yield chunk({ tool_calls: [{ index, function: { arguments: call.function.arguments } }] })
  }
  if (answer.breakOff) return
  yield { ...chunk({}, finishReasonOf(answer)), usage: usageOf(answer) }
  yield '[DONE]'
}

async function completionOf(answer: Answer, model: string): Promise<object> {
  let reasoning_content = ''
  for await (const words of wordsOf(answer.reasoning)) reasoning_content += words
  const message = { role: 'assistant', reasoning_content, content: '', tool_calls: callsOf(answer) }
  for await (const words of wordsOf(answer.text)) message.content += words
  const choice = { index: 0, message, finish_reason: answer.breakOff ? null : finishReasonOf(answer) }
  return { id: `chatcmpl-${randomUUID()}`, model, choices: [choice], usage: usageOf(answer) }
}

async function* wordsOf(chunks: string | Chunk[] | AsyncIterable<string> = []): AsyncGenerator<string> {
  for await (const chunk of typeof chunks === 'string' ? [chunks] : chunks) {
    if (typeof chunk === 'string') yield chunk
    else await chunk.wait()
  }
}

function callsOf({ toolCalls = [] }: Answer) {
  return toolCalls.map(({ name, args = {}, id = `call_${randomUUID()}` }) => ({
    id,
    type: 'function',
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  }))
}

function finishReasonOf({ finishReason, toolCalls }: Answer): string {
  return finishReason ?? (toolCalls?.length ? 'tool_calls' : 'stop')
}

function usageOf({ usage = { prompt: 10, completion: 5 } }: Answer) {
  return { prompt_tokens: usage.prompt, completion_tokens: usage.completion }
}
