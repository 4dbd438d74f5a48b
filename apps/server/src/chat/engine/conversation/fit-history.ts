/** Makes a thread's history fit into what the model's window has left beside the prompt and the tools. */

import { isRecord } from '#core/util/json.ts'
import { type FoldingHistory, unfolded } from '../../history/compress.ts'
import { type ChatMessage, estimateTokens } from '../../messages/types.ts'
import type { LoopOptions } from '../model-loop/index.ts'
import { jsonSchemaOf } from '../tool.ts'
import type { AgentModels } from './models.ts'
import { orElse } from './or-else.ts'
import type { Turn } from './turn.ts'

/** The messages that the turn begins with, and how the loop folds them further. A fold that fails leaves them whole. */
export async function fitHistory(
  history: Pick<FoldingHistory, 'prepare' | 'foldInTurn'>,
  { owner, threadId, runId, agentId, profile }: Turn,
  messages: ChatMessage[],
  { chat, fixedTokens }: { chat: AgentModels['chat']; fixedTokens: number },
): Promise<{ messages: ChatMessage[] } & Pick<LoopOptions, 'foldTurn'>> {
  if (chat instanceof Error) return { messages }

  const summaryProfile = profile.modelRoleOverrides.summary
  const request = { owner, threadId, runId, agentId, summaryProfile, chat, fixedTokens }
  const prepared = await orElse({ messages, summary: null }, 'conversation history', () =>
    history.prepare({ ...request, messages }),
  )
  let state = unfolded()
  return {
    messages: prepared.messages,
    async foldTurn(current) {
      const fold = await history.foldInTurn(request, current, state)
      state = fold?.state ?? state
      return fold?.messages
    },
  }
}

interface OfferedTool {
  name: string
  description: string
  parameters?: unknown
}

/** What a provider adds around each tool. */
const TOOL_FRAME_TOKENS = 10

/** What every call of a turn spends outside the history. */
export function fixedTokens(text: string, tools: readonly OfferedTool[]): number {
  const toolTokens = ({ name, description, parameters }: OfferedTool) =>
    estimateTokens(name + description) + schemaTokens(parameters) + TOOL_FRAME_TOKENS
  return tools.reduce((sum, tool) => sum + toolTokens(tool), estimateTokens(text))
}

/** Tools are built for each turn, but their schemas are the same objects in all. */
const measured = new WeakMap<object, number>()

function schemaTokens(parameters: unknown): number {
  if (!isRecord(parameters)) return 0
  const tokens = measured.get(parameters) ?? estimateTokens(JSON.stringify(jsonSchemaOf({ parameters })))
  measured.set(parameters, tokens)
  return tokens
}
