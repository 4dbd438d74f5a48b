import { isRecord, parseJson } from '#core/util/json.ts'

export const MEDIA_TYPES = ['image', 'audio', 'video', 'document'] as const

/** Pages write the words into `text`, tools into `content`: read them with `partText`. */
interface TextPart {
  type: 'text'
  text?: string
  content?: string
}

export interface MediaPart {
  type: (typeof MEDIA_TYPES)[number]
  source: { type: 'data' | 'url'; value: string; mimeType?: string }
}

export type ContentPart = TextPart | MediaPart
export type Content = string | ContentPart[]

export function partText(part: TextPart): string {
  return part.text ?? part.content ?? ''
}

/** The words of a content, without its media. */
export function textOf(content: Content | undefined, separator: string): string {
  if (!Array.isArray(content)) return content ?? ''
  return content.flatMap((part) => (part.type === 'text' ? [partText(part)] : [])).join(separator)
}

export function withText(content: Content | undefined, text: string, position: 'before' | 'after'): Content {
  if (typeof content === 'string') return position === 'before' ? `${text}\n\n${content}` : `${content}\n\n${text}`
  const parts = content ?? []
  return position === 'before' ? [{ type: 'text', text }, ...parts] : [...parts, { type: 'text', text }]
}

/** Tells a tool's answer of text and pictures from one that merely is a list. */
export function isPartList(value: unknown): value is ContentPart[] {
  return Array.isArray(value) && value.length > 0 && value.every(isPart)
}

/** The parts of a tool result that is kept as JSON text, if that is what it holds. */
export function parsePartList(text: string): ContentPart[] | undefined {
  const value = /^\s*\[/.test(text) ? parseJson(text) : undefined
  return isPartList(value) ? value : undefined
}

function isPart(value: unknown): value is ContentPart {
  if (!isRecord(value)) return false
  const { type, source } = value
  if (type === 'text') return typeof (value.text ?? value.content) === 'string'
  return (
    MEDIA_TYPES.some((media) => media === type) &&
    isRecord(source) &&
    (source.type === 'data' || source.type === 'url') &&
    typeof source.value === 'string'
  )
}
