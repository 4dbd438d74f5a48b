/**
 * The table of results on their way into a conversation. Each waits until it is announced (a turn was started for it, or
 * the user has been told without one) or dropped (never to be said).
 */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import { CLASSMATE_RUNS } from '#chat/agents/classmates/types.ts'
import { type ThreadRow, TURNS } from '#chat/threads/types.ts'
import type { SqlValue, Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { reportKeyOf } from '../outcomes/wording.ts'
import { TASKS, type Task } from '../tasks/types.ts'

/** A row of the queue, with what it is about. */
export interface QueuedResult {
  id: string
  owner: string
  threadId: string
  /** The id of a task or of a hand-off. */
  taskId: string
  agentId: string
  title: string
  text: string
  createdAt: Date
  /** A hand-off has none. */
  task: Task | null
  /** Who did a hand-off's work. */
  classmate: string | null
}

export interface ProactiveMessage extends Pick<QueuedResult, 'taskId' | 'agentId' | 'title' | 'text'> {
  /** An owner's key is queued once, ever. */
  key: string
}

const MAX_ROWS_PER_PASS = 500
const WAITING = 'announced_at is null and dropped_at is null'

export class ResultRows {
  readonly #store: Pick<Store, 'query' | 'cleanRecord'>

  constructor(store: Pick<Store, 'query' | 'cleanRecord'>) {
    this.#store = store
  }

  /** Nothing is queued for an agent that has been deleted. */
  async add(owner: string, threadId: string, message: ProactiveMessage, now: Date): Promise<void> {
    const { key, taskId, agentId } = message
    const { title, text } = this.#store.cleanRecord(owner, message)
    await this.#store.query(
      `insert into proactive_messages (id, owner, thread_id, task_id, agent_id, title, text, created_at)
       select $1, $2, $3, $4, $5, $6, $7, $8
       where $5 = '${DEFAULT_AGENT}' or exists (select from agents where owner = $2 and id = $5)
       on conflict do nothing`,
      [rowId(owner, key), owner, threadId, taskId, agentId, title, text, now],
    )
  }

  /** Of every owner, oldest first. */
  waiting(): Promise<QueuedResult[]> {
    return this.#read(WAITING)
  }

  /** All that the thread has been given of these tasks. */
  of({ owner, id }: Pick<ThreadRow, 'owner' | 'id'>, taskIds: readonly string[]): Promise<QueuedResult[]> {
    const ofThese = 'queued.owner = $1 and thread_id = $2 and task_id = any($3::text[]) and dropped_at is null'
    return this.#read(ofThese, [owner, id, taskIds])
  }

  /** A turn is on record a moment before its rows are marked. Killed in between, it is resumed and tells of them. */
  async announceCutOff(now: Date): Promise<void> {
    await this.#store.query(
      `update proactive_messages queued set announced_at = $1 from records turn
       where ${WAITING} and turn.owner = queued.owner and turn.kind = '${TURNS}'
         and data->>'threadId' = thread_id and data->>'trigger' = 'result' and data->>'status' = 'awaiting_resume'
         and data->'taskIds' ? task_id and queued.created_at <= (data->>'startedAt')::timestamptz`,
      [now],
    )
  }

  /**
   * Announced, but the last turn for them has since been stopped, has failed, or was cut off for good. The queue follows
   * that up at once, unless the process ended first.
   */
  leftBehind(since: Date): Promise<QueuedResult[]> {
    const thoseOfSuchTurns = `queued.id in (
      select queued.id from proactive_messages queued join (
        select distinct on (owner, data->>'threadId', turn_task_id) owner, turn_task_id, data
        from records, jsonb_array_elements_text(data->'taskIds') turn_task_id
        where kind = '${TURNS}' and data ? 'taskIds'
        order by owner, data->>'threadId', turn_task_id, data->>'startedAt' collate "C" desc
      ) turn on (turn.owner, turn.data->>'threadId', turn_task_id) = (queued.owner, thread_id, task_id)
      where dropped_at is null and turn.data->>'outcome' <> 'normal'
        and turn.data->>'status' is distinct from 'awaiting_resume'
        and (turn.data->>'endedAt')::timestamptz > greatest($1, announced_at) and announced_at is not null)`
    return this.#read(thoseOfSuchTurns, [since])
  }

  announce(rows: readonly QueuedResult[], now: Date): Promise<void> {
    return this.#mark(rows, 'announced_at = coalesce(announced_at, $2)', [now])
  }

  drop(rows: readonly QueuedResult[], now: Date): Promise<void> {
    return this.#mark(rows, 'dropped_at = $2', [now])
  }

  /** Has the rows wait again. */
  requeue(rows: readonly QueuedResult[]): Promise<void> {
    return this.#mark(rows, 'announced_at = null')
  }

  /** Oldest first. */
  async #read(condition: string, params?: SqlValue[]): Promise<QueuedResult[]> {
    const { rows } = await this.#store.query<QueuedResult>(
      `select queued.id, queued.owner, thread_id as "threadId", task_id as "taskId", queued.agent_id as "agentId",
         title, text, queued.created_at as "createdAt", task.data as task, classmate.name as classmate
       from proactive_messages queued
         left join records task on (task.owner, task.kind, task.id) = (queued.owner, '${TASKS}', task_id)
         left join records run on (run.owner, run.kind, run.id) = (queued.owner, '${CLASSMATE_RUNS}', task_id)
         left join agents classmate on (classmate.owner, classmate.id) = (run.owner, run.agent_id)
       where ${condition} order by queued.created_at, queued.id collate "C" limit ${MAX_ROWS_PER_PASS}`,
      params,
    )
    return rows
  }

  async #mark(rows: readonly QueuedResult[], change: string, params: SqlValue[] = []): Promise<void> {
    if (rows.length === 0) return
    await this.#store.query(
      `update proactive_messages set ${change} where id = any($1::text[]) and dropped_at is null`,
      [rows.map(({ id }) => id), ...params],
    )
  }
}

export function isCheckIn({ task }: QueuedResult): boolean {
  return task?.routineId === CHECK_IN_ROUTINE
}

/** The task itself couldn't reach its model, so a turn would only fail too. */
export function isOffline({ task }: QueuedResult): boolean {
  return task?.status === 'failed' && task.errorCategory === 'network'
}

/** A single reminder whose run has only put it into words: a turn could do no more than say them again. */
export function isReadyToSay({ task, text }: QueuedResult): boolean {
  return task?.status === 'succeeded' && Boolean(task.runsOnce && task.state.onlyWords) && task.result?.trim() === text
}

/**
 * A turn is given the task as it stands. When that has a row of its own, an earlier row would have it told twice, and
 * one that has gone on, as after an answer, has nothing to tell yet.
 */
export function isOutdated({ id, owner, task }: QueuedResult): boolean {
  const key = task && reportKeyOf(task)
  return key ? id !== rowId(owner, key) : task !== null
}

function rowId(owner: string, key: string): string {
  return sha256Hex(`${owner}:${key}`)
}
