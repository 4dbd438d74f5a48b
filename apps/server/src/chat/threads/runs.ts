/**
 * The stored runs of threads. Only the newest run of a thread holds the message list and its snapshot; older ones
 * keep their events. A running turn has a draft row, which storing its run removes.
 */
import { EventType } from '@ag-ui/core'
import { jsonb, type Query, type Store } from '#core/db/store.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { withNewestPictures } from '../history/pictures.ts'
import type { ChatMessage } from '../messages/types.ts'
import type { CachedHistory, ThreadCache } from './cache.ts'
import { compactSafely } from './compaction.ts'
import { ThreadNotFoundError } from './errors.ts'
import { firstSeen, hasTime, joinLists, startsWith, withTimes } from './message-lists.ts'
import { threadNameFrom } from './name.ts'
import { withSnapshot } from './replay.ts'
import {
  byteSize,
  EXPANDED_MESSAGES,
  IS_RUN,
  insertThread,
  THREAD_COLUMNS,
  type ThreadColumns,
  threadRow,
} from './rows.ts'
import type { Run, StoredRun, ThreadHead } from './types.ts'

export interface PersistOptions {
  /** Marks a run that brings the user something unasked, which makes its agent unread. */
  meta?: object
  /** A later turn has begun on the thread. */
  overtaken?: boolean
}

export interface Draft extends Run {
  owner: string
  agentId: string
}

const NO_HEAD: ThreadHead = { runId: null, messages: [], seq: 0, stored: false }

/** Checks no owner. What is written for a thread that doesn't exist is dropped: a deleted one never comes back. */
export class Runs {
  readonly #store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>
  readonly #cache: ThreadCache

  constructor(store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>, cache: ThreadCache) {
    this.#store = store
    this.#cache = cache
  }

