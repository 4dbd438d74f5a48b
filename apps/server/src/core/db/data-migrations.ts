// The statements of `schema.ts` that rewrite what older releases stored. Odd data must never stop one of them:
// the database would not open again.

/** Captures year, month, day, the time of day, and the offset unless it is "Z". */
const DATE_TIME =
  '^([1-9][0-9]{3})-(0[1-9]|1[0-2])-(0[1-9]|[12][0-9]|3[01])' +
  'T((?:[01][0-9]|2[0-3]):[0-5][0-9]:[0-5][0-9](?:[.][0-9]{1,6})?)' +
  '(?:Z|([+-](?:[01][0-9]|2[0-3]):[0-5][0-9]))$'

/**
 * Of equal memories the one updated last survives. `createdAt` is put together from its pieces, because a cast
 * raises on 30 February and on offsets beyond 15:59.
 */
export const moveLegacyMemories = `
  insert into memories_v2 (owner, id, content, provenance, scope, digest, created_at, updated_at)
  select owner, id, content,
    left(coalesce(nullif(btrim(data->>'source', ' '), ''), 'You'), 500),
    coalesce(nullif(data->>'scope', ''), 'user'),
    encode(sha256(convert_to(lower(content), 'UTF8')), 'hex'),
    case when extract(day from created_on) = piece[3]::int
      then (created_on + piece[4]::time - coalesce(piece[5], '0')::interval) at time zone 'UTC'
      else updated_at end,
    updated_at
  from records,
    lateral (select
      left(btrim(data->>'text', ' '), 6000) as content,
      regexp_match(data->>'createdAt', '${DATE_TIME}') as piece) parsed,
    lateral (select make_date(piece[1]::int, piece[2]::int, 1) + (piece[3]::int - 1) as created_on) calendar
  where kind = 'memories' and content <> ''
  order by records.updated_at desc, id collate "C" desc
  on conflict (owner, scope, digest) where deleted_at is null do nothing`

/** Runs without messages are left out: an aggregate of nothing is null, which the column refuses. */
export const classifyRunMessages = `
  update runs set messages = (
    select jsonb_agg(
      case jsonb_typeof(message) when 'object'
        then message || mark || jsonb_build_object('metadata',
          case jsonb_typeof(message->'metadata') when 'object' then (message->'metadata') || mark else mark end)
        else message end
      order by place)
    from jsonb_array_elements(messages) with ordinality as entry (message, place),
      jsonb_build_object('kind', case
        when message ?| array['actionId', 'approvalId'] then 'approval'
        when message->>'role' in ('tool', 'reasoning')
          or (jsonb_typeof(message->'toolCalls') = 'array' and message->'toolCalls' <> '[]') then 'progress'
        when message->>'role' in ('system', 'developer') then 'system'
        else 'reply' end) as mark)
  where jsonb_typeof(messages) = 'array' and messages <> '[]'`

export const summariseActions = `
  update records set data = data || jsonb_build_object('summary', jsonb_build_object(
    'what', case data->>'kind' when 'computer.command' then '在本机运行命令' else data->>'title' end,
    'where', coalesce(
      data#>>'{data,cwd}', data#>>'{data,seen,title}', data#>>'{data,server}', data->>'account', '这台电脑'),
    'why', coalesce(data#>>'{data,reason}', '这项操作需要你确认后才会执行。')))
  where kind = 'actions'`

export const disableNamingMemories = `
  update memories_v2 set enabled = false, updated_at = now()
  where scope = 'user' and deleted_at is null and content ~ '叫我|我叫|起名|你是'`

/** A goal belongs to the agent of its oldest task. */
export const assignGoalAgents = `
  update records goal set data = data || jsonb_build_object('agentId', coalesce((
    select task.data->>'agentId' from records task
    where task.owner = goal.owner and task.kind = 'tasks' and task.data->>'goalId' = goal.id
    order by task.updated_at, task.id collate "C" limit 1), 'default'))
  where kind = 'goals' and data->>'agentId' is null`

export const countUnknownCalls = `
  update run_usage set unknown_calls = counted.calls
  from (
    select owner, data->>'runId' as run_id,
      count(*) filter (where data->>'promptTokens' is null or data->>'completionTokens' is null) as calls
    from records where kind = 'model-call-usage' group by 1, 2) counted
  where run_usage.owner = counted.owner and run_usage.id = counted.run_id`
