import {
  assignGoalAgents,
  classifyRunMessages,
  countUnknownCalls,
  disableNamingMemories,
  moveLegacyMemories,
  summariseActions,
} from './data-migrations.ts'

/** Statements that are applied together or not at all. */
export type Migration = readonly string[]

/** Run on every start, before the migrations. */
export const baseTables: readonly string[] = [
  `create table if not exists records (
    owner text not null, kind text not null, id text not null,
    data jsonb not null,
    updated_at timestamptz not null default now(),
    primary key (owner, kind, id))`,
  'create table if not exists schema_version (id integer primary key check (id = 1), version integer not null)',
  'insert into schema_version (id, version) values (1, 0) on conflict (id) do nothing',
]

/** A database's version is the number of these it has applied: add at the end, and never change a released one. */
export const migrations: readonly Migration[] = [
  // 1: chat threads and their runs
  [
    `create table threads (
      id text primary key, owner text not null, agent_id text not null default 'default',
      name text, archived boolean not null default false,
      created_at timestamptz not null default now(), updated_at timestamptz not null default now())`,
    'create index threads_owner_agent on threads (owner, agent_id, updated_at desc)',
    `create table runs (
      seq bigint generated always as identity primary key, id text not null,
      thread_id text not null references threads (id) on delete cascade, parent_run_id text,
      events jsonb not null, messages jsonb not null default '[]', meta jsonb, byte_size integer not null,
      created_at timestamptz not null default now())`,
    'create index runs_thread on runs (thread_id, seq)',
  ],
  // 2: one settings document for each module
  [
    `create table settings (
      owner text not null, module text not null, "json" jsonb not null,
      updated_at timestamptz not null default now(),
      primary key (owner, module))`,
  ],
  // 3: shell commands
  [
    `create table command_runs (
      id text primary key, owner text not null, command text not null, cwd text not null,
      status text not null, pid integer, output_path text not null, exit_code integer,
      started_at timestamptz not null default now(), completed_at timestamptz)`,
    'create index command_runs_owner on command_runs (owner, started_at)',
  ],
  // 4: a command belongs to an agent
  [
    `alter table command_runs add column agent_id text not null default 'default'`,
    'create index command_runs_owner_agent on command_runs (owner, agent_id, started_at desc)',
  ],
  // 5: secrets; one without a ciphertext lives in the system's keychain
  [
    `create table secrets (
      owner text not null, name text not null, ciphertext text,
      updated_at timestamptz not null default now(),
      primary key (owner, name))`,
  ],
  // 6: agents; nothing uses `groups` or `group_id`
  [
    `create table agents (
      id text not null, owner text not null, name text not null,
      description text not null default '', persona text not null default '',
      look jsonb not null default '{}', model_role_overrides jsonb not null default '{}',
      created_at timestamptz not null default now(), updated_at timestamptz not null default now(),
      primary key (owner, id))`,
    `create table groups (
      id text primary key, owner text not null, name text not null, member_ids jsonb not null default '[]',
      created_at timestamptz not null default now())`,
    'alter table threads add column group_id text',
  ],
  // 7: memories move from records into a table
  [
    `create table memories_v2 (
      id text not null, owner text not null, content text not null, provenance text not null default 'You',
      enabled boolean not null default true, review_state text not null default 'confirmed',
      scope text not null default 'user', agent_id text, digest text, deleted_at timestamptz,
      created_at timestamptz not null default now(), updated_at timestamptz not null default now(),
      primary key (owner, id))`,
    'create index memories_v2_owner on memories_v2 (owner, updated_at desc)',
    'create unique index memories_v2_digest on memories_v2 (owner, scope, digest) where deleted_at is null',
    moveLegacyMemories,
    `delete from records where kind = 'memories'`,
  ],
  // 8: kinds of memories
  [`alter table memories_v2 add column kind text not null default 'fact'`],
  // 9: routines
  [
    `create table routines (
      owner text not null, id text not null, agent_id text not null default 'default',
      name text not null, prompt text not null, cron text not null, tz text not null,
      enabled boolean not null default true, last_run_at timestamptz, next_run_at timestamptz,
      created_at timestamptz not null default now(), updated_at timestamptz not null default now(),
      primary key (owner, id))`,
    'create index routines_due on routines (next_run_at) where enabled',
    `create table routine_runs (
      id text primary key, owner text not null, routine_id text not null, task_id text,
      scheduled_for timestamptz not null, started_at timestamptz not null default now(),
      status text not null, error text,
      unique (owner, routine_id, scheduled_for))`,
  ],
  // 10: the queue of proactive messages
  [
    `create table proactive_messages (
      id text primary key, owner text not null, thread_id text not null, task_id text not null,
      agent_id text not null default 'default', title text not null, text text not null,
      created_at timestamptz not null default now(), announced_at timestamptz, dropped_at timestamptz)`,
    'create index proactive_pending on proactive_messages (created_at) where announced_at is null and dropped_at is null',
  ],
  // 11: tokens and cost of each run
  [
    `create table run_usage (
      id text primary key, owner text not null, agent_id text not null default 'default',
      thread_id text, task_id text, profile_id text,
      prompt_tokens integer not null default 0, completion_tokens integer not null default 0,
      cost_estimate double precision, created_at timestamptz not null default now())`,
    'create index run_usage_recent on run_usage (owner, created_at)',
    'create index run_usage_agent on run_usage (owner, agent_id, created_at)',
  ],
  // 12: artifacts and the panel that shows them
  [
    `create table artifacts (
      id text primary key, owner text not null, agent_id text not null default 'default', thread_id text, task_id text,
      kind text not null, title text not null, mime text not null, source text not null,
      current_version integer not null default 0,
      created_at timestamptz not null default now(), updated_at timestamptz not null default now())`,
    'create index artifacts_recent on artifacts (owner, agent_id, updated_at)',
    `create table artifact_versions (
      artifact_id text not null references artifacts (id) on delete cascade, version integer not null,
      sha256 text not null, size bigint not null, path text not null,
      created_at timestamptz not null default now(),
      primary key (artifact_id, version))`,
    `create table panel_state (
      owner text not null, agent_id text not null, state jsonb not null,
      updated_at timestamptz not null default now(),
      primary key (owner, agent_id))`,
  ],
  // 13: what was forgotten
  [
    `create table memories_forgotten (
      owner text not null, scope text not null, digest text not null,
      forgotten_at timestamptz not null default now(),
      primary key (owner, scope, digest))`,
  ],
  // 14: a thread's to-do list
  [`alter table threads add column if not exists todos jsonb not null default '[]'`],
  // 15: hidden and unread agents
  [
    'alter table agents add column if not exists hidden boolean not null default false',
    'alter table agents add column if not exists unread boolean not null default false',
  ],
  // 16: kinds of messages
  [classifyRunMessages],
  // 17: summaries on approval cards
  [summariseActions],
  // 18: whom a memory is about
  ['alter table memories_v2 add column subject text', disableNamingMemories],
  // 19: records by agent, goal, task and status
  [
    assignGoalAgents,
    `alter table records add column agent_id text generated always as (coalesce(data->>'agentId', 'default')) stored`,
    'create index records_owner_kind_agent on records (owner, kind, agent_id)',
    `create index records_goal on records (owner, kind, (data->>'goalId'))`,
    `create index records_task on records (owner, kind, (data->>'taskId'))`,
    `create index records_status on records (kind, (data->>'status'), owner)`,
  ],
  // 20: where a memory came from
  ['alter table memories_v2 add column if not exists origin jsonb'],
  // 21: corrections and habits
  [
    `alter table memories_v2 add column if not exists corrections jsonb not null default '[]'`,
    'alter table memories_v2 add column if not exists observation jsonb',
    'alter table memories_v2 add column if not exists habit_key text',
    `create unique index if not exists memories_habit on memories_v2 (owner, scope, habit_key)
      where deleted_at is null and habit_key is not null`,
    `create table if not exists memories_habits_forgotten (
      owner text not null, scope text not null, digest text not null,
      primary key (owner, scope, digest))`,
  ],
  // 22: routines that run once
  ['alter table routines add column if not exists run_at timestamptz'],
  // 23: records by thread, and turns that haven't ended
  [
    `create index if not exists records_thread on records (owner, kind, (data->>'threadId'))`,
    `create index if not exists records_open_turns on records (owner)
      where kind = 'thread-turns' and not (data ? 'outcome')`,
  ],
  // 24: lessons from tasks
  ['alter table memories_v2 add column if not exists lesson jsonb'],
  // 25: consolidated memories
  [
    'alter table memories_v2 add column if not exists retired jsonb',
    'alter table memories_v2 add column if not exists consolidated_by text',
  ],
  // 26: model calls that reported no usage
  [
    'alter table run_usage add column if not exists unknown_calls integer not null default 0',
    `create index if not exists records_model_call_run on records (owner, (data->>'runId'))
      where kind = 'model-call-usage'`,
    countUnknownCalls,
  ],
  // 27: routines started by a webhook
  [
    `alter table routines add column if not exists trigger_kind text not null default 'schedule'`,
    `create table if not exists routine_events (
      id text primary key, owner text not null, routine_id text not null,
      received_at timestamptz not null default now(), payload text not null, consumed_at timestamptz, run_id text)`,
    `create index if not exists routine_events_waiting on routine_events (owner, routine_id, received_at)
      where consumed_at is null`,
  ],
  // 28: what maintenance and the agents' activity look for, however many tasks have finished
  [
    `create index if not exists tasks_unpublished on records (updated_at)
      where kind = 'tasks' and data->>'outcomePublished' is distinct from 'true'`,
    `create index if not exists tasks_recent on records (owner, agent_id, (data->>'updatedAt') collate "C")
      where kind = 'tasks'`,
    `create index if not exists tasks_of_mail on records (owner, (data->'input'->>'messageId')) where kind = 'tasks'`,
    `create index if not exists records_model_call_age on records (updated_at) where kind = 'model-call-usage'`,
    'create index if not exists run_usage_age on run_usage (created_at)',
    'create index if not exists routine_runs_age on routine_runs (started_at)',
    'create index if not exists routine_runs_task on routine_runs (task_id)',
    'create index if not exists proactive_age on proactive_messages ((coalesce(announced_at, dropped_at)))',
  ],
  // 29: actions by the chat that proposed them
  [
    `create index if not exists actions_of_chat on records (owner, (data->'chat'->>'threadId'))
      where kind = 'actions'`,
  ],
  // 30: routines that wait for something. Nothing reads `fixed_tz` any more.
  [
    'alter table routines add column if not exists until text',
    'alter table routines add column if not exists mail_query text',
    'alter table routines add column if not exists fixed_tz boolean not null default false',
  ],
  // 31: copies of mails without their texts, which nothing reads
  [`update records set data = data || '{"body": ""}' where kind = 'mail' and data ? 'connectionId'`],
]
