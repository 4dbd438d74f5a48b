/** Makes a thread's history fit into what the model's window has left beside the prompt and the tools. */

import { isRecord } from '#core/util/json.ts'
import { type FoldingHistory, type FoldRequest, unfolded } from '../../history/compress.ts'
import { providerHistoryTokens } from '../../history/measure.ts'
import { type ChatMessage, estimateTokens } from '../../messages/types.ts'
import { isQuiet } from '../model-history.ts'
import type { LoopOptions } from '../model-loop/index.ts'
import { jsonSchemaOf } from '../tool.ts'
import type { AgentModels } from './models.ts'
import { orElse } from './or-else.ts'
import type { Turn } from './turn.ts'

type Fitting = Pick<LoopOptions, 'foldTurn' | 'foldRefused'>

/** By profile, while the server runs: what a provider takes that has refused more. */
const knownWindows = new Map<string, number>()

/** The messages that the turn begins with, and how the loop folds them further. A fold that fails leaves them whole. */
export async function fitHistory(
  history: Pick<FoldingHistory, 'prepare' | 'foldInTurn'>,
  { owner, threadId, runId, agentId, profile }: Turn,
  messages: ChatMessage[],
  { chat, fixedTokens }: { chat: AgentModels['chat']; fixedTokens: number },
): Promise<{ messages: ChatMessage[] } & Fitting> {
  if (chat instanceof Error) return { messages }

  const summaryProfile = profile.modelRoleOverrides.summary
  const modelKey = JSON.stringify(chat.profile)
  const window = knownWindows.get(modelKey)
  let request: FoldRequest = { owner, threadId, runId, agentId, summaryProfile, chat, fixedTokens, window }
  const prepared = await orElse({ messages, summary: null }, 'conversation history', () =>
    history.prepare({ ...request, messages, brief: isQuiet(messages) }),
  )
  let state = unfolded()
  let sent: ChatMessage[] = []
  async function foldTurn(current: ChatMessage[]): Promise<ChatMessage[]> {
    sent = current
    const fold = await history.foldInTurn(request, current, state)
    state = fold?.state ?? state
    sent = fold?.messages ?? current
    return sent
  }
  return {
    messages: prepared.messages,
    foldTurn,
    async foldRefused(current) {
      const refused = providerHistoryTokens(sent)
      const half = Math.floor((fixedTokens + refused) / 2)
      request = { ...request, window: half }
      const shorter = await foldTurn(current)
      if (providerHistoryTokens(shorter) >= refused) return undefined
      return {
        messages: shorter,
        accepted() {
          knownWindows.set(modelKey, half)
        },
      }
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
