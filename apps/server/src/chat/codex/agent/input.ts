/** What a turn tells Codex. Codex keeps its own history, so it gets only what it hasn't seen. */

import type { RunInput } from '../../engine/agent.ts'
import type { LoopOptions } from '../../engine/model-loop/types.ts'
import { newest, transcript } from '../../history/transcript.ts'
import { type Content, partText } from '../../messages/content.ts'

type InputItem = { type: 'text'; text: string } | { type: 'image'; url: string }

const TRANSCRIPT_TOKENS = 32_000
const EARLIER_MESSAGES = '此前的对话记录：'
const RESULT_OWED = '上一轮工具运行后还没把结果告诉用户，先把结果补上。'

/**
 * The user's last message, then what else came after `lastMessageId`. Without that id Codex has seen nothing and gets
 * the whole history; when it is no longer in the history, nobody knows what is new, and nothing is repeated.
 */
export function nativeInput({ messages }: Pick<RunInput, 'messages'>, lastMessageId: string | undefined): InputItem[] {
  const question = messages.findLast(({ role }) => role === 'user')
  const others = messages.filter((message) => message !== question)
  const seen = others.findIndex(({ id }) => id === lastMessageId)
  const unseen = seen < 0 && lastMessageId !== undefined ? [] : others.slice(seen + 1)

  const items = itemsOf(question?.content ?? [])
  if (unseen.length === 0) return items
  return [...items, { type: 'text', text: `${EARLIER_MESSAGES}\n${newest(transcript(unseen), TRANSCRIPT_TOKENS)}` }]
}

/** The system prompt changes from turn to turn and a thread's instructions don't, so it goes out with every turn. */
export function applicationContext(
  { prompt, chatTurn }: Pick<LoopOptions, 'prompt' | 'chatTurn'>,
  { context }: Pick<RunInput, 'context'>,
): string {
  const items = context.map(({ description, value }) => `${description}:\n${value}`)
  return [prompt, ...items, chatTurn?.resultOwed ? RESULT_OWED : ''].join('\n')
}

/** A "context-" message exists for one turn only: no later turn would find it. */
export function lastStoredMessageId({ messages }: Pick<RunInput, 'messages'>): string | undefined {
  return messages.findLast(({ id }) => !id.startsWith('context-'))?.id
}

function itemsOf(content: Content): InputItem[] {
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  return content.flatMap((part): InputItem[] => {
    if (part.type === 'text') return [{ type: 'text', text: partText(part) }]
    if (part.type !== 'image') return []
    const { type, value, mimeType } = part.source
    return [{ type: 'image', url: type === 'url' ? value : `data:${mimeType};base64,${value}` }]
  })
}
