/**
 * A thread grows without limit; a model's window doesn't. When the history no longer fits, its older part is folded
 * into a summary: once before a turn, for good, and again within a long turn, for that turn only. The thread itself
 * keeps every message.
 */

import { backgroundFailure, log } from '#core/log/index.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentScope } from '../agents/profile.ts'
import { isPastNotice } from '../engine/model-history.ts'
import { type ChatMessage, withRecord } from '../messages/types.ts'
import { budgetOf, summaryReserve } from './budget.ts'
import { chooseCut, chooseTurnCut, cutsBeforeNewestStep, cutsBetweenTurns, earliestCut, isAnswer } from './cuts.ts'
import { type FoldState, splitRecord, withFold } from './fold-state.ts'
import { providerHistoryTokens } from './measure.ts'
import { withoutPictures } from './pictures.ts'
import { shortened } from './shorten.ts'
import { type SummaryRequest, type SummaryServices, summarize } from './summarize.ts'

export interface Summary {
  /** The last message that it covers. */
  throughMessageId: string
  content: string
  /** How many messages it covers beyond the summary before it. */
  folded: number
}

export interface FoldingCollaborators extends SummaryServices {
  threads: {
    latestSummary(threadId: string): Promise<Summary | undefined>
    saveSummary(threadId: string, summary: Summary): Promise<void>
  }
  memory: {
    formMemory(
      owner: string,
      memory: { content: string; kind: 'episode'; provenance: string },
      where: { scope: string; agentId: string },
    ): Promise<unknown>
  }
}

export interface FoldRequest extends SummaryRequest {
  /** The id of the words that the turn answers. An answer may follow them already, as after an approval. */
  userMessageId: string
  /** The provider has refused this very turn. */
  isRefused?: boolean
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

const EPISODE_LENGTH = 300
const BRIEF_TOKENS = 8000

export class FoldingHistory {
  readonly #with: FoldingCollaborators

  constructor(collaborators: FoldingCollaborators) {
    this.#with = collaborators
  }

