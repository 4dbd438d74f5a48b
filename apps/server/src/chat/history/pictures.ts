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

/** Of a list of messages or events, only the last one that holds pictures keeps them. */
export function withNewestPictures<T extends Item>(list: readonly T[]): T[] {
  const newest = list.findLastIndex(holdsPictures)
  return list.map((item, index) => (index < newest ? withoutPictures(item) : item))
}

export function holdsPictures(item: Item): boolean {
  return partsOf(item)?.some(isPicture) === true
}

/** As they are sent, so 0 says that there are none. */
export function pictureBytes(item: Item): number {
  return partsOf(item)?.reduce((sum, part) => sum + (part.type === 'text' ? 0 : part.source.value.length), 0) ?? 0
}

/**
 * Of its pictures only the last stay that make up at most `bytes`. An item without pictures is returned itself. A result
 * kept as JSON text becomes plain text when it has none left.
 */
export function withoutPictures<T extends Item>(item: T, inTheirPlace = zhCN.history.oldPicture, bytes = 0): T {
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
