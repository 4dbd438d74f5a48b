import { smallerPicture } from '#core/util/smaller-picture.ts'
import type { ContentPart } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'

/**
 * Done once, where messages come in: the thread, its backups, the pages and the model then all have the small photos.
 * Nothing here uses the original of one that was sent in a chat.
 */
export async function withSmallerPhotos(messages: readonly ChatMessage[]): Promise<ChatMessage[]> {
  const smallerMessages: ChatMessage[] = []
  for (const message of messages) {
    const { role, content } = message
    const hasParts = role === 'user' && Array.isArray(content)
    smallerMessages.push(hasParts ? { ...message, content: await withSmallerPictures(content) } : message)
  }
  return smallerMessages
}

/** One after the other: they take the threads with which the whole server reads files, and much memory. */
async function withSmallerPictures(parts: readonly ContentPart[]): Promise<ContentPart[]> {
  const smallerParts: ContentPart[] = []
  for (const part of parts) smallerParts.push(await smaller(part))
  return smallerParts
}

async function smaller(part: ContentPart): Promise<ContentPart> {
  if (part.type !== 'image' || part.source.type !== 'data') return part
  const data = part.source.value.replace(/^data:[^,]{0,200},/, '')
  const jpeg = await smallerPicture(Buffer.from(data, 'base64'))
  return jpeg ? { ...part, source: { type: 'data', value: jpeg.toString('base64'), mimeType: 'image/jpeg' } } : part
}
