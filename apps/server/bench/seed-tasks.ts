/*
 * Fills a database with the past of one routine that has succeeded again and again. A single task
 * object serves as the template for every run; one SQL statement numbers the runs, dates them
 * backwards from now and derives all their rows from that list. The work thus stays one round
 * trip, whatever the count.
 */
import { ensureIdentity } from '#background/overview/identity.ts'
import { donePlan, pendingPlan, type Task } from '#background/tasks/types.ts'
import { jsonb, type Store } from '#core/db/store.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** As long as a model's usual report. */
const REPORT = '今天没有新的情况，天气转凉，下午的会照常。'.repeat(16)
/**
 * The first 200 of the report's 336 characters, stored as the body of each trace row.
 */
const NOTICE = REPORT.slice(0, 200)

/**
 * Id and both times are left out because they differ by run: the statement merges them into this
 * JSON with `||`.
 */
const finished: Omit<Task, 'id' | 'createdAt' | 'updatedAt'> = {
  title: '简报',
  prompt: `写简报\n\n${zhCN.routines.webhookRun}\n${zhCN.routines.continuity}`,
  kind: 'agent',
  status: 'succeeded',
  result: REPORT,
  plan: donePlan(pendingPlan(zhCN.tasks.plan.agent)),
  evidence: [],
  input: {},
  state: { connectionId: null },
  attempts: 1,
  leaseId: null,
  leaseUntil: null,
  artifactIds: [],
  agentId: DEFAULT_AGENT,
  routineId: 'briefing',
  outcomePublished: true,
}

/** The runs of a routine, ten minutes apart, each with the rows that a real one leaves. */
export async function seedFinishedTasks(store: Store, count: number): Promise<void> {
  // Awaited before the insert, whose every row carries this owner.
  await ensureIdentity(store, DEFAULT_OWNER)
  // Each run gives 11 rows, so 10,000 runs give 110,000 and reach back about 69 days. The place
  // from `with ordinality` keeps trace ids apart where a kind repeats: the three run-events of
  // task-1 become task-1:5, task-1:6 and task-1:7. PostgreSQL carries out the inserts under `with`
  // although the last one reads only from run.
  await store.query(
    `with run as (
       select 'task-' || n id, began, to_char(began at time zone 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"') iso
       from generate_series(1, $2::int) n, lateral (select now() - n * interval '10 minutes' as began) moment),
     tasks as (
       insert into records (owner, kind, id, data, updated_at)
       select $1, 'tasks', id, $3::jsonb || jsonb_build_object('id', id, 'createdAt', iso, 'updatedAt', iso), began from run),
     traces as (
       insert into records (owner, kind, id, data, updated_at)
       select $1, kind, id || ':' || place, jsonb_build_object('id', id || ':' || place, 'taskId', id, 'title', '简报', 'createdAt', iso,
         'body', $4::text), began
       from run, unnest(array['notifications', 'agent-artifacts', 'runs', 'model-call-usage',
         'run-events', 'run-events', 'run-events']) with ordinality trace (kind, place)),
     totals as (insert into run_usage (id, owner, task_id, created_at) select id, $1, id, began from run),
     reports as (
       insert into proactive_messages (id, owner, thread_id, task_id, title, text, created_at, announced_at)
       select id, $1, 'main', id, '简报', '', began, began from run)
     insert into routine_runs (id, owner, routine_id, task_id, scheduled_for, started_at, status)
     select id, $1, 'briefing', id, began, began, 'succeeded' from run`,
    [DEFAULT_OWNER, count, jsonb(finished), NOTICE],
  )
}
