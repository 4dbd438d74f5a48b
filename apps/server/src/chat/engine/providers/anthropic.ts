/** Anthropic's Messages API. */
import { anthropicModelCapabilities, createAnthropic } from '@ai-sdk/anthropic'
import type { LanguageModelV4CallOptions } from '@ai-sdk/provider'
import type { ProviderProfile } from '../../models/profile.ts'
import { type Adapter, type Connection, fitted, type PromptMessage } from './provider.ts'

/** For the models of other makers behind this API, which the library would cut at 4,096 tokens. */
const OTHER_MODELS_LIMIT = 16_384
const THINKING_BUDGET = 8192
/** The API refuses a smaller one. */
const MIN_THINKING_BUDGET = 1024

export function anthropicAdapter(profile: ProviderProfile, connection: Connection): Adapter {
  const model = createAnthropic({ ...connection, baseURL: `${connection.baseURL}/v1` }).messages(profile.model)
  const options = outputOptions(profile)
  return fitted(model, (call) => ({ ...call, ...options, prompt: call.prompt.map(withPlainCallIds) }))
}

/** Thinking counts towards `max_tokens`, so a limit that leaves no room for the least budget turns it off. */
function outputOptions({ model, thinking, maxOutputTokens }: ProviderProfile): Partial<LanguageModelV4CallOptions> {
  const limit = maxOutputTokens ?? (model.includes('claude') ? undefined : OTHER_MODELS_LIMIT)
  if (!thinking) return { maxOutputTokens: limit }
  if (anthropicModelCapabilities(model)?.endpoints.messages.capabilities.reasoning.budget === false) {
    const anthropic = { thinking: { type: 'adaptive', display: 'summarized' } }
    return { maxOutputTokens: limit, providerOptions: { anthropic } }
  }
  if (limit && limit <= MIN_THINKING_BUDGET) return { maxOutputTokens: limit }
  const share = limit ? Math.floor(limit / 2) : THINKING_BUDGET
  const budgetTokens = Math.max(MIN_THINKING_BUDGET, Math.min(share, THINKING_BUDGET))
  return {
    // The library adds the budget on top.
    maxOutputTokens: limit && limit - budgetTokens,
    providerOptions: { anthropic: { thinking: { type: 'enabled', budgetTokens } } },
  }
}

/** A thread that began with another provider may hold ids such as "functions.search:0", which this API refuses. */
function withPlainCallIds(message: PromptMessage): PromptMessage {
  const plain = <Part extends object>(part: Part): Part =>
    'toolCallId' in part ? { ...part, toolCallId: String(part.toolCallId).replace(/[^\w-]/g, '_') } : part
  if (message.role === 'assistant') return { ...message, content: message.content.map(plain) }
  return message.role === 'tool' ? { ...message, content: message.content.map(plain) } : message
}
