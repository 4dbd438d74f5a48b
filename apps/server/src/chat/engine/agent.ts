import type { Context, Event, MessagesSnapshotEvent, RunErrorEvent, RunStartedEvent, Tool } from '@ag-ui/core'
import type { ModelErrorCategory } from '@assistant/domain/model-errors'
import type { ChatMessage } from '../messages/types.ts'

/** Whatever answers a turn: the conversation agent, the model loop inside it, Codex, a remote agent. */
export interface Agent {
  /**
   * Emits what happens in the turn, in valid AG-UI order, and settles when the turn is over.
   *
   * The frame is the caller's: an agent emits neither RUN_STARTED, RUN_FINISHED nor RUN_ERROR. It resolves when it has
   * finished and rejects when it has failed (with a `RunError` where the failure has a code); the caller closes the
   * texts and calls that were left open. Once `signal` aborts it winds down, and how it settles no longer counts.
   */
  run(input: RunInput, run: RunContext): Promise<void>
}

export interface RunContext {
  signal: AbortSignal
  emit(event: AgentEvent): void
}

export interface RunInput {
  threadId: string
  runId: string
  messages: ChatMessage[]
  /** Tools that the page runs itself. */
  tools: Tool[]
  context: Context[]
  state: unknown
  forwardedProps: ForwardedProps
}

/** Why a turn runs, when the server starts it. */
export interface ForwardedProps {
  trigger?: 'resume' | 'owed' | 'result'
  approvalIds?: string[]
  taskIds?: string[]
  title?: string
  /** What a page adds is passed on to a remote agent. */
  [other: string]: unknown
}

/** A failure whose `code` tells the page what kind it is. It ends the turn as RUN_ERROR. */
export class RunError extends Error {
  override readonly name = 'RunError'
  readonly code: string
  readonly category: ModelErrorCategory | undefined
  /** The provider's, where it has answered with one. */
  readonly status: number | undefined

  constructor(message: string, code: string, category?: ModelErrorCategory, status?: number) {
    super(message)
    this.code = code
    this.category = category
    this.status = status
  }
}

/** The CUSTOM event {toolCallId} that says a tool has begun: from then on it may have had its effect. */
export const TOOL_STARTED = 'tool-started'

/** The CUSTOM event that says a chat's reply is whole: a kill from then on leaves nothing to resume. */
export const REPLIED = 'replied'

export type AgentEvent = Exclude<ChatEvent, { type: `RUN_${string}` }>

/** An AG-UI event, carrying our form of messages. */
export type ChatEvent =
  | Exclude<Event, MessagesSnapshotEvent | RunStartedEvent | RunErrorEvent>
  | (Omit<MessagesSnapshotEvent, 'messages'> & { messages: ChatMessage[] })
  | (Omit<RunStartedEvent, 'input'> & { input?: RunInput })
  | (RunErrorEvent & { category?: string })
