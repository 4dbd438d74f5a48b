/**
 * The statements on `memories_v2` that its writers share. Each takes a query, so that it can run in a transaction.
 *
 * Live rows of one scope are unique by `digest`, the hash of their content in lower case. The two tables of what was
 * forgotten call their column `digest` too, but hold words keys.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { jsonb, type Query, type SqlValue } from '#core/db/store.ts'
import { correctionSchema, lessonSchema, memoryOriginSchema, observationSchema, type StoredMemory } from './types.ts'
import { forgottenKey } from './words.ts'

export const MEMORY_COLUMNS = `id, owner, content, provenance, enabled, review_state as "reviewState", kind, subject,
  scope, agent_id as "agentId", created_at as "createdAt", updated_at as "updatedAt", corrections, origin,
  observation, lesson`

export const NEWEST_FIRST = 'order by updated_at desc, id collate "C"'
export const UNIQUE_VIOLATION = '23505'

type Documents = 'corrections' | 'origin' | 'observation' | 'lesson'

export type MemoryRow = Omit<StoredMemory, Documents | 'subject'> &
  Record<Documents, unknown> & { subject: string | null }

/** What a write sets. It has passed `cleanRecord`. */
export type MemoryValues = Partial<Omit<StoredMemory, 'id' | 'owner'> & { habitKey: string; consolidatedBy: string }>

const corrections = z.array(correctionSchema)

/** A document that doesn't fit is left out. Only corrections are too precious for that: the next one would erase them. */
export function toMemory(row: MemoryRow): StoredMemory {
  const part = <T>(schema: z.ZodType<T>, value: unknown) => (value ? schema.safeParse(value).data : undefined)
  return {
    ...row,
    subject: row.subject || undefined,
    corrections: corrections.parse(row.corrections),
    origin: part(memoryOriginSchema, row.origin),
    observation: part(observationSchema, row.observation),
    lesson: part(lessonSchema, row.lesson),
  }
}

/** The SQL of a text's digest. The database's `lower` isn't JavaScript's, so only the database computes it. */
export function digestOf(text: string): string {
  return `encode(sha256(convert_to(lower(${text}), 'UTF8')), 'hex')`
}

/** The owner's live memories. The parameters of `condition` count from $2. */
export async function selectMemories(query: Query, owner: string, condition: string, params: SqlValue[]) {
  const { rows } = await query<MemoryRow>(
    `select ${MEMORY_COLUMNS} from memories_v2 where owner = $1 and deleted_at is null and ${condition}`,
    [owner, ...params],
  )
  return rows.map(toMemory)
}

/** Answers nothing when the scope has that content, or that habit, already. */
export async function insertMemory(query: Query, owner: string, values: MemoryValues) {
  const { columns, expressions, params } = written(values)
  const { rows } = await query<MemoryRow>(
    `insert into memories_v2 (owner, id, ${columns}) values ($1, $2, ${expressions})
     on conflict do nothing returning ${MEMORY_COLUMNS}`,
    [owner, randomUUID(), ...params],
  )
  return rows.map(toMemory)[0]
}

/** Answers nothing when the row is gone or fails `condition`. Content that the scope has is a unique violation. */
export async function updateMemory(query: Query, owner: string, id: string, values: MemoryValues, condition = 'true') {
  const { columns, expressions, params } = written(values)
  const { rows } = await query<MemoryRow>(
    `update memories_v2 set (${columns}, updated_at) = (${expressions}, now())
     where owner = $1 and id = $2 and deleted_at is null and ${condition} returning ${MEMORY_COLUMNS}`,
    [owner, id, ...params],
  )
  return rows.map(toMemory)[0]
}

/** The parameters count from $3. */
function written(values: MemoryValues) {
  const columns: string[] = []
  const expressions: string[] = []
  const params: SqlValue[] = []
  for (const [field, value] of Object.entries(values)) {
    if (value === undefined) continue
    const isDocument = typeof value === 'object' && value !== null && !(value instanceof Date)
    const parameter = `$${params.push(isDocument ? jsonb(value) : value) + 2}`
    columns.push(field.replace(/[A-Z]/g, (capital) => `_${capital.toLowerCase()}`))
    expressions.push(isDocument ? `${parameter}::jsonb` : parameter)
    if (field === 'content') {
      columns.push('digest')
      expressions.push(digestOf(parameter))
    }
  }
  return { columns: columns.join(), expressions: expressions.join(), params }
}

// What is never to be learned again.

type ForgottenTable = 'memories_forgotten' | 'memories_habits_forgotten'

export async function forgetWords(query: Query, { owner, scope, content }: StoredMemory): Promise<void> {
  const key = forgottenKey(content)
  if (!key) return
  await query('insert into memories_forgotten (owner, scope, digest) values ($1, $2, $3) on conflict do nothing', [
    owner,
    scope,
    key,
  ])
}

export async function isForgotten(query: Query, table: ForgottenTable, owner: string, scopes: string[], key?: string) {
  const { rows } = await query(`select 1 from ${table} where owner = $1 and scope = any($2::text[]) and digest = $3`, [
    owner,
    scopes,
    key,
  ])
  return rows.length > 0
}
