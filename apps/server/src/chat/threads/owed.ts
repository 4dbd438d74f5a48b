import { isRecord, parseJson } from '#core/util/json.ts'
import { textOf } from '../messages/content.ts'
import { type ChatMessage, isFromUser } from '../messages/types.ts'

/**
 * Whether a tool has answered since the user's last words, and the user hasn't been told anything since. Nothing is
 * owed after a step that has shown a card, whatever else it did: the next move is the user's.
 */
export function owesResult(messages: readonly ChatMessage[]): boolean {
  const last = messages.findLastIndex((message) => message.role === 'tool' || isFromUser(message) || isReply(message))
  if (messages[last]?.role !== 'tool') return false
  const calls = messages.findLastIndex(({ role }, index) => index < last && role !== 'tool')
  return !messages.slice(calls + 1, last + 1).some(waitsForUser)
}

function isReply({ role, metadata, content }: ChatMessage): boolean {
  const kind = metadata?.kind ?? 'reply'
  return role === 'assistant' && (kind === 'reply' || kind === 'delivery') && textOf(content, '').trim() !== ''
}

/** The result is a card on which the user connects a service or gives credentials. */
function waitsForUser({ content }: ChatMessage): boolean {
  const result = parseJson(textOf(content, ''))
  if (!isRecord(result)) return false
  const { status, card } = result
  return (
    status === 'waiting_credentials' || status === 'waiting_connection' || (status === 'cancelled' && Boolean(card))
  )
}
