/** From what a tool answered to a text of bounded length. */
import type { MediaPart } from '#chat/messages/content.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { McpCallResult } from './types.ts'

const MAX_RESULT_CHARS = 20_000
/** JSON that is cut is of little use, so it gets more room. */
const MAX_STRUCTURED_RESULT_CHARS = 60_000
const MAX_LINK_FIELD_CHARS = 400

/**
 * Takes the answer as untyped data: `content` that is no array counts as empty, and only a literal
 * `true` marks an error. An image goes out in `content`, and the text holds `[image]` in its
 * place.
 */
export function callResult({ content, structuredContent, isError }: Record<string, unknown>): McpCallResult {
  const parts = Array.isArray(content) ? content : []
  return { text: resultText(parts, structuredContent), content: parts.flatMap(imageOf), isError: isError === true }
}

/**
 * The notice comes on top of the cut, so a clipped text is somewhat longer than `limit`.
 */
export function clip(text: string, limit = MAX_RESULT_CHARS): string {
  return text.length <= limit ? text : `${head(text, limit)}\n\n${zhCN.mcp.truncated(text.length)}`
}

function resultText(parts: readonly unknown[], structured: unknown): string {
  const said = parts.map(partText)
  // Parts that are all blank are dropped together, so that the structure or the "empty" message
  // takes their place.
  const texts = said.some((text) => text.trim()) ? said : []
  if (typeof structured === 'object' && structured !== null && tellsMore(structured, texts)) {
    texts.push(JSON.stringify(structured))
  }
  if (texts.length === 0) return zhCN.mcp.empty
  const text = texts.join('\n')
  // One JSON part is enough for the larger limit: "Found:" beside 30,004 characters of JSON passes
  // whole. Short texts are never parsed here.
  const holdsJson = text.length > MAX_RESULT_CHARS && [text, ...texts].some(isStructured)
  return clip(text, holdsJson ? MAX_STRUCTURED_RESULT_CHARS : MAX_RESULT_CHARS)
}

/** Some services say "Found 2 orders." and give the orders only here. Most repeat here what they have said. */
function tellsMore(structured: object, texts: readonly string[]): boolean {
  if (texts.length === 0) return true
  // Text that is JSON already stands alone, even where the structure has more fields.
  if (texts.some(isStructured)) return false
  const text = texts.join('\n')
  let hasMore = false
  // Serves only to visit every nested value; the string it makes is thrown away. For "Found 2
  // orders." the id "A-17" is new, so the structure is added; for "2 left" a `result` of "2 left"
  // is not. The replacer must return `value`, or the walk would not go deeper.
  JSON.stringify(structured, (_name, value) => {
    hasMore ||= value !== null && typeof value !== 'object' && !text.includes(String(value))
    return value
  })
  return hasMore
}

/**
 * Arrays count as well, but a bare number or a quoted string doesn't.
 */
function isStructured(text: string): boolean {
  return parseJson(text) instanceof Object
}

function partText(part: unknown): string {
  if (!isRecord(part) || typeof part.type !== 'string') return '[unknown]'
  const { type, text, resource } = part
  if (type === 'text' && typeof text === 'string') return text
  if (type === 'resource' && isRecord(resource) && typeof resource.text === 'string') return resource.text
  // A link without a usable field gives an empty summary, and so falls back to `[resource_link]`.
  return (type === 'resource_link' && linkSummary(part)) || `[${type}]`
}

function linkSummary(link: Record<string, unknown>): string {
  const line = (field: string, limit = MAX_LINK_FIELD_CHARS) => {
    const value = link[field]
    if (typeof value !== 'string' || !value.trim()) return undefined
    return `${field}: ${value.length > limit ? `${head(value, limit)}…` : value}`
  }
  // The address is never cut, since a shortened one would lead nowhere. A blank title gives way to
  // the name.
  return [line('uri', Infinity), line('title') ?? line('name'), line('description')].filter(Boolean).join('\n')
}

function imageOf(part: unknown): MediaPart[] {
  if (!isRecord(part) || part.type !== 'image') return []
  const { data: value, mimeType } = part
  const whole = typeof value === 'string' && typeof mimeType === 'string'
  return whole ? [{ type: 'image', source: { type: 'data', value, mimeType } }] : []
}
