/**
 * A thread grows without limit; a model's window doesn't. When the history no longer fits, its older part is folded
 * into a summary: once before a turn, for good, and again within a long turn, for that turn only. The thread itself
 * keeps every message.
 */

import { backgroundFailure, log } from '#core/log/index.ts'
import { type Usage, usageRecorder } from '#core/usage/usage.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentScope } from '../agents/profile.ts'
import { excessOf } from '../engine/model-loop/failure.ts'
import type { Complete } from '../engine/model-loop/types.ts'
import { type ChatMessage, contextLimit, estimateTokens, FOLD_BUDGET, withRecord } from '../messages/types.ts'
import type { ResolvedModel } from '../models/profile.ts'
import type { ModelResolver } from '../models/registry.ts'
import { chooseCut, cutsBetweenSteps, cutsBetweenTurns, earliestCut } from './cuts.ts'
import { type FoldState, splitRecord, withFold } from './fold-state.ts'
import { providerHistoryTokens } from './measure.ts'
import { withoutPictures } from './pictures.ts'
import { newest, transcript } from './transcript.ts'

export type { FoldState }

export interface Summary {
  /** The last message that it covers. */
  throughMessageId: string
  content: string
  /** How many messages it covers beyond the summary before it. */
  folded: number
}

export interface FoldingCollaborators {
  threads: {
    latestSummary(threadId: string): Promise<Summary | undefined>
    saveSummary(threadId: string, summary: Summary): Promise<void>
  }
  models: Pick<ModelResolver, 'resolve'>
  complete: Complete
  usage: Pick<Usage, 'record'>
  memory: {
    formMemory(
      owner: string,
      memory: { content: string; kind: 'episode'; provenance: string },
      where: { scope: string; agentId: string },
    ): Promise<unknown>
  }
}

export interface FoldRequest {
  owner: string
  threadId: string
  runId: string
  agentId: string
  /** The agent's own choice for the "summary" role. */
  summaryProfile?: string
  chat: ResolvedModel
  /** What every call spends outside the history: prompt, turn context, state and tools. */
  fixedTokens: number
  /** What the provider really takes, once it has refused more. By our estimate, like all sizes here. */
  window?: number
}

interface PreparedHistory {
  messages: ChatMessage[]
  /** The summary that stands in front of them. */
  summary: string | null
}

interface TurnFold {
  messages: ChatMessage[]
  /** To be handed back with the turn's next call. */
  state: FoldState
}

export function unfolded(): FoldState {
  return { through: 0, summary: null, user: [] }
}

const WINDOW_SHARE = 0.9
const MAX_SUMMARY_LENGTH = 6000
const MIN_TRANSCRIPT_TOKENS = 500
const SUMMARY_TIMEOUT_MS = 120_000
const EPISODE_LENGTH = 300
/** Of a summary that its model finds too long. Each time half of the lines are left out. */
const MAX_REFUSALS = 3
const BRIEF_TOKENS = 8000

export class FoldingHistory {
  readonly #with: FoldingCollaborators

  constructor(collaborators: FoldingCollaborators) {
    this.#with = collaborators
  }

  /**
   * The history to begin a turn with. It is cut only where the user speaks, and never after their last words.
   * Fails only when the stored summary can't be read: without a new summary the older messages are left out all the
   * same and the record says so; then nothing is saved, and the next turn tries again.
   *
   * A `brief` turn can do with little of what came before: only the newest turns stand in front of its own messages, and
   * no summary is made.
   */
  async prepare(request: FoldRequest & { messages: ChatMessage[]; brief?: boolean }): Promise<PreparedHistory> {
    const { available } = budgetOf(request)
    const { previous, working } = await this.#sinceLastSummary(request.threadId, request.messages)
    if (request.brief) return newestTurns(working, previous)

    const size = (from: number, summary: string | null) =>
      providerHistoryTokens(withRecord(working.slice(from), summary))

    const before = size(0, previous)
    const cuts = before > available ? cutsBetweenTurns(working) : []
    let cut = chooseCut(working, cuts, available)
    if (cut === 0) return { messages: withRecord(working, previous), summary: previous }

    let summary = withLossNote(previous)
    try {
      summary = await this.summarize(request, previous, working.slice(0, cut))
      const lastCut = cuts.at(-1) ?? cut
      if (cut < lastCut && size(cut, summary) > available) {
        summary = await this.summarize(request, summary, working.slice(cut, lastCut))
        cut = lastCut
      }
      await this.#keep(request, summary, working.slice(0, cut))
      const after = size(cut, summary)
      logFold('conversation folded', request, { folded: cut, kept: working.length - cut, before, after })
    } catch (error) {
      backgroundFailure('fold conversation', error)
    }
    return { messages: withRecord(working.slice(cut), summary), summary }
  }

  /**
   * What to send for the turn's next model call, or `undefined` for `messages` as they are. Older pictures go first,
   * and only then is anything summarised. A failed summary is noted in the record and fails nothing.
   */
  async foldInTurn(request: FoldRequest, messages: ChatMessage[], state: FoldState): Promise<TurnFold | undefined> {
    const { available, wholeWindow } = budgetOf(request)
    const fits = (list: ChatMessage[]) => providerHistoryTokens(list) <= available
    const working = messages.slice(state.through)
    const current = withFold(working, state)
    const unchanged = state.through === 0 ? undefined : { messages: current, state }
    const before = providerHistoryTokens(current)
    if (before <= available) return unchanged

    const cuts = cutsBetweenSteps(working)
    const lastCut = cuts.at(-1) ?? 0
    // No fold would get this below the cap, and the model can take it as it is.
    if (lastCut > 0 && before <= wholeWindow && !fits(working.slice(lastCut))) return unchanged

    const thinned = working.map((message, index) => (index < lastCut ? withoutPictures(message) : message))
    const lighter = withFold(thinned, state)
    if (lastCut === 0 || fits(lighter)) return { messages: lighter, state }

    const cut = chooseCut(thinned, cuts, available)
    const folded = await this.#foldAway(request, thinned.slice(0, cut), state)
    const next = request.window ? withLatestWords(folded, thinned.slice(cut)) : folded
    const sent = withFold(thinned.slice(cut), next)
    const after = providerHistoryTokens(sent)
    logFold('conversation folded in turn', request, { folded: next.through, kept: working.length - cut, before, after })
    return { messages: sent, state: next }
  }

