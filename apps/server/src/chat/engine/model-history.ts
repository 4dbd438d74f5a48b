import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isAnswer } from '../history/cuts.ts'
import { olderResult, pastResult, remembered } from '../history/older-results.ts'
import { textOf, withText } from '../messages/content.ts'
import { type ChatMessage, isFromUser, messageKind } from '../messages/types.ts'

/** Longer than a provider's cache lasts, and than an approval stays open. */
const PAUSE_MS = 30 * 60_000

/**
 * A thread's messages without what is over and would only cost or mislead a model. None is left out, since summaries and
 * Codex remember how far they have read by a message's id. Each looks alike in all later turns, as far as it can, so that
 * a provider's cache knows it.
 *
 * - What the user said bears its date, and so does what a reminder said by itself: a thread lasts for months, and its
 *   "tomorrow" is long past.
 * - Of what tools had read before a pause, only the beginning stays; of pages, what still holds.
 * - Notices of background results lose their instruction once their turn is over.
 */
export function relevantHistory(messages: readonly ChatMessage[]): ChatMessage[] {
  const latest = messages.findLastIndex(({ role }) => role === 'user')
  const pause = latestPause(messages, latest)
  // Asked once: for each message of a long thread it would take seconds.
  const zone = localTimeZone()
  return messages.flatMap((message, index) => {
    if (message.metadata?.source === 'task') return [timeOfReminder(message, zone), message]
    if (index < latest && isNotice(message)) return pastNotice(message, zone)
    const shorten = index < pause ? olderResult : pastResult
    return message.role === 'tool' && index < latest ? shorten(message) : dated(message, zone)
  })
}

const dated = remembered((message, zone: string) => {
  const time = timeOf(message, zone)
  if (!isFromUser(message) || !time || isBlank(message)) return message
  return { ...message, content: withText(message.content, time, 'before') }
})

/**
 * Its first line stays where `isPastNotice` looks for it. A check-in may never have been sent, and the user's next
 * "yes" would pass for an answer to it; of one that was, the history has what the agent said.
 */
const pastNotice = remembered((message, zone: string) => {
  const isCheckIn = textOf(message.content, '').startsWith(zhCN.proactive.wakeCheckIn)
  const results = isCheckIn ? '' : (resultsIn(message)?.slice(RESULTS.length) ?? '')
  const time = timeOf(message, zone)
  return { ...message, content: RESULTS + (time ? `${time}\n` : '') + results }
})

/** Looks like a past notice of results. Within the agent's own words, models would soon begin each answer with a date. */
const timeOfReminder = remembered((message, zone: string) => {
  const content = RESULTS + (timeOf(message, zone) ?? '')
  return messageKind({ id: `${message.id}-time`, role: 'user', content }, 'system')
})

function timeOf({ metadata }: ChatMessage, zone: string): string | undefined {
  const time = new Date(metadata?.at ?? '')
  return Number.isNaN(time.getTime()) ? undefined : zhCN.history.saidAt(time, zone)
}

/**
 * The latest message that came long after an answer, or brings results now. After a stop or a failure there is no
 * answer yet: "go on" needs all that was read before, however late it comes.
 */
function latestPause(messages: readonly ChatMessage[], latest: number): number {
  let pause = 0
  let isAnswered = false
  let isTelling = false
  let lastSaid: ChatMessage | undefined
  for (const [index, message] of messages.entries()) {
    const { role, metadata } = message
    if (role === 'user') {
      isAnswered &&= !metadata?.stopped
      if (isAnswered && isLongAfter(message, lastSaid)) pause = index
      isTelling = isNotice(message)
      isAnswered &&= isTelling
    } else if (role === 'assistant' && metadata?.source !== 'task') {
      lastSaid = message
      if (!isTelling) isAnswered = isAnswer(message)
    }
  }
  return isTelling ? latest : pause
}

/** The newest message may have no time yet. */
function isLongAfter({ metadata }: ChatMessage, earlier: ChatMessage | undefined): boolean {
  const time = metadata?.at === undefined ? Date.now() : Date.parse(metadata.at)
  return time - Date.parse(earlier?.metadata?.at ?? '') > PAUSE_MS
}

/** Whether the latest turn follows up on results that nobody is waiting for. */
export function isQuiet(messages: readonly ChatMessage[]): boolean {
  const latest = messages.findLast(({ role }) => role === 'user')
  return latest !== undefined && resultsIn(latest) !== undefined && textOf(latest.content, '').startsWith(QUIET)
}

const QUIET = zhCN.proactive.wakeQuiet
const RESULTS = `${zhCN.proactive.wakeTitle}：\n`

function isNotice(message: ChatMessage): boolean {
  return resultsIn(message) !== undefined
}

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
