/** A task that needs a service shows the user a card, and waits until that is connected. */
import { CONNECTION_CARDS, type ConnectionCard } from '#connections/mcp/cards/types.ts'
import type { Store } from '#core/db/store.ts'
import { agentOf, type Task, type TaskState } from './types.ts'

/** `undefined` unless that card is this task's. */
export async function cardOf(store: Pick<Store, 'get'>, owner: string, task: Task, cardId: string) {
  const card = await store.get(owner, CONNECTION_CARDS, cardId)
  return card?.taskId === task.id && card.agentId === agentOf(task) ? card : undefined
}

export async function awaitedCard(store: Pick<Store, 'get'>, owner: string, task: Task) {
  const { connectionCardId } = task.state
  const card = connectionCardId ? await cardOf(store, owner, task, connectionCardId) : undefined
  return card && waitsForCard(task, card) ? card : undefined
}

export function waitsForCard({ status, state }: Task, card: Pick<ConnectionCard, 'id' | 'phase'>): boolean {
  return status === 'waiting_input' && state.connectionCardId === card.id && state.connectionCardPhase === phaseOf(card)
}

export function waitingForCard(state: TaskState, card: ConnectionCard, installationId?: string): TaskState {
  return {
    ...state,
    connectionCardId: card.id,
    connectionCardPhase: phaseOf(card),
    connectionReady: false,
    connectionInstallationId: installationId ?? null,
  }
}

/** The state for a question of the task's own, which would otherwise be taken for the card's, and never be told. */
export function withoutCard(state: TaskState): TaskState {
  const { connectionCardId, connectionCardPhase, connectionReady, connectionInstallationId, ...rest } = state
  return rest
}

function phaseOf({ phase }: Pick<ConnectionCard, 'phase'>): string {
  return phase ?? 'legacy'
}
