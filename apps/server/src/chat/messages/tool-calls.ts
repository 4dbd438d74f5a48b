/** Pairing tool calls with their results. Some providers repeat call ids, so the newest call of an id is meant. */
import type { ChatMessage } from './types.ts'

export function callIndex(messages: readonly ChatMessage[], toolCallId: string | undefined): number {
  return messages.findLastIndex(({ toolCalls }) => toolCalls?.some(({ id }) => id === toolCallId))
}

/** The place of the message that holds this call, or -1 when there is none or the call has its result. */
export function openCallIndex(messages: readonly ChatMessage[], toolCallId: string | undefined): number {
  const index = callIndex(messages, toolCallId)
  const answered = index >= 0 && messages.slice(index).some((message) => message.toolCallId === toolCallId)
  return answered ? -1 : index
}

/** Puts a result behind its call and the results that are there already; without a call, at the end. */
export function insertToolResult(messages: ChatMessage[], result: ChatMessage): void {
  const call = callIndex(messages, result.toolCallId)
  let place = call < 0 ? messages.length : call + 1
  while (messages[place]?.role === 'tool') place++
  messages.splice(place, 0, result)
}
