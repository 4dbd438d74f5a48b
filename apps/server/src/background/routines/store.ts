/**
 * Keeps routines, their runs and the requests to their webhooks. It runs nothing: maintenance asks what is due or
 * waiting, starts the tasks, and writes back what came of it.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { Query, SqlValue, Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { webhookSecret } from '#core/secrets/webhook-secret.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { newSettings, parsePatch, patchedSettings, type RoutineSettings } from './input.ts'
import {
  type DueRoutine,
  type Routine,
  RoutineNotFoundError,
  RoutineRefusedError,
  type RoutineRun,
  type WebhookEvent,
} from './types.ts'

interface RoutinesOptions {
  store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>
  secrets: Pick<Secrets, 'get' | 'set' | 'removeIn'>
}

/** With an agent, the routines of the owner's other agents aren't found. */
interface OfAgent {
  agentId?: string
}

type RoutineKey = Pick<Routine, 'owner' | 'id'>

/** `hasFiredOnce` as an SQL condition. Such a routine is out of sight until retention deletes it. */
export const FIRED_ONCE = '(run_at is not null and not enabled and last_run_at is not null and last_run_at >= run_at)'

const MAX_ROUTINES = 50
const MAX_PER_PASS = 100
const MINUTE_MS = 60_000

const LISTED = `id <> '${CHECK_IN_ROUTINE}' and not ${FIRED_ONCE}`
const THAT_ONE = 'owner = $1 and id = $2 and agent_id = coalesce($3, agent_id)'
const COLUMNS = `id, owner, agent_id as "agentId", name, prompt, trigger_kind as trigger, cron, run_at as "runAt", tz,
  until, mail_query as "mailQuery", enabled, last_run_at as "lastRunAt", next_run_at as "nextRunAt",
  created_at as "createdAt", updated_at as "updatedAt"`
const SETTINGS = 'name, prompt, trigger_kind, cron, run_at, tz, enabled, next_run_at, until, mail_query'

export class Routines {
  readonly #store: RoutinesOptions['store']
  readonly #secrets: RoutinesOptions['secrets']
  readonly #keyRequests = new SerialQueues()

  constructor({ store, secrets }: RoutinesOptions) {
    this.#store = store
    this.#secrets = secrets
  }

  // For the user and the agents.

  /** Newest first, without the daily check-in and single runs that have fired. */
  list(owner: string, { agentId }: OfAgent = {}): Promise<Routine[]> {
    return select(
      this.#store.query,
      `owner = $1 and agent_id = coalesce($2, agent_id) and ${LISTED} order by created_at desc, id collate "C"`,
      [owner, agentId],
    )
  }

