import type { MonitorInput } from '@assistant/domain/tasks'
import type { Kind } from '#core/db/store.ts'
import type { Task } from '../tasks/types.ts'

/** The record kind. */
export const MONITORS: Kind<Monitor> = 'monitors'

/** The one page that can be watched without a browser, in the sample workspace. A route sets its text. */
export const SAMPLE_PAGE = { url: 'sample://availability', kind: 'sample-pages', id: 'availability' }

/** A watched page. It has one task for life, and each run of that task is one check. */
export interface Monitor extends MonitorInput {
  id: string
  taskId: string
  agentId: string
  /** "stopped" is final. */
  status: 'active' | 'paused' | 'stopped'
  /** Shown to the user. The worker goes by the task's `nextRunAt`. */
  nextCheckAt: string
  checks: number
  lastCheckedAt?: string
  lastHash?: string
  lastValue?: string
  error?: string | null
}

export function monitorIdOf({ input }: Task): string {
  return String(input.monitorId)
}
