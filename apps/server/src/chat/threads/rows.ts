/** What the queries over the tables `threads` and `runs` share. */
import { jsonb, type Query } from '#core/db/store.ts'
import type { ThreadRow } from './types.ts'

export interface ThreadColumns {
  id: string
  owner: string
  agent_id: string
  name: string | null
  archived: boolean
  created_at: Date
  updated_at: Date
}

export const THREAD_COLUMNS = 'id, owner, agent_id, name, archived, created_at, updated_at'

/** A condition on a row of `runs`: the table also holds drafts and summaries. */
export const IS_RUN = `coalesce(meta->>'kind', '') not in ('draft', 'summary')`

/** In its meta, the mark of a row whose messages follow those of the rows before it. */
export const TAIL = { messagesMode: 'tail-v1' }

export const IS_TAIL = `meta->>'messagesMode' is not distinct from '${TAIL.messagesMode}'`

/**
 * A thread's list is the messages of its rows, one after the other, from the newest row on that meets this. As a `case`,
 * it reads no list to find that row.
 */
export const BEGINS_LIST = `case when ${IS_TAIL} then false else messages <> '[]' end`

/** The column `byte_size`, from a row's JSON texts: the events and messages of a run or draft, the meta of a summary. */
export function byteSize(...texts: (string | undefined)[]): number {
  return texts.reduce((sum, text = '') => sum + Buffer.byteLength(text), 0)
}

/** Exactly what a later read of the stored value would give. */
export function asRead<T>(value: T): T {
  return JSON.parse(jsonb(value) ?? '')
}

interface NewRow {
  threadId: string
  id: string
  parentRunId: string | null
  events: unknown
  messages: unknown
  meta?: object
  createdAt: string
  /** The rows of that id that come after the row `after` go. */
  replacing: { id: string; after: number }
}

/** Puts a run or a part of a draft behind the thread's other rows, in one statement. Answers its `seq`. */
export async function insertRow(query: Query, row: NewRow): Promise<number> {
  const { threadId, id, parentRunId, meta, createdAt, replacing } = row
  const [events, messages] = [jsonb(row.events), jsonb(row.messages)]
  const { rows } = await query<{ seq: number }>(
    `with replaced as (delete from runs where thread_id = $1 and id = $2 and seq > $3)
     insert into runs (thread_id, id, parent_run_id, events, messages, meta, byte_size, created_at)
     values ($1, $4, $5, $6::jsonb, $7::jsonb, $8::jsonb, $9, $10) returning seq`,
    [
      threadId,
      replacing.id,
      replacing.after,
      id,
      parentRunId,
      events,
      messages,
      jsonb(meta),
      byteSize(events, messages),
      createdAt,
    ],
  )
  return rows[0]?.seq ?? 0
}

/** Answers the thread of that id as it is stored, which may be an older one of somebody else. */
export async function insertThread(
  query: Query,
  { id, owner, agentId }: Pick<ThreadRow, 'id' | 'owner' | 'agentId'>,
): Promise<ThreadRow | undefined> {
  const { rows } = await query<ThreadColumns>(
    `insert into threads (id, owner, agent_id, created_at, updated_at) values ($1, $2, $3, $4, $4)
     on conflict (id) do update set id = excluded.id returning ${THREAD_COLUMNS}`,
    [id, owner, agentId, new Date()],
  )
  return rows[0] && threadRow(rows[0])
}

export function threadRow({ id, owner, name, archived, ...row }: ThreadColumns): ThreadRow {
  const times = { createdAt: row.created_at.toISOString(), updatedAt: row.updated_at.toISOString() }
  return { id, owner, agentId: row.agent_id, name, archived, ...times }
}
