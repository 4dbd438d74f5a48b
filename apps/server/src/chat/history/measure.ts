/** How many tokens messages will take. Asked before every model call, so it has to stay cheap for long threads. */

import { type ChatMessage, estimateTokens } from '../messages/types.ts'
import { BROWSER_CODEC_GUIDANCE, encodeBrowserMessages } from './browser-lossless.ts'
import { readContent } from './pictures.ts'

const FRAME_TOKENS = 4
const PICTURE_TOKENS = 1000
const GUIDANCE_TOKENS = estimateTokens(BROWSER_CODEC_GUIDANCE)

const measured = new WeakMap<ChatMessage, number>()

/** The size of what the model really receives: snapshots in their encoded form, and the guidance that explains it. */
export function providerHistoryTokens(history: ChatMessage[]): number {
  const { messages, changed } = encodeBrowserMessages(history)
  return messages.reduce((sum, message) => sum + messageTokens(message), changed > 0 ? GUIDANCE_TOKENS : 0)
}

export function messageTokens(message: ChatMessage): number {
  const known = measured.get(message)
  if (known !== undefined) return known
  const { text, pictures } = readContent(message)
  let tokens = FRAME_TOKENS + estimateTokens(text) + pictures * PICTURE_TOKENS
  for (const call of message.toolCalls ?? []) {
    tokens += FRAME_TOKENS + estimateTokens(call.function.name + call.function.arguments)
  }
  measured.set(message, tokens)
  return tokens
}
