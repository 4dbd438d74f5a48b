/** Lets an agent find and read its own earlier words again, such as those that were folded into a summary. */
import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { defineTool, type ToolDefinition } from '../engine/tool.ts'
import type { ConversationSearch, FoundMessage, SearchHit } from './search.ts'

export type { ConversationSearch }

interface ConversationToolContext {
  owner: string
  /** Only this agent's threads are searched and read. */
  agentId: string
  /** Where it is speaking: its own earlier words there may be folded too. */
  threadId?: string
  search: ConversationSearch
}

/** The most that one call reads of a message. */
const READ_CHARS = 16_000
const MAX_WORDS = 8

const searchParameters = z.object({ query: z.string().trim().min(1).max(200) })
const readParameters = z.object({
  threadId: z.string().trim().min(1),
  messageId: z.string().trim().min(1),
  from: z.int().min(0).default(0),
})

export function conversationTools({
  owner,
  agentId,
  threadId: current,
  search,
}: ConversationToolContext): ToolDefinition[] {
  return [
    defineTool({
      name: 'search_conversations',
      description: zhCN.chatTools.searchConversations,
      parameters: searchParameters,
      async execute({ query }) {
        const hits = await search.searchConversations(owner, query.split(/\s+/, MAX_WORDS), { agentId, current })
        return hits.length > 0 ? { hits: hits.map(toldHit) } : { hits, note: zhCN.chatTools.searchConversationsNone }
      },
    }),
    defineTool({
      name: 'read_conversation_message',
      description: zhCN.chatTools.readConversationMessage,
      parameters: readParameters,
      async execute({ threadId, messageId, from }) {
        const message = await search.readConversationMessage(owner, threadId, messageId, { agentId })
        if (!message) return { note: zhCN.chatTools.readConversationMessageNone }
        const whole = fullText(message)
        // The model may begin in the middle of an emoji.
        const text = head(whole.slice(from), READ_CHARS).toWellFormed()
        const next = from + text.length
        return {
          threadId,
          messageId,
          from: zhCN.history[message.role],
          ...(message.toolName && { tool: message.toolName }),
          text,
          length: whole.length,
          ...(next < whole.length && { next }),
          ...(message.nextMessageId && { nextMessageId: message.nextMessageId }),
        }
      },
    }),
  ]
}

function toldHit(hit: SearchHit) {
  return {
    threadId: hit.threadId,
    messageId: hit.messageId,
    title: hit.threadName ?? '',
    agent: hit.agentName,
    agentId: hit.agentId,
    ...(hit.archived && { archived: true }),
    updatedAt: hit.updatedAt,
    from: zhCN.history[hit.role],
    excerpt: hit.excerpt,
  }
}

function fullText({ text, toolCalls = [] }: FoundMessage): string {
  const calls = toolCalls.map((call) => `${zhCN.history.called(call.name)}：${call.arguments}`)
  return [text, ...calls].filter((piece) => piece.trim()).join('\n')
}