  /**
   * The history to begin a turn with. It is cut only where the user speaks, or before the last answer, and never after
   * the user's last words. Fails only when the stored summary can't be read: without a new summary the older messages
   * are left out all the same and the record says so; then nothing is saved, and the next turn tries again. Of a turn that
   * has failed, the user's words stay if they can: "try again" says nothing without them.
   *
   * A `brief` turn can do with little of what came before: only the newest turns stand in front of its own messages, and
   * no summary is made.
   */
  async prepare(request: FoldRequest & { messages: ChatMessage[]; brief?: boolean }): Promise<PreparedHistory> {
    const { available } = budgetOf(request)
    const { previous, working } = await this.#sinceLastSummary(request.threadId, request.messages)
    if (request.brief) return newestTurns(working, previous, Math.min(BRIEF_TOKENS, available / 2))

    const size = (from: number, summary: string | null) =>
      providerHistoryTokens(withRecord(working.slice(from), summary))

    const before = size(0, previous)
    const cuts = before > available ? cutsBetweenTurns(working) : []
    let cut = chooseTurnCut(working, cuts, available)
    if (cut === 0) return { messages: withRecord(working, previous), summary: previous }

    let summary = withLossNote(previous)
    try {
      summary = await summarize(this.#with, request, previous, working.slice(0, cut))
      const lastCut = cuts.at(-1) ?? cut
      if (cut < lastCut && size(cut, summary) > available) {
        summary = await summarize(this.#with, request, summary, working.slice(cut, lastCut))
        cut = lastCut
      }
      await this.#keep(request, summary, working.slice(0, cut))
      const after = size(cut, summary)
      logFold('conversation folded', request, { folded: cut, kept: working.length - cut, before, after })
    } catch (error) {
      backgroundFailure('fold conversation', error)
    }
    const kept = working.slice(cut)
    const withRequests = withRecord([...unanswered(working.slice(0, cut), kept, request), ...kept], summary)
    const fits = providerHistoryTokens(withRequests) <= available
    return { messages: fits ? withRequests : withRecord(kept, summary), summary }
  }

  /**
   * What to send for the turn's next model call, or `undefined` for `messages` as they are. Older pictures go first,
   * and only then is anything summarised. A failed summary is noted in the record and fails nothing.
   *
   * The newest step and the words that the user has no answer to stay, however long they are: at worst they are cut. That
   * is done for this call alone, so that the next one begins from the whole text again.
   */
  async foldInTurn(request: FoldRequest, messages: ChatMessage[], state: FoldState): Promise<TurnFold | undefined> {
    const { available, wholeWindow } = budgetOf(request)
    const fits = (list: ChatMessage[]) => providerHistoryTokens(list) <= available
    const working = messages.slice(state.through)
    const current = withFold(working, state)
    const unchanged = state.through === 0 ? undefined : { messages: current, state }
    const send = (kept: ChatMessage[], fold: FoldState) => ({
      messages: withinWindow(request, kept, fold),
      state: fold,
    })
    const before = providerHistoryTokens(current)
    if (before <= available) return unchanged

    const cuts = cutsBeforeNewestStep(working)
    const lastCut = cuts.at(-1) ?? 0
    // No fold would get this below the cap, and the model can take it as it is.
    if (lastCut > 0 && before <= wholeWindow && !fits(working.slice(lastCut))) return unchanged

    const thinned = working.map((message, index) => (index < lastCut ? withoutPictures(message) : message))
    const lighter = withFold(thinned, state)
    if (lastCut === 0 || fits(lighter)) return send(thinned, state)

    const cut = chooseCut(thinned, cuts, available)
    const [older, kept] = [thinned.slice(0, cut), thinned.slice(cut)]
    // The newest step has to be cut anyway, and a summary would be no shorter than what it stands for.
    if (!fits(kept) && providerHistoryTokens(older) <= summaryReserve(available)) return send(thinned, state)

    const next = await this.#foldAway(request, older, kept, state)
    const sent = send(kept, next)
    const after = providerHistoryTokens(sent.messages)
    logFold('conversation folded in turn', request, { folded: next.through, kept: kept.length, before, after })
    return sent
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

  async #foldAway(
    request: FoldRequest,
    older: ChatMessage[],
    kept: ChatMessage[],
    state: FoldState,
  ): Promise<FoldState> {
    // The turn's first message may carry the record of `prepare`, which is a summary and not the user's words.
    const { summary: previous, messages } = state.through === 0 ? splitRecord(older) : { ...state, messages: older }
    const summary = await summarize(this.#with, { ...request, isWorking: true }, previous, messages).catch((error) => {
      backgroundFailure('fold turn', error)
      return withLossNote(previous)
    })
    const user = unanswered([...state.user, ...messages], kept, request)
    return { through: state.through + older.length, summary, user }
  }
}

/** Those of the user's folded words that the turn has to answer. What a task has reported meanwhile answers none. */
function unanswered(folded: ChatMessage[], kept: ChatMessage[], { userMessageId }: FoldRequest): ChatMessage[] {
  const all = [...folded, ...kept]
  const asked = all.findIndex(({ id }) => id === userMessageId)
  const before = asked < 0 ? all : all.slice(0, asked)
  const lastAnswer = before.findLastIndex((message) => isAnswer(message) && message.metadata?.source !== 'task')
  return folded.slice(lastAnswer + 1).filter((message) => message.role === 'user' && !isPastNotice(message))
}

function newestTurns(messages: ChatMessage[], previous: string | null, tokens: number): PreparedHistory {
  const cuts = [0, ...cutsBetweenTurns(messages)]
  const cut = earliestCut(messages.slice(0, cuts.at(-1)), cuts, tokens)
  const summary = cut > 0 ? withNote(previous, zhCN.history.leftOut) : previous
  return { messages: withRecord(messages.slice(cut), summary), summary }
}

/** `withFold`, with its longest texts cut when it would be too long for the model. */
function withinWindow(request: FoldRequest, kept: ChatMessage[], state: FoldState): ChatMessage[] {
  const { wholeWindow } = budgetOf(request)
  const whole = withFold(kept, state)
  if (providerHistoryTokens(whole) <= wholeWindow) return whole

  // Our estimate has been wrong before: steps of a tenth would take too many refusals.
  const room = request.window ? wholeWindow / 2 : wholeWindow
  const folded = state.user.length
  const compose = (messages: ChatMessage[]) =>
    withFold(messages.slice(folded), { ...state, user: messages.slice(0, folded) })
  const fits = (messages: ChatMessage[]) => providerHistoryTokens(compose(messages)) <= room
  return compose(shortened([...state.user, ...kept], request, fits))
}

function withLossNote(summary: string | null): string {
  return withNote(summary, zhCN.history.lost)
}

function withNote(summary: string | null, note: string): string {
  return summary ? `${summary}\n${note}` : note
}

function logFold(
  message: string,
  { threadId, runId, fixedTokens }: FoldRequest,
  { folded, kept, before, after }: { folded: number; kept: number; before: number; after: number },
): void {
  log('info', message, { threadId, runId, folded, kept, before: before + fixedTokens, after: after + fixedTokens })
}
