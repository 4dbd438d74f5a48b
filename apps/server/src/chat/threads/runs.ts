/**
 * The stored runs of threads. A run holds only the messages that it has added to the thread's list. When it has changed
 * what earlier ones say, as the outcome of an approval does, the rows that hold those are written anew. Only when it
 * has taken some away or put them in another order does it hold the whole list, and the runs before it their events:
 * a row takes no more than 256 MB. A running turn has a draft, which storing its run removes.
 */
import { EventType } from '@ag-ui/core'
import type { Query } from '#core/db/store.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { withoutPictures } from '../history/pictures.ts'
import type { ChatMessage } from '../messages/types.ts'
import { type CachedHistory, holdsOnlyCopy, type ThreadCache } from './cache.ts'
import { compactSafely } from './compaction.ts'
import { type Draft, draftId, readDrafts, writeDraft } from './drafts.ts'
import { ThreadNotFoundError } from './errors.ts'
import { beginsWith, firstSeen, hasTime, joinLists, withTimes } from './message-lists.ts'
import { threadNameFrom } from './name.ts'
import { withoutSnapshots } from './replay.ts'
import { type Revision, reviseRow, revisionOf } from './revision.ts'
import {
  asRead,
  BEGINS_LIST,
  IS_RUN,
  IS_TAIL,
  insertRow,
  insertThread,
  TAIL,
  THREAD_COLUMNS,
  type ThreadColumns,
  threadRow,
} from './rows.ts'
import type { Run, StoredRun, ThreadHead, ThreadStore } from './types.ts'

export interface PersistOptions {
  /** Marks a run that brings the user something unasked, which makes its agent unread. */
  meta?: object
  /** A later turn has begun on the thread. */
  overtaken?: boolean
}

interface StoredForm extends Pick<Revision, 'revised'> {
  events: readonly ChatEvent[]
  /** The thread's whole list. */
  messages: readonly ChatMessage[]
  /** What the run's own row holds of it: its end if `isTail`, else all. */
  own: readonly ChatMessage[]
  isTail: boolean
}

interface ListRow {
  id: string
  seq: number
  messages: ChatMessage[]
  created_at: Date
}

const NO_HEAD: ThreadHead = { runId: null, messages: [], seq: 0, rows: [], stored: false }

/** Checks no owner. What is written for a thread that doesn't exist is dropped: a deleted one never comes back. */
export class Runs {
  readonly #store: ThreadStore
  readonly #cache: ThreadCache

  constructor(store: ThreadStore, cache: ThreadCache) {
    this.#store = store
    this.#cache = cache
  }

  /** Where the thread stands, without the events of its runs. */
  async head(threadId: string): Promise<ThreadHead> {
    if (!this.#cache.rows.has(threadId)) return NO_HEAD
    const known = this.#cache.history(threadId).head
    // A refused run may just be on its way to the store.
    if (known?.stored) return known
    return this.#cache.exclusive(threadId, () => this.#headOf(threadId, this.#cache.history(threadId)))
  }

  /** All runs, oldest first, and the message list as the last of them left it. */
  async loadRuns(threadId: string): Promise<{ runs: StoredRun[]; messages: readonly ChatMessage[] }> {
    if (!this.#cache.rows.has(threadId)) return { runs: [], messages: [] }
    return this.#cache.exclusive(threadId, async () => {
      const history = this.#cache.history(threadId)
      const { messages } = await this.#headOf(threadId, history)
      history.runs ??= [...(await this.#readRuns(threadId)).map(withoutSnapshot), ...history.unsaved]
      return { runs: [...history.runs], messages }
    })
  }

  /** Stores a finished run in one transaction, with saved credentials replaced. Never loses what newer runs said. */
  persist(run: Run, options: PersistOptions = {}): Promise<void> {
    return this.#cache.exclusive(run.threadId, () => this.#persist(run, options))
  }

  /** Remembers a run that the store refused, so that the conversation goes on from it while the server runs. */
  keepUnsaved(run: Run, { overtaken = false }: PersistOptions = {}): Promise<void> {
    const { threadId, runId, createdAt } = run
    return this.#cache.exclusive(threadId, async () => {
      const thread = this.#cache.rows.get(threadId)
      const history = this.#cache.history(threadId)
      if (!thread || !history.head) return
      const { events, messages } = this.#storedForm(thread.owner, run, history.head, overtaken)
      if (history.head.stored) history.saved = history.head
      history.head = { ...history.head, runId, messages, stored: false }
      history.unsaved.push({ runId, events, createdAt })
      history.runs?.push({ runId, events, createdAt })
    })
  }

