/** Has a model write down what matters of the messages that a thread's later turns no longer see. */
import { type Usage, usageRecorder } from '#core/usage/usage.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { excessOf } from '../engine/model-loop/failure.ts'
import type { Complete } from '../engine/model-loop/types.ts'
import { type ChatMessage, contextLimit, estimateTokens, FOLD_BUDGET } from '../messages/types.ts'
import type { ResolvedModel } from '../models/profile.ts'
import type { ModelResolver } from '../models/registry.ts'
import { budgetOf, type HistoryRoom, summaryReserve, WINDOW_SHARE } from './budget.ts'
import { newest, readingTranscript, transcript } from './transcript.ts'

export interface SummaryServices {
  models: Pick<ModelResolver, 'resolve'>
  complete: Complete
  usage: Pick<Usage, 'record'>
}

export interface SummaryRequest extends HistoryRoom {
  owner: string
  threadId: string
  runId: string
  agentId: string
  /** Whose history it is in place of a thread's. */
  taskId?: string
  /** The agent's own choice for the "summary" role. */
  summaryProfile?: string
  /** The turn that has read all this goes on, and works with it. */
  isWorking?: boolean
}

const MAX_LENGTH = 6000
/** What its model is asked for: less in a small window. */
const USUAL_LENGTH = 1500
const SHORTEST_LENGTH = 500
const MIN_TRANSCRIPT_TOKENS = 500
/** In characters. A local model reads no more within the time limit. */
const MAX_READING_LENGTH = 12_000
const TIMEOUT_MS = 120_000
/** How often a transcript that its model finds too long is halved. */
const MAX_REFUSALS = 3

/** One summary of `previous` and as many of the newest `messages` as its model can read. Fails on an empty answer. */
export async function summarize(
  { models, complete, usage }: SummaryServices,
  request: SummaryRequest,
  previous: string | null,
  messages: ChatMessage[],
): Promise<string> {
  const { owner, threadId, taskId, runId, agentId, summaryProfile } = request
  const model = await models.resolve(owner, 'summary', summaryProfile)
  const { available } = budgetOf(request)
  const asked = Math.min(USUAL_LENGTH, Math.max(SHORTEST_LENGTH, summaryReserve(available)))
  const system = zhCN.history.system(asked)
  const promptWith = (lines: string) => zhCN.history.prompt(previous ?? '', lines)
  const room = transcriptRoom(model, request, system + promptWith(''))

  const whose = taskId ? { taskId } : { threadId }
  const run = { owner, runId: `${runId}:summary`, agentId, ...whose, profile: model.profile }
  const ask = async (lines: string, refusals = 0): Promise<string> => {
    try {
      return await complete(model, {
        system,
        prompt: promptWith(lines),
        timeoutMs: TIMEOUT_MS,
        // A summary is cut to its length anyway.
        mayBeCut: true,
        onUsage: usageRecorder(usage, run, 'summary usage'),
      })
    } catch (error) {
      const excess = excessOf(error)
      if (!excess || excess === 'pictures' || refusals === MAX_REFUSALS) throw error
      return ask(newest(lines, estimateTokens(lines) / 2), refusals + 1)
    }
  }
  const lines = request.isWorking
    ? readingTranscript(messages, Math.min(MAX_READING_LENGTH, room / 2))
    : transcript(messages)
  const answer = await ask(newest(lines, room))
  // Weak models write on, and could fill a small window with it for good.
  const length = Math.min(MAX_LENGTH, Math.max(2 * asked, Math.floor(available / 2)))
  const summary = head(answer.trim(), length)
  if (!summary) throw new Error('the summary model returned nothing')
  return summary
}

/** The tokens that a transcript may take, beside what its model is told and what it writes. */
function transcriptRoom({ profile }: ResolvedModel, { chat, window: refused }: SummaryRequest, told: string): number {
  // The refusal was the chat's model's, and says nothing of another one.
  const known = profile.id === chat.profile.id ? refused : undefined
  const window = Math.floor(Math.min(known ?? contextLimit(profile), FOLD_BUDGET) * WINDOW_SHARE)
  return Math.max(MIN_TRANSCRIPT_TOKENS, window - estimateTokens(told) - MAX_LENGTH)
}
