/** Lets an agent find and read its own earlier words again, such as those that were folded into a summary. */
import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { localTimeZone } from '#core/util/time.ts'
import { dateAndTime } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { defineTool, type ToolDefinition } from '../engine/tool.ts'
import { type ConversationSearch, type FoundMessage, MAX_HITS, type SearchHit } from './search.ts'

export type { ConversationSearch }

interface ConversationToolContext {
  owner: string
  /** Only this agent's threads are searched and read. */
  agentId: string
  /** Where it is speaking: its own earlier words there may be folded too. A task only reports there. */
  threadId?: string
  taskId?: string
  /** What it is answering. */
  userMessageId?: string
  search: ConversationSearch
}

/** The most that one call reads of a message. */
const READ_CHARS = 16_000
const MAX_WORDS = 8

/** People don't repeat the noun when they change their mind, so no search finds what they said then. */
const LATER = { threads: 5, messages: 10, eachLength: 300, length: 3000 }

const searchParameters = z.object({ query: z.string().trim().min(1).max(200) })
const readParameters = z.object({
  threadId: z.string().trim().min(1).optional(),
  messageId: z.string().trim().min(1),
  from: z.int().min(0).default(0),
})

export function conversationTools({
  owner,
  agentId,
  threadId: reportsTo,
  taskId,
  userMessageId: asked,
  search,
}: ConversationToolContext): ToolDefinition[] {
  const current = taskId === undefined ? reportsTo : undefined

  return [
    defineTool({
      name: 'search_conversations',
      description: zhCN.chatTools.searchConversations,
      parameters: searchParameters,
      async execute({ query }) {
        const terms = query.split(/\s+/, MAX_WORDS)
        const found = await search.searchConversations(owner, terms, { agentId, asked, limit: MAX_HITS + 1 })
        if (found.length === 0) return { hits: [], note: zhCN.chatTools.searchConversationsNone }
        const hits = found.slice(0, MAX_HITS)
        const elsewhere = hits.filter(({ threadId }) => threadId !== current)
        const later = await saidLater(search, owner, elsewhere)
        return {
          hits: hits.map((hit) => toldHit(hit, later.get(hit))),
          ...(found.length > MAX_HITS && { note: zhCN.chatTools.searchConversationsMore }),
        }
      },
    }),
    defineTool({
      name: 'read_conversation_message',
      description: zhCN.chatTools.readConversationMessage,
      parameters: readParameters,
      async execute({ threadId = current, messageId, from }) {
        const message = threadId && (await search.readConversationMessage(owner, threadId, messageId, { agentId }))
        if (!message) return { note: zhCN.chatTools.readConversationMessageNone }
        const whole = fullText(message)
        // The model may begin in the middle of an emoji.
        const text = head(whole.slice(from), READ_CHARS).toWellFormed()
        const next = from + text.length
        return {
          threadId,
          messageId,
          updatedAt: localTime(message.updatedAt),
          from: zhCN.history[message.role],
          ...(message.toolName && { tool: message.toolName }),
          // Without the note, a file would be written back as it was then, and the user's changes since would be lost.
          ...(message.role === 'tool' && { note: zhCN.chatTools.readConversationMessagePast }),
          text,
          length: whole.length,
          ...(next < whole.length && { next }),
          ...(message.nextMessageId && { nextMessageId: message.nextMessageId }),
        }
      },
    }),
  ]
}

/** What the user has said after the newest hit of each thread. */
async function saidLater(search: ConversationSearch, owner: string, hits: readonly SearchHit[]) {
  const newest = hits.filter(({ threadId }, index) => hits.findIndex((hit) => hit.threadId === threadId) === index)
  const later = new Map<SearchHit, string[]>()
  let room = LATER.length
  for (const hit of newest.slice(0, LATER.threads)) {
    const said = await search.userSaidAfter(owner, hit, LATER.messages)
    const texts = said.map(({ at, text }) => {
      const kept = head(text, Math.min(LATER.eachLength, room))
      room -= kept.length
      return kept && `${localTime(at)} ${kept}`
    })
    later.set(hit, texts.filter(Boolean))
  }
  return later
}

/** In UTC, what was said in the morning would have the date of the day before, and its "tomorrow" be today. */
function localTime(time: string): string {
  return dateAndTime(new Date(time), localTimeZone())
}

function toldHit(hit: SearchHit, userSaidLater: string[] = []) {
  return {
    threadId: hit.threadId,
    messageId: hit.messageId,
    title: hit.threadName ?? '',
    agent: hit.agentName,
    agentId: hit.agentId,
    ...(hit.archived && { archived: true }),
    updatedAt: localTime(hit.updatedAt),
    from: zhCN.history[hit.role],
    excerpt: hit.excerpt,
    ...(userSaidLater.length > 0 && { userSaidLater }),
  }
}

function fullText({ text, toolCalls = [] }: FoundMessage): string {
  const calls = toolCalls.map((call) => `${zhCN.history.called(call.name)}：${call.arguments}`)
  return [text, ...calls].filter((piece) => piece.trim()).join('\n')
}