  /** Whether the store still lacks a run that it has refused. */
  get hasRefused(): boolean {
    return this.#cache.refused().length > 0
  }

  /** Stores again what the store has refused. */
  async storeRefused(): Promise<void> {
    const again = (threadId: string) => this.#cache.exclusive(threadId, () => this.#storeAgain(threadId))
    await Promise.all(this.#cache.refused().map(again))
  }

  async #storeAgain(threadId: string): Promise<void> {
    const history = this.#cache.history(threadId)
    const { head, unsaved } = history
    const last = unsaved.at(-1)
    if (!head || !last || !holdsOnlyCopy(history)) return
    await this.#persist({ ...last, threadId, base: head, messages: head.messages }, {})
    history.unsaved = []
    history.runs = undefined
  }

  /** Reads the thread anew when it is next asked for. What the store has refused is only here, so that is cleaned. */
  forget(owner: string, threadId: string): void {
    const known = this.#cache.history(threadId)
    this.#cache.forgetHistory(threadId)
    if (!known.head || !holdsOnlyCopy(known)) return
    const { messages, unsaved } = this.#store.cleanRecord(owner, {
      messages: known.head.messages,
      unsaved: known.unsaved,
    })
    const kept = this.#cache.history(threadId)
    kept.head = { ...known.head, messages }
    kept.unsaved = unsaved
  }

  /**
   * Stores the first draft of a turn, in one transaction with its thread, when that is new, and with what
   * `inTransaction` adds. Raises `ThreadNotFoundError` for a thread of another owner.
   */
  begin(given: Draft, inTransaction: (query: Query) => Promise<void>): Promise<void> {
    const { threadId, owner, agentId } = given
    return this.#cache.exclusive(threadId, async () => {
      const known = this.#cache.rows.get(threadId)
      const history = this.#cache.history(threadId)
      const newest = await this.#headOf(threadId, history)
      const { run: draft, head: stored } = fromSaved(given, newest, history)
      // Changed earlier messages go into their own rows, or the draft would have to hold the whole list.
      const changes = isNext(draft, stored) && beginsWith(stored, draft.messages)
      const { messages, revised } = changes ? this.#revision(owner, stored, draft.messages) : { ...stored, revised: [] }
      const head = { ...stored, messages }
      const { thread, written } = await this.#store.transaction(async (query) => {
        const row = known ?? (await insertThread(query, { id: threadId, owner, agentId }))
        if (row?.owner !== owner) throw new ThreadNotFoundError()
        for (const one of revised) await reviseRow(query, one)
        const rows = await writeDraft(this.#store.within(query), draft, head)
        await inTransaction(query)
        return { thread: row, written: rows }
      })
      this.#cache.rows.set(threadId, thread)
      if (revised.length > 0) history[history.saved ? 'saved' : 'head'] = head
      history.draft = written
    })
  }

  /** Brings the draft of a running turn up to date. */
  writeDraft(run: Run): Promise<void> {
    const { threadId } = run
    return this.#cache.exclusive(threadId, async () => {
      const thread = this.#cache.rows.get(threadId)
      if (!thread) return
      const history = this.#cache.history(threadId)
      const given = { ...run, owner: thread.owner, agentId: thread.agentId }
      const { run: draft, head } = fromSaved(given, await this.#headOf(threadId, history), history)
      history.draft = await writeDraft(this.#store, draft, head, history.draft)
    })
  }

  /** The drafts of all threads, oldest first, each with its whole message list. */
  drafts(): Promise<Draft[]> {
    return readDrafts(this.#store, (threadId, seq) => this.#listUpTo(threadId, seq))
  }

  async #persist(given: Run, { meta, overtaken = false }: PersistOptions): Promise<void> {
    const { threadId, runId, createdAt } = given
    const thread = this.#cache.rows.get(threadId)
    if (!thread) return
    const history = this.#cache.history(threadId)
    const { run, head } = fromSaved(given, await this.#headOf(threadId, history), history)
    const { base } = run
    const { events, messages, own, isTail, revised } = this.#storedForm(thread.owner, run, head, overtaken)
    const marks = { ...(meta && this.#store.cleanRecord(thread.owner, meta)), ...(isTail && TAIL) }

    const stored = await this.#store.transaction(async (query) => {
      const { rows: touched } = await query<ThreadColumns>(
        `update threads set updated_at = greatest(updated_at, $2), name = coalesce(name, $3)
         where id = $1 returning ${THREAD_COLUMNS}`,
        [threadId, createdAt, threadNameFrom(messages)],
      )
      if (meta && !this.#cache.sent.has(threadId)) {
        await query('update agents set unread = true where owner = $1 and id = $2', [thread.owner, thread.agentId])
      }
      for (const row of revised) await reviseRow(query, row)
      // A commit whose answer was lost is tried again.
      const tried = [runId, ...history.unsaved.map((one) => one.runId)]
      await query('delete from runs where thread_id = $1 and id = any($2::text[]) and seq > $3', [
        threadId,
        tried.flatMap((id) => [id, draftId(id)]),
        head.seq,
      ])
      const seq = await insertRow(query, {
        threadId,
        id: runId,
        parentRunId: base.runId,
        events,
        messages: own,
        meta: Object.keys(marks).length > 0 ? marks : undefined,
        createdAt,
        replacing: { id: draftId(runId), after: base.seq },
      })
      const rows = [...(isTail ? head.rows : []), { seq, count: own.length }]
      const listSeq = rows[0]?.seq ?? seq
      if (base.seq < listSeq) await emptyEarlierLists(query, threadId, listSeq)
      return { touched, seq, rows }
    })

    const { touched, seq, rows } = stored
    for (const row of touched) this.#cache.rows.set(threadId, threadRow(row))
    history.head = { runId, messages, seq, rows, stored: true }
    history.saved = undefined
    history.draft = undefined
    history.runs?.push({ runId, events, createdAt })
  }

  #storedForm(owner: string, run: Run, head: ThreadHead, overtaken: boolean): StoredForm {
    // A late run changes nothing of what was stored since it began.
    const list = isNext(run, head) ? run.messages : joinLists(head.messages, run.messages, overtaken)
    const isTail = beginsWith(head, list)
    const { messages: before, revised } = isTail ? this.#revision(owner, head, list) : { messages: [], revised: [] }
    const added = withTimes(list.slice(before.length), () => run.createdAt)
    const clean = this.#store.cleanRecord(owner, {
      events: compactSafely(run.events).map(withoutInputPictures),
      messages: added,
    })
    // Earlier messages stay the very same objects: their sizes and encodings are remembered by identity.
    const cached = new Set(head.messages)
    const own = clean.messages.map((one) => (cached.has(one) ? one : asRead(one)))
    return { events: asRead(clean.events), messages: [...before, ...own], own, isTail, revised }
  }

  #revision(owner: string, head: ThreadHead, list: readonly ChatMessage[]): Revision {
    return revisionOf(head, list, (messages) => this.#store.cleanRecord(owner, messages))
  }

  async #headOf(threadId: string, history: CachedHistory): Promise<ThreadHead> {
    history.head ??= await this.#readHead(threadId)
    return history.head
  }

  async #readHead(threadId: string): Promise<ThreadHead> {
    const rows = await this.#readList(threadId)
    const [first, newest] = [rows[0], rows.at(-1)]
    if (!first || !newest) return NO_HEAD
    const list = rows.flatMap((row) => row.messages)
    const times = list.every(hasTime) ? undefined : firstSeen(await this.#readRuns(threadId))
    const messages = withTimes(list, (id) => times?.get(id) ?? first.created_at.toISOString())
    const parts = rows.map((row) => ({ seq: row.seq, count: row.messages.length }))
    return { runId: newest.id, messages, seq: newest.seq, rows: parts, stored: !times }
  }

  /** The thread's whole list as the run in that row left it. */
  async #listUpTo(threadId: string, seq: number): Promise<readonly ChatMessage[]> {
    const head = await this.head(threadId)
    return head.seq === seq ? head.messages : (await this.#readList(threadId, seq)).flatMap(({ messages }) => messages)
  }

  /** The rows whose messages, one after the other, are the list that ends with the row `last`, or the newest one. */
  async #readList(threadId: string, last = Number.MAX_SAFE_INTEGER): Promise<ListRow[]> {
    const upToLast = `thread_id = $1 and ${IS_RUN} and seq <= $2`
    const { rows } = await this.#store.query<ListRow>(
      `select id, seq, messages, created_at from runs
       where ${upToLast} and seq >= coalesce((select max(seq) from runs where ${upToLast} and ${BEGINS_LIST}), 0)
       order by seq`,
      [threadId, last],
    )
    return rows
  }

  async #readRuns(threadId: string): Promise<StoredRun[]> {
    const { rows } = await this.#store.query<{ id: string; events: ChatEvent[]; created_at: Date }>(
      `select id, events, created_at from runs where thread_id = $1 and ${IS_RUN} order by seq`,
      [threadId],
    )
    return rows.map((row) => ({ runId: row.id, events: row.events, createdAt: row.created_at.toISOString() }))
  }
}

