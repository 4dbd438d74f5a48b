/** Makes a thread's history fit into what the model's window has left beside the prompt and the tools. */

import { isRecord } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type FoldingHistory, type FoldRequest, unfolded } from '../../history/compress.ts'
import { providerHistoryTokens } from '../../history/measure.ts'
import { holdsPictures, withoutPictures } from '../../history/pictures.ts'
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
  /** How many messages may bring their pictures, once the provider has found all of them too large. */
  let pictures: number | undefined
  let sent: ChatMessage[] = []
  async function foldTurn(current: ChatMessage[]): Promise<ChatMessage[]> {
    sent = current
    const fold = await history.foldInTurn(request, current, state)
    state = fold?.state ?? state
    sent = fold?.messages ?? current
    if (pictures !== undefined) sent = withPicturesInLast(pictures, sent)
    return sent
  }
  return {
    messages: prepared.messages,
    foldTurn,
    async foldRefused(current, excess) {
      const refused = providerHistoryTokens(sent)
      const withPictures = sent.filter(holdsPictures).length
      if (excess === 'bytes' && withPictures > 0) pictures = Math.floor(withPictures / 2)
      // The next fold leaves well below half of that.
      else request = { ...request, window: fixedTokens + refused }
      const shorter = await foldTurn(current)
      if (providerHistoryTokens(shorter) >= refused) return undefined
      return {
        messages: shorter,
        accepted() {
          if (request.window) knownWindows.set(modelKey, request.window)
        },
      }
    },
  }
}

function withPicturesInLast(count: number, messages: ChatMessage[]): ChatMessage[] {
  const holders = messages.filter(holdsPictures)
  const thinned = new Set(holders.slice(0, Math.max(0, holders.length - count)))
  return messages.map((message) =>
    thinned.has(message) ? withoutPictures(message, zhCN.models.imageRefused) : message,
  )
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