  async get(owner: string, id: string, { agentId }: OfAgent = {}): Promise<Routine> {
    return found(await select(this.#store.query, THAT_ONE, [owner, id, agentId]))
  }

  /** Call it inside `Agents.holding`. */
  async create(owner: string, input: unknown, agentId = DEFAULT_AGENT, now = new Date()): Promise<Routine> {
    const settings = newSettings(this.#store.cleanRecord(owner, input), now)
    const { rows } = await this.#store.query<Routine>(
      `insert into routines (owner, id, agent_id, ${SETTINGS})
       select $1, $2, $3, $4, $5, $6, $7, $8::timestamptz, $9, $10::boolean, $11::timestamptz, $12, $13
       where (select count(*) from routines where owner = $1 and ${LISTED}) < ${MAX_ROUTINES}
       returning ${COLUMNS}`,
      [owner, randomUUID(), agentId, ...valuesOf(settings)],
    )
    if (!rows[0]) throw new RoutineRefusedError(zhCN.routines.tooMany(MAX_ROUTINES))
    return rows[0]
  }

  /** The agent's routine that already does what `input` asks for, at the same times or, if only once, in that minute. */
  async alike(owner: string, input: unknown, agentId = DEFAULT_AGENT, now = new Date()): Promise<Routine | undefined> {
    const settings = newSettings(this.#store.cleanRecord(owner, input), now)
    const { prompt, trigger, cron, runAt, tz, until, mailQuery } = settings
    if (trigger === 'webhook') return undefined
    const around = (ms: number) => runAt && new Date(runAt.getTime() + ms)
    const sameTimes = runAt
      ? 'run_at > $4 and run_at < $5'
      : 'run_at is null and (cron, tz, until, mail_query) is not distinct from ($4, $5, $6, $7)'
    const [known] = await select(
      this.#store.query,
      `owner = $1 and agent_id = $2 and enabled and trigger_kind = 'schedule' and prompt = $3 and ${sameTimes}
       order by created_at limit 1`,
      [owner, agentId, prompt, ...(runAt ? [around(-MINUTE_MS), around(MINUTE_MS)] : [cron, tz, until, mailQuery])],
    )
    return known
  }

  /** The row is locked from reading to writing, so a rename can't undo a pause or a firing. */
  async update(
    owner: string,
    id: string,
    input: unknown,
    { agentId, now = new Date() }: OfAgent & { now?: Date } = {},
  ): Promise<Routine> {
    const patch = parsePatch(this.#store.cleanRecord(owner, input))
    return this.#store.transaction(async (query) => {
      const stored = found(await select(query, `${THAT_ONE} for update`, [owner, id, agentId]))
      const settings = patchedSettings(stored, patch, now)
      const { rows } = await query<Routine>(
        `update routines set (${SETTINGS}) = ($3, $4, $5, $6, $7, $8, $9, $10, $11, $12), updated_at = now()
         where owner = $1 and id = $2 returning ${COLUMNS}`,
        [owner, id, ...valuesOf(settings)],
      )
      if (stored.trigger === 'webhook' && settings.trigger !== 'webhook') await this.#closeWebhookIn(query, stored)
      return found(rows)
    })
  }

  /** Answers the routine as it was. */
  remove(owner: string, id: string, { agentId }: OfAgent = {}): Promise<Routine> {
    return this.#store.transaction(async (query) => found(await this.#removeIn(query, THAT_ONE, [owner, id, agentId])))
  }

  async removeAgentIn(query: Query, owner: string, agentId: string): Promise<void> {
    await this.#removeIn(query, 'owner = $1 and agent_id = $2', [owner, agentId])
  }

  /** Latest first. */
  async runs(owner: string, id: string, limit = 20): Promise<RoutineRun[]> {
    const { rows } = await this.#store.query<RoutineRun>(
      `select id, routine_id as "routineId", task_id as "taskId", scheduled_for as "scheduledFor",
         started_at as "startedAt", status, error
       from routine_runs where owner = $1 and routine_id = $2 order by scheduled_for desc limit $3`,
      [owner, id, limit],
    )
    return rows
  }

  /** The newest run that had a task: one that was skipped has done nothing. */
  async lastBegun(owner: string, id: string): Promise<{ taskId: string; startedAt: Date } | undefined> {
    const { rows } = await this.#store.query<{ taskId: string; startedAt: Date }>(
      `select task_id as "taskId", started_at as "startedAt" from routine_runs
       where owner = $1 and routine_id = $2 and task_id is not null order by scheduled_for desc limit 1`,
      [owner, id],
    )
    return rows[0]
  }

  // Firing.

  /** The due routines of every owner, earliest first: those that wait for a mail, or all others. */
  due(now: Date, { onMail = false } = {}): Promise<DueRoutine[]> {
    const condition = `enabled and next_run_at <= $1 and (mail_query is not null) = $2
      order by next_run_at, id collate "C" limit ${MAX_PER_PASS}`
    return select<DueRoutine>(this.#store.query, condition, [now, onMail])
  }

  /**
   * Since when a mail is news to it: the start of its last run that had a task, or its own making. What began before
   * `kept` has no record any more, and neither is a mail from before then any news.
   */
  async mailSince({ owner, id }: RoutineKey, { kept, now }: Record<'kept' | 'now', Date>): Promise<Date> {
    const { rows } = await this.#store.query<{ since: Date }>(
      `select greatest(created_at, $3::timestamptz, (
         select max(started_at) from routine_runs
         where owner = $1 and routine_id = $2 and task_id is not null and started_at <= $4)) as since
       from routines where owner = $1 and id = $2`,
      [owner, id, kept, now],
    )
    return rows[0]?.since ?? kept
  }