/** A run that goes on from refused ones, for the store: it goes on from the last one saved, and brings their messages. */
function fromSaved<R extends Run>(run: R, head: ThreadHead, { saved }: CachedHistory): { run: R; head: ThreadHead } {
  return saved && isNext(run, head) ? { run: { ...run, base: saved }, head: saved } : { run, head }
}

function isNext({ base }: Run, { runId, seq }: ThreadHead): boolean {
  return runId === base.runId && seq === base.seq
}

/** Takes the lists from the runs before the row `seq`, with their snapshots. Those that a draft builds on stay. */
async function emptyEarlierLists(query: Query, threadId: string, seq: number): Promise<void> {
  await query(
    `update runs set messages = '[]', events = jsonb_path_query_array(events, '$[*] ? (@.type != "MESSAGES_SNAPSHOT")')
     where thread_id = $1 and seq < $2 and ${IS_RUN} and messages <> '[]' and seq > coalesce((
       select max(base.seq) from runs draft join runs base on base.thread_id = $1 and base.id = draft.parent_run_id
       where draft.thread_id = $1 and draft.meta->>'kind' = 'draft' and draft.${IS_TAIL}
     ), 0)`,
    [threadId, seq],
  )
}

/** The run's messages have them. */
function withoutInputPictures(event: ChatEvent): ChatEvent {
  if (event.type !== EventType.RUN_STARTED || !event.input) return event
  const messages = event.input.messages.map((message) => withoutPictures(message))
  return { ...event, input: { ...event.input, messages } }
}

/** Earlier releases kept one in the newest run, and each photo in the events too. */
function withoutSnapshot(run: StoredRun): StoredRun {
  return { ...run, events: withoutSnapshots(run.events).map(withoutInputPictures) }
}
