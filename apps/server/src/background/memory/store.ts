/**
 * Long-term memory as the user and the agents handle it: reading, saving on request, correcting and forgetting.
 * What is learned unasked comes in through `forming.ts`.
 */

import { agentScope } from '#chat/agents/profile.ts'
import type { Query, SqlValue, Store } from '#core/db/store.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { hasCode } from '#core/util/error-code.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isInferred, isWatched, withHabit } from './habits.ts'
import {
  digestOf,
  forgetWords,
  insertMemory,
  type MemoryValues,
  NEWEST_FIRST,
  selectMemories,
  UNIQUE_VIOLATION,
  updateMemory,
} from './rows.ts'
import { isSecret } from './screening.ts'
import {
  type Memory,
  type MemoryInput,
  MemoryNotFoundError,
  type MemoryOrigin,
  type MemoryPatch,
  MemoryRefusedError,
  parseMemoryInput,
  parseMemoryPatch,
  type StoredMemory,
  scopesOf,
  USER_SCOPE,
} from './types.ts'
import { isConfidential, isVital } from './vital.ts'
import { WordIndex } from './word-index.ts'
import { wordsKey } from './words.ts'

interface MemoriesOptions {
  store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>
  /** Dates corrections, and decides which days of a habit count. */
  now?(): Date
}

/** With an agent, an operation finds only the memories that this agent sees. */
interface SeenBy {
  agentId?: string
}

/** A revision without an agent is the user's own. */
interface Revision extends SeenBy {
  correctionReason?: string
  origin?: MemoryOrigin
  /** The user has said in so many words what was only observed until now. */
  explicitStatement?: boolean
  /** Where the new words come from, and so they are the agent's. It is no part of the patch, which pages may send. */
  provenance?: string
}

const MAX_LISTED = 500
const MAX_REASON_LENGTH = 500
const MAX_CORRECTIONS = 5
/** How many go into a prompt. Facts are chosen only when there are more than `allFactsUpTo`. */
const RETRIEVED = { preferences: 60, allFactsUpTo: 20, vitalFacts: 20, secrets: 10, facts: 8, episodes: 3, lessons: 8 }

const IN_SCOPES = '($2::text[] is null or scope = any($2::text[]))'

export class Memories {
  readonly #store: MemoriesOptions['store']
  readonly #now: () => Date
  readonly #indexes = new Map<string, WordIndex>()

  constructor({ store, now = () => new Date() }: MemoriesOptions) {
    this.#store = store
    this.#now = now
  }

  /** Begins to read the owner's memories into the index, which the first turn would otherwise have to wait for. */
  warmUp(owner: string): void {
    this.#index(owner)
      .ranked([], '')
      .catch((error) => backgroundFailure('memory index', error))
  }

  // Reading.

  async get(owner: string, id: string): Promise<Memory | undefined> {
    const [memory] = await this.#select(this.#store.query, owner, 'id = $2', [id])
    return memory
  }

  /** The newest 500. With `turns`: all that were learned in that thread or are among those ids. */
  list(owner: string, { agentId, turns }: SeenBy & { turns?: { threadId: string; ids: string[] } } = {}) {
    const { query } = this.#store
    const scopes = agentId && scopesOf(agentId)
    if (!turns) return this.#select(query, owner, `${IN_SCOPES} ${NEWEST_FIRST} limit ${MAX_LISTED}`, [scopes])
    const ofTheTurns = `${IN_SCOPES} and (origin->>'threadId' = $3 or id = any($4::text[])) ${NEWEST_FIRST}`
    return this.#select(query, owner, ofTheTurns, [scopes, turns.threadId, turns.ids])
  }

  /** All that the agent sees, paused or not: those that fit `search` best first, otherwise from new to old. */
  async visibleTo(owner: string, agentId: string, search = ''): Promise<Memory[]> {
    const memories = await this.#index(owner).ranked(scopesOf(agentId), search)
    const now = this.#now()
    return memories.map((memory) => withHabit(memory, now))
  }

