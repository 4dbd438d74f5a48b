import { backgroundFailure } from '#core/log/index.ts'
import { isAnswer } from '../../history/cuts.ts'
import { isFromUser } from '../../messages/types.ts'
import type { RunInput } from '../agent.ts'
import type { HandOffs } from './tools/agents.ts'
import type { ToolFamilies } from './tools/families.ts'
import { lastUserMessage, type Turn } from './turn.ts'

export interface MemoryExtractor {
  afterTurn(owner: string, exchange: Exchange): Promise<unknown>
}

/** What the user said in a finished turn, and what was answered. */
export interface Exchange extends Pick<Turn, 'agentId' | 'threadId' | 'runId' | 'userMessageId'> {
  agentName: string
  summaryProfile?: string
  /** A turn can end on another day than it began, after a restart even days later. */
  saidAt: Date
  user: string
  assistant: string
}

interface MemoryServices {
  memoryExtractor?: MemoryExtractor
  classmates(): Pick<HandOffs, 'isSent'>
  families: Pick<ToolFamilies, 'connections'>
}

/**
 * Hands a finished turn to memory extraction, if it answers the user's own words. A notice or a classmate's hand-off may
 * quote any web page, which must not be remembered as something the user said. Never fails.
 */
export async function formMemories(services: MemoryServices, turn: Turn, input: RunInput, answer: string) {
  const { memoryExtractor, classmates, families } = services
  const { owner, profile, agentId, threadId, runId, userMessageId, userText } = turn
  if (!memoryExtractor || !answersUser(input) || !userText.trim() || !answer.trim()) return
  // The request to forget something says it once more.
  if (turn.forgotten.size > 0) return
  const redact = (text: string) => families.connections.redact(owner, text)
  try {
    if (classmates().isSent(threadId)) return
    await memoryExtractor.afterTurn(owner, {
      agentId,
      agentName: profile.name,
      summaryProfile: profile.modelRoleOverrides.summary,
      threadId,
      runId,
      userMessageId,
      saidAt: new Date(lastUserMessage(input)?.metadata?.at ?? Date.now()),
      user: await redact(userText),
      assistant: await redact(answer),
    })
  } catch (error) {
    backgroundFailure('form memories', error)
  }
}

/** True also after a restart has cut the turn off among its tools. It learns nothing until it has come to its end. */
function answersUser({ messages }: RunInput): boolean {
  const last = messages.findLast((message) => message.role === 'user' || isAnswer(message))
  return last !== undefined && isFromUser(last)
}
