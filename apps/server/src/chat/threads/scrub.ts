/*
 * Replaces credentials in what is stored of an owner's threads. For each thread it passes the rows
 * of `runs`, drafts included, through `sanitize`, writes back those that changed, and then settles
 * the thread's name; the to-do lists follow at the end. All of it goes through the `query` it is
 * given, so the caller decides on the transaction.
 */
import { jsonb, type Query } from '#core/db/store.ts'
import { LOCKED, type Sanitize, type Scrub, scrubTables } from '#core/secrets/scrub.ts'
import type { ChatMessage } from '../messages/types.ts'
import { threadNameFrom } from './name.ts'
import { byteSize } from './rows.ts'

const scrubTodos = scrubTables({ name: 'threads', key: ['id'], texts: [], documents: ['todos'] })

/** An owner's threads: their runs, names and to-do lists. */
export const scrubThreads: Scrub = async (query, owner, sanitize) => {
  const threads = await query<Thread>(`select id, name from threads where owner = $1 order by id ${LOCKED}`, [owner])
  for (const thread of threads.rows) await scrubThread(query, thread, sanitize)
  await scrubTodos(query, owner, sanitize)
}

interface Thread {
  id: string
  name: string | null
}

interface Run {
  seq: number
  events: unknown[]
  messages: ChatMessage[]
  meta: { kind?: string } | null
}

async function scrubThread(query: Query, thread: Thread, sanitize: Sanitize): Promise<void> {
  const runs = await query<Run>(
    `select seq, events, messages, meta from runs where thread_id = $1 order by seq ${LOCKED}`,
    [thread.id],
  )
  let name = sanitize(thread.name)
  for (const run of runs.rows) {
    const clean = sanitize(run)
    // Compared by identity: a `sanitize` that returns the same object for an untouched row spares
    // the write, while one that copies has each row written.
    if (clean === run) continue
    // The size is written along, as a replacement may be longer or shorter than what it replaces.
    await query(
      'update runs set events = $2::jsonb, messages = $3::jsonb, meta = $4::jsonb, byte_size = $5 where seq = $1',
      [run.seq, jsonb(clean.events), jsonb(clean.messages), clean.meta && jsonb(clean.meta), sizeOf(clean)],
    )
    // A name that was cut from the first message may end in half a credential, which no search finds.
    if (thread.name && threadNameFrom(run.messages) === thread.name) {
      const derived = threadNameFrom(clean.messages)
      if (derived && derived !== thread.name) name = derived
    }
  }
  if (name !== thread.name) await query('update threads set name = $2 where id = $1', [thread.id, name])
}

function sizeOf({ events, messages, meta }: Run): number {
  // A summary is measured by its `meta`, other rows by events and messages.
  const counted = meta?.kind === 'summary' ? [meta] : [events, messages]
  return byteSize(...counted.map(jsonb))
}
