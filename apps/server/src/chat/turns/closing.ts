/** Closing a run, however it ended: nothing stays open, every call has a result, and there is one last event. */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import { modelErrorCategory } from '@assistant/domain/model-errors'
import { redactText } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ChatEvent, RunError, TOOL_STARTED } from '../engine/agent.ts'
import { insertToolResult, openCallIndex } from '../messages/tool-calls.ts'
import { type ChatMessage, messageKind, typedMessages } from '../messages/types.ts'
import type { Run } from '../threads/types.ts'

/** All that is kept of an error: a provider may repeat the refused key in any other member. */
export interface Failure {
  message: string
  code: string
  category: string
}

export type Ending = 'finished' | 'stopped' | Failure

interface ClosedRun {
  /** What has to follow the run's events, before the last one. */
  closing: ChatEvent[]
  last: ChatEvent
  messages: ChatMessage[]
  /** A tool of the page was called: the page runs it and brings the result with its next turn. */
  waitsForPage: boolean
}

export function closeRun(run: Pick<Run, 'threadId' | 'runId' | 'events' | 'messages'>, ending: Ending): ClosedRun {
  const { threadId, runId, events } = run
  const pageTools = events.find((event) => event.type === EventType.RUN_STARTED)?.input?.tools ?? []
  const closing = missingEnds(events)
  const messages = [...run.messages]
  let waitsForPage = false

  for (const [toolCallId, { name, ran }] of unansweredCalls(events)) {
    if (ending === 'finished' && !ran && pageTools.some((tool) => tool.name === name)) {
      waitsForPage = true
      continue
    }
    // The id isn't random: should the run be closed again from its draft, the result is recognised.
    const messageId = `${runId}:${toolCallId}:closed`
    const content = JSON.stringify({
      status: typeof ending === 'object' ? 'error' : 'stopped',
      ran,
      message: ran ? zhCN.threads.mayHaveRun : zhCN.threads.didNotRun,
    })
    closing.push({ type: EventType.TOOL_CALL_RESULT, messageId, toolCallId, role: 'tool', content })
    if (openCallIndex(messages, toolCallId) >= 0) {
      insertToolResult(messages, { id: messageId, role: 'tool', toolCallId, content })
    }
  }

  const last: ChatEvent =
    typeof ending === 'object'
      ? { type: EventType.RUN_ERROR, ...ending }
      : { type: EventType.RUN_FINISHED, threadId, runId }
  return { closing, last, messages: typedMessages(messages), waitsForPage }
}

/** A remote agent may send a text of any length, and sorting a long one would take minutes. */
const MAX_MESSAGE_LENGTH = 1000

export function failureOf(error: unknown): Failure {
  const message = head(redactText(messageOf(error)), MAX_MESSAGE_LENGTH) || zhCN.threads.runFailed
  const known = error instanceof RunError ? error : undefined
  return { message, code: known?.code ?? 'RUN_FAILED', category: known?.category ?? modelErrorCategory(message) }
}

/** How the conversation shows that a turn failed. */
export function errorMessage({ message, code, category }: Failure): ChatMessage & { category: string } {
  const metadata = { category, detail: message, code }
  // Trying again can't help there, and the message says what can.
  const content = message === zhCN.models.tooLong ? message : zhCN.threads.runFailed
  const report = messageKind({ id: randomUUID(), role: 'assistant', content, metadata }, 'error')
  return { ...report, category }
}

/** The end of everything that was begun and not ended, innermost first. */
function missingEnds(events: readonly ChatEvent[]): ChatEvent[] {
  const open = new Map<string, ChatEvent>()
  for (const event of events) {
    const end = endOf(event)
    if (end) open.set(spanKey(end), end)
    else open.delete(spanKey(event))
  }
  return [...open.values()].reverse()
}

function endOf(start: ChatEvent): ChatEvent | undefined {
  switch (start.type) {
    case EventType.TEXT_MESSAGE_START:
      return { type: EventType.TEXT_MESSAGE_END, messageId: start.messageId }
    case EventType.REASONING_START:
      return { type: EventType.REASONING_END, messageId: start.messageId }
    case EventType.REASONING_MESSAGE_START:
      return { type: EventType.REASONING_MESSAGE_END, messageId: start.messageId }
    case EventType.TOOL_CALL_START:
      return { type: EventType.TOOL_CALL_END, toolCallId: start.toolCallId }
    case EventType.STEP_STARTED: {
      const { stepName, subagentRunId } = start
      return { type: EventType.STEP_FINISHED, stepName, ...(subagentRunId && { subagentRunId }) }
    }
    case EventType.SUBAGENT_STARTED:
      return { type: EventType.SUBAGENT_FINISHED, subagentRunId: start.subagentRunId }
    default:
      return undefined
  }
}

function spanKey(event: ChatEvent): string {
  if ('messageId' in event) return `${event.type} ${event.messageId}`
  if ('toolCallId' in event) return `${event.type} ${event.toolCallId}`
  if ('stepName' in event) return `${event.type} ${event.subagentRunId} ${event.stepName}`
  const endsSubagent = event.type === EventType.SUBAGENT_FINISHED || event.type === EventType.SUBAGENT_ERROR
  return endsSubagent ? `subagent ${event.subagentRunId}` : event.type
}

/** `ran`: the tool had begun. The model decides by it whether to send a mail again. */
function unansweredCalls(events: readonly ChatEvent[]): Map<string, { name: string; ran: boolean }> {
  const names = new Map<string, string>()
  const started = new Set<unknown>()
  for (const event of events) {
    if (event.type === EventType.TOOL_CALL_START || event.type === EventType.TOOL_CALL_CHUNK) {
      if (event.toolCallId && event.toolCallName) names.set(event.toolCallId, event.toolCallName)
    } else if (event.type === EventType.CUSTOM && event.name === TOOL_STARTED && isRecord(event.value)) {
      started.add(event.value.toolCallId)
    } else if (event.type === EventType.TOOL_CALL_RESULT) {
      names.delete(event.toolCallId)
      started.delete(event.toolCallId)
    }
  }
  return new Map([...names].map(([id, name]) => [id, { name, ran: started.has(id) }]))
}
