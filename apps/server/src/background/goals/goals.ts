import { randomUUID } from 'node:crypto'
import type { GoalInput } from '@assistant/domain/tasks'
import type { Agents } from '#chat/agents/registry.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { IDEAS } from '../ideas/types.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { agentOf, isFinished, TASKS, type Task } from '../tasks/types.ts'
import { GOALS, type Goal, type Milestone } from './types.ts'

interface GoalsOptions {
  store: Store
  agents: Pick<Agents, 'holding'>
  tasks: Pick<Tasks, 'control' | 'updated'>
  /** The titles of milestones, as a model proposes them. */
  plan(owner: string, goal: Goal): Promise<string[]>
}

export class Goals {
  readonly #options: GoalsOptions

  constructor(options: GoalsOptions) {
    this.#options = options
  }

  /** The same `id` always means the same goal. One without milestones is given some in the background. */
  create(owner: string, input: GoalInput, { id = randomUUID(), agentId }: { id?: string; agentId: string }) {
    const { store, agents } = this.#options
    const goal: Goal = {
      agentId,
      id,
      ...input,
      status: 'active',
      milestones: milestonesOf(input.milestones),
      createdAt: new Date().toISOString(),
    }
    return agents.holding(owner, agentId, async () => {
      const created = await store.insertIfAbsent(owner, GOALS, goal)
      if (created?.milestones.length === 0) {
        this.#plan(owner, created).catch((error) => backgroundFailure('goal plan', error))
      }
      return created ?? (await store.get(owner, GOALS, id)) ?? goal
    })
  }

  /** Refuses a second goal of the same title: an agent can't change a goal, and would make it anew instead. */
  async createByAgent(owner: string, input: GoalInput, origin: { id: string; agentId: string }): Promise<Goal> {
    const goals = await this.#options.store.list(owner, GOALS)
    const isSame = ({ id, agentId, status, title }: Goal) =>
      id !== origin.id && agentId === origin.agentId && status === 'active' && title === input.title
    if (goals.some(isSame)) throw new AppError(zhCN.tasks.goalExists, 409)
    return this.create(owner, input, origin)
  }

  /** Pausing a goal pauses its open tasks. Taking it up again leaves them as they are. */
  async update(owner: string, id: string, patch: Partial<Pick<Goal, 'status' | 'milestones'>>): Promise<Goal> {
    const { store, agents } = this.#options
    const goal = await store.compareAndSwap(owner, GOALS, id, {}, patch)
    if (!goal) throw new AppError(zhCN.tasks.goalNotFound, 404)
    if (patch.status !== 'paused') return goal
    // A task that is just being made may have seen the goal active. Once the agent is free, it is listed.
    const tasks = await agents.holding(owner, agentOf(goal), () => store.listByGoalId(owner, TASKS, id))
    for (const task of tasks) {
      if (!isFinished(task)) await this.#pause(owner, task.id)
    }
    return goal
  }

  /** A task that starts or ends just now refuses once. */
  async #pause(owner: string, taskId: string, tries = 3): Promise<void> {
    try {
      await this.#options.tasks.control(owner, taskId, 'pause')
    } catch (error) {
      if (!(error instanceof AppError) || error.status !== 409 || tries === 1) throw error
      await this.#pause(owner, taskId, tries - 1)
    }
  }

  async setMilestoneDone(owner: string, id: string, milestoneId: string, done: boolean): Promise<Goal> {
    const goal = await this.#options.store.setMilestoneDone<Goal>(owner, id, milestoneId, done)
    if (!goal) throw new AppError(zhCN.tasks.goalOrMilestoneNotFound, 404)
    return goal
  }

  /** Removes a goal, with the idea to plan it. Its tasks stay, without one. */
  async remove(owner: string, id: string): Promise<void> {
    const { store, tasks } = this.#options
    const freed = await store.transaction(async (query) => {
      const { rows } = await query<{ data: Task }>(
        `update records set data = data - 'goalId' - 'milestoneId', updated_at = now()
         where owner = $1 and kind = $2 and data->>'goalId' = $3 returning data`,
        [owner, TASKS, id],
      )
      await query(
        `delete from records where owner = $1 and ((kind = $2 and id = $4)
           or (kind = $3 and data->>'status' = 'new' and data->'input'->>'goalId' = $4))`,
        [owner, GOALS, IDEAS, id],
      )
      return rows
    })
    for (const { data } of freed) tasks.updated(owner, data)
  }

  /** Adds a task to its goal as a milestone that is done: once, ever, and without losing one that is added meanwhile. */
  async addMilestoneFor(owner: string, taskId: string): Promise<void> {
    await this.#options.store.query(
      `with task as (
         update records set data = data || '{"milestoneAdded": true}'
         where owner = $1 and kind = $2 and id = $3 and not data ? 'milestoneAdded'
         returning id, data->>'title' title, data->>'goalId' goal_id)
       update records goal set updated_at = now(), data = jsonb_set(goal.data, '{milestones}',
         coalesce(goal.data->'milestones', '[]') || jsonb_build_object('id', task.id, 'title', task.title, 'done', true))
       from task
       where goal.owner = $1 and goal.kind = $4 and goal.id = task.goal_id
         and not coalesce(goal.data->'milestones', '[]') @> jsonb_build_array(jsonb_build_object('id', task.id))`,
      [owner, TASKS, taskId, GOALS],
    )
  }

  /** Asks twice at most. Milestones that the user has added meanwhile stay the only ones. */
  async #plan(owner: string, goal: Goal): Promise<void> {
    const { store, plan } = this.#options
    const ask = async () => {
      const titles = await plan(owner, goal)
      if (titles.length === 0) throw new Error('empty plan')
      return store.cleanRecord(owner, titles)
    }
    await store.fillEmptyMilestones(owner, goal.id, milestonesOf(await ask().catch(ask)))
  }
}

function milestonesOf(titles: readonly string[]): Milestone[] {
  return titles.map((title) => ({ id: randomUUID(), title, done: false }))
}
