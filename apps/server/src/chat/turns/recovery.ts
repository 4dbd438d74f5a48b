/**
 * What a start does about the turns that the last process left unfinished. Every step can be repeated, and a turn
 * that is to be resumed says so on its record, so a kill at any point, or a start that resumes nothing, loses none.
 */
import { EventType } from '@ag-ui/core'
import { backgroundFailure, log } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { REPLIED } from '../engine/agent.ts'
import { withNewestPictures } from '../history/pictures.ts'
import { type ChatMessage, isFromUser } from '../messages/types.ts'
import type { Draft } from '../threads/drafts.ts'
import type { Threads } from '../threads/store.ts'
import type { ResumableTurn, TurnRecord } from '../threads/types.ts'
import { closeRun, type Ending, errorMessage, type Failure } from './closing.ts'
import { giveUpContinuation, setContinuationStatus } from './continued-approvals.ts'
import { delivered, isResultTurn } from './result-turn.ts'
import type { TurnServices } from './running-turn.ts'
import { newTurn } from './turn-records.ts'
import {
  endedNormally,
  haltedByUser,
  isLastTry,
  isToBeResumed,
  resumesCutOff,
  wasCutOff,
  wasStopped,
} from './turn-state.ts'

const INTERRUPTED: Failure = { message: zhCN.threads.interrupted, code: 'INTERRUPTED', category: 'unknown' }
const FAILED: Failure = { message: zhCN.threads.runFailed, code: 'RUN_FAILED', category: 'unknown' }

type Services = TurnServices & { threads: Pick<Threads, 'getThread'> }

/** Closes the open turns, stores their drafts, and answers by thread what is to be resumed. No turn may be running. */
export async function recoverTurns(services: Services): Promise<Map<string, ResumableTurn>> {
  const { threads, records } = services
  const drafts = await threads.runs.drafts()
  for (const draft of drafts) {
    if (!(await records.get(draft.owner, draft.runId))) await records.put(draft.owner, recordFrom(draft))
  }
  const replied = new Set(drafts.filter(holdsReply).map(({ runId }) => runId))
  for (const { owner, value: turn } of await records.open()) {
    // A result turn is resumed all the same: what it has sent is announced only then.
    await (replied.has(turn.id) && !isResultTurn(turn) ? endRecord : closeRecord)(services, owner, turn)
  }
  for (const draft of drafts) {
    // One that can't be stored stays for the next start, and doesn't keep this one from happening.
    await storeDraft(services, draft).catch((error) => backgroundFailure('thread recovery', error))
  }
  return resumableTurns(services)
}

/** For a turn that went on although its record couldn't be written. */
function recordFrom(draft: Draft): TurnRecord {
  const { threadId, runId, agentId, createdAt } = draft
  const forwardedProps = inputOf(draft)?.forwardedProps ?? {}
  return { ...newTurn(agentId, { threadId, runId, forwardedProps }), startedAt: createdAt }
}

function holdsReply({ events }: Draft): boolean {
  return events.some((event) => event.type === EventType.CUSTOM && event.name === REPLIED)
}

/** The turn had said all, and only its end wasn't written. Resumed, it would reply a second time. */
async function endRecord(services: Services, owner: string, turn: TurnRecord): Promise<void> {
  const { records } = services
  await setContinuationStatus(services, owner, turn, 'succeeded')
  if (await isLatest(services, owner, turn)) await records.setOwed(owner, turn.threadId, false)
  await records.change(owner, turn.id, { outcome: 'normal', endedAt: new Date().toISOString() })
}

async function closeRecord(services: Services, owner: string, turn: TurnRecord): Promise<void> {
  const { records } = services
  const endedAt = new Date().toISOString()
  const isHalted = haltedByUser(turn)
  const isGivenUp = !isHalted && isLastTry(turn)
  await setContinuationStatus(services, owner, turn, isHalted ? 'cancelled' : isGivenUp ? 'failed' : 'running')
  // An owed turn would go on with what the user has stopped, or with what was just given up.
  if ((isHalted || isGivenUp) && (await isLatest(services, owner, turn))) {
    await records.setOwed(owner, turn.threadId, false)
  }
  if (isHalted) return records.change(owner, turn.id, { outcome: 'stopped', endedAt })
  if (isGivenUp) log('warn', 'interrupted turn is not resumed again', { threadId: turn.threadId, runId: turn.id })
  await records.change(owner, turn.id, { outcome: 'error', endedAt, status: isGivenUp ? 'closed' : 'awaiting_resume' })
}

