import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import { jsonb, type Query, type SqlValue } from '#core/db/store.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { isRecord } from '#core/util/json.ts'
import { CLASSMATE_RUNS } from '../agents/classmates/types.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { withNewestPhotos } from '../history/pictures.ts'
import { type ChatMessage, returnedTasks } from '../messages/types.ts'
import { ThreadCache } from './cache.ts'
import { ThreadNotFoundError } from './errors.ts'
import { lastMessagesOf } from './last-messages.ts'
import { storedEvents } from './replay.ts'
import { byteSize, IS_RUN, insertThread, THREAD_COLUMNS, type ThreadColumns, threadRow } from './rows.ts'
import { Runs } from './runs.ts'
import {
  CODEX_THREADS,
  type LastMessage,
  RESULT_OWED,
  type ThreadListing,
  type ThreadMessage,
  type ThreadRow,
  type ThreadStore,
  type ThreadSummary,
  type Todo,
  TURNS,
} from './types.ts'

interface ListOptions {
  agentId: string
  includeArchived?: boolean
  limit?: number
  cursor?: string
}

const PAGE_SIZE = 50
const MAX_PAGE_SIZE = 200

/**
 * The stored conversations. An operation that takes an owner treats another owner's thread as one that doesn't exist.
 * Running a turn, appending a message and deleting go through the runner, which knows when a thread is busy.
 */
export class Threads {
  /** For the runner, the only writer of runs. */
  readonly runs: Runs
  readonly #store: ThreadStore
  readonly #cache: ThreadCache

  static async create(store: ThreadStore): Promise<Threads> {
    const cache = new ThreadCache()
    const threads = await store.query<ThreadColumns>(`select ${THREAD_COLUMNS} from threads`)
    for (const row of threads.rows) cache.rows.set(row.id, threadRow(row))
    const sent = await store.query<{ id: string }>(
      `select data->>'threadId' as id from records where kind = '${CLASSMATE_RUNS}'`,
    )
    for (const { id } of sent.rows) cache.sent.add(id)
    return new Threads(store, cache)
  }

  private constructor(store: ThreadStore, cache: ThreadCache) {
    this.#store = store
    this.#cache = cache
    this.runs = new Runs(store, cache)
  }

  // Threads.

  getThread(owner: string, threadId: string): ThreadRow | undefined {
    const thread = this.#cache.rows.get(threadId)
    return thread?.owner === owner ? thread : undefined
  }

  /** Whoever owns the thread: for the server's own work, never for a request. */
  findThread(threadId: string): ThreadRow | undefined {
    return this.#cache.rows.get(threadId)
  }

  /** Whether this is the hidden thread of a hand-off. */
  isSent(threadId: string): boolean {
    return this.#cache.sent.has(threadId)
  }

  /** Creates the thread unless it exists; one that exists keeps its agent. Raises when it is another owner's. */
  ensureThread(thread: { id: string; owner: string; agentId: string; sent?: boolean }): Promise<ThreadRow> {
    const { id, owner, sent } = thread
    return this.#cache.exclusive(id, async () => {
      const known = this.#cache.rows.get(id)
      if (known && known.owner !== owner) throw new ThreadNotFoundError()
      if (sent) this.#cache.sent.add(id)
      const row = known ?? (await insertThread(this.#store.query, thread))
      if (row?.owner !== owner) throw new ThreadNotFoundError()
      this.#cache.rows.set(id, row)
      return row
    })
  }

