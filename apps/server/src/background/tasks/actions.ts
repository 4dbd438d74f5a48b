/** How a run acts in the user's name. Each step has a key, so a run that is repeated finds its action and doesn't act again. */
import type { ProposalInput } from '@assistant/domain/proposals'
import type { ActionService } from '#chat/actions/service.ts'
import { ACTIONS, type ActionRecord, actionSettled, surelyUndone } from '#chat/actions/types.ts'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError, unlessNotFound } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { TaskRunContext } from './run.ts'
import { agentOf, TASKS, type Task } from './types.ts'

interface TaskActionsOptions {
  store: Pick<Store, 'get' | 'listByTaskId'>
  actions: Pick<ActionService, 'propose' | 'perform' | 'decide' | 'expireIfDue'>
  workspace: Pick<WorkspaceService, 'connection'>
}

interface ActionStep {
  proposal: ProposalInput
  /** Tells the step from the task's others. */
  key: string
}

/** An action as a later run is reminded of it. */
export interface CarriedOut extends Pick<ActionRecord, 'title' | 'status'> {
  to?: string[]
  cc?: string[]
  bcc?: string[]
  start?: string
}

const MAY_HAVE_HAPPENED: readonly ActionRecord['status'][] = ['executing', 'succeeded', 'outcome_unknown']

export class TaskActions {
  readonly #options: TaskActionsOptions

  constructor(options: TaskActionsOptions) {
    this.#options = options
  }

  /**
   * Proposes an action for the user's review, and notes it on the task. An action that has succeeded before is simply
   * answered, and one that surely hasn't happened is proposed anew; one that has ended otherwise fails the step.
   */
  async prepare(owner: string, task: Task, step: ActionStep, context: TaskRunContext) {
    const { store, actions } = this.#options
    await this.#mayAct(owner, task, context)
    const action = await this.#propose(owner, task, step)
    if (action.status === 'succeeded') return action
    if (actionSettled(action)) throw actionFailure(action)

    try {
      await context.checkpoint({ actionId: action.id })
    } catch (error) {
      // The user has stopped a task that didn't know of this card yet: nobody would ever take it back.
      const status = (await store.get(owner, TASKS, task.id))?.status
      if (status === 'paused' || status === 'cancelled') await denyIfOpen(actions, owner, action.id)
      throw error
    }
    if (action.status === 'awaiting_review') {
      await context.event('approval', action.title, zhCN.tasks.reviewPrepared(action.account))
    }
    return action
  }

  /** Acts at once, without a review. How that went is in the action. */
  async perform(owner: string, task: Task, { proposal, key }: ActionStep, context: TaskRunContext) {
    await this.#mayAct(owner, task, context)
    const action = await this.#options.actions.perform(owner, proposal, originOf(task, key))
    await context.guard()
    return action
  }

  /** Oldest first. A key stops only the very same step: a model that doesn't know of its mail would write another. */
  async carriedOut(owner: string, task: Task): Promise<CarriedOut[]> {
    const newestFirst = await this.#options.store.listByTaskId(owner, ACTIONS, task.id)
    return newestFirst
      .filter(({ status }) => MAY_HAVE_HAPPENED.includes(status))
      .reverse()
      .map(({ title, kind, data, status }) => ({
        title,
        ...(kind === 'email.send' && receiversOf(data)),
        ...(kind === 'calendar.create' && { start: data.start }),
        status,
      }))
  }

  /** The key of each further proposal follows from the one before it, so a run that is repeated finds the newest. */
  async #propose(owner: string, task: Task, { proposal, key }: ActionStep): Promise<ActionRecord> {
    const { actions } = this.#options
    const propose = async (stepKey: string) => {
      const { id } = await actions.propose(owner, proposal, originOf(task, stepKey))
      return actions.expireIfDue(owner, id)
    }
    let action = await propose(key)
    while (surelyUndone(action)) action = await propose(`${key}:${action.id}`)
    return action
  }

  async #mayAct(owner: string, task: Task, context: TaskRunContext): Promise<void> {
    await context.guard()
    const connection = await this.#options.workspace.connection(owner)
    if (connection?.id !== (task.state.connectionId ?? undefined)) throw new AppError(zhCN.tasks.googleChanged, 409)
  }
}

function receiversOf({ to, cc, bcc }: { to: string[]; cc: string[]; bcc: string[] }) {
  return { to, ...(cc.length > 0 && { cc }), ...(bcc.length > 0 && { bcc }) }
}

/** The action as it stands, expired if that is due. */
export function currentAction(actions: Pick<ActionService, 'expireIfDue'>, owner: string, id: string) {
  return unlessNotFound(actions.expireIfDue(owner, id))
}

export async function denyIfOpen(actions: Pick<ActionService, 'expireIfDue' | 'decide'>, owner: string, id: string) {
  const action = await currentAction(actions, owner, id)
  if (action?.status === 'awaiting_review') await actions.decide(owner, id, action.hash, 'deny')
}

/** Why a task can't go on from this action. */
export function actionFailure({ status, error }: ActionRecord): AppError {
  return new AppError(zhCN.tasks.reviewedAction(status, error || undefined), 409)
}

function originOf(task: Task, key: string) {
  return { key: `${task.id}:${key}`, taskId: task.id, agentId: agentOf(task) }
}
