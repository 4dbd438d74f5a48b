/** Where a history may be cut in two. A cut is the index of the first message that is kept. */

import type { ChatMessage } from '../messages/types.ts'
import { providerHistoryTokens } from './measure.ts'

const SUMMARY_RESERVE = 6000
/** Well below the whole, so that the next fold is a long way off. */
const TAIL_SHARE = 0.4

/** Where the user speaks. */
export function cutsBetweenTurns(messages: readonly ChatMessage[]): number[] {
  return messages.flatMap(({ role }, index) => (role === 'user' ? [index] : []))
}

/** Where no call is parted from its result, or from the reasoning that providers want back with it. */
export function cutsBetweenSteps(messages: readonly ChatMessage[]): number[] {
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

/** The earliest of `cuts` that leaves a tail within its share of `available` tokens. See `earliestCut`. */
export function chooseCut(messages: readonly ChatMessage[], cuts: readonly number[], available: number): number {
  const reserve = Math.min(SUMMARY_RESERVE, Math.floor(available / 4))
  return earliestCut(messages, cuts, Math.max(0, Math.floor((available - reserve) * TAIL_SHARE)))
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
