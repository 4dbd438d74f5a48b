import type { ActionService } from '#chat/actions/service.ts'
import { ACTIONS } from '#chat/actions/types.ts'
import type { DesktopSessions } from '#computer/desktop/sessions.ts'
import type { ComputerService } from '#computer/service/service.ts'
import type { ConnectionCards } from '#connections/mcp/cards/cards.ts'
import type { Store } from '#core/db/store.ts'
import { unlessNotFound } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { currentAction, denyIfOpen } from './actions.ts'
import { taskArtifacts } from './artifacts.ts'
import { agentOf, type Task } from './types.ts'

interface CleanUpServices {
  store: Pick<Store, 'query' | 'listByTaskId'>
  actions: Pick<ActionService, 'expireIfDue' | 'decide'>
  connections: { cards: Pick<ConnectionCards, 'cancel'> }
  desktop: Pick<DesktopSessions, 'discardReview'>
  computer: Pick<ComputerService, 'cancelCommand'>
}

/** Ends what a cancelled task has left going: its cards, its hold on the desktop, its commands. */
export async function cleanUpAfter(services: CleanUpServices, owner: string, task: Task): Promise<void> {
  const { store, actions, connections, desktop, computer } = services
  const { connectionCardId, approvalActionId } = task.state
  if (connectionCardId) {
    await connections.cards
      .cancel(owner, connectionCardId)
      .catch((error) => backgroundFailure('cancel task connection', error))
  }

  const reviewedId = task.actionId ?? approvalActionId
  const reviewed = reviewedId ? await currentAction(actions, owner, reviewedId) : undefined
  const desktopRun = reviewed?.kind === 'computer.desktop' ? reviewed.data.run : undefined
  await desktop.discardReview(agentOf(task), desktopRun ?? `${agentOf(task)}:task:${task.id}`, 'cancelled')

  for (const { source } of await taskArtifacts(store, owner, task.id, 'command')) {
    // A command's artifact outlives its row, which retention deletes.
    await unlessNotFound(computer.cancelCommand(owner, source))
  }
  // All cards, not only `actionId`: a kill may have come between proposing an action and noting it on the task.
  for (const { id, status } of await store.listByTaskId(owner, ACTIONS, task.id)) {
    if (status === 'awaiting_review') await denyIfOpen(actions, owner, id)
  }
}
