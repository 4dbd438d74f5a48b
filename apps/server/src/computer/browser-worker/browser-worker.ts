/** The client of the browser worker, a separate service. `docs/web.md` gives the protocol. */
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import { AppError } from '#core/errors.ts'
import { parseJson } from '#core/util/json.ts'
import { readAtMost } from '#core/util/response.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

export type WorkerConfig = Pick<ServerConfig, 'workerUrl' | 'workerToken'>

const REQUEST_TIMEOUT_MS = 45_000
const HEALTH_TIMEOUT_MS = 2000

const refusalSchema = z.object({ error: z.string().min(1) })

/** Never fails. Without both settings there is no worker to ask. */
export function workerReachable(config: WorkerConfig): Promise<boolean> {
  return requestWorker(config, '/health', { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) }).then(
    () => true,
    () => false,
  )
}

interface WorkerRequest {
  /** A request with a body is a POST. */
  body?: object
  signal?: AbortSignal
  /** What the answer has beyond this isn't fetched. */
  maxBytes?: number
}

/**
 * The bytes of a successful answer. Fails with the signal's reason, with 503 when no worker is set up or none answers
 * to the end, and with 502 whatever status it refuses with: a 401 would read as the user's own expired session.
 */
export async function requestWorker(
  { workerUrl, workerToken }: WorkerConfig,
  path: string,
  { body, signal, maxBytes = Number.POSITIVE_INFINITY }: WorkerRequest = {},
): Promise<Buffer<ArrayBuffer>> {
  signal?.throwIfAborted()
  if (!workerUrl || !workerToken) throw new AppError(zhCN.computerErrors.browserUnconfigured, 503)

  let refusal: string
  try {
    const response = await fetch(workerUrl.replace(/\/+$/, '') + path, {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${workerToken}`, ...(body && { 'Content-Type': 'application/json' }) },
      body: JSON.stringify(body),
      redirect: 'manual',
      signal: AbortSignal.any([AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(signal ? [signal] : [])]),
    })
    if (response.ok) return await readAtMost(response, maxBytes)
    refusal = await response.text()
  } catch {
    signal?.throwIfAborted()
    throw new AppError(zhCN.computerErrors.browserUnavailable, 503)
  }
  throw new AppError(refusalSchema.safeParse(parseJson(refusal)).data?.error ?? zhCN.computerErrors.browserFailed, 502)
}

/** `requestWorker` for an answer in JSON. One that is none is the worker's failure (502), not a malformed request. */
export async function askWorker(...request: Parameters<typeof requestWorker>): Promise<unknown> {
  const answer = parseJson((await requestWorker(...request)).toString())
  if (answer === undefined) throw new AppError(zhCN.computerErrors.browserFailed, 502)
  return answer
}
