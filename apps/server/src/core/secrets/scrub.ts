import { jsonb, type Query, type Store } from '../db/store.ts'
import { MODELS_MODULE } from '../settings/documents.ts'
import type { CredentialReferences } from './references.ts'

/** Returns its argument itself when there was nothing to replace. */
export type Sanitize = <T>(value: T) => T

/** Rewrites what one wing has stored for an owner. It moves no `updated_at`, so no list changes its order. */
export type Scrub = (query: Query, owner: string, sanitize: Sanitize) => Promise<void>

/** A table whose `texts` and `documents` (jsonb) can hold what a user typed. `key` finds a row of an owner. */
interface Table {
  name: string
  key: string[]
  texts: string[]
  documents: string[]
  /** A condition in SQL on the rows that are looked at. */
  where?: string
}

/**
 * Without this lock, a write between reading a row and rewriting it would be lost on an external server. `for update`
 * would also hold up the check of a new run's thread, and so deadlock with a turn that is replacing its draft.
 */
export const LOCKED = 'for no key update'

/**
 * Runs the wings' scrubs in their order, so that a credential which was typed before it was saved is gone from all
 * that the owner has stored. One transaction: when it fails, nothing has changed. Tells whether it found any.
 */
export async function scrubCredentialHistory(
  store: Pick<Store, 'transaction'>,
  owner: string,
  references: Pick<CredentialReferences, 'sanitize'>,
  scrubs: readonly Scrub[],
): Promise<boolean> {
  let found = false
  const sanitize: Sanitize = (value) => {
    const clean = references.sanitize(owner, value)
    found ||= clean !== value
    return clean
  }
  await store.transaction(
    async (query) => {
      for (const scrub of scrubs) await scrub(query, owner, sanitize)
    },
    { long: true },
  )
  return found
}

export function scrubTables(...tables: Table[]): Scrub {
  return async (query, owner, sanitize) => {
    for (const table of tables) await scrubTable(query, owner, table, sanitize)
  }
}

export const scrubRecordsAndSettings = scrubTables(
  { name: 'records', key: ['kind', 'id'], texts: [], documents: ['data'] },
  // Models have their keys by reference, and stand with addresses that a key may be a part of.
  { name: 'settings', key: ['module'], texts: [], documents: ['json'], where: `module <> '${MODELS_MODULE}'` },
)

async function scrubTable(query: Query, owner: string, table: Table, sanitize: Sanitize): Promise<void> {
  const { name, key, texts, documents, where = 'true' } = table
  const columns = [...texts, ...documents]
  const { rows } = await query(
    `select ${[...key, ...columns].join()} from ${name} where owner = $1 and ${where} ${LOCKED}`,
    [owner],
  )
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
