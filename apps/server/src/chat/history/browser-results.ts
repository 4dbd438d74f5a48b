/** Where in a conversation page snapshots are found: which results, which of their texts, and where in a text. */
import { isRecord, parseJson } from '#core/util/json.ts'
import type { ChatMessage } from '../messages/types.ts'

export function mayHoldPage(name: string): boolean {
  return name.startsWith('browser_') || name.startsWith('cu_browser_')
}

/** Rewrites, in order, the results of browser tools and those whose call isn't in the list. */
export function mapBrowserResults(
  messages: readonly ChatMessage[],
  rewrite: (result: ChatMessage) => ChatMessage,
): ChatMessage[] {
  const toolNames = new Map<string | undefined, string>()
  return messages.map((message) => {
    for (const call of message.toolCalls ?? []) toolNames.set(call.id, call.function.name)
    if (message.role !== 'tool') return message
    const name = toolNames.get(message.toolCallId)
    return name === undefined || mayHoldPage(name) ? rewrite(message) : message
  })
}

type Rewrite = (text: string) => string

/** Rewrites a result's text, or each of its text parts. When no text changes, the result is returned itself. */
export function mapTexts(result: ChatMessage, rewrite: Rewrite): ChatMessage {
  const { content } = result
  if (content === undefined) return result
  const rewritten = Array.isArray(content) ? mapParts(content, rewrite) : mapText(content, rewrite)
  return rewritten === content ? result : { ...result, content: rewritten }
}

function mapText(text: string, rewrite: Rewrite): string {
  const parts = /^\s*\[/.test(text) ? parseJson(text) : undefined
  if (!Array.isArray(parts) || !parts.every((part) => isRecord(part) && typeof part.type === 'string')) {
    return rewrite(text)
  }
  const rewritten = mapParts(parts, rewrite)
  return rewritten === parts ? text : JSON.stringify(rewritten)
}

function mapParts<Part extends { type: string; text?: unknown; content?: unknown }>(parts: Part[], rewrite: Rewrite) {
  const rewritten = parts.map((part) => {
    const member = typeof part.content === 'string' ? 'content' : 'text'
    const text = part[member]
    if (part.type !== 'text' || typeof text !== 'string') return part
    const changed = rewrite(text)
    return changed === text ? part : { ...part, [member]: changed }
  })
  return rewritten.some((part, index) => part !== parts[index]) ? rewritten : parts
}

interface FoundJson {
  /** `undefined` when the text doesn't begin with JSON. */
  value: unknown
  prefix?: string
  suffix?: string
}

/** The JSON that a text is, or the object that it begins with: tools add notes after a snapshot. */
export function findJson(text: string): FoundJson {
  const whole = parseJson(text)
  const start = text.search(/\S/)
  if (whole !== undefined || text[start] !== '{') return { value: whole }
  const end = endOfObject(text, start)
  return {
    value: parseJson(text.slice(start, end)),
    prefix: text.slice(0, start) || undefined,
    suffix: text.slice(end) || undefined,
  }
}

function endOfObject(text: string, start: number): number {
  let depth = 0
  let inString = false
  for (let index = start; index < text.length; index++) {
    const character = text[index]
    if (character === '"') inString = !inString
    else if (inString) index += character === '\\' ? 1 : 0
    else if (character === '{' || character === '[') depth++
    else if ((character === '}' || character === ']') && --depth === 0) return index + 1
  }
  return text.length
}
