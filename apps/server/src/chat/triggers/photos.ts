import { smallerPicture } from '#core/util/smaller-picture.ts'
import type { ContentPart } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'

/**
 * Done once, where messages come in: the thread, its backups, the pages and the model then all have the small photos.
 * Nothing here uses the original of one that was sent in a chat.
 */
export function withSmallerPhotos(messages: readonly ChatMessage[]): Promise<ChatMessage[]> {
  return Promise.all(
    messages.map(async (message) => {
      const { role, content } = message
      if (role !== 'user' || !Array.isArray(content)) return message
      return { ...message, content: await Promise.all(content.map(smaller)) }
    }),
  )
}

async function smaller(part: ContentPart): Promise<ContentPart> {
  if (part.type !== 'image' || part.source.type !== 'data') return part
  const data = part.source.value.replace(/^data:[^,]{0,200},/, '')
  const jpeg = await smallerPicture(Buffer.from(data, 'base64'))
  return jpeg ? { ...part, source: { type: 'data', value: jpeg.toString('base64'), mimeType: 'image/jpeg' } } : part
}
