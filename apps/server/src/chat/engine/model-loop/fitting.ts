/** Our estimate of what a model takes can be far too high. Then it is the provider who says that something has to go. */
import { backgroundFailure } from '#core/log/index.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { excessOf, tooLong } from './failure.ts'
import type { LoopOptions } from './types.ts'

/** Each one leaves out more than half of what was sent: enough where a profile says 128,000 and the model takes 16,000. */
const MAX_REFUSALS = 4

/** Asks with as much of `messages` as the provider takes. When even the least is too long, the error says what helps. */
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
      const excess = excessOf(error)
      const folds = excess && refusals < MAX_REFUSALS
      const shorter = folds && (await orUnfolded(foldRefused?.(messages, excess)))
      if (!shorter) throw excess === 'tokens' ? tooLong() : error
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
