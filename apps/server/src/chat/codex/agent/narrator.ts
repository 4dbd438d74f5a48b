/** Tells a Codex turn as AG-UI events. Texts and calls go by their item ids; each is opened once and closed once. */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { ActionRecord } from '../../actions/types.ts'
import { type RunContext, TOOL_STARTED } from '../../engine/agent.ts'
import { resultText, textOnlyToolResult } from '../../engine/model-loop/tool-results.ts'

/** The name under which the page shows a command. */
export const COMMAND_TOOL = 'run_command_background'

export class Narrator {
  /** Codex's last own message. */
  lastMessageId: string | undefined

  #emit: RunContext['emit']
  readonly #openTexts = new Set<string>()
  readonly #openCalls = new Set<string>()
  /** Answered with "waiting_approval": the card shows what becomes of them, so they get no second result. */
  readonly #waitingCalls = new Set<string>()

  constructor(emit: RunContext['emit']) {
    this.#emit = emit
  }

  say(messageId: string, delta: string): void {
    this.lastMessageId = messageId
    if (!this.#openTexts.has(messageId)) {
      this.#openTexts.add(messageId)
      this.#emit({ type: EventType.TEXT_MESSAGE_START, messageId, role: 'assistant' })
    }
    this.#emit({ type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta })
  }

  endText(messageId: string): void {
    if (this.#openTexts.delete(messageId)) this.#emit({ type: EventType.TEXT_MESSAGE_END, messageId })
  }

  /** Does nothing for a call that has been announced: the hook may know of a command before Codex reports it. */
  announce(toolCallId: string, toolCallName: string, args: unknown): void {
    if (this.#openCalls.has(toolCallId) || this.#waitingCalls.has(toolCallId)) return
    this.#openCalls.add(toolCallId)
    for (const messageId of this.#openTexts) this.endText(messageId)
    this.#emit({ type: EventType.TOOL_CALL_START, toolCallId, toolCallName, parentMessageId: randomUUID() })
    this.#emit({ type: EventType.TOOL_CALL_ARGS, toolCallId, delta: resultText(args) })
    this.#emit({ type: EventType.CUSTOM, name: TOOL_STARTED, value: { toolCallId } })
  }

  /** Does nothing unless the call is open. */
  answer(toolCallId: string, value: unknown): void {
    if (!this.#openCalls.delete(toolCallId)) return
    const result = { toolCallId, messageId: randomUUID(), role: 'tool', content: resultText(value) } as const
    this.#emit({ type: EventType.TOOL_CALL_END, toolCallId })
    this.#emit(textOnlyToolResult({ type: EventType.TOOL_CALL_RESULT, ...result }))
  }

  /** Answers the call at once when its action awaits review, so that the page shows the card. */
  waiting(toolCallId: string, action: Pick<ActionRecord, 'id' | 'status'>): void {
    if (action.status !== 'awaiting_review' || !this.#openCalls.has(toolCallId)) return
    this.#waitingCalls.add(toolCallId)
    this.answer(toolCallId, { status: 'waiting_approval', actionId: action.id })
  }

  /** Closes what is open, a call with its result if `resultOf` knows one, and is silent from then on. */
  finish(resultOf: (toolCallId: string) => unknown): void {
    for (const messageId of this.#openTexts) this.endText(messageId)
    for (const toolCallId of this.#openCalls) {
      const result = resultOf(toolCallId)
      if (result === undefined) this.#emit({ type: EventType.TOOL_CALL_END, toolCallId })
      else this.answer(toolCallId, result)
    }
    this.#emit = () => {}
  }
}
