/** What a turn reads of actions, and writes on the approvals that it continues. */

import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { actionIdOf } from '../actions/receipts.ts'
import { ACTIONS, type ActionRecord } from '../actions/types.ts'
import type { ChatMessage } from '../messages/types.ts'
import type { NewTurn } from './turn-records.ts'

/** The actions that the tool results among `messages` name, and those of `ids`. Most threads need no query. */
export function actionsNamed(
  store: Pick<Store, 'listByIds'>,
  owner: string,
  messages: readonly ChatMessage[],
  ids: readonly string[] = [],
): Promise<ActionRecord[]> {
  const named = new Set([...ids, ...messages.flatMap((message) => actionIdOf(message) ?? [])])
  return store.listByIds(owner, ACTIONS, [...named])
}

export interface ApprovalServices {
  store: Pick<Store, 'listByIds' | 'compareAndSwap'>
  bus: Pick<EventBus, 'publish'>
}

type Continuing = Pick<NewTurn, 'approvalIds' | 'threadId' | 'agentId'>
type ContinuationStatus = NonNullable<ActionRecord['continuationStatus']>

/** For a turn that was cut off and won't be resumed. What another turn has gone on with stays as it is. */
export function giveUpContinuation(services: ApprovalServices, owner: string, turn: Continuing): Promise<void> {
  return setContinuationStatus(services, owner, turn, 'failed', { continuationStatus: 'running' })
}

/** Says on each approval of the turn's own thread and agent how its continuation stands. Logs a failure. */
export async function setContinuationStatus(
  { store, bus }: ApprovalServices,
  owner: string,
  { approvalIds = [], threadId, agentId }: Continuing,
  continuationStatus: ContinuationStatus,
  onlyWhere: { continuationStatus?: ContinuationStatus } = {},
): Promise<void> {
  const [first] = approvalIds
  if (first === undefined) return
  try {
    let changed = false
    for (const { id, chat, ...action } of await store.listByIds(owner, ACTIONS, approvalIds)) {
      if (chat?.threadId !== threadId || action.taskId || (action.agentId ?? DEFAULT_AGENT) !== agentId) continue
      const expected = { chat, ...onlyWhere }
      if (await store.compareAndSwap(owner, ACTIONS, id, expected, { continuationStatus })) changed = true
    }
    if (changed) bus.publish(owner, 'action.updated', { id: first, threadId, agentId })
  } catch (error) {
    backgroundFailure('approval run status', error)
  }
}
