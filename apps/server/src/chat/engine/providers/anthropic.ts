/** Anthropic's Messages API. */
import { anthropicModelCapabilities, createAnthropic } from '@ai-sdk/anthropic'
import type { LanguageModelV4CallOptions } from '@ai-sdk/provider'
import type { ProviderProfile } from '../../models/profile.ts'
import type { Adapter, Connection, ModelCall, PromptMessage } from './provider.ts'

/** For the models of other makers behind this API, which the library would cut at 4,096 tokens. */
const OTHER_MODELS_LIMIT = 16_384
const THINKING_BUDGET = 8192
/** The API refuses a smaller one. */
const MIN_THINKING_BUDGET = 1024
/** Input that was cached costs a tenth, but the API caches only when asked. */
const CACHED = { cacheControl: { type: 'ephemeral' } }

export function anthropicAdapter(profile: ProviderProfile, connection: Connection): Adapter {
  const model = createAnthropic({ ...connection, baseURL: `${connection.baseURL}/v1` }).messages(profile.model)
  const { thinking, maxOutputTokens } = outputOptions(profile)
  const fit = (call: ModelCall) => ({
    ...call,
    maxOutputTokens,
    prompt: call.prompt.map(withPlainCallIds),
    providerOptions: { anthropic: { thinking } },
  })
  return {
    // The servers of other makers might refuse what they don't know.
    doStream: (call) => model.doStream(profile.model.includes('claude') ? cached(fit(call)) : fit(call)),
    // A single question: nothing would ever read its cache, and writing one costs extra.
    doGenerate: (call) => model.doGenerate(fit(call)),
  }
}

/**
 * All of it for the turn's next step. For the next turn, what comes before the user's newest words: behind them stands
 * the turn's context, which will have changed. The API looks for cached text only some 20 blocks before a mark, so the
 * mark of the turn before stays, however many steps that took, and the system prompt has its own. It takes four in all.
 */
function cached(call: LanguageModelV4CallOptions): LanguageModelV4CallOptions {
  const questions = call.prompt.flatMap(({ role }, index) => (role === 'user' ? [index] : []))
  const marked = new Set([0, ...questions.slice(-2).map((question) => question - 1)])
  return {
    ...call,
    prompt: call.prompt.map((message, index) =>
      marked.has(index) ? { ...message, providerOptions: { anthropic: CACHED } } : message,
    ),
    providerOptions: { anthropic: { ...call.providerOptions?.anthropic, ...CACHED } },
  }
}

/** Thinking counts towards `max_tokens`, so a limit that leaves no room for the least budget turns it off. */
function outputOptions({ model, thinking, maxOutputTokens }: ProviderProfile) {
  const limit = maxOutputTokens ?? (model.includes('claude') ? undefined : OTHER_MODELS_LIMIT)
  if (!thinking) return { maxOutputTokens: limit }
  if (anthropicModelCapabilities(model)?.endpoints.messages.capabilities.reasoning.budget === false) {
    return { maxOutputTokens: limit, thinking: { type: 'adaptive', display: 'summarized' } }
  }
  if (limit && limit <= MIN_THINKING_BUDGET) return { maxOutputTokens: limit }
  const share = limit ? Math.floor(limit / 2) : THINKING_BUDGET
  const budgetTokens = Math.max(MIN_THINKING_BUDGET, Math.min(share, THINKING_BUDGET))
  // The library adds the budget on top.
  return { maxOutputTokens: limit && limit - budgetTokens, thinking: { type: 'enabled', budgetTokens } }
}

/** A thread that began with another provider may hold ids such as "functions.search:0", which this API refuses. */
function withPlainCallIds(message: PromptMessage): PromptMessage {
  const plain = <Part extends object>(part: Part): Part =>
    'toolCallId' in part ? { ...part, toolCallId: String(part.toolCallId).replace(/[^\w-]/g, '_') } : part
  if (message.role === 'assistant') return { ...message, content: message.content.map(plain) }
  return message.role === 'tool' ? { ...message, content: message.content.map(plain) } : message
}
