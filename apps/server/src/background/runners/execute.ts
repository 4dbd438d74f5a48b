import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { ActionService } from '#chat/actions/service.ts'
import { actionSettled } from '#chat/actions/types.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withReceipt } from '../task-agent/call-notes.ts'
import { actionFailure, currentAction } from '../tasks/actions.ts'
import { finish, type TaskRunner } from '../tasks/run.ts'
import type { TaskKind } from '../tasks/types.ts'

/** Who runs each kind of task. The daily check-in has its own, whatever its kind. */
export type Runners = Record<TaskKind | 'checkIn', TaskRunner>

const texts = zhCN.tasks

/** How every run begins. A task that has waited for a review goes on only from an action that has succeeded. */
export function executor(actions: Pick<ActionService, 'expireIfDue'>, runners: Runners): TaskRunner {
  return async (owner, task, context) => {
    const runner = runners[task.routineId === CHECK_IN_ROUTINE ? 'checkIn' : task.kind]
    const begun = task.attempts === 1 ? texts.started : texts.resumed
    await context.event('status', begun, task.routinePrompt ?? task.prompt)
    if (!task.actionId) return runner(owner, task, context)

    const action = await currentAction(actions, owner, task.actionId)
    if (!action) throw new Error(texts.reviewMissing)
    if (!actionSettled(action)) return { status: 'waiting_approval' }
    if (action.status !== 'succeeded') throw actionFailure(action)

    await context.event('result', texts.approvedDone, action.result)
    if (task.kind === 'document') return finish(task, context, action.result || texts.replyDone)
    const calls = withReceipt(task.state.calls, action.id, action.result || texts.approvedDone)
    const state = { ...task.state, calls, approvalResult: action.result ?? '', approvalActionId: action.id }
    return runner(owner, await context.checkpoint({ state, actionId: null }), context)
  }
}
