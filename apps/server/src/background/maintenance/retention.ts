import { retentionDays } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { MODEL_CALL_USAGE } from '#core/usage/usage.ts'
import { FIRED_ONCE } from '../routines/store.ts'

const DAY_MS = 86_400_000
const OLD_SINGLE_RUNS = `routines where ${FIRED_ONCE} and last_run_at < $1`

/** Each statement is given the time before which its kind of history goes. */
const PRUNINGS: readonly [keyof typeof retentionDays, string][] = [
  // A turn keeps its messages. Only the events that could be replayed go.
  ['events', `update runs set events = '[]' where created_at < $1 and events <> '[]'`],
  ['usage', 'delete from run_usage where created_at < $1'],
  ['usage', `delete from records where kind = '${MODEL_CALL_USAGE}' and updated_at < $1`],
  ['commands', 'delete from command_runs where completed_at < $1'],
  [
    'routines',
    `delete from routine_runs where started_at < $1 and status in ('succeeded', 'failed', 'cancelled', 'skipped')`,
  ],
  ['routines', `delete from routine_runs where (owner, routine_id) in (select owner, id from ${OLD_SINGLE_RUNS})`],
  ['routines', `delete from ${OLD_SINGLE_RUNS}`],
  ['proactive', 'delete from proactive_messages where coalesce(announced_at, dropped_at) < $1'],
  ['webhookEvents', 'delete from routine_events where received_at < $1 and consumed_at is not null'],
  ['waitingWebhookEvents', 'delete from routine_events where received_at < $1'],
]

/** All or nothing. Tasks, goals, monitors, ideas and notifications are kept for good. */
export function pruneHistory(store: Pick<Store, 'transaction'>, now = new Date()): Promise<void> {
  return store.transaction(async (query) => {
    for (const [kind, statement] of PRUNINGS) await query(statement, [daysBefore(now, retentionDays[kind])])
  })
}

export function daysBefore(now: Date, days: number): Date {
  return new Date(now.getTime() - days * DAY_MS)
}
