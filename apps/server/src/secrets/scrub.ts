import { jsonb, type Query, type Store } from '../db/store.ts'
import type { ChatMessage } from '../history/types.ts'
import { threadNameFrom } from '../threads/name.ts'
import { byteSize } from '../threads/rows.ts'
import type { CredentialReferences } from './references.ts'

/** Returns its argument itself when there was nothing to replace. */
type Sanitize = <T>(value: T) => T

/** A table whose `texts` and `documents` (jsonb) can hold what a user typed. `key` finds a row of an owner. */
interface Table {
  name: string
  key: string[]
  texts: string[]
  documents: string[]
}

const TABLES: Table[] = [
  { name: 'threads', key: ['id'], texts: [], documents: ['todos'] },
  { name: 'records', key: ['kind', 'id'], texts: [], documents: ['data'] },
  { name: 'settings', key: ['module'], texts: [], documents: ['json'] },
  {
    name: 'memories_v2',
    key: ['id'],
    texts: ['content', 'provenance', 'subject'],
    documents: ['origin', 'corrections', 'observation', 'lesson', 'retired'],
  },
]

/**
 * Without it, a write between reading a row and rewriting it would be lost on an external server. `for update` would
 * also hold up the check of a new run's thread, and so deadlock with a turn that is replacing its draft.
 */
const LOCKED = 'for no key update'

/**
 * Rewrites an owner's threads, records, settings and memories, so that a credential which was typed before it was
 * saved is gone from them. One transaction: when it fails, nothing has changed. No `updated_at` moves, so no list
 * changes its order.
 */
export function scrubCredentialHistory(
  store: Pick<Store, 'transaction'>,
  owner: string,
  references: Pick<CredentialReferences, 'sanitize'>,
): Promise<void> {
  const sanitize: Sanitize = (value) => references.sanitize(owner, value)
  return store.transaction(async (query) => {
    const threads = await query<Thread>(`select id, name from threads where owner = $1 order by id ${LOCKED}`, [owner])
    for (const thread of threads.rows) await scrubThread(query, thread, sanitize)
    for (const table of TABLES) await scrubTable(query, owner, table, sanitize)
  })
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
    if (clean === run) continue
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
  const counted = meta?.kind === 'summary' ? [meta] : [events, messages]
  return byteSize(...counted.map(jsonb))
}

async function scrubTable(query: Query, owner: string, table: Table, sanitize: Sanitize): Promise<void> {
  const { name, key, texts, documents } = table
  const columns = [...texts, ...documents]
  const { rows } = await query(`select ${[...key, ...columns].join()} from ${name} where owner = $1 ${LOCKED}`, [owner])
  const thisRow = key.map((column, index) => `${column} = $${index + 3}`).join(' and ')
  for (const row of rows) {
    for (const column of columns) {
      const clean = sanitize(row[column])
      if (clean === row[column]) continue
      const type = texts.includes(column) ? 'text' : 'jsonb'
      await query(`update ${name} set ${column} = $2::${type} where owner = $1 and ${thisRow}`, [
        owner,
        type === 'text' ? String(clean) : jsonb(clean),
        ...key.map((part) => String(row[part])),
      ])
    }
  }
}
