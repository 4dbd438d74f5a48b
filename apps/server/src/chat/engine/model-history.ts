import { mayPass } from '@assistant/domain/model-errors'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withoutPictures } from '../history/pictures.ts'
import { textOf } from '../messages/content.ts'
import { type ChatMessage, returnedTasks } from '../messages/types.ts'

/**
 * A thread's messages without what is over and would only cost or mislead a model. None is left out, since summaries and
 * Codex remember how far they have read by a message's id.
 *
 * - Notices of background results lose their instruction once their turn is over, and all their words when that turn
 *   failed before it told the user: the next try would pass for a repetition.
 * - Pictures that a provider may have refused go, or it would refuse every later turn too.
 */
export function relevantHistory(messages: readonly ChatMessage[]): ChatMessage[] {
  const latest = messages.findLastIndex(({ role }) => role === 'user')
  const refusal = messages.findLastIndex(
    (message) => failureOf(message) === 'bad_request' && message.metadata?.detail !== zhCN.models.tooLong,
  )
  const toldAnew = noticesToldAnew(messages)
  return messages.map((message, index) => {
    const results = index < latest ? resultsIn(message) : undefined
    if (results) return { ...message, content: toldAnew.has(message) ? '' : results }
    return index < refusal ? withoutPictures(message, zhCN.models.imageRefused) : message
  })
}

/** Whether the latest turn follows up on results that nobody is waiting for. */
export function isQuiet(messages: readonly ChatMessage[]): boolean {
  const latest = messages.findLast(({ role }) => role === 'user')
  return latest !== undefined && resultsIn(latest) !== undefined && textOf(latest.content, '').startsWith(QUIET)
}

const QUIET = zhCN.proactive.wakeQuiet
const RESULTS = `${zhCN.proactive.wakeTitle}：\n`

/** What a notice of background results holds behind its instruction. */
function resultsIn({ role, content, metadata }: ChatMessage): string | undefined {
  if (role !== 'user' || metadata?.kind !== 'system' || typeof content !== 'string') return undefined
  const start = content.indexOf(`\n\n${RESULTS}`)
  return start < 0 ? undefined : content.slice(start + 2)
}

/** A notice of background results whose turn is over, as `relevantHistory` leaves it. */
export function isPastNotice({ metadata, content }: ChatMessage): boolean {
  return metadata?.kind === 'system' && typeof content === 'string' && content.startsWith(RESULTS)
}

/** Those whose turn failed, before it told the user anything, in a way that has it tried again. */
function noticesToldAnew(messages: readonly ChatMessage[]): Set<ChatMessage | undefined> {
  const toldAnew = new Set<ChatMessage | undefined>()
  let untold: ChatMessage | undefined
  for (const message of messages) {
    if (message.role === 'user') untold = message
    else if (returnedTasks(message)) untold = undefined
    else if (mayPass(failureOf(message))) toldAnew.add(untold)
  }
  return toldAnew
}

function failureOf({ metadata }: ChatMessage): string | undefined {
  return metadata?.kind === 'error' ? metadata.category : undefined
}

/**
 * What a model is shown of a thread's earlier messages.
 *
 * Of the assistant's words only its replies are left, and the details that it wrote above a choice card: the model must
 * not take approval notes, errors or its remarks beside tool calls for things it has told the user. And the list is one
 * that providers accept, since a message they refuse would fail every later turn: none is blank, and each call is
 * directly followed by exactly one result.
 */
export function modelHistory(messages: readonly ChatMessage[]): ChatMessage[] {
  const shown: ChatMessage[] = []
  /** For each call that still waits, the place that is kept for its result. */
  const places = new Map<string | undefined, number>()

  for (const message of messages) {
    switch (message.role) {
      case 'user':
      case 'reasoning':
        if (!isBlank(message)) shown.push(message)
        break
      case 'assistant': {
        const calls = message.toolCalls ?? []
        const isReply = (message.metadata?.kind ?? 'reply') === 'reply'
        const toldDetails = calls.some((call) => call.function.name === 'present_choices')
        if ((isReply || toldDetails) && !isBlank(message)) shown.push(message)
        else if (calls.length > 0) shown.push({ ...message, content: undefined })
        for (const { id } of calls) places.set(id, shown.push(missingResult(id)) - 1)
        break
      }
      case 'tool': {
        const place = places.get(message.toolCallId)
        if (place !== undefined) shown[place] = message
        places.delete(message.toolCallId)
      }
    }
  }
  return shown
}

function isBlank({ content }: ChatMessage): boolean {
  const hasMedia = Array.isArray(content) && content.some((part) => part.type !== 'text')
  return !hasMedia && textOf(content, '').trim() === ''
}

/** Nobody knows whether the call ran, so the model is told to look before it tries again. */
const UNKNOWN_OUTCOME = JSON.stringify({ status: 'stopped', message: zhCN.threads.mayHaveRun })

function missingResult(toolCallId: string): ChatMessage {
  return { id: `result-${toolCallId}`, role: 'tool', toolCallId, content: UNKNOWN_OUTCOME }
}