  /** One summary of `previous` and as many of the newest `messages` as its model can read. Fails on an empty answer. */
  async summarize(request: FoldRequest, previous: string | null, messages: ChatMessage[]): Promise<string> {
    const { owner, threadId, runId, agentId, summaryProfile } = request
    const { models, complete, usage } = this.#with
    const model = await models.resolve(owner, 'summary', summaryProfile)

    const { system } = zhCN.history
    const promptWith = (lines: string) => zhCN.history.prompt(previous ?? '', lines)
    const known = model.profile.id === request.chat.profile.id ? request.window : undefined
    const limit = Math.min(known ?? contextLimit(model.profile), FOLD_BUDGET)
    const window = Math.floor(limit * WINDOW_SHARE)
    const room = window - estimateTokens(system + promptWith('')) - MAX_SUMMARY_LENGTH
    const run = { owner, runId: `${runId}:summary`, agentId, threadId, profile: model.profile }

    const ask = async (lines: string, refusals = 0): Promise<string> => {
      try {
        return await complete(model, {
          system,
          prompt: promptWith(lines),
          timeoutMs: SUMMARY_TIMEOUT_MS,
          // A summary is cut to its length anyway.
          mayBeCut: true,
          onUsage: usageRecorder(usage, run, 'summary usage'),
        })
      } catch (error) {
        if (!excessOf(error) || refusals === MAX_REFUSALS) throw error
        return ask(newest(lines, estimateTokens(lines) / 2), refusals + 1)
      }
    }
    const answer = await ask(newest(transcript(messages), Math.max(room, MIN_TRANSCRIPT_TOKENS)))
    const summary = head(answer.trim(), MAX_SUMMARY_LENGTH)
    if (!summary) throw new Error('the summary model returned nothing')
    return summary
  }

  /** A summary whose last message is gone can't say where the rest begins, and is ignored. */
  async #sinceLastSummary(threadId: string, messages: ChatMessage[]) {
    const stored = await this.#with.threads.latestSummary(threadId)
    const through = stored ? messages.findIndex(({ id }) => id === stored.throughMessageId) : -1
    return { previous: stored && through >= 0 ? stored.content : null, working: messages.slice(through + 1) }
  }

  async #keep({ owner, threadId, agentId }: FoldRequest, summary: string, folded: ChatMessage[]): Promise<void> {
    const { threads, memory } = this.#with
    const throughMessageId = folded.at(-1)?.id ?? ''
    await threads.saveSummary(threadId, { throughMessageId, content: summary, folded: folded.length })
    await memory.formMemory(
      owner,
      { content: head(summary, EPISODE_LENGTH), kind: 'episode', provenance: zhCN.memory.episodeSource },
      { scope: agentScope(agentId), agentId },
    )
  }

  async #foldAway(request: FoldRequest, older: ChatMessage[], state: FoldState): Promise<FoldState> {
    // The turn's first message may carry the record of `prepare`, which is a summary and not the user's words.
    const { summary: previous, messages } = state.through === 0 ? splitRecord(older) : { ...state, messages: older }
    const summary = await this.summarize(request, previous, messages).catch((error) => {
      backgroundFailure('fold turn', error)
      return withLossNote(previous)
    })
    const user = [...state.user, ...messages.filter(({ role }) => role === 'user')]
    return { through: state.through + older.length, summary, user }
  }
}

function newestTurns(messages: ChatMessage[], previous: string | null): PreparedHistory {
  const cuts = [0, ...cutsBetweenTurns(messages)]
  const cut = earliestCut(messages.slice(0, cuts.at(-1)), cuts, BRIEF_TOKENS)
  const summary = cut > 0 ? withLossNote(previous) : previous
  return { messages: withRecord(messages.slice(cut), summary), summary }
}

/** The tokens left for the history: within the cap on any call, and within the model's window alone. */
function budgetOf({ chat, fixedTokens, window: limit = contextLimit(chat.profile) }: FoldRequest) {
  const window = Math.floor(limit * WINDOW_SHARE)
  return { available: Math.min(window, FOLD_BUDGET) - fixedTokens, wholeWindow: window - fixedTokens }
}

/** Where room is that short, only what the turn answers stays word for word. The summary has the rest. */
function withLatestWords(state: FoldState, kept: ChatMessage[]): FoldState {
  return { ...state, user: kept.some(({ role }) => role === 'user') ? [] : state.user.slice(-1) }
}

function withLossNote(summary: string | null): string {
  return summary ? `${summary}\n${zhCN.history.lost}` : zhCN.history.lost
}

function logFold(
  message: string,
  { threadId, runId, fixedTokens }: FoldRequest,
  { folded, kept, before, after }: { folded: number; kept: number; before: number; after: number },
): void {
  log('info', message, { threadId, runId, folded, kept, before: before + fixedTokens, after: after + fixedTokens })
}
