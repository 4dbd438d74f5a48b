/** Who decides about a panel, for each `ZOV_MODE`. */
import type { ZovOption } from '@assistant/domain/zov'
import { type ServerConfig, zovProvider } from '#core/config.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ZovAdapter, ZovDecision, ZovRequest } from './decision.ts'

const BEST_SCORE = 3

/** `undefined` when panels are off. */
export function createZovAdapter(
  config: Pick<ServerConfig, 'zovMode' | 'zovModel' | 'vezivoroApiKey'>,
): ZovAdapter | undefined {
  const { zovMode, zovModel, vezivoroApiKey } = config
  if (zovMode === 'local') return new LocalZovAdapter()
  if (zovMode === 'sample') return new SampleZovAdapter()
  if (zovMode !== 'live') return undefined
  if (!vezivoroApiKey?.trim()) throw new Error('ZOV_MODE=live requires a nonblank VEZIVORO_API_KEY')
  return new LiveZovAdapter({ url: zovProvider.url, apiKey: vezivoroApiKey, model: zovModel })
}

/** Offline: the agent gets its panel, in its own order. */
export class LocalZovAdapter implements ZovAdapter {
  async decide(request: ZovRequest, signal: AbortSignal): Promise<ZovDecision> {
    signal.throwIfAborted()
    return grant(request, () => 0)
  }
}

/** Offline, to show ranking without a key: an option scores for each of the user's words that it repeats. */
class SampleZovAdapter implements ZovAdapter {
  async decide(request: ZovRequest, signal: AbortSignal): Promise<ZovDecision> {
    signal.throwIfAborted()
    const asked = wordsOf(request.userMessage)
    return grant(request, ({ label, details }) => {
      const shared = [...wordsOf([label, ...details].join('\n'))].filter((word) => asked.has(word))
      return Math.min(shared.length, BEST_SCORE)
    })
  }
}

function grant({ allowedControls, options }: ZovRequest, score: (option: ZovOption) => number): ZovDecision {
  return {
    control: allowedControls[0],
    scores: Object.fromEntries(options.map((option) => [option.id, score(option)])),
  }
}

function wordsOf(text: string): Set<string> {
  const segments = [...new Intl.Segmenter('zh', { granularity: 'word' }).segment(text.toLowerCase())]
  return new Set(segments.flatMap(({ segment, isWordLike }) => (isWordLike && segment.length > 1 ? [segment] : [])))
}

interface LiveZovOptions {
  url: string
  apiKey: string
  model: string
  timeoutMs?: number
}

/**
 * Asks the hosted model: one POST of `{model, ...request}` as JSON with the key as bearer token, answered by
 * `{control, scores}` with a score from 0 to 3 for each option id. Nothing of a failed answer reaches the agent.
 */
export class LiveZovAdapter implements ZovAdapter {
  readonly #options: LiveZovOptions

  constructor(options: LiveZovOptions) {
    this.#options = options
  }

  async decide(request: ZovRequest, signal: AbortSignal): Promise<ZovDecision> {
    const { status, body } = await this.#post(request, signal)
    if (status === 429 || status >= 500) throw new Error(zhCN.server.zovRetry)
    if (status !== 200) throw new Error(zhCN.server.zovUnavailable)
    return readDecision(parseJson(body), request)
  }

  async #post(request: ZovRequest, signal: AbortSignal): Promise<{ status: number; body: string }> {
    const { url, apiKey, model, timeoutMs = 20_000 } = this.#options
    const timeout = AbortSignal.timeout(timeoutMs)
    try {
      const response = await fetch(url, {
        method: 'POST',
        headers: { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' },
        body: JSON.stringify({ model, ...request }),
        // The user's words go to this address and no other.
        redirect: 'error',
        signal: AbortSignal.any([signal, timeout]),
      })
      return { status: response.status, body: await response.text() }
    } catch {
      signal.throwIfAborted()
      throw new Error(timeout.aborted ? zhCN.server.zovRetry : zhCN.server.zovUnavailable)
    }
  }
}

function readDecision(answer: unknown, { allowedControls }: ZovRequest): ZovDecision {
  if (!isRecord(answer)) throw new Error(zhCN.server.zovInvalid)
  const control = allowedControls.find((allowed) => allowed === answer.control)
  if (!control) throw new Error(zhCN.server.zovBadControl)
  if (!isRecord(answer.scores)) throw new Error(zhCN.server.zovBadAnswers)
  const scores = Object.entries(answer.scores).map(([id, score]) => {
    if (typeof score !== 'number' || score < 0 || score > BEST_SCORE) throw new Error(zhCN.server.zovBadScore)
    return [id, score] as const
  })
  return { control, scores: Object.fromEntries(scores) }
}
