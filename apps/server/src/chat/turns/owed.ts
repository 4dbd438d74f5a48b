import { isRecord, parseJson } from '#core/util/json.ts'
import { textOf } from '../messages/content.ts'
import { type ChatMessage, isFromUser } from '../messages/types.ts'

/**
 * Whether a tool has answered since the user's last words, and the user hasn't been told anything since. Nothing is
 * owed after a step that has shown a card, whatever else it did: the next move is the user's. Nor after one that has
 * said what it hands to the background or to a classmate: the results will come by themselves.
 */
export function owesResult(messages: readonly ChatMessage[]): boolean {
  const last = messages.findLastIndex((message) => message.role === 'tool' || isFromUser(message) || isReply(message))
  if (messages[last]?.role !== 'tool') return false
  const calls = messages.findLastIndex(({ role }, index) => index < last && role !== 'tool')
  const results = messages.slice(calls + 1, last + 1).map(({ content }) => parseJson(textOf(content, '')))
  return !results.some(waitsForUser) && !(saysWhatItDelegates(messages[calls]) && results.every(isReceipt))
}

function isReply({ role, metadata, content }: ChatMessage): boolean {
  const kind = metadata?.kind ?? 'reply'
  return role === 'assistant' && (kind === 'reply' || kind === 'delivery') && textOf(content, '').trim() !== ''
}

/**
 * The result is a card on which the user connects a service, gives credentials or chooses. With services that have
 * `failed`, they first have to be told why.
 */
function waitsForUser(result: unknown): boolean {
  if (!isRecord(result)) return false
  const { status, card, panel, failed } = result
  return (
    status === 'waiting_credentials' ||
    (status === 'waiting_connection' && !failed) ||
    (status === 'cancelled' && Boolean(card)) ||
    isRecord(panel)
  )
}

function saysWhatItDelegates(step: ChatMessage | undefined): boolean {
  if (step?.role !== 'assistant' || !step.toolCalls || !textOf(step.content, '').trim()) return false
  return step.toolCalls.every(({ function: { name } }) => ['delegate_task', 'send_to_agent'].includes(name))
}

/** Of a task or of a hand-off, and no refusal. */
function isReceipt(result: unknown): boolean {
  return isRecord(result) && typeof (result.id ?? result.receipt) === 'string'
}
