/** Where a hand-off stands while no turn runs in its thread. Judged by what is stored, so a restart changes nothing. */

import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ActionRecord, actionSettled } from '../../actions/types.ts'
import type { ChatMessage, MessageMetadata } from '../../messages/types.ts'
import type { TurnRecord } from '../../threads/types.ts'
import { endedNormally, isToBeResumed, wasStopped } from '../../turns/turn-state.ts'
import type { ConnectionWait } from './types.ts'

export interface HiddenThread {
  /** Those of the hand-off in question. */
  messages: readonly ChatMessage[]
  actions: readonly ActionRecord[]
  connections: readonly ConnectionWait[]
  latest: TurnRecord | undefined
  /** The latest turn ended on a tool result that no reply followed. */
  owed: boolean
  awaitsResume: boolean
}

/** What the sender is told. */
export interface Result {
  status: 'done' | 'error'
  text: string
}

export type Ending = Result | { status: 'stopped' }

type Standing =
  | Ending
  /** An action awaits the user's review, or is being carried out; or the user has a service to connect. */
  | { status: 'deciding' }
  /** Chat resume, chat approvals or connection resumes are about to run another turn. */
  | { status: 'turn_due' }

export function standingOf(thread: HiddenThread): Standing {
  const { messages, actions, connections, latest } = thread
  if (!latest) return failure(thread)
  if (wasStopped(latest)) return { status: 'stopped' }

  if (!actions.every(actionSettled) || connections.includes('waiting')) return { status: 'deciding' }
  if (actions.some(({ chat }) => !chat?.continuedAt) || connections.includes('connected')) return { status: 'turn_due' }
  if (thread.awaitsResume && isToBeResumed(latest)) return { status: 'turn_due' }

  const last = messages.findLast(({ role }) => role === 'assistant')
  const text = typeof last?.content === 'string' ? last.content.trim() : ''
  if (last?.metadata?.kind === 'error') return failure(thread, modelRefusal(last.metadata) ?? text)
  if (!endedNormally(latest)) return failure(thread)
  if (thread.owed && (latest.trigger === 'user' || latest.trigger === 'approval')) return { status: 'turn_due' }
  const endedOnCard = connections.includes('cancelled') && messages.at(-1)?.role === 'tool'
  if (endedOnCard) return failure(thread, zhCN.agents.runNotConnected)
  return { status: 'done', text: text || zhCN.agents.runNoText }
}

/** Another try would end in the same way, and only the user can do something about it. */
function modelRefusal({ category, detail }: MessageMetadata): string | undefined {
  return category === 'auth' ? zhCN.agents.runModelRefused(detail ?? '') : undefined
}

/** Names what was or may have been carried out all the same: the sender may try again, and must not have it done twice. */
export function failure({ actions }: Pick<HiddenThread, 'actions'>, reason = ''): Result {
  const carriedOut = actions.flatMap(({ title, status }) => {
    if (status === 'succeeded') return zhCN.threads.approvalSettled(title, status)
    return status === 'outcome_unknown' || status === 'executing' ? zhCN.agents.runMayHaveDone(title) : []
  })
  return { status: 'error', text: [reason || zhCN.threads.runFailed, ...carriedOut].join('\n') }
}
