/** Google's Gemini API. */
import { createGoogle } from '@ai-sdk/google'
import type { ProviderProfile } from '../../models/profile.ts'
import { type Adapter, type Connection, fitted, type PromptMessage } from './provider.ts'

/** A budget of -1 leaves it to the model how long it thinks. */
const THINKING = { thinkingConfig: { includeThoughts: true, thinkingBudget: -1 } }

const NO_WORDS: PromptMessage = { role: 'user', content: [{ type: 'text', text: '……' }] }

export async function geminiAdapter(profile: ProviderProfile, connection: Connection): Promise<Adapter> {
  const model = createGoogle({ ...connection, baseURL: `${connection.baseURL}/v1beta` }).chat(profile.model)
  const fetchable = (await model.supportedUrls)['image/png'] ?? []
  return fitted(model, (call) => ({
    ...call,
    prompt: joinModelTurns(call.prompt.map((message) => withoutUnreadable(message, fetchable))),
    maxOutputTokens: profile.maxOutputTokens,
    providerOptions: profile.thinking ? { google: THINKING } : undefined,
  }))
}

/** Leaves out reasoning that Gemini hasn't signed, and gives a picture that it can't fetch as its address. */
function withoutUnreadable(message: PromptMessage, fetchable: RegExp[]): PromptMessage {
  if (message.role === 'assistant') {
    return { ...message, content: message.content.filter((part) => part.type !== 'reasoning' || part.providerOptions) }
  }
  if (message.role !== 'user') return message
  const content = message.content.map((part): typeof part => {
    const address = part.type === 'file' && part.data.type === 'url' ? part.data.url.href : undefined
    return address && !fetchable.some((pattern) => pattern.test(address)) ? { type: 'text', text: address } : part
  })
  return { ...message, content }
}

/**
 * Gemini wants a call right after the user's turn or a result. But a turn that the server starts follows a reply, and
 * a thread whose first words were blank begins with the model.
 */
function joinModelTurns(prompt: PromptMessage[]): PromptMessage[] {
  const joined: PromptMessage[] = []
  for (const message of prompt) {
    const last = joined.at(-1)
    if (message.role === 'assistant' && (!last || last.role === 'system')) joined.push(NO_WORDS)
    if (message.role === 'assistant' && last?.role === 'assistant') {
      joined[joined.length - 1] = { ...last, content: [...last.content, ...message.content] }
    } else {
      joined.push(message)
    }
  }
  return joined
}
