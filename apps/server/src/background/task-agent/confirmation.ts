import { type Confirm, confirmForTask } from '#chat/engine/confirm.ts'
import type { AgentRun } from './agent-run.ts'
import type { TaskAgentServices } from './services.ts'

/** How a run asks for the user's approval, which ends it. Only in turn: a task waits for one action. */
export function confirmation({ taskActions }: Pick<TaskAgentServices, 'taskActions'>, run: AgentRun): Confirm {
  const { owner, task, context } = run
  return confirmForTask({
    prepare: (proposal, key) => taskActions.prepare(owner, task, { proposal, key }, context),
    waiting: (actionId) => run.settle({ status: 'waiting_approval', actionId }),
  })
}
