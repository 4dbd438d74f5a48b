/** What every wing may know of a task. The whole record is the background's. */
import type { Kind } from './db/store.ts'

/** A task with one of these goes on only after somebody else has acted. */
export const WAITING_STATUSES = ['waiting_approval', 'waiting_input', 'paused'] as const
export const OPEN_STATUSES = ['queued', 'running', 'scheduled', ...WAITING_STATUSES] as const
export const FINISHED_STATUSES = ['succeeded', 'failed', 'cancelled'] as const

export type TaskStatus = (typeof OPEN_STATUSES)[number] | (typeof FINISHED_STATUSES)[number]

export const TASKS: Kind<{ id: string; status: TaskStatus }> = 'tasks'
