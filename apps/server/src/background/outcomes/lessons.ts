/** Hands finished tasks to the memory, which learns from them. */
import type { Agents } from '#chat/agents/registry.ts'
import type { ModelResolver } from '#chat/models/registry.ts'
import type { Store } from '#core/db/store.ts'
import { unlessNotFound } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ConsolidationContext } from '../memory/consolidation/consolidator.ts'
import type { TaskLessons } from '../memory/lessons.ts'
import type { LessonInput } from '../memory/task-record.ts'
import { timelineOf } from '../tasks/timeline.ts'
import { agentOf, TASKS, type Task, taskAnswers } from '../tasks/types.ts'

interface LessonSources {
  store: Pick<Store, 'get' | 'listByTaskId' | 'insertIfAbsent'>
  agents: Pick<Agents, 'get'>
  models: Pick<ModelResolver, 'settings'>
}

/** Of several calls for one attempt, the first starts the learning. None waits for it. */
export function learner(sources: LessonSources, lessons: Pick<TaskLessons, 'afterTask'>) {
  return async (owner: string, task: Task): Promise<void> => {
    if (task.status !== 'succeeded' && task.status !== 'failed') return
    // Forms and spending need no model, so their user may have none.
    if ((await sources.models.settings(owner)).profiles.length === 0) return
    const marker = { id: `${task.id}:${task.attempts}`, taskId: task.id, at: new Date().toISOString() }
    if (!(await sources.store.insertIfAbsent(owner, 'task-lessons', marker))) return
    const input = await lessonInput(sources, owner, task)
    // Its agent may be deleted while the model thinks.
    if (input)
      unlessNotFound(lessons.afterTask(owner, input)).catch((error) => backgroundFailure('task lessons', error))
  }
}

/** What the nightly consolidation asks about tasks and agents. */
export function consolidationContext(sources: LessonSources): ConsolidationContext {
  return {
    async task(owner, taskId) {
      const task = await sources.store.get(owner, TASKS, taskId)
      return task && lessonInput(sources, owner, task)
    },
    async agent(owner, agentId) {
      const agent = await sources.agents.get(owner, agentId)
      return agent && { name: agent.name, summaryProfile: agent.modelRoleOverrides.summary }
    },
  }
}

async function lessonInput(
  { store, agents }: LessonSources,
  owner: string,
  task: Task,
): Promise<LessonInput | undefined> {
  const { id: taskId, title, prompt, status, result, error, updatedAt } = task
  if (status !== 'succeeded' && status !== 'failed') return undefined
  const agentId = agentOf(task)
  const [events, agent] = await Promise.all([timelineOf(store, owner, taskId), agents.get(owner, agentId)])
  return {
    taskId,
    agentId,
    agentName: agent?.name ?? zhCN.agents.defaultName,
    summaryProfile: agent?.modelRoleOverrides.summary,
    title,
    prompt,
    status,
    result,
    error: error ?? undefined,
    answers: taskAnswers(task.state),
    events,
    updatedAt,
  }
}