async function storeDraft(services: Services, draft: Draft): Promise<void> {
  const { threads, records } = services
  const { owner } = draft
  const turn = (await records.get(owner, draft.runId)) ?? recordFrom(draft)
  const head = await threads.runs.head(draft.threadId)
  const overtaken = !(await isLatest(services, owner, turn))

  const ending = endingOf(turn)
  const closed = closeRun({ ...draft, messages: thinned(draft, head.messages) }, ending)
  const { messages, sent, meta } = delivered(turn, closed.messages, head.messages)
  if (sent.length > 0) await records.change(owner, turn.id, { sent })
  // Where nothing will follow, the conversation has to say that the turn failed. Results are then told without a turn.
  const report = typeof ending === 'object' && !overtaken && !isToBeResumed(turn) && !isResultTurn(turn)
  await threads.runs.persist(
    {
      ...draft,
      events: [...draft.events, ...closed.closing, closed.last],
      messages: report ? [...messages, errorMessage(ending)] : messages,
    },
    { meta, overtaken },
  )
}

/** Older screenshots go. A picture that the user sent can't be taken again: it comes back as it was stored or sent. */
function thinned(draft: Draft, stored: readonly ChatMessage[]): ChatMessage[] {
  const originals = [...stored, ...(inputOf(draft)?.messages ?? [])].filter(isFromUser)
  const fromUser = new Map(originals.map((message) => [message.id, message]))
  return withNewestPictures(draft.messages).map((message) => fromUser.get(message.id) ?? message)
}

function inputOf({ events }: Draft) {
  return events.find((event) => event.type === EventType.RUN_STARTED)?.input
}

/** A turn that wasn't cut off had ended by itself, and only the storing of its run was left. */
function endingOf(turn: TurnRecord): Ending {
  if (wasCutOff(turn)) return INTERRUPTED
  if (wasStopped(turn)) return 'stopped'
  return endedNormally(turn) ? 'finished' : FAILED
}

async function resumableTurns(services: Services): Promise<Map<string, ResumableTurn>> {
  const { threads, records } = services
  const resumable = new Map<string, ResumableTurn>()
  const waiting = Map.groupBy(await records.awaitingResume(), ({ value }) => value.threadId)
  for (const [threadId, turns] of waiting) {
    const last = turns.at(-1)
    if (!last) continue
    const { owner, value: turn } = last
    const thread = threads.getThread(owner, threadId)
    const resumes = thread && !thread.archived && !(await records.isPast(owner, turn))
    if (resumes) {
      // A resumed turn that was cut off too hasn't announced what the one before it had sent.
      const before = resumesCutOff(turn) ? turns.at(-2)?.value.sent : undefined
      const sent = [...new Map([...(before ?? []), ...(turn.sent ?? [])].map((one) => [one.messageId, one])).values()]
      if (before) await records.change(owner, turn.id, { sent })
      resumable.set(threadId, resumableTurn(owner, { ...turn, sent }))
    }
    const goesOnWith = (resumes && turn.approvalIds) || []
    for (const { value } of resumes ? turns.slice(0, -1) : turns) {
      const approvalIds = value.approvalIds?.filter((id) => !goesOnWith.includes(id))
      await giveUpContinuation(services, owner, { ...value, approvalIds })
      await records.change(owner, value.id, { status: 'closed' })
    }
  }
  return resumable
}

function resumableTurn(owner: string, turn: TurnRecord): ResumableTurn {
  const { threadId, agentId, trigger, taskIds, title = '', sent = [], approvalIds } = turn
  return {
    owner,
    threadId,
    agentId,
    ...(sent.length > 0 && { sent }),
    ...((trigger === 'result' || taskIds) && { quiet: true }),
    ...(taskIds && { taskIds, title }),
    ...(approvalIds && { approvalIds }),
  }
}

async function isLatest({ records }: Services, owner: string, turn: TurnRecord): Promise<boolean> {
  return (await records.latest(owner, turn.threadId))?.id === turn.id
}
