import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Content, withText } from './content.ts'

/**
 * - `reply`: the user's words, or an answer
 * - `progress`: tool calls, their results, reasoning, a classmate's steps
 * - `delivery`: something handed to the user
 * - `system`: written by the system; in the role "user" a notice, never the user's words
 * - `approval`: a note that an approval was settled
 * - `error`: the report of a failed run
 */
export type MessageKind = 'reply' | 'progress' | 'delivery' | 'system' | 'approval' | 'error'

export interface ToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

/** An AG-UI message as threads keep it. */
export interface ChatMessage {
  id: string
  role: 'user' | 'assistant' | 'tool' | 'system' | 'developer' | 'reasoning'
  content?: Content
  toolCalls?: ToolCall[]
  toolCallId?: string
  /** A copy for the pages. Read `metadata.kind`, which AG-UI clients don't drop. */
  kind?: MessageKind
  metadata?: MessageMetadata
}

export interface MessageMetadata {
  kind?: MessageKind
  /** When the message was first seen. */
  at?: string
  actionId?: string
  outcome?: string
  classmate?: ClassmateMark
  source?: string
  taskIds?: string[]
  returned?: ReturnedMark
  /** What the model wrote in a turn where only `send_message` reaches the user. */
  unsent?: string
  /** On the notice that the user has stopped the turn before. */
  stopped?: true
  category?: string
  detail?: string
  code?: string
  /** Whoever appends a message may add markers to find it by. */
  [marker: string]: unknown
}

interface ClassmateMark {
  runId: string
  agentId: string
  name: string
  /** How the hand-off has ended. Only the step that closes it has this. */
  status?: string
}

export interface ReturnedMark {
  taskIds: string[]
  title: string
  at: string
}

const DELIVERING_TOOLS = new Set(['present_file', 'present_html', 'present_image'])

export function messageKind(message: ChatMessage, kind: MessageKind): ChatMessage {
  return { ...message, kind, metadata: { ...message.metadata, kind } }
}

/** Gives every message its kind. One that has it already is returned itself, so long histories aren't copied. */
export function typedMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  const deliveries = new Set(
    messages
      .flatMap((message) => message.toolCalls ?? [])
      .filter((call) => DELIVERING_TOOLS.has(call.function.name))
      .map((call) => call.id),
  )
  const kindOf = ({ role, toolCalls, toolCallId = '' }: ChatMessage): MessageKind => {
    if (role === 'tool') return deliveries.has(toolCallId) ? 'delivery' : 'progress'
    if (role === 'reasoning' || toolCalls?.length) return 'progress'
    return role === 'system' || role === 'developer' ? 'system' : 'reply'
  }
  return messages.map((message) => {
    const kind = message.metadata?.kind
    return kind && kind === message.kind ? message : messageKind(message, kind ?? kindOf(message))
  })
}

/** False for the notices that the system writes in the user's role. */
export function isFromUser(message: ChatMessage): boolean {
  return message.role === 'user' && message.metadata?.kind !== 'system'
}

export function classmateStep(message: ChatMessage, classmate: ClassmateMark): ChatMessage {
  const kind = message.metadata?.kind === 'approval' ? 'approval' : 'progress'
  return { ...message, kind, metadata: { ...message.metadata, kind, classmate } }
}

export function isClassmateStep(message: ChatMessage): boolean {
  return message.metadata?.classmate !== undefined
}

export function returnedMessage(message: ChatMessage, returned: ReturnedMark): ChatMessage {
  return { ...message, metadata: { ...message.metadata, source: 'result', taskIds: returned.taskIds, returned } }
}

export function returnedTasks(message: ChatMessage): string[] | undefined {
  // A page may put anything into the metadata of its messages.
  const ids: unknown = message.metadata?.returned?.taskIds
  return Array.isArray(ids) && ids.length > 0 ? ids.filter((id) => typeof id === 'string') : undefined
}

const DEFAULT_CONTEXT_TOKENS = 128_000
export const DEEPSEEK_CONTEXT_TOKENS = 1_048_576
/** No history is given more tokens than this, whatever the model's window. */
export const FOLD_BUDGET = 500_000

export function contextLimit(profile: { contextTokens?: number }): number {
  return profile.contextTokens ?? DEFAULT_CONTEXT_TOKENS
}

/** One token for three ASCII characters, one for every other code point. */
export function estimateTokens(text: string): number {
  let ascii = 0
  let other = 0
  for (let index = 0; index < text.length; index++) {
    const point = text.codePointAt(index) ?? 0
    if (point < 0x80) ascii++
    else other++
    if (point > 0xffff) index++
  }
  return other + Math.ceil(ascii / 3)
}

/** Lines with an end mark are left out: a quoted web page could otherwise end the record and speak as the user. */
export function recordText(summary: string): string {
  const harmless = (line: string) => !zhCN.history.recordEndMarks.some((mark) => line.includes(mark))
  return zhCN.history.record(summary.split('\n').filter(harmless).join('\n'))
}

/** Puts the summary of what was folded away in front of the messages that were kept. */
export function withRecord(messages: readonly ChatMessage[], summary: string | null): ChatMessage[] {
  if (!summary) return [...messages]
  const record = recordText(summary)
  const [first, ...rest] = messages
  return first?.role === 'user'
    ? [{ ...first, content: withText(first.content, record, 'before') }, ...rest]
    : [{ id: 'history-record', role: 'user', content: record }, ...messages]
}
