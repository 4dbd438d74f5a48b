/** What the queries over the tables `threads` and `runs` share. */
import type { Query } from '#core/db/store.ts'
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

/** The whole message list of the row `runs`. A draft may hold only what follows the list of its parent. */
export const EXPANDED_MESSAGES = `case when runs.meta->>'messagesMode' = 'tail-v1' then coalesce((
    select parent.messages from runs parent
    where parent.thread_id = runs.thread_id and parent.id = runs.parent_run_id order by parent.seq desc limit 1
  ), '[]') || runs.messages else runs.messages end`

/** The column `byte_size`, from a row's JSON texts: the events and messages of a run or draft, the meta of a summary. */
export function byteSize(...texts: (string | undefined)[]): number {
  return texts.reduce((sum, text = '') => sum + Buffer.byteLength(text), 0)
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
