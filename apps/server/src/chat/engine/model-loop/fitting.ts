/** Our estimate of what a model takes can be far too high. Then it is the provider who says that something has to go. */
import { backgroundFailure } from '#core/log/index.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { excessOf } from './failure.ts'
import type { LoopOptions } from './types.ts'

/** Each one leaves out more than half of what was sent, mostly at the cost of a summary. */
const MAX_REFUSALS = 3

/** Asks with as much of `messages` as the provider takes. */
export async function askFitting<Answer>(
  { foldTurn, foldRefused }: Pick<LoopOptions, 'foldTurn' | 'foldRefused'>,
  messages: ChatMessage[],
  ask: (messages: ChatMessage[]) => Promise<Answer>,
): Promise<Answer> {
  let fitting = { messages: (await orUnfolded(foldTurn?.(messages))) ?? messages, accepted() {} }
  for (let refusals = 0; ; refusals++) {
    try {
      const answer = await ask(fitting.messages)
      fitting.accepted()
      return answer
    } catch (error) {
      const excess = refusals < MAX_REFUSALS && excessOf(error)
      const shorter = excess && (await orUnfolded(foldRefused?.(messages, excess)))
      if (!shorter) throw error
      fitting = shorter
    }
  }
}

async function orUnfolded<Folded>(folding: Promise<Folded> | undefined): Promise<Folded | undefined> {
  return folding?.catch((error: unknown) => {
    backgroundFailure('fold turn', error)
    return undefined
  })
}
