import { zhCN } from '#i18n/zh-CN/index.ts'
import { textOf } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'

/**
 * What a model is shown of a thread's earlier messages.
 *
 * Of the assistant's words only its replies are left: the model must not take approval notes, errors or its remarks
 * beside tool calls for things it has told the user. And the list is one that providers accept, since a message they
 * refuse would fail every later turn: none is blank, and each call is directly followed by exactly one result.
 */
export function modelHistory(messages: readonly ChatMessage[]): ChatMessage[] {
  const shown: ChatMessage[] = []
  /** For each call that still waits, the place that is kept for its result. */
  const places = new Map<string | undefined, number>()

  for (const message of messages) {
    switch (message.role) {
      case 'user':
      case 'reasoning':
        if (!isBlank(message)) shown.push(message)
        break
      case 'assistant': {
        const calls = message.toolCalls ?? []
        if ((message.metadata?.kind ?? 'reply') === 'reply' && !isBlank(message)) shown.push(message)
        else if (calls.length > 0) shown.push({ ...message, content: undefined })
        for (const { id } of calls) places.set(id, shown.push(missingResult(id)) - 1)
        break
      }
      case 'tool': {
        const place = places.get(message.toolCallId)
        if (place !== undefined) shown[place] = message
        places.delete(message.toolCallId)
      }
    }
  }
  return shown
}

function isBlank({ content }: ChatMessage): boolean {
  const hasMedia = Array.isArray(content) && content.some((part) => part.type !== 'text')
  return !hasMedia && textOf(content, '').trim() === ''
}

/** Nobody knows whether the call ran, so the model is told to look before it tries again. */
const UNKNOWN_OUTCOME = JSON.stringify({ status: 'stopped', message: zhCN.threads.mayHaveRun })

function missingResult(toolCallId: string): ChatMessage {
  return { id: `result-${toolCallId}`, role: 'tool', toolCallId, content: UNKNOWN_OUTCOME }
}
