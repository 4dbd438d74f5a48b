/**
 * The draft of a running turn: rows that each hold what the turn has added since the row before. A message that has
 * changed since, as a text does while it streams, is written anew with all that follows it: a credential may come in
 * pieces, and is found only where they stand together.
 */
import type { Store } from '#core/db/store.ts'
import { withNewestPictures } from '../history/pictures.ts'
import type { ChatMessage } from '../messages/types.ts'
import { compactSafely } from './compaction.ts'
import { goesOnFrom } from './message-lists.ts'
import { withoutSnapshots } from './replay.ts'
import { IS_TAIL, insertRow, TAIL } from './rows.ts'
import type { Run, ThreadHead } from './types.ts'

export interface Draft extends Run {
  owner: string
  agentId: string
}

/** What the rows of a draft hold by now. */
export interface WrittenDraft {
  runId: string
  messages: readonly ChatMessage[]
  rows: readonly DraftRow[]
}

/** How many of the run's events and messages are stored up to the end of the row `seq`. */
interface DraftRow {
  seq: number
  events: number
  messages: number
}

/** Brings the rows up to date, in one statement. Without `written` none of them counts, and all is written anew. */
export async function writeDraft(
  store: Pick<Store, 'query' | 'cleanRecord'>,
  draft: Draft,
  head: ThreadHead,
  written?: WrittenDraft,
): Promise<WrittenDraft> {
  const { threadId, runId, base, owner, agentId, events, messages, createdAt } = draft
  const kept = written?.runId === runId ? rowsStillTrue(written, messages) : []
  const continuesThread = () => head.runId === base.runId && goesOnFrom(head, messages)
  const isTail = kept.length > 0 || continuesThread()
  const last = kept.at(-1) ?? { seq: base.seq, events: 0, messages: isTail ? head.messages.length : 0 }

  const seq = await insertRow(store.query, {
    threadId,
    id: draftId(runId),
    parentRunId: base.runId,
    events: store.cleanRecord(owner, withNewestPictures(compactSafely(events.slice(last.events)))),
    messages: store.cleanRecord(owner, withNewestPictures(messages.slice(last.messages))),
    meta: { kind: 'draft', runId, owner, agentId, ...(isTail && TAIL) },
    createdAt,
    replacing: { id: draftId(runId), after: last.seq },
  })
  return { runId, messages, rows: [...kept, { seq, events: events.length, messages: messages.length }] }
}

/** All drafts, oldest first. `listUpTo` answers a thread's whole list as the run in the row `seq` left it. */
export async function readDrafts(
  { query }: Pick<Store, 'query'>,
  listUpTo: (threadId: string, seq: number) => Promise<readonly ChatMessage[]>,
): Promise<Draft[]> {
  type Row = Omit<Draft, 'base' | 'createdAt'> & { base: Draft['base']; isTail: boolean; at: Date }
  const { rows } = await query<Row>(
    `select thread_id as "threadId", meta->>'runId' as "runId", meta->>'owner' as owner, meta->>'agentId' as "agentId",
       jsonb_build_object('runId', parent_run_id, 'seq', coalesce((
         select max(seq) from runs run where run.thread_id = runs.thread_id and run.id = runs.parent_run_id
       ), 0)) as base,
       ${IS_TAIL} as "isTail", events, messages, created_at as at
     from runs where meta->>'kind' = 'draft' order by seq`,
  )
  const drafts = new Map<string, Draft>()
  for (const { isTail, at, ...row } of rows) {
    const known = drafts.get(row.runId)
    const before = known?.messages ?? (isTail ? await listUpTo(row.threadId, row.base.seq) : [])
    drafts.set(row.runId, {
      ...row,
      events: [...(known?.events ?? []), ...withoutSnapshots(row.events)],
      messages: [...before, ...row.messages],
      createdAt: at.toISOString(),
    })
  }
  return [...drafts.values()]
}

export function draftId(runId: string): string {
  return `draft:${runId}`
}

/** A turn leaves the messages that it doesn't change the very same objects. */
function rowsStillTrue({ rows, messages: before }: WrittenDraft, messages: readonly ChatMessage[]): DraftRow[] {
  const changed = before.findIndex((message, index) => message !== messages[index])
  return changed < 0 ? [...rows] : rows.filter((row) => row.messages <= changed)
}
