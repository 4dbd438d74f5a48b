/** When the daily check-in runs: by the clock of this machine, wherever that has moved, and never at night. */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { localDay, localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RunTasks } from './run-tasks.ts'
import { nextRun } from './schedule.ts'
import type { Routines } from './store.ts'
import type { DueRoutine } from './types.ts'

const CRON = '0 9 * * *'
const FIRST_HOUR = 9
const LAST_HOUR = 21

/** Each owner's default agent has one, as a routine. */
export async function ensureCheckIns(store: Pick<Store, 'query'>, now: Date): Promise<void> {
  const { title, system } = zhCN.checkIn
  const tz = localTimeZone()
  await store.query(
    `insert into routines (owner, id, agent_id, name, prompt, cron, tz, next_run_at)
     select owner, $1, id, $3, $4, $5, $6, $7::timestamptz from agents where id = $2 on conflict do nothing`,
    [CHECK_IN_ROUTINE, DEFAULT_AGENT, title, system, CRON, tz, nextRun(CRON, tz, now)],
  )
}

/** The schedule moves on first: a check-in that was missed, or has failed, isn't made up for. */
export async function fireCheckIn(
  routines: Pick<Routines, 'advance'>,
  runTasks: Pick<RunTasks, 'start' | 'record'>,
  routine: DueRoutine,
  now: Date,
): Promise<void> {
  // The user or an agent can make a single run of it, too.
  const next = routine.runAt ? null : nextRun(routine.cron, localTimeZone(), now)
  const advanced = await routines.advance(routine, next, now)
  if (!advanced || now.getHours() < FIRST_HOUR || now.getHours() > LAST_HOUR) return
  const task = await runTasks.start(routine, checkInKey(now))
  await runTasks.record(routine, routine.nextRunAt, { task })
}

/** One a day, also when it is started by hand. */
export function checkInKey(now: Date): string {
  return `check-in:${localDay(now)}`
}
