/** What a turn does about the thread's choice panel: it takes the user's click, or retires the panel unclicked. */
import { parseZovAction, type ZovAction, zovActionPrefix } from '@assistant/domain/zov'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ZovService } from '../../zov/service.ts'
import type { RunInput } from '../agent.ts'
import { lastUserMessage, type Turn, userJustSpoke, userTextOf } from './turn.ts'

export function isChoice(input: RunInput): boolean {
  return userTextOf(input).startsWith(zovActionPrefix)
}

/**
 * Records the click, and answers with a copy of the input in which a sentence stands for it. Fails, in words for the
 * user, when the choice can't be taken.
 */
export async function withChoiceInWords(
  choices: Pick<ZovService, 'select'> | undefined,
  owner: string,
  input: RunInput,
): Promise<RunInput> {
  const click = lastUserMessage(input)
  try {
    if (!choices) throw new Error(zhCN.tasks.choicesUnavailable)
    const { continuation: content } = await choices.select(owner, input.threadId, readChoice(userTextOf(input)))
    return {
      ...input,
      context: [...input.context, { description: zhCN.chat.choiceTitle, value: zhCN.chat.choiceNote }],
      messages: input.messages.map((message) => (message === click ? { ...click, content } : message)),
    }
  } catch (error) {
    // A turn that goes on after an approval or a restart comes by here again, maybe with a newer panel showing.
    if (wasAnswered(input)) return input
    throw error instanceof Error ? error : new Error(zhCN.tasks.choiceFailed)
  }
}

/** The user has written instead of clicking. A notice of the system, such as a result, leaves the panel standing. */
export async function retirePanel(
  choices: Pick<ZovService, 'headSnapshot' | 'expireIfUnchanged'> | undefined,
  turn: Turn,
  input: RunInput,
): Promise<void> {
  if (!choices || !userJustSpoke(input)) return
  try {
    const shown = await choices.headSnapshot(turn.owner, turn.threadId)
    if (shown && !turn.signal.aborted) await choices.expireIfUnchanged(turn, shown)
  } catch (cause) {
    throw new Error(zhCN.tasks.choicesUpdateFailed, { cause })
  }
}

function readChoice(text: string): ZovAction {
  try {
    const action = parseZovAction(text)
    if (action) return action
  } catch (error) {
    if (error instanceof z.ZodError) throw new Error(error.issues.map(({ message }) => message).join('；'))
  }
  throw new Error(zhCN.tasks.choiceUnreadable)
}

/** Whether a model has already begun to work on the last user message. */
function wasAnswered({ messages }: RunInput): boolean {
  const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
  return since.some(({ role, metadata }) => role === 'assistant' && metadata?.kind !== 'error')
}
