/** Reads from a provider's reply what the meter keeps, in the formats of OpenAI, Anthropic and Gemini. */
import { isRecord, parseJson } from '../util/json.ts'

/** A provider's usage object, reduced to its numbers. */
interface RawUsage {
  [name: string]: number | RawUsage
}

/** What a reply says about itself. `null`: it hasn't said so far. */
export interface ReplyFacts {
  model: string
  providerRequestId: string | null
  rawUsage: RawUsage | null
  promptTokens: number | null
  completionTokens: number | null
}

const MAX_MODEL_LENGTH = 200

/** Writes into `facts` as the body goes by. Of an event stream it holds only the unfinished line. */
export class ReplyReader {
  /** The provider has said that the answer is complete. */
  finished = false
  /** The provider has sent an error, whatever the HTTP status. */
  failed = false

  readonly #facts: ReplyFacts
  readonly #isEventStream: boolean
  readonly #decoder = new TextDecoder()
  #unread = ''

  constructor(headers: Headers, facts: ReplyFacts) {
    this.#facts = facts
    this.#isEventStream = headers.get('content-type')?.includes('text/event-stream') ?? false
    this.#noteRequestId(headers.get('x-request-id') ?? headers.get('request-id'))
  }

  push(chunk: Uint8Array): void {
    const text = this.#decoder.decode(chunk, { stream: true })
    this.#unread += text
    if (!this.#isEventStream || !text.includes('\n')) return
    const lines = this.#unread.split('\n')
    this.#unread = lines.pop() ?? ''
    for (const line of lines) {
      if (line.startsWith('data:')) this.#read(line.slice('data:'.length))
    }
  }

  end(): void {
    const rest = this.#unread + this.#decoder.decode()
    this.#read(this.#isEventStream ? rest.replace(/^data:/, '') : rest)
  }

  #read(json: string): void {
    const event = members(parseJson(json))
    const response = members(event.response)
    const message = members(event.message)

    if (endsAnswer(event)) this.finished = true
    if (event.error) this.failed = true
    if (typeof event.model === 'string' && event.model.length < MAX_MODEL_LENGTH) this.#facts.model = event.model
    this.#noteRequestId(event.id ?? event.responseId ?? response.id ?? message.id)
    this.#noteUsage(event.usage ?? response.usage ?? message.usage ?? event.usageMetadata)
  }

  #noteRequestId(id: unknown): void {
    if (typeof id === 'string' && /^[\w.:-]{1,256}$/.test(id)) this.#facts.providerRequestId = id
  }

  #noteUsage(usage: unknown): void {
    if (!isRecord(usage)) return
    const facts = this.#facts
    const raw = { ...facts.rawUsage, ...numbersOf(usage) }
    const first = (...names: string[]) => names.map((name) => raw[name]).find((value) => typeof value === 'number')
    facts.rawUsage = raw
    const input = first('prompt_tokens', 'input_tokens', 'promptTokenCount')
    // Anthropic leaves out of its `input_tokens` what goes into its cache and what comes from there.
    const written = 'prompt_tokens' in raw ? 0 : (first('cache_creation_input_tokens') ?? 0)
    const read = 'prompt_tokens' in raw ? 0 : (first('cache_read_input_tokens') ?? 0)
    facts.promptTokens = input === undefined ? facts.promptTokens : input + written + read
    facts.completionTokens =
      first('completion_tokens', 'output_tokens', 'candidatesTokenCount') ?? facts.completionTokens
  }
}

function members(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

function endsAnswer({ type, choices }: Record<string, unknown>): boolean {
  if (type === 'response.completed' || type === 'message_stop') return true
  return Array.isArray(choices) && choices.some((choice) => typeof members(choice).finish_reason === 'string')
}

function numbersOf(usage: Record<string, unknown>): RawUsage {
  return Object.fromEntries(
    Object.entries(usage).flatMap(([name, value]): [string, number | RawUsage][] => {
      if (isRecord(value)) return [[name, numbersOf(value)]]
      return typeof value === 'number' && Number.isFinite(value) ? [[name, value]] : []
    }),
  )
}
