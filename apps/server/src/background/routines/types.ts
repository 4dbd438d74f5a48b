import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** A standing instruction of an agent. It repeats (`cron`), runs once (`runAt`) or is called from outside. */
export interface Routine {
  id: string
  owner: string
  agentId: string
  name: string
  prompt: string
  trigger: 'schedule' | 'webhook'
  /** Empty unless it repeats. */
  cron: string
  runAt: Date | null
  tz: string
  /** What it waits for, or its last day, in words. A run that finds this come ends it. Only one that repeats has this. */
  until: string | null
  /** A run begins only when a mail has come that this search finds. Only one that repeats has this. */
  mailQuery: string | null
  enabled: boolean
  lastRunAt: Date | null
  /** A webhook has none, nor a routine that is disabled or was to run once and has. */
  nextRunAt: Date | null
  createdAt: Date
  updatedAt: Date
}

export type DueRoutine = Routine & { nextRunAt: Date }

/** Whether it was to run once, and has. Firing has switched it off, not the user. */
export function hasFiredOnce({ runAt, enabled, lastRunAt }: Routine): boolean {
  return runAt !== null && !enabled && lastRunAt !== null && lastRunAt >= runAt
}

/** One firing. Its status is "started" or "failed" at first, and follows its task from then on. */
export interface RoutineRun {
  id: string
  routineId: string
  taskId: string | null
  scheduledFor: Date
  startedAt: Date
  status: string
  error: string | null
}

/** A request to a routine's webhook. */
export interface WebhookEvent {
  id: string
  receivedAt: Date
  payload: string
}

/** Nothing was stored. The message says why, to the user or to the model. */
export class RoutineRefusedError extends AppError {
  constructor(message: string) {
    super(message, 400, 'ROUTINE')
  }
}

export class RoutineNotFoundError extends AppError {
  constructor() {
    super(zhCN.routines.notFound, 404, 'ROUTINE')
  }
}