  /**
   * Takes back what happened while the clock was ahead. A single run that was told before its day is due again then, a
   * millisecond later: its first task has the key of that time. One that came only some minutes early has been heard.
   */
  async undoFuture(now: Date): Promise<void> {
    // Else no mail would be news to such a routine until that day: see `mailSince`.
    await this.#store.query('update routines set created_at = $1 where created_at > $1', [now])
    await this.#store.query(
      `update routines set enabled = true, last_run_at = null,
         run_at = run_at + interval '1 millisecond', next_run_at = run_at + interval '1 millisecond'
       where ${FIRED_ONCE} and run_at > $1::timestamptz + interval '10 minutes'`,
      [now],
    )
  }

  /** The routines that repeat and fire only later. */
  async later(now: Date): Promise<Routine[]> {
    return select(this.#store.query, `enabled and cron <> '' and next_run_at > $1`, [now])
  }

  /** Does nothing when the routine has been changed or has fired meanwhile. */
  async reschedule({ owner, id, nextRunAt }: Routine, next: Date): Promise<void> {
    await this.#store.query(
      `update routines set next_run_at = $4
       where owner = $1 and id = $2 and enabled and date_trunc('milliseconds', next_run_at) = $3`,
      [owner, id, nextRunAt, next],
    )
  }

  /** True for exactly one of the callers that saw the routine due. Without a next run it is disabled. */
  async advance(routine: Routine, next: Date | null, at: Date): Promise<boolean> {
    const { rows } = await this.#store.query(
      `update routines set next_run_at = $4, last_run_at = $5, enabled = $6
       where owner = $1 and id = $2 and enabled and date_trunc('milliseconds', next_run_at) = $3 returning id`,
      [routine.owner, routine.id, routine.nextRunAt, next, at, next !== null],
    )
    return rows.length > 0
  }

  async markRan({ owner, id }: RoutineKey, at: Date): Promise<void> {
    await this.#store.query('update routines set last_run_at = $3 where owner = $1 and id = $2', [owner, id, at])
  }

  /** A scheduled time has one run: recording it again changes nothing. */
  async recordRun(
    { owner, id }: RoutineKey,
    { scheduledFor, taskId, error }: { scheduledFor: Date; taskId?: string | null; error?: string },
  ): Promise<void> {
    await this.#store.query(
      `insert into routine_runs (id, owner, routine_id, task_id, scheduled_for, status, error)
       select $1, owner, id, $4, $5::timestamptz, $6, $7 from routines where owner = $2 and id = $3
       on conflict do nothing`,
      [randomUUID(), owner, id, taskId, scheduledFor, error ? 'failed' : 'started', error],
    )
  }

  /**
   * `ended` is what the run has found to have come, and the order that it had. Unless either has been changed meanwhile,
   * its routine is switched off. One statement, so that no kill leaves it asking for ever.
   */
  async finishRun(
    owner: string,
    taskId: string,
    status: string,
    ended?: Partial<Pick<Routine, 'until' | 'prompt'>>,
  ): Promise<void> {
    await this.#store.query(
      `with finished as (
         update routine_runs set status = $3 where owner = $1 and task_id = $2 and status <> $3 returning routine_id)
       update routines set next_run_at = null, enabled = false, updated_at = now()
       from finished where owner = $1 and id = routine_id and until = $4 and prompt = $5`,
      [owner, taskId, status, ended?.until, ended?.prompt],
    )
  }

  // Webhooks.

  /** Whoever owns it: a caller from outside knows only the id. */
  async findWebhook(id: string): Promise<Routine | undefined> {
    const [routine] = await select(this.#store.query, `id = $1 and trigger_kind = 'webhook'`, [id])
    return routine
  }

  /** Made when it is first asked for. A regenerated key ends the old one at once. */
  webhookKey(owner: string, id: string, { regenerate = false } = {}): Promise<string> {
    // Two first requests would make two keys, and the user might copy the one that was overwritten.
    return this.#keyRequests.run(JSON.stringify([owner, id]), async () => {
      const { trigger } = await this.get(owner, id)
      if (trigger !== 'webhook') throw new RoutineRefusedError(zhCN.routines.notWebhook)
      const stored = regenerate ? undefined : await this.#secrets.get(owner, webhookSecret(id))
      if (stored) return stored
      const key = randomBytes(32).toString('base64url')
      await this.#secrets.set(owner, webhookSecret(id), key)
      return key
    })
  }

  async addEvent({ owner, id }: RoutineKey, payload: string): Promise<WebhookEvent> {
    const event = { id: randomUUID(), receivedAt: new Date(), payload: this.#store.cleanRecord(owner, payload) }
    await this.#store.query(
      'insert into routine_events (id, owner, routine_id, received_at, payload) values ($1, $2, $3, $4, $5)',
      [event.id, owner, id, event.receivedAt, event.payload],
    )
    return event
  }

  /** Oldest first. */
  async pendingEvents(owner: string, id: string, limit: number): Promise<WebhookEvent[]> {
    const { rows } = await this.#store.query<WebhookEvent>(
      `select id, received_at as "receivedAt", payload from routine_events
       where owner = $1 and routine_id = $2 and consumed_at is null order by received_at, id collate "C" limit $3`,
      [owner, id, limit],
    )
    return rows
  }

  /** The enabled webhook routines of every owner that have requests waiting. */
  waiting(): Promise<Routine[]> {
    return select(
      this.#store.query,
      `enabled and trigger_kind = 'webhook' and exists (
         select from routine_events event
         where event.owner = routines.owner and event.routine_id = routines.id and event.consumed_at is null)
       order by id collate "C" limit ${MAX_PER_PASS}`,
    )
  }

  /** A request stays with the first task that took it. */
  async claimEvents(owner: string, ids: readonly string[], taskId: string, at: Date): Promise<void> {
    await this.#store.query(
      `update routine_events set consumed_at = $4, run_id = $3
       where owner = $1 and id = any($2::text[]) and consumed_at is null`,
      [owner, ids, taskId, at],
    )
  }

  async #removeIn(query: Query, condition: string, params: SqlValue[]): Promise<Routine[]> {
    const { rows } = await query<Routine>(`delete from routines where ${condition} returning ${COLUMNS}`, params)
    for (const routine of rows) {
      await query('delete from routine_runs where owner = $1 and routine_id = $2', [routine.owner, routine.id])
      await this.#closeWebhookIn(query, routine)
    }
    return rows
  }

  async #closeWebhookIn(query: Query, { owner, id }: RoutineKey): Promise<void> {
    await query('delete from routine_events where owner = $1 and routine_id = $2', [owner, id])
    await this.#secrets.removeIn(query, owner, webhookSecret(id))
  }
}

async function select<Found = Routine>(query: Query, condition: string, params?: SqlValue[]): Promise<Found[]> {
  return (await query<Found>(`select ${COLUMNS} from routines where ${condition}`, params)).rows
}

function found([routine]: Routine[]): Routine {
  if (!routine) throw new RoutineNotFoundError()
  return routine
}

/** The values in the order of `SETTINGS`. */
function valuesOf(settings: RoutineSettings): SqlValue[] {
  const { name, prompt, trigger, cron, runAt, tz, enabled, nextRunAt, until, mailQuery } = settings
  return [name, prompt, trigger, cron, runAt, tz, enabled, nextRunAt, until, mailQuery]
}
