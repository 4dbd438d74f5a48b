/** What a running turn has folded away, and the message that stands in for it. It lives as long as the turn. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Content, type ContentPart, partText } from '../messages/content.ts'
import { type ChatMessage, recordText } from '../messages/types.ts'

export interface FoldState {
  /** How many leading messages of the turn's list are folded away. */
  through: number
  summary: string | null
  /** The user's messages among them that nobody has answered yet: the model goes on seeing those word for word. */
  user: ChatMessage[]
}

/** Begins the kept messages with one user message: the record, the user's folded words, and those that follow at once. */
export function withFold(kept: ChatMessage[], { through, summary, user }: FoldState): ChatMessage[] {
  if (through === 0) return kept
  const merged = kept[0]?.role === 'user' ? 1 : 0
  const words = [...user, ...kept.slice(0, merged)].flatMap(({ content }) => (content === undefined ? [] : [content]))
  const content = joinContents([recordText(summary ?? zhCN.history.lost), ...words])
  return [{ id: 'history-record', role: 'user', content }, ...kept.slice(merged)]
}

function joinContents(contents: Content[]): Content {
  if (contents.every((content) => typeof content === 'string')) return contents.join('\n\n')
  return contents.flatMap((content): ContentPart[] =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  )
}

/** The reverse of `withRecord`: the summary that the first message may carry, and the messages without it. */
export function splitRecord(messages: ChatMessage[]): { summary: string | null; messages: ChatMessage[] } {
  const [first, ...rest] = messages
  const content = first?.role === 'user' ? first.content : undefined
  const record = parseRecord(leadingText(content))
  if (!first || !record) return { summary: null, messages }
  const own = Array.isArray(content) ? content.slice(1) : record.after
  return { summary: record.summary || null, messages: own.length > 0 ? [{ ...first, content: own }, ...rest] : rest }
}

function leadingText(content: Content = ''): string {
  if (typeof content === 'string') return content
  return content[0]?.type === 'text' ? partText(content[0]) : ''
}

function parseRecord(text: string): { summary: string; after: string } | undefined {
  const lines = zhCN.history.record('').split('\n')
  const header = `${lines[0]}\n`
  const endLine = lines.at(-1) ?? ''
  const end = text.startsWith(header) ? text.indexOf(endLine, header.length) : -1
  if (end < 0) return undefined
  return {
    summary: text.slice(header.length, end).replace(/\n$/, ''),
    after: text.slice(end + endLine.length).replace(/^\n\n/, ''),
  }
}