  /** Reads no earlier run. */
  async head(threadId: string): Promise<ThreadHead> {
    if (!this.#cache.rows.has(threadId)) return NO_HEAD
    const known = this.#cache.history(threadId).head
    return known ?? this.#cache.exclusive(threadId, () => this.#headOf(threadId, this.#cache.history(threadId)))
  }

  /** All runs, oldest first, and the message list as the last of them left it. */
  async loadRuns(threadId: string): Promise<{ runs: StoredRun[]; messages: readonly ChatMessage[] }> {
    if (!this.#cache.rows.has(threadId)) return { runs: [], messages: [] }
    return this.#cache.exclusive(threadId, async () => {
      const history = this.#cache.history(threadId)
      const { messages } = await this.#headOf(threadId, history)
      history.runs ??= [...(await this.#readRuns(threadId)).map(withoutSnapshots), ...history.unsaved]
      return { runs: [...history.runs], messages }
    })
  }

  /** Stores a finished run in one transaction, with saved credentials replaced. Never loses what newer runs said. */
  persist(run: Run, { meta, overtaken = false }: PersistOptions = {}): Promise<void> {
    const { threadId, runId, base, createdAt } = run
    return this.#cache.exclusive(threadId, async () => {
      const thread = this.#cache.rows.get(threadId)
      if (!thread) return
      const history = this.#cache.history(threadId)
      const head = await this.#headOf(threadId, history)
      const { events, messages } = this.#storedForm(thread.owner, run, head, overtaken)
      const [eventsText, messagesText] = [jsonb(withSnapshot(events, messages)), jsonb(messages)]
      const metaText = jsonb(meta && this.#store.cleanRecord(thread.owner, meta))

      const stored = await this.#store.transaction(async (query) => {
        const { rows: touched } = await query<ThreadColumns>(
          `update threads set updated_at = greatest(updated_at, $2), name = coalesce(name, $3)
           where id = $1 returning ${THREAD_COLUMNS}`,
          [threadId, createdAt, threadNameFrom(messages)],
        )
        if (meta && !this.#cache.sent.has(threadId)) {
          await query('update agents set unread = true where owner = $1 and id = $2', [thread.owner, thread.agentId])
        }
        await query(DELETE_DRAFT, [threadId, base.seq, draftId(runId)])
        await emptyOlderRuns(query, threadId, base.seq)
        const { rows: inserted } = await query<{ seq: number }>(
          `insert into runs (thread_id, id, parent_run_id, events, messages, meta, byte_size, created_at)
           values ($1, $2, $3, $4::jsonb, $5::jsonb, $6::jsonb, $7, $8) returning seq`,
          [
            threadId,
            runId,
            base.runId,
            eventsText,
            messagesText,
            metaText,
            byteSize(eventsText, messagesText),
            createdAt,
          ],
        )
        return { touched, seq: inserted[0]?.seq ?? 0 }
      })

      for (const row of stored.touched) this.#cache.rows.set(threadId, threadRow(row))
      history.head = { runId, messages, seq: stored.seq, stored: true }
      history.runs?.push({ runId, events, createdAt })
    })
  }

  /** Remembers a run that the store refused, so that the conversation goes on from it while the server runs. */
  keepUnsaved(run: Run, { overtaken = false }: PersistOptions = {}): Promise<void> {
    const { threadId, runId, createdAt } = run
    return this.#cache.exclusive(threadId, async () => {
      const thread = this.#cache.rows.get(threadId)
      const history = this.#cache.history(threadId)
      if (!thread || !history.head) return
      const { events, messages } = this.#storedForm(thread.owner, run, history.head, overtaken)
      history.head = { runId, messages, seq: history.head.seq, stored: false }
      history.unsaved.push({ runId, events, createdAt })
      history.runs?.push({ runId, events, createdAt })
    })
  }

  /**
   * Stores the first draft of a turn, in one transaction with its thread, when that is new, and with what
   * `inTransaction` adds. Raises `ThreadNotFoundError` for a thread of another owner.
   */
  begin(draft: Draft, inTransaction: (query: Query) => Promise<void>): Promise<void> {
    const { threadId, owner, agentId } = draft
    return this.#cache.exclusive(threadId, async () => {
      const known = this.#cache.rows.get(threadId)
      const head = known ? await this.#headOf(threadId, this.#cache.history(threadId)) : NO_HEAD
      const thread = await this.#store.transaction(async (query) => {
        const row = known ?? (await insertThread(query, { id: threadId, owner, agentId }))
        if (row?.owner !== owner) throw new ThreadNotFoundError()
        await this.#replaceDraft(query, draft, head)
        await inTransaction(query)
        return row
      })
      this.#cache.rows.set(threadId, thread)
    })
  }

  /** Replaces the draft of a running turn. */
  writeDraft(run: Run): Promise<void> {
    const { threadId } = run
    return this.#cache.exclusive(threadId, async () => {
      const thread = this.#cache.rows.get(threadId)
      if (!thread) return
      const head = await this.#headOf(threadId, this.#cache.history(threadId))
      await this.#replaceDraft(this.#store.query, { ...run, owner: thread.owner, agentId: thread.agentId }, head)
    })
  }

  /** The drafts of all threads, oldest first, each with its whole message list. */
  async drafts(): Promise<Draft[]> {
    type Row = Omit<Draft, 'base' | 'createdAt'> & { parent: string | null; at: Date }
    const { rows } = await this.#store.query<Row>(
      `select thread_id as "threadId", meta->>'runId' as "runId", meta->>'owner' as owner, meta->>'agentId' as "agentId",
         parent_run_id as parent, events, ${EXPANDED_MESSAGES} as messages, created_at as at
       from runs where meta->>'kind' = 'draft' order by seq`,
    )
    return rows.map(({ parent, at, ...draft }) => ({
      ...withoutSnapshots(draft),
      base: { runId: parent, seq: 0 },
      createdAt: at.toISOString(),
    }))
  }

  /** While the turn only adds messages, only those are written. */
  async #replaceDraft(query: Query, draft: Draft, head: ThreadHead): Promise<void> {
    const { threadId, runId, base, owner, agentId } = draft
    const tail = head.stored && head.runId === base.runId && startsWith(draft.messages, head.messages)
    const messages = draft.messages.slice(tail ? head.messages.length : 0)
    // Compacted first: a credential may have come in several pieces.
    const eventsText = jsonb(this.#store.cleanRecord(owner, withNewestPictures(compactSafely(draft.events))))
    const messagesText = jsonb(this.#store.cleanRecord(owner, withNewestPictures(messages)))
    const meta = jsonb({ kind: 'draft', runId, owner, agentId, ...(tail && { messagesMode: 'tail-v1' }) })
    const size = byteSize(eventsText, messagesText)
    await query(
      `with replaced as (${DELETE_DRAFT})
         insert into runs (thread_id, id, parent_run_id, events, messages, meta, byte_size, created_at)
         values ($1, $3, $4, $5::jsonb, $6::jsonb, $7::jsonb, $8, $9)`,
      [threadId, base.seq, draftId(runId), base.runId, eventsText, messagesText, meta, size, draft.createdAt],
    )
  }

  #storedForm(owner: string, run: Run, head: ThreadHead, overtaken: boolean): Pick<Run, 'events' | 'messages'> {
    const list = head.runId === run.base.runId ? run.messages : joinLists(head.messages, run.messages, overtaken)
    const form = { events: compactSafely(run.events), messages: withTimes(list, () => run.createdAt) }
    const { events, messages } = this.#store.cleanRecord(owner, form)
    // Earlier messages stay the very same objects: their sizes and encodings are remembered by identity.
    const cached = new Set(head.messages)
    return { events: asRead(events), messages: messages.map((one) => (cached.has(one) ? one : asRead(one))) }
  }

  async #headOf(threadId: string, history: CachedHistory): Promise<ThreadHead> {
    history.head ??= await this.#readHead(threadId)
    return history.head
  }

  async #readHead(threadId: string): Promise<ThreadHead> {
    const { rows } = await this.#store.query<{ id: string; seq: number; messages: ChatMessage[]; created_at: Date }>(
      `select id, seq, messages, created_at from runs
       where thread_id = $1 and ${IS_RUN} and seq >= coalesce((
         select max(seq) from runs where thread_id = $1 and ${IS_RUN} and messages <> '[]'
       ), 0) order by seq`,
      [threadId],
    )
    const [holder, newest] = [rows[0], rows.at(-1)]
    if (!holder || !newest) return NO_HEAD
    const times = holder.messages.every(hasTime) ? undefined : firstSeen(await this.#readRuns(threadId))
    const messages = withTimes(holder.messages, (id) => times?.get(id) ?? holder.created_at.toISOString())
    return { runId: newest.id, messages, seq: holder.seq, stored: holder === newest && !times }
  }

  async #readRuns(threadId: string): Promise<StoredRun[]> {
    const { rows } = await this.#store.query<{ id: string; events: ChatEvent[]; created_at: Date }>(
      `select id, events, created_at from runs where thread_id = $1 and ${IS_RUN} order by seq`,
      [threadId],
    )
    return rows.map((row) => ({ runId: row.id, events: row.events, createdAt: row.created_at.toISOString() }))
  }
}

const DELETE_DRAFT = 'delete from runs where thread_id = $1 and seq > $2 and id = $3'

/** Takes list and snapshot from the runs since `seq`. One that a draft builds on keeps its list until that is stored. */
async function emptyOlderRuns(query: Query, threadId: string, seq: number): Promise<void> {
  await query(
    `update runs set
       events = jsonb_path_query_array(events, '$[*] ? (@.type != "MESSAGES_SNAPSHOT")'),
       messages = case when exists (
         select from runs draft where draft.thread_id = $1 and draft.seq > $2
           and draft.parent_run_id = runs.id and draft.meta->>'messagesMode' = 'tail-v1'
       ) then messages else '[]' end
     where thread_id = $1 and seq >= $2 and ${IS_RUN} and messages <> '[]'`,
    [threadId, seq],
  )
}

/** Exactly what a later read of the stored value would give. */
function asRead<T>(value: T): T {
  return JSON.parse(jsonb(value) ?? '')
}

function draftId(runId: string): string {
  return `draft:${runId}`
}

function withoutSnapshots<T extends Pick<Run, 'events'>>(run: T): T {
  return { ...run, events: run.events.filter(({ type }) => type !== EventType.MESSAGES_SNAPSHOT) }
}
