import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { LanguageModelV4StreamPart, SharedV4ProviderMetadata } from '@ai-sdk/provider'
import type { ChatMessage, ToolCall } from '../../messages/types.ts'
import type { RunContext } from '../agent.ts'
import type { AssistantPart } from '../providers/provider.ts'
import { callPart } from './prompt.ts'

interface Block {
  /** For a call, its arguments. */
  text: string
  /** Whatever the provider attached and wants to see again. */
  signature?: SharedV4ProviderMetadata
}

interface WordsBlock extends Block {
  type: 'text' | 'reasoning'
}

interface CallBlock extends Block {
  type: 'call'
  id: string
  name: string
}

/**
 * The model's answer in one step: turns the parts of its stream into events, and gathers them into messages.
 * Its text and its calls make one assistant message, which stays open until `end`, so no order of parts can give an
 * invalid order of events.
 */
export class Answer {
  readonly id = randomUUID()
  /** The model's output limit has cut its calls: none may run, but a model that is told so can make them shorter. */
  cut = false
  readonly #emit: RunContext['emit']
  readonly #takenCallIds: Set<string>
  readonly #textGap: string
  /** In the order in which they began. */
  readonly #blocks: (WordsBlock | CallBlock)[] = []
  readonly #words = new Map<string, WordsBlock>()
  readonly #calls = new Map<string, CallBlock>()
  #textStarted = false
  #openReasoningId: string | undefined

  /** Some providers count their calls from 0 in every answer: a call whose id is taken gets a new one. */
  constructor(emit: RunContext['emit'], takenCallIds: Set<string>, textGap = '') {
    this.#textGap = textGap
    this.#emit = emit
    this.#takenCallIds = takenCallIds
  }

  add(part: LanguageModelV4StreamPart): void {
    switch (part.type) {
      case 'text-start':
      case 'text-delta':
      case 'text-end':
        this.#say(this.#extend('text', part))
        break
      case 'reasoning-start':
      case 'reasoning-delta':
      case 'reasoning-end':
        this.#think(this.#extend('reasoning', part))
        break
      case 'tool-input-start':
        this.#startCall(part.id, part.toolName)
        break
      case 'tool-input-delta':
        this.#addArguments(this.#calls.get(part.id), part.delta)
        break
      case 'tool-call': {
        const call = this.#calls.get(part.toolCallId) ?? this.#startCall(part.toolCallId, part.toolName)
        if (!call.text) this.#addArguments(call, part.input || '{}')
        call.text = part.input || call.text
        call.signature = part.providerMetadata
      }
    }
  }

  end(): void {
    this.endReasoning()
    if (this.#textStarted) this.#emit({ type: EventType.TEXT_MESSAGE_END, messageId: this.id })
    for (const { id } of this.#calls.values()) this.#emit({ type: EventType.TOOL_CALL_END, toolCallId: id })
  }

  endReasoning(): void {
    const messageId = this.#openReasoningId
    if (!messageId) return
    this.#openReasoningId = undefined
    this.#emit({ type: EventType.REASONING_MESSAGE_END, messageId })
    this.#emit({ type: EventType.REASONING_END, messageId })
  }

  get text(): string {
    return this.#textOf('text')
  }

  get calls(): ToolCall[] {
    return [...this.#calls.values()].map(toolCall)
  }

  /** Whether words came before the first call. */
  get spokeFirst(): boolean {
    const opening = this.#blocks.find(({ type, text }) => type === 'call' || (type === 'text' && text.trim()))
    return opening?.type === 'text'
  }

  get messages(): ChatMessage[] {
    const reasoning = this.#textOf('reasoning')
    const thought: ChatMessage[] = reasoning
      ? [{ id: `${this.id}-reasoning`, role: 'reasoning', content: reasoning }]
      : []
    return [...thought, { id: this.id, role: 'assistant', content: this.text, toolCalls: this.calls }]
  }

  /** The answer as the provider wants it back in the next step. */
  get parts(): AssistantPart[] {
    return this.#blocks.flatMap((block): AssistantPart[] => {
      const { text, signature: providerOptions } = block
      if (block.type === 'call') return [{ ...callPart(toolCall(block)), providerOptions }]
      return text.trim() || providerOptions ? [{ type: block.type, text: text.toWellFormed(), providerOptions }] : []
    })
  }

  #textOf(type: WordsBlock['type']): string {
    return this.#blocks.flatMap((block) => (block.type === type && block.text) || []).join(this.#textGap)
  }

  /** Answers the words that the part adds to the open message. */
  #extend(type: WordsBlock['type'], part: { id: string; delta?: string; providerMetadata?: SharedV4ProviderMetadata }) {
    const key = `${type}:${part.id}`
    const block = this.#words.get(key) ?? { type, text: '' }
    if (!this.#words.has(key)) this.#blocks.push(block)
    this.#words.set(key, block)
    const messageOpen = type === 'text' ? this.#textStarted : this.#openReasoningId !== undefined
    const gap = messageOpen && !block.text ? this.#textGap : ''
    block.text += part.delta ?? ''
    block.signature = part.providerMetadata ?? block.signature
    return part.delta && gap + part.delta
  }

  #say(delta: string | undefined): void {
    if (!delta) return
    this.endReasoning()
    if (!this.#textStarted) this.#emit({ type: EventType.TEXT_MESSAGE_START, messageId: this.id, role: 'assistant' })
    this.#textStarted = true
    this.#emit({ type: EventType.TEXT_MESSAGE_CONTENT, messageId: this.id, delta })
  }

  #think(delta: string | undefined): void {
    if (!delta) return
    const messageId = this.#openReasoningId ?? randomUUID()
    if (!this.#openReasoningId) {
      this.#openReasoningId = messageId
      this.#emit({ type: EventType.REASONING_START, messageId })
      this.#emit({ type: EventType.REASONING_MESSAGE_START, messageId, role: 'reasoning' })
    }
    this.#emit({ type: EventType.REASONING_MESSAGE_CONTENT, messageId, delta })
  }

  #startCall(givenId: string, name: string): CallBlock {
    const id = this.#takenCallIds.has(givenId) ? randomUUID() : givenId
    const call: CallBlock = { type: 'call', id, name, text: '' }
    this.#takenCallIds.add(id)
    this.#calls.set(givenId, call)
    this.#blocks.push(call)
    this.endReasoning()
    this.#emit({ type: EventType.TOOL_CALL_START, toolCallId: id, toolCallName: name, parentMessageId: this.id })
    return call
  }

  #addArguments(call: CallBlock | undefined, delta: string): void {
    if (!call || !delta) return
    call.text += delta
    this.#emit({ type: EventType.TOOL_CALL_ARGS, toolCallId: call.id, delta })
  }
}

function toolCall({ id, name, text }: CallBlock): ToolCall {
  return { id, type: 'function', function: { name, arguments: text } }
}
