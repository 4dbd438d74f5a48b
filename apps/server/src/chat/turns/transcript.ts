import { EventType } from '@ag-ui/core'
import type { ChatEvent } from '../engine/agent.ts'
import { callIndex, insertToolResult } from '../messages/tool-calls.ts'
import { type ChatMessage, messageKind, type ToolCall } from '../messages/types.ts'

/** What has happened in a run so far: its events, and the thread's messages with those events folded in. */
export class Transcript {
  readonly #events: ChatEvent[] = []
  #messages: ChatMessage[]
  /** The messages that events may go on writing. The earlier history is never searched or changed. */
  #ownIds = new Set<string>()
  /** A chunk without an id continues the one before it. */
  #chunkId = ''

  constructor(opening: readonly ChatMessage[]) {
    this.#messages = [...opening]
  }

  get events(): ChatEvent[] {
    return [...this.#events]
  }

  get messages(): ChatMessage[] {
    return [...this.#messages]
  }

  add(event: ChatEvent): void {
    if (event.type === EventType.MESSAGES_SNAPSHOT) {
      this.#messages = [...event.messages]
      this.#ownIds = new Set(event.messages.map(({ id }) => id))
      return
    }
    this.#events.push(event)
    this.#fold(event)
    if ('messageId' in event && event.messageId) this.#mark(event.messageId, event)
  }

  #fold(event: ChatEvent): void {
    switch (event.type) {
      case EventType.TEXT_MESSAGE_START:
        this.#write(event.messageId, event.role ?? 'assistant', '')
        break
      case EventType.TEXT_MESSAGE_CONTENT:
        this.#write(event.messageId, 'assistant', event.delta)
        break
      case EventType.TEXT_MESSAGE_CHUNK:
        this.#chunkId = event.messageId ?? this.#chunkId
        this.#write(this.#chunkId, event.role ?? 'assistant', event.delta ?? '')
        break
      case EventType.REASONING_MESSAGE_START:
        this.#write(event.messageId, 'reasoning', '')
        break
      case EventType.REASONING_MESSAGE_CONTENT:
        this.#write(event.messageId, 'reasoning', event.delta)
        break
      case EventType.REASONING_MESSAGE_CHUNK:
        this.#chunkId = event.messageId ?? this.#chunkId
        this.#write(this.#chunkId, 'reasoning', event.delta ?? '')
        break
      case EventType.TOOL_CALL_START:
        this.#call(event.toolCallId, event.toolCallName, event.parentMessageId)
        break
      case EventType.TOOL_CALL_ARGS:
        this.#writeArguments(event.toolCallId, event.delta)
        break
      case EventType.TOOL_CALL_CHUNK:
        if (event.toolCallId && event.toolCallName && event.toolCallId !== this.#chunkId) {
          this.#call(event.toolCallId, event.toolCallName, event.parentMessageId)
        }
        this.#chunkId = event.toolCallId ?? this.#chunkId
        this.#writeArguments(this.#chunkId, event.delta ?? '')
        break
      case EventType.TOOL_CALL_RESULT: {
        const content = typeof event.content === 'string' ? event.content : JSON.stringify(event.content)
        this.#ownIds.add(event.messageId)
        insertToolResult(this.#messages, { id: event.messageId, role: 'tool', toolCallId: event.toolCallId, content })
      }
    }
  }

  #write(id: string, role: ChatMessage['role'], words: string): void {
    this.#change(id, role, (message) => ({
      ...message,
      content: typeof message.content === 'string' ? message.content + words : words,
    }))
  }

  #call(id: string, name: string, messageId = id): void {
    const call: ToolCall = { id, type: 'function', function: { name, arguments: '' } }
    this.#change(messageId, 'assistant', (message) => ({ ...message, toolCalls: [...(message.toolCalls ?? []), call] }))
  }

  #writeArguments(id: string, piece: string): void {
    const index = callIndex(this.#messages, id)
    const message = this.#messages[index]
    if (!message) return
    const toolCalls = message.toolCalls?.map((call) =>
      call.id === id ? { ...call, function: { ...call.function, arguments: call.function.arguments + piece } } : call,
    )
    this.#messages[index] = { ...message, toolCalls }
  }

  /** An event hands its metadata on to its message, and may say that the system is speaking. */
  #mark(id: string, event: ChatEvent): void {
    const fromSystem = 'kind' in event && event.kind === 'system'
    if (!this.#ownIds.has(id) || !(fromSystem || event.metadata)) return
    this.#change(id, 'assistant', (message) => {
      const marked = { ...message, metadata: { ...message.metadata, ...event.metadata } }
      return fromSystem ? messageKind(marked, 'system') : marked
    })
  }

  /** Replaces the message, which is begun in `role` if the run has none of this id yet. */
  #change(id: string, role: ChatMessage['role'], change: (message: ChatMessage) => ChatMessage): void {
    const index = this.#ownIds.has(id) ? this.#messages.findLastIndex((message) => message.id === id) : -1
    const message = this.#messages[index]
    if (message) this.#messages[index] = change(message)
    else this.#messages.push(change({ id, role }))
    this.#ownIds.add(id)
  }
}
