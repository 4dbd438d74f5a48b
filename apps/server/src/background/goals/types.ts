import type { Kind } from '#core/db/store.ts'

/** The record kind. */
export const GOALS: Kind<Goal> = 'goals'

export const GOAL_STATUSES = ['active', 'paused', 'completed'] as const

/** Something that the user wants to reach over time. Tasks work towards it. */
export interface Goal {
  agentId: string
  id: string
  title: string
  description: string
  category: string
  status: (typeof GOAL_STATUSES)[number]
  milestones: Milestone[]
  createdAt: string
}

export interface Milestone {
  /** A UUID, or the id of the task that it stands for. */
  id: string
  title: string
  done: boolean
}
