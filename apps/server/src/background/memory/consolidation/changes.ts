/** Carries out a consolidation's plan, and takes it back. Each is meant for one transaction: all of it, or nothing. */
import { agentScope } from '#chat/agents/profile.ts'
import { jsonb, type Kind, type Query, type SqlValue } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { digestOf, insertMemory } from '../rows.ts'
import type { StoredMemory } from '../types.ts'
import type { Plan } from './plan.ts'

/** The record kind of `Consolidation`. */
export const CONSOLIDATIONS: Kind<Consolidation> = 'memory-consolidations'

/** One agent's run of one day. */
export interface Consolidation {
  id: string
  agentId: string
  day: string
  /** "discarded": the plan would have grown the memory, or the memory changed while the model was thinking. */
  status: 'running' | 'done' | 'unchanged' | 'discarded' | 'failed' | 'undone'
  startedAt: string
  /** When it ended. */
  at?: string
  /** By lesson, the fingerprint of the content that was examined. */
  checked?: Record<string, string>
  created?: string[]
  retired?: string[]
  verified?: string[]
  undoneAt?: string
}

export interface Undone {
  removed: string[]
  restored: string[]
  unverified: string[]
}

export class ConsolidationConflict extends Error {
  constructor() {
    super('memory changed during consolidation')
  }
}

/** A later run has built on this one, and has to be undone first. */
class ConsolidationLater extends AppError {
  constructor() {
    super(zhCN.memory.consolidationLater, 409, 'MEMORY')
  }
}

const UNREVIEWED = `review_state = 'unreviewed'`
/** Finds a memory only if nobody has touched it since the plan was made. */
const AS_SEEN = `id = $4 and content = $5 and deleted_at is null and enabled and ${UNREVIEWED}`

/** Answers the new memories, in the plan's order. */
export async function applyConsolidation(
  query: Query,
  owner: string,
  run: Consolidation,
  plan: Plan & { provenance: string },
): Promise<StoredMemory[]> {
  const { id: consolidatedBy, agentId } = run
  const common = { scope: agentScope(agentId), agentId, provenance: plan.provenance, consolidatedBy }
  const created = new Map<string, StoredMemory>()
  const now = Date.now()
  for (const [index, { key, ...values }] of plan.create.entries()) {
    // The model writes the newest first.
    const createdAt = new Date(now - index)
    const times = { createdAt, updatedAt: createdAt }
    const memory = await insertMemory(query, owner, { ...values, ...common, ...times, reviewState: 'unreviewed' })
    if (!memory) throw new ConsolidationConflict()
    created.set(key, memory)
  }

  const change = async (sql: string, params: SqlValue[]) => {
    if ((await changeRows(query, owner, run, sql, params)).length === 0) throw new ConsolidationConflict()
  }
  for (const { id, content } of plan.verify) {
    await change(
      `update memories_v2 set updated_at = now(),
         lesson = lesson || jsonb_build_object('verified', true, 'verifiedBy', $3::text)
       where ${AS_SEEN} and kind = 'lesson'`,
      [id, content],
    )
  }
  for (const { id, content, into, reason } of plan.retire) {
    const successor = into && created.get(into)
    const retirement = { as: successor ? 'merged' : 'invalid', into: successor ? [successor.id] : [], reason }
    // It keeps its content, for an undo.
    await change(
      `update memories_v2 set deleted_at = now(), updated_at = now(), digest = null,
         retired = $6::jsonb || jsonb_build_object('at', now(), 'consolidation', $3::text, 'enabled', enabled)
       where ${AS_SEEN} and kind in ('lesson', 'episode')`,
      [id, content, jsonb(retirement)],
    )
  }
  return [...created.values()]
}

/** Answers nothing for a run that changed nothing, was undone or is too old. What the user has reviewed since, stays. */
export async function undoConsolidation(
  query: Query,
  owner: string,
  id: string,
  now: Date,
): Promise<Undone | undefined> {
  const { rows } = await query<{ data: Consolidation }>(
    `select data from records where owner = $1 and kind = $2 and id = $3 and data->>'status' = 'done' for update`,
    [owner, CONSOLIDATIONS, id],
  )
  const run = rows[0]?.data
  if (!run) return undefined
  const retired = await retiredBy(query, owner, run)
  // Once they are purged, an undo would delete their replacements and have nothing to put back.
  if (retired.length < (run.retired?.length ?? 0)) return undefined
  if (await isBuiltOn(query, owner, run)) throw new ConsolidationLater()

  const change = (sql: string, params?: SqlValue[]) => changeRows(query, owner, run, sql, params)
  // One that the user has forgotten stays, so that what it was made of isn't put back.
  const removed = await change(
    `delete from memories_v2 where consolidated_by = $3 and ${UNREVIEWED} and deleted_at is null`,
  )
  const restored: string[] = []
  for (const retiredId of retired) restored.push(...(await change(RESTORE, [retiredId])))
  const unverified = await change(
    `update memories_v2 set lesson = (lesson - 'verifiedBy') || '{"verified": false}', updated_at = now()
     where lesson->>'verifiedBy' = $3 and deleted_at is null and ${UNREVIEWED}`,
  )
  await writeRun(query, owner, { ...run, status: 'undone', undoneAt: now.toISOString() })
  return { removed, restored, unverified }
}

/** Puts a retired memory back, unless the user has kept its replacement or has saved the same again. */
const RESTORE = `update memories_v2 old set deleted_at = null, updated_at = now(), digest = ${digestOf('content')},
    enabled = coalesce((retired->>'enabled')::boolean, true), retired = null
  where id = $4 and not exists (
    select from memories_v2 other where other.owner = $1 and other.scope = $2 and (
      (other.consolidated_by = $3 and old.retired->'into' ? other.id)
      or (other.deleted_at is null and other.digest = ${digestOf('old.content')})))`

export async function writeRun(query: Query, owner: string, run: Consolidation): Promise<void> {
  await query('update records set data = $4::jsonb, updated_at = now() where owner = $1 and kind = $2 and id = $3', [
    owner,
    CONSOLIDATIONS,
    run.id,
    jsonb(run),
  ])
}

async function retiredBy(query: Query, owner: string, run: Consolidation): Promise<string[]> {
  const { rows } = await query<{ id: string }>(
    `select id from memories_v2 where owner = $1 and retired->>'consolidation' = $2 and deleted_at is not null for update`,
    [owner, run.id],
  )
  return rows.map(({ id }) => id)
}

/** Whether a run that still stands has retired what this one wrote or verified, or verified what it wrote. */
async function isBuiltOn(query: Query, owner: string, run: Consolidation): Promise<boolean> {
  const { rows } = await query(
    `select 1 from memories_v2 memory
       join records later on later.owner = $1 and later.kind = $2 and later.id <> $3 and later.data->>'status' = 'done'
     where memory.owner = $1 and (
       (later.id = retired->>'consolidation' and $3 in (consolidated_by, lesson->>'verifiedBy'))
       or (later.id = lesson->>'verifiedBy' and consolidated_by = $3))
     limit 1`,
    [owner, CONSOLIDATIONS, run.id],
  )
  return rows.length > 0
}

/** Confines a statement that ends in its `where` to the agent's scope ($1, $2). The run's id is $3. Answers the ids. */
async function changeRows(query: Query, owner: string, run: Consolidation, sql: string, params: SqlValue[] = []) {
  const { rows } = await query<{ id: string }>(`${sql} and owner = $1 and scope = $2 returning id`, [
    owner,
    agentScope(run.agentId),
    run.id,
    ...params,
  ])
  return rows.map(({ id }) => id)
}
