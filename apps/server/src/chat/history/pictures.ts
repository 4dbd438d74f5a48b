/** A screenshot is large and soon out of date. Where room is short, a line of text stands in for the older ones. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ContentPart, parsePartList, textOf } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'

/** A message or an event. */
interface Item {
  role?: unknown
  type?: unknown
  content?: unknown
}

const SHOWN_PHOTO_BYTES = 100_000_000

/** Of a list of messages or events, only the last one that holds pictures keeps them. */
export function withNewestPictures<T extends Item>(list: readonly T[]): T[] {
  const newest = list.findLastIndex(holdsPictures)
  return list.map((item, index) => (index < newest ? withoutPictures(item) : item))
}

/** A page can take only so much, and a string hold only so much: of the user's own pictures the newest are shown. */
export function withNewestPhotos<T extends Item>(messages: readonly T[]): T[] {
  let room = SHOWN_PHOTO_BYTES
  const shown = messages.toReversed().map((message) => {
    const size = message.role === 'user' ? pictureBytes(message) : 0
    const kept = Math.max(0, room)
    room -= size
    return size > kept ? withoutPictures(message, undefined, kept) : message
  })
  return shown.reverse()
}

export function holdsPictures(item: Item): boolean {
  return partsOf(item)?.some(isPicture) === true
}

const sizes = new WeakMap<Item, number>()

/** The size of its pictures as they are sent, or 0. Asked of a whole thread before each call of the model. */
export function pictureBytes(item: Item): number {
  const known = sizes.get(item)
  if (known !== undefined) return known
  const size = partsOf(item)?.reduce((sum, part) => sum + (part.type === 'text' ? 0 : part.source.value.length), 0) ?? 0
  sizes.set(item, size)
  return size
}

/**
 * Of its pictures only the last stay that make up at most `bytes`. An item without pictures is returned itself. A result
 * kept as JSON text becomes plain text when it has none left.
 */
export function withoutPictures<T extends Item>(item: T, inTheirPlace = zhCN.history.oldScreenshot, bytes = 0): T {
  const parts = partsOf(item)
  if (!parts?.some(isPicture)) return item
  // In `text`, not `content`: a recovered message goes to the pages, whose client refuses a text part without it.
  const placeholder: ContentPart = { type: 'text', text: inTheirPlace }
  let room = bytes
  const thinned = parts.toReversed().map((part) => {
    if (part.type === 'text') return part
    room -= part.source.value.length
    return room < 0 ? placeholder : part
  })
  const replaced = thinned.reverse()
  if (Array.isArray(item.content)) return { ...item, content: replaced }
  return { ...item, content: replaced.some(isPicture) ? JSON.stringify(replaced) : textOf(replaced, '\n') }
}

/** A message's words, and how many of its parts aren't words. */
export function readContent(message: ChatMessage): { text: string; pictures: number } {
  const parts = partsOf(message)
  const others = parts?.filter((part) => part.type !== 'text' || (part.text ?? part.content) === undefined)
  return { text: textOf(parts ?? message.content, ''), pictures: others?.length ?? 0 }
}

/** The content as parts, unless it is plain text. Only a tool's result may be parts written as JSON. */
function partsOf({ role, type, content }: Item): ContentPart[] | undefined {
  if (Array.isArray(content)) return content
  const isResult = role === 'tool' || type === 'TOOL_CALL_RESULT'
  return isResult && typeof content === 'string' ? parsePartList(content) : undefined
}

function isPicture(part: ContentPart): boolean {
  return part.type !== 'text'
}
