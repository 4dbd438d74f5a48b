/** Makes a thread's history fit into what the model's window has left beside the prompt and the tools. */

import { isRecord } from '#core/util/json.ts'
import { type FoldingHistory, type FoldRequest, unfolded } from '../../history/compress.ts'
import { providerHistoryTokens } from '../../history/measure.ts'
import { holdsPictures } from '../../history/pictures.ts'
import { type ChatMessage, estimateTokens } from '../../messages/types.ts'
import { isQuiet } from '../model-history.ts'
import type { LoopOptions } from '../model-loop/index.ts'
import { jsonSchemaOf } from '../tool.ts'
import { noneRefused, type RefusedPictures, TurnPictures } from './fit-pictures.ts'
import type { AgentModels } from './models.ts'
import { orElse } from './or-else.ts'
import type { Turn } from './turn.ts'

type Fitting = Pick<LoopOptions, 'foldTurn' | 'foldRefused'>

interface Whose
  extends Pick<Turn, 'owner' | 'threadId' | 'runId' | 'agentId' | 'profile' | 'userMessageId'>,
    Pick<FoldRequest, 'taskId'> {}

interface Refusals {
  /** What the provider takes that has refused more. */
  window?: number
  pictures: RefusedPictures
}

/** By profile, while the server runs. */
const knownRefusals = new Map<string, Refusals>()

/** The messages that the turn begins with, and how the loop folds them further. A fold that fails leaves them whole. */
export async function fitHistory(
  history: Pick<FoldingHistory, 'prepare' | 'foldInTurn'>,
  { owner, threadId, taskId, runId, agentId, profile, userMessageId }: Whose,
  messages: ChatMessage[],
  { chat, fixedTokens }: { chat: AgentModels['chat']; fixedTokens: number },
): Promise<{ messages: ChatMessage[] } & Fitting> {
  if (chat instanceof Error) return { messages }

  const summaryProfile = profile.modelRoleOverrides.summary
  const known = refusalsOf(chat)
  const { window } = known
  const who = { owner, threadId, taskId, runId, agentId, userMessageId, summaryProfile }
  let request: FoldRequest = { ...who, chat, fixedTokens, window }
  const prepared = await orElse({ messages, summary: null }, 'conversation history', () =>
    history.prepare({ ...request, messages, brief: isQuiet(messages) }),
  )
  let state = unfolded()
  const pictures = new TurnPictures(known.pictures, userMessageId)
  let sent: ChatMessage[] = []
  async function foldTurn(current: ChatMessage[]): Promise<ChatMessage[]> {
    const choose = pictures.choose(current)
    sent = current.map(choose)
    const fold = await history.foldInTurn(request, sent, { ...state, user: state.user.map(choose) })
    state = fold?.state ?? state
    sent = fold?.messages ?? sent
    return sent
  }
  return {
    messages: prepared.messages,
    foldTurn,
    async foldRefused(current, excess) {
      const refused = providerHistoryTokens(sent)
      const heldPictures = sent.some(holdsPictures)
      if (excess === 'pictures' && !heldPictures) return undefined
      if (excess === 'pictures') pictures.refuseAll(current)
      else if (excess === 'bytes' && heldPictures) pictures.refuseSize(sent)
      // The next fold leaves well below half of that.
      else request = { ...request, window: fixedTokens + refused, isRefused: true }
      const shorter = await foldTurn(current)
      if (providerHistoryTokens(shorter) >= refused) return undefined
      return {
        messages: shorter,
        accepted() {
          known.window = request.window ?? known.window
          pictures.accepted()
        },
      }
    },
  }
}

function refusalsOf({ profile }: { profile: object }): Refusals {
  const key = JSON.stringify(profile)
  const known = knownRefusals.get(key) ?? { pictures: noneRefused() }
  knownRefusals.set(key, known)
  return known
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