  /** Newest first, without the threads of hand-offs. */
  listOwnerThreads(owner: string, options: ListOptions): { threads: ThreadListing[]; nextCursor: string | null } {
    const { agentId, includeArchived, limit = PAGE_SIZE, cursor = '' } = options
    const all = this.#visible(owner)
      .filter((thread) => thread.agentId === agentId && (includeArchived || !thread.archived))
      .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt) || (a.id < b.id ? -1 : 1))
    const start = Math.max(0, Number.parseInt(cursor, 10) || 0)
    const end = start + Math.min(Math.max(limit, 1), MAX_PAGE_SIZE)
    return { threads: all.slice(start, end).map(threadListing), nextCursor: end < all.length ? String(end) : null }
  }

  /** A `name` of null clears it, until the next turn names the thread again. The thread keeps its place in lists. */
  updateThread(
    owner: string,
    threadId: string,
    { name, archived }: { name?: string | null; archived?: boolean },
  ): Promise<ThreadRow | undefined> {
    return this.#cache.exclusive(threadId, () =>
      this.#write(
        `update threads set name = case when $3 then $4 else name end, archived = coalesce($5, archived)
         where id = $1 and owner = $2`,
        [threadId, owner, name !== undefined, name, archived],
      ),
    )
  }

  // What was said.

  async messages(owner: string, threadId: string): Promise<ThreadMessage[]> {
    if (!this.getThread(owner, threadId)) return []
    const { messages } = await this.runs.head(threadId)
    return this.#store.cleanRecord(owner, messages).map(withTaskIds)
  }

  /** The ids alone, without cleaning all the messages once more. */
  async messageIds(owner: string, threadId: string): Promise<Set<string>> {
    if (!this.getThread(owner, threadId)) return new Set()
    const { messages } = await this.runs.head(threadId)
    return new Set(messages.map(({ id }) => id))
  }

  async events(owner: string, threadId: string): Promise<ChatEvent[]> {
    if (!this.getThread(owner, threadId)) return []
    const { runs, messages } = await this.runs.loadRuns(threadId)
    return this.#store.cleanRecord(owner, storedEvents(threadId, runs, withNewestPhotos(messages)))
  }

  /** The state that agent and page share, if it is an object. */
  async state(owner: string, threadId: string): Promise<Record<string, unknown> | undefined> {
    const events = await this.events(owner, threadId)
    const state: unknown = events.findLast((event) => event.type === EventType.STATE_SNAPSHOT)?.snapshot
    return isRecord(state) ? { ...state } : undefined
  }

  /** By agent id. Archived threads and hand-offs don't count. */
  lastMessages(owner: string): Promise<Map<string, LastMessage>> {
    const open = this.#visible(owner).filter(({ archived }) => !archived)
    return lastMessagesOf(this.#store.query, open)
  }

  /** The last stored message of every thread of every owner. */
  async lastMessageIds(): Promise<{ threadId: string; messageId: string }[]> {
    const { rows } = await this.#store.query<{ threadId: string; messageId: string }>(
      `select threads.id as "threadId", latest.id as "messageId" from threads cross join lateral (
         select messages->-1->>'id' as id from runs
         where thread_id = threads.id and ${IS_RUN} and messages <> '[]' order by seq desc limit 1
       ) latest`,
    )
    return rows
  }

  // To-dos.

  async getTodos(owner: string, threadId: string): Promise<Todo[]> {
    const { rows } = await this.#store.query<{ todos: Todo[] }>(
      'select todos from threads where id = $1 and owner = $2',
      [threadId, owner],
    )
    return rows[0]?.todos.map(({ content, status }) => ({ content, status })) ?? []
  }

  /** Replaces the list, and creates the thread if need be. `false`: it is another owner's. */
  async setTodos(owner: string, threadId: string, agentId: string, todos: readonly Todo[]): Promise<boolean> {
    const thread = await this.#cache.exclusive(threadId, () =>
      this.#write(
        `insert into threads (id, owner, agent_id, todos, created_at, updated_at) values ($1, $2, $3, $4::jsonb, $5, $5)
         on conflict (id) do update set todos = excluded.todos where threads.owner = excluded.owner`,
        [threadId, owner, agentId, jsonb(this.#store.cleanRecord(owner, todos)), new Date()],
      ),
    )
    return thread !== undefined
  }

  // Summaries of folded history. Neither operation checks an owner.

  saveSummary(threadId: string, { throughMessageId, content, folded }: ThreadSummary): Promise<void> {
    return this.#cache.exclusive(threadId, async () => {
      const owner = this.findThread(threadId)?.owner ?? DEFAULT_OWNER
      const meta = jsonb(this.#store.cleanRecord(owner, { kind: 'summary', throughMessageId, content, folded }))
      await this.#store.query(
        `insert into runs (id, thread_id, events, meta, byte_size) values ($1, $2, '[]', $3::jsonb, $4)`,
        [`summary:${randomUUID()}`, threadId, meta, byteSize(meta)],
      )
      this.#cache.history(threadId).summary = undefined
    })
  }

  async latestSummary(threadId: string): Promise<(ThreadSummary & { createdAt: string }) | undefined> {
    const { latest } =
      this.#cache.history(threadId).summary ??
      (await this.#cache.exclusive(threadId, async () => {
        const history = this.#cache.history(threadId)
        history.summary = { latest: await this.#readSummary(threadId) }
        return history.summary
      }))
    return latest
  }

  // For the runner.

  /** Keeps the thread's history in memory until the answered function is called. */
  pin(threadId: string): () => void {
    this.#cache.pinned.add(threadId)
    return () => this.#cache.pinned.delete(threadId)
  }

  /**
   * Deletes one thread of the owner or all those of an agent, with their runs, turn records, owed flags and ties to
   * Codex, in one transaction that `inTransaction` may add to. Answers their ids. No run may be active on them.
   */
  async remove(
    owner: string,
    { threadId, agentId }: { threadId: string; agentId?: never } | { agentId: string; threadId?: never },
    inTransaction?: (query: Query, threadIds: string[]) => Promise<unknown>,
  ): Promise<string[]> {
    const ids = await this.#store.transaction(async (query) => {
      const { rows } = await query<{ id: string }>(
        'delete from threads where owner = $1 and (id = $2 or agent_id = $3) returning id',
        [owner, threadId, agentId],
      )
      const deleted = rows.map(({ id }) => id)
      await query(
        `delete from records where owner = $1
         and ((kind = $2 and data->>'threadId' = any($4::text[])) or (kind in ($3, $5) and id = any($4::text[])))`,
        [owner, TURNS, RESULT_OWED, deleted, CODEX_THREADS],
      )
      await inTransaction?.(query, deleted)
      return deleted
    })
    await Promise.all(ids.map((id) => this.#cache.exclusive(id, async () => this.#forget(id))))
    return ids
  }

  /** Reads the owner's threads anew, after the stored history was rewritten from outside. */
  async reload(owner: string): Promise<void> {
    for (const { id } of [...this.#cache.rows.values()].filter((thread) => thread.owner === owner)) {
      await this.#cache.exclusive(id, async () => {
        this.runs.forget(owner, id)
        await this.#remember(`select ${THREAD_COLUMNS} from threads where id = $1`, [id])
      })
    }
  }

  #visible(owner: string): ThreadRow[] {
    return [...this.#cache.rows.values()].filter((thread) => thread.owner === owner && !this.isSent(thread.id))
  }

  #forget(threadId: string): void {
    this.#cache.rows.delete(threadId)
    this.#cache.forgetHistory(threadId)
  }

  #write(statement: string, params: SqlValue[]): Promise<ThreadRow | undefined> {
    return this.#remember(`${statement} returning ${THREAD_COLUMNS}`, params)
  }

  async #remember(sql: string, params: SqlValue[]): Promise<ThreadRow | undefined> {
    const { rows } = await this.#store.query<ThreadColumns>(sql, params)
    const thread = rows[0] && threadRow(rows[0])
    if (thread) this.#cache.rows.set(thread.id, thread)
    return thread
  }

  async #readSummary(threadId: string) {
    const { rows } = await this.#store.query<{ meta: Record<string, unknown>; created_at: Date }>(
      `select meta, created_at from runs where thread_id = $1 and meta->>'kind' = 'summary' order by seq desc limit 1`,
      [threadId],
    )
    if (!rows[0]) return undefined
    const { throughMessageId, content, folded } = rows[0].meta
    if (typeof throughMessageId !== 'string' || typeof content !== 'string' || typeof folded !== 'number') {
      return undefined
    }
    return { throughMessageId, content, folded, createdAt: rows[0].created_at.toISOString() }
  }
}

export function threadListing({ owner, ...thread }: ThreadRow): ThreadListing {
  return { ...thread, organizationId: '', createdById: owner }
}

/** A task's own delivery names its tasks in its metadata, the reply of a result turn in its mark. */
function withTaskIds(message: ChatMessage): ThreadMessage {
  const own = message.role === 'assistant' && message.metadata?.source === 'task' ? message.metadata.taskIds : undefined
  const taskIds = own ?? returnedTasks(message)
  return taskIds ? { ...message, taskIds } : message
}
