/*
 * Turns a message list into one line of at most 20 code points, plus an ellipsis when cut.
 */
import { textOf } from '../messages/content.ts'
import { type ChatMessage, isFromUser } from '../messages/types.ts'

const NAME_LENGTH = 20

/** A thread is called after the user's first words. */
export function threadNameFrom(messages: readonly ChatMessage[]): string | null {
  for (const message of messages) {
    if (!isFromUser(message)) continue
    const text = textOf(message.content, ' ').replace(/\s+/g, ' ').replaceAll('\0', '\uFFFD').toWellFormed().trim()
    if (!text) continue
    // Code points, not UTF-16 units, so the cut can't split a surrogate pair.
    const points = [...text]
    return points.length > NAME_LENGTH ? `${points.slice(0, NAME_LENGTH).join('')}…` : text
  }
  return null
}
