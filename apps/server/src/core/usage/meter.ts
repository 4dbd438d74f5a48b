import { randomUUID } from 'node:crypto'
import { backgroundFailure } from '../log/index.ts'
import { sha256Hex } from '../util/hash.ts'
import { type BreakdownSegment, breakdown } from './breakdown.ts'
import { type ReplyFacts, ReplyReader } from './reply.ts'

/** One HTTP attempt to call a model. */
export interface ModelCallRow extends ReplyFacts {
  /** One for each step of the model; the retries of a step share it. */
  modelCallId: string
  /** Counts from 1 within the step. */
  attempt: number
  /** "model", unless the caller knows better. */
  purpose: string
  state: 'pending' | 'completed' | 'failed' | 'cancelled' | 'interrupted' | 'provider_error'
  httpStatus: number | null
  durationMs: number
  requestBytes: number
  requestHash: string
  breakdown: BreakdownSegment[]
  startedAt: string
}

export interface TokenCounts {
  promptTokens: number
  completionTokens: number
}

/** The counts are the totals so far. */
export interface UsageReport extends TokenCounts {
  /** The rows that changed since the last report. Absent when the calls aren't ours to see, as with Codex. */
  modelCalls?: ModelCallRow[]
}

export type OnUsage = (report: UsageReport) => void | Promise<void>

export function callKey({ modelCallId, attempt }: ModelCallRow): string {
  return `${modelCallId}:${attempt}`
}

/**
 * Sits in front of the HTTP client of one conversation with a model and records every attempt. It changes nothing
 * that is sent or received, and a report that fails is only logged.
 */
export class ModelCallMeter {
  readonly #model: string
  readonly #report: OnUsage
  readonly #purpose: string
  readonly #rows: ModelCallRow[] = []
  /** Bodies are measured when their row is first reported: for a long history that would hold up the first word. */
  readonly #unmeasured = new Map<ModelCallRow, string>()
  readonly #sentParts = new Set<string>()
  readonly #lastReported = new Map<string, string>()
  readonly #pendingReports = new Set<Promise<void>>()
  #step = randomUUID()

  constructor(model: string, report: OnUsage, purpose = 'model') {
    this.#model = model
    this.#purpose = purpose
    this.#report = report
  }

  /** Call it before each step of a loop: until the next call, requests count as attempts of one model call. */
  beginStep(): void {
    this.#step = randomUUID()
  }

  /** The model client's own counts for this step. They fill in what the reply didn't tell; 0 means unknown. */
  noteUsage({ promptTokens, completionTokens }: Partial<TokenCounts>): void {
    const row = this.#attempts().at(-1)
    if (row) {
      row.promptTokens ??= known(promptTokens)
      row.completionTokens ??= known(completionTokens)
    }
    this.#emit()
  }

  /** Call it however the conversation ends: afterwards its usage is stored. Never rejects. */
  async settle(): Promise<void> {
    this.#emit()
    while (this.#pendingReports.size > 0) await Promise.all(this.#pendingReports)
  }

  wrapFetch(send: typeof fetch): typeof fetch {
    return async (input, init) => {
      const request = input instanceof Request ? input : undefined
      const row = this.#openRow(typeof init?.body === 'string' ? init.body : ((await request?.clone().text()) ?? ''))
      const sentAt = performance.now()
      const end = (state: ModelCallRow['state']) => {
        // Cancelling a body also ends the read that was under way. The first end counts.
        if (row.state !== 'pending') return
        row.state = state
        row.durationMs = performance.now() - sentAt
        this.#emit()
      }

      let response: Response
      try {
        response = await send(input, init)
      } catch (error) {
        end((init?.signal ?? request?.signal)?.aborted ? 'cancelled' : 'failed')
        throw error
      }
      row.httpStatus = response.status
      return watched(response, new ReplyReader(response.headers, row), end)
    }
  }

  #attempts(): ModelCallRow[] {
    return this.#rows.filter((row) => row.modelCallId === this.#step)
  }

  #openRow(body: string): ModelCallRow {
    const row: ModelCallRow = {
      modelCallId: this.#step,
      attempt: this.#attempts().length + 1,
      model: this.#model,
      purpose: this.#purpose,
      state: 'pending',
      httpStatus: null,
      providerRequestId: null,
      durationMs: 0,
      rawUsage: null,
      promptTokens: null,
      completionTokens: null,
      requestBytes: 0,
      requestHash: '',
      breakdown: [],
      startedAt: new Date().toISOString(),
    }
    this.#rows.push(row)
    this.#unmeasured.set(row, body)
    return row
  }

  #measureRequests(): void {
    for (const [row, body] of this.#unmeasured) {
      this.#unmeasured.delete(row)
      row.requestBytes = Buffer.byteLength(body)
      row.requestHash = sha256Hex(body)
      row.breakdown = breakdown(body, this.#sentParts)
    }
  }

  #emit(): void {
    const pending = this.#reportChanges()
      .catch((error) => backgroundFailure('model call usage', error))
      .finally(() => this.#pendingReports.delete(pending))
    this.#pendingReports.add(pending)
  }

  async #reportChanges(): Promise<void> {
    this.#measureRequests()
    const total = { promptTokens: 0, completionTokens: 0 }
    const modelCalls: ModelCallRow[] = []
    for (const row of this.#rows) {
      total.promptTokens += row.promptTokens ?? 0
      total.completionTokens += row.completionTokens ?? 0
      const text = JSON.stringify(row)
      if (this.#lastReported.get(callKey(row)) === text) continue
      this.#lastReported.set(callKey(row), text)
      modelCalls.push(structuredClone(row))
    }
    if (modelCalls.length > 0) await this.#report({ ...total, modelCalls })
  }
}

function known(count: number | undefined): number | null {
  return count !== undefined && Number.isFinite(count) && count > 0 ? count : null
}

/** The same reply, chunk for chunk, with `reader` looking on. `end` learns how it ended. */
function watched(response: Response, reader: ReplyReader, end: (state: ModelCallRow['state']) => void): Response {
  const outcome = response.ok ? 'completed' : 'failed'
  if (!response.body) {
    end(outcome)
    return response
  }

  const upstream = response.body.getReader()
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { done, value } = await upstream.read().catch((error) => {
          end('interrupted')
          throw error
        })
        if (done) {
          reader.end()
          end(reader.failed ? 'provider_error' : outcome)
          controller.close()
        } else {
          reader.push(value)
          controller.enqueue(value)
        }
      },
      cancel(reason) {
        end(reader.finished ? 'completed' : 'cancelled')
        return upstream.cancel(reason)
      },
    },
    { highWaterMark: 0 },
  )
  const { status, statusText, headers } = response
  return new Response(body, { status, statusText, headers })
}
