/** OpenAI's Responses API. */
import { createOpenAI } from '@ai-sdk/openai'
import type { ProviderProfile } from '../../models/profile.ts'
import { type Adapter, type Connection, fitted, type PromptMessage } from './provider.ts'

const THINKING = { forceReasoning: true, reasoningEffort: 'medium', reasoningSummary: 'auto' }

export function responsesAdapter(profile: ProviderProfile, connection: Connection): Adapter {
  const model = fitted(createOpenAI(connection).responses(profile.model), (call) => ({
    ...call,
    prompt: call.prompt.map(textFirst),
    maxOutputTokens: profile.maxOutputTokens,
    // With `store`, earlier items would be sent as references, which only the server that made them can look up.
    providerOptions: { openai: { store: false, ...(profile.thinking && THINKING) } },
  }))
  // Each message item, and each summary of reasoning, is a whole text.
  return { ...model, textGap: '\n\n' }
}

/** Some servers refuse a text that stands between a call and its output. */
function textFirst(message: PromptMessage): PromptMessage {
  if (message.role !== 'assistant') return message
  const calls = message.content.filter((part) => part.type === 'tool-call')
  return { ...message, content: [...message.content.filter((part) => part.type !== 'tool-call'), ...calls] }
}