  /** Whether anything was that this agent sees. What a night's consolidation has retired wasn't forgotten. */
  async hasForgottenSince(owner: string, agentId: string, since: Date): Promise<boolean> {
    const { rows } = await this.#store.query(
      `select 1 from memories_v2
       where owner = $1 and scope = any($2::text[]) and deleted_at >= $3 and retired is null limit 1`,
      [owner, scopesOf(agentId), since],
    )
    return rows.length > 0
  }

  /** The memory that says the same, apart from case and punctuation, if the agent sees one. */
  withWordsKey(owner: string, agentId: string, key: string): Promise<StoredMemory | undefined> {
    return this.#index(owner).withWordsKey(scopesOf(agentId), key)
  }

  /** What goes into a prompt about `search`, and of how many that was chosen. */
  async retrieve(owner: string, { agentId, search }: { agentId: string; search?: string }) {
    const usable: Record<Memory['kind'], Memory[]> = { preference: [], fact: [], episode: [], lesson: [] }
    let total = 0
    for (const memory of await this.visibleTo(owner, agentId, search)) {
      if (!isUsable(memory)) continue
      // An inferred preference is no instruction: it competes with the facts.
      usable[memory.kind === 'preference' && isInferred(memory) ? 'fact' : memory.kind].push(memory)
      total++
    }
    const { preference, fact, episode, lesson } = usable
    const memories = [
      ...preference.slice(0, RETRIEVED.preferences),
      ...(fact.length <= RETRIEVED.allFactsUpTo ? fact : chosenFacts(fact)),
      ...episode.slice(0, RETRIEVED.episodes),
      ...lesson.slice(0, RETRIEVED.lessons),
    ]
    return { memories, total }
  }

  // Changing.

  /**
   * Saves what was asked for, also words that were once forgotten. When the scope has that content already, it is
   * that memory which is resumed, confirmed or given the new kind, and `before` tells how it was.
   */
  async keep(
    owner: string,
    given: MemoryInput,
    { scope = USER_SCOPE, agentId }: { scope?: string; agentId?: string } = {},
  ): Promise<{ memory: Memory; before?: Memory }> {
    const input = parseMemoryInput(this.#store.cleanRecord(owner, given))
    const attempt = async (query: Query) => {
      const memory = await insertMemory(query, owner, { ...input, scope, agentId })
      if (memory) return { memory }
      const same = `scope = $2 and digest = ${digestOf('$3')} for update`
      const [before] = await this.#select(query, owner, same, [scope, input.content])
      if (!before) return undefined

      const { kind = before.kind } = given
      const unconfirmed = before.observation && !before.observation.confirmed
      if (before.enabled && kind === before.kind && !unconfirmed) return { memory: before, before }
      return { memory: await this.#write(query, before, { enabled: true, kind, ...confirming(before) }), before }
    }
    // The memory that stood in the way may be forgotten before it can be locked.
    const kept = (await this.#store.transaction(attempt)) ?? (await this.#store.transaction(attempt))
    if (!kept) throw new Error(zhCN.tasks.memoryInsertFailed)
    return kept
  }

  /** Wording that the user has corrected is never learned again. What a later statement replaces may come true again. */
  async revise(owner: string, id: string, given: MemoryPatch, revision: Revision = {}) {
    const patch = parseMemoryPatch(this.#store.cleanRecord(owner, given))
    const cleaned = this.#store.cleanRecord(owner, revision)
    const { agentId, origin, explicitStatement, correctionReason, provenance } = cleaned
    const reason = correctionReason?.trim()
    if (reason && (reason.length > MAX_REASON_LENGTH || isSecret(reason))) {
      throw new MemoryRefusedError(zhCN.memory.invalidCorrection)
    }
    const { content } = patch
    const reviewState = content && !agentId ? 'edited' : patch.reviewState
    const confirms = explicitStatement || (!origin && (content || patch.reviewState === 'confirmed'))

    const revise = async (query: Query) => {
      const before = await this.#locked(query, owner, id, agentId)
      const values: MemoryValues = { ...patch, reviewState, provenance, ...(confirms && confirming(before)) }
      if (provenance && agentId) values.agentId = agentId
      if (origin) values.origin = origin
      if (content && wordsKey(content) !== wordsKey(before.content)) {
        if (!agentId || reason) await forgetWords(query, before)
        if (reason) {
          const correction = { before: before.content, after: content, reason, at: this.#now().toISOString() }
          values.corrections = [...before.corrections, correction].slice(-MAX_CORRECTIONS)
        }
      }
      return { memory: await this.#write(query, before, values), before }
    }
    return this.#store.transaction(revise).catch((error: unknown) => {
      throw hasCode(error, UNIQUE_VIOLATION) ? new MemoryRefusedError(zhCN.memory.duplicate) : error
    })
  }

  /** Forgets a memory: its words are wiped at once and never learned again. The empty row goes with `purgeForgotten`. */
  remove(owner: string, id: string, { agentId }: SeenBy = {}): Promise<void> {
    return this.#store.transaction(async (query) => {
      await forgetWords(query, await this.#locked(query, owner, id, agentId))
      await query(
        `insert into memories_habits_forgotten (owner, scope, digest)
         select owner, scope, habit_key from memories_v2 where owner = $1 and id = $2 and habit_key is not null
         on conflict do nothing`,
        [owner, id],
      )
      await query(
        `update memories_v2 set deleted_at = now(), updated_at = now(), enabled = false, content = '', digest = null,
           origin = null, observation = null, habit_key = null, corrections = '[]'
         where owner = $1 and id = $2`,
        [owner, id],
      )
    })
  }

  /** Deletes what every owner forgot, or a consolidation retired, before that time. */
  async purgeForgotten(before: Date): Promise<void> {
    await this.#store.query('delete from memories_v2 where deleted_at < $1', [before])
  }

  // Whole scopes.

  /** Copies an agent's memories for its clone, whose lessons an undone consolidation of the original leaves alone. */
  copyScope(owner: string, from: string, to: string): Promise<void> {
    const same = `content, provenance, enabled, review_state, kind, subject, digest, created_at, origin, corrections,
      observation, habit_key`
    return this.#store.transaction(async (query) => {
      await query(
        `insert into memories_v2 (id, owner, scope, agent_id, lesson, ${same})
         select gen_random_uuid()::text, owner, $3, case when kind = 'lesson' then $4 else agent_id end,
           lesson - 'verifiedBy', ${same}
         from memories_v2 where owner = $1 and scope = $2 and deleted_at is null on conflict do nothing`,
        [owner, from, to, to.slice(agentScope('').length)],
      )
      const copy = (table: string, columns: string) =>
        query(
          `insert into ${table} (owner, scope, ${columns})
           select owner, $3, ${columns} from ${table} where owner = $1 and scope = $2 on conflict do nothing`,
          [owner, from, to],
        )
      await copy('memories_forgotten', 'digest, forgotten_at')
      await copy('memories_habits_forgotten', 'digest')
    })
  }

  async removeScopeIn(query: Query, owner: string, scope: string): Promise<void> {
    for (const table of ['memories_v2', 'memories_forgotten', 'memories_habits_forgotten']) {
      await query(`delete from ${table} where owner = $1 and scope = $2`, [owner, scope])
    }
  }

  #index(owner: string): WordIndex {
    const index = this.#indexes.get(owner) ?? new WordIndex(this.#store.query, owner)
    this.#indexes.set(owner, index)
    return index
  }

  async #select(query: Query, owner: string, condition: string, params: SqlValue[]): Promise<Memory[]> {
    const memories = await selectMemories(query, owner, condition, params)
    return memories.map((memory) => withHabit(memory, this.#now()))
  }

  async #locked(query: Query, owner: string, id: string, agentId?: string): Promise<Memory> {
    const scopes = agentId && scopesOf(agentId)
    const [memory] = await this.#select(query, owner, `${IN_SCOPES} and id = $3 for update`, [scopes, id])
    if (!memory) throw new MemoryNotFoundError()
    return memory
  }

  async #write(query: Query, { owner, id }: Memory, values: MemoryValues): Promise<Memory> {
    const memory = await updateMemory(query, owner, id, values)
    if (!memory) throw new MemoryNotFoundError()
    return withHabit(memory, this.#now())
  }
}

/** Takes the facts best first. The vital ones lead, so that they don't fall to a prompt's budget. */
function chosenFacts(facts: readonly Memory[]): Memory[] {
  const vital = facts.filter(isVital).slice(0, RETRIEVED.vitalFacts)
  const secrets = facts.filter(isConfidential).slice(0, RETRIEVED.secrets)
  return [...new Set([...vital, ...secrets, ...facts.slice(0, RETRIEVED.facts)])]
}

/** A guess from a task has to be verified or reviewed first, and a behaviour has to be a habit. */
function isUsable(memory: Memory): boolean {
  const { enabled, kind, lesson, reviewState } = memory
  return enabled && !isWatched(memory) && (kind !== 'lesson' || lesson?.verified || reviewState !== 'unreviewed')
}

/** Makes an observed behaviour a habit for good. If it didn't count yet, its turn is no longer where it came from. */
function confirming(memory: Memory): MemoryValues {
  const { observation, origin } = memory
  if (!observation) return {}
  return {
    observation: { ...observation, confirmed: true },
    origin: origin && isWatched(memory) ? { ...origin, witnessOnly: true } : undefined,
  }
}
