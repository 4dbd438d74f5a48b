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

/** Says on each approval of the turn's own thread and agent how its continuation stands. Logs a failure. */
export async function setContinuationStatus(
  { store, bus }: { store: Pick<Store, 'listByIds' | 'compareAndSwap'>; bus: Pick<EventBus, 'publish'> },
  owner: string,
  { approvalIds = [], threadId, agentId }: NewTurn,
  continuationStatus: NonNullable<ActionRecord['continuationStatus']>,
): Promise<void> {
  const [first] = approvalIds
  if (first === undefined) return
  try {
    let changed = false
    for (const { id, chat, ...action } of await store.listByIds<ActionRecord>(owner, ACTIONS, approvalIds)) {
      if (chat?.threadId !== threadId || action.taskId || (action.agentId ?? DEFAULT_AGENT) !== agentId) continue
      if (await store.compareAndSwap<ActionRecord>(owner, ACTIONS, id, { chat }, { continuationStatus })) changed = true
    }
    if (changed) bus.publish(owner, 'action.updated', { id: first, threadId, agentId })
  } catch (error) {
    backgroundFailure('approval run status', error)
  }
}
