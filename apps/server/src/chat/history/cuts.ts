/** Where a history may be cut in two. A cut is the index of the first message that is kept. */

import type { ChatMessage } from '../messages/types.ts'
import { summaryReserve } from './budget.ts'
import { providerHistoryTokens } from './measure.ts'

/** How much of the room the kept messages may fill: not all, so that the next fold is a long way off. */
const TAIL_SHARE = 0.4

/** Where the user speaks. */
export function cutsBetweenTurns(messages: readonly ChatMessage[]): number[] {
  return messages.flatMap(({ role }, index) => (role === 'user' ? [index] : []))
}

/** The assistant's last words of a turn. */
export function isAnswer({ role, toolCalls = [], metadata }: ChatMessage): boolean {
  return role === 'assistant' && toolCalls.length === 0 && (metadata?.kind ?? 'reply') === 'reply'
}

/** Where no call is parted from its result, or from the reasoning that providers want back with it. */
function cutsBetweenSteps(messages: readonly ChatMessage[]): number[] {
  const cuts: number[] = []
  const unanswered = new Set<string | undefined>()
  for (const [index, { role, toolCalls = [], toolCallId }] of messages.entries()) {
    const continuesStep = role === 'tool' || (role !== 'user' && messages[index - 1]?.role === 'reasoning')
    if (index > 0 && unanswered.size === 0 && !continuesStep) cuts.push(index)
    for (const call of toolCalls) unanswered.add(call.id)
    if (role === 'tool') unanswered.delete(toolCallId)
  }
  return cuts
}

/**
 * Where a running turn may be folded. The newest step isn't, while the model has yet to read its results. Nor are the
 * user's words alone, since they stay as they are.
 */
export function cutsBeforeNewestStep(messages: readonly ChatMessage[]): number[] {
  const opening = messages.findIndex(({ role }) => role !== 'user')
  const latest = messages.findLastIndex(({ role }) => role === 'assistant')
  const newestStep = messages[latest]?.toolCalls?.length ? latest : messages.length
  return cutsBetweenSteps(messages).filter((cut) => opening >= 0 && cut > opening && cut <= newestStep)
}

/** The earliest of `cuts` that leaves a tail within its share of `available` tokens. See `earliestCut`. */
export function chooseCut(messages: readonly ChatMessage[], cuts: readonly number[], available: number): number {
  return earliestCut(messages, cuts, Math.max(0, Math.floor((available - summaryReserve(available)) * TAIL_SHARE)))
}

/**
 * The same between turns. When only the last would be left, the answer before it stays too if it can: the user's words
 * may well refer to it, however long its turn was.
 */
export function chooseTurnCut(messages: readonly ChatMessage[], turns: readonly number[], available: number): number {
  const cut = chooseCut(messages, turns, available)
  if (cut !== turns.at(-1)) return cut
  const answer = messages.findLastIndex((message, index) => index < cut && isAnswer(message))
  const room = available - summaryReserve(available)
  return answer > 0 && providerHistoryTokens(messages.slice(answer)) <= room ? answer : cut
}

/**
 * The earliest of `cuts` that leaves a tail of at most `tokens`: the last when none does, and 0 when there are none.
 * Every tail has to be encoded anew to be measured, hence the bisection.
 */
export function earliestCut(messages: readonly ChatMessage[], cuts: readonly number[], tokens: number): number {
  let low = 0
  let high = cuts.length - 1
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    if (providerHistoryTokens(messages.slice(cuts[middle])) <= tokens) high = middle
    else low = middle + 1
  }
  return cuts[low] ?? 0
}
