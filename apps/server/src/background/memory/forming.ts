/**
 * How what is learned unasked becomes a memory. It is stored as unreviewed, and never when it is a secret, is known
 * already, or was forgotten.
 *
 * Learning ends long after the turn or task that it comes from, so every write holds the agent: one that has been
 * deleted meanwhile leaves no rows behind, and the call fails with 404.
 */
import { cleanText } from '@assistant/domain/clean-text'
import { agentScope } from '#chat/agents/profile.ts'
import type { Agents } from '#chat/agents/registry.ts'
import type { Query, Store } from '#core/db/store.ts'
import { hasCode } from '#core/util/error-code.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withEvidence, withHabit } from './habits.ts'
import { insertMemory, isForgotten, selectMemories, UNIQUE_VIOLATION, updateMemory } from './rows.ts'
import { isSecret } from './screening.ts'
import type { Memories } from './store.ts'
import {
  type Lesson,
  type Memory,
  type MemoryInput,
  MemoryNotFoundError,
  type MemoryOrigin,
  MemoryRefusedError,
  type Observation,
  parseMemoryInput,
  type StoredMemory,
  scopesOf,
  USER_SCOPE,
} from './types.ts'
import { isVital } from './vital.ts'
import { forgottenKey, wordsKey } from './words.ts'

interface MemoryFormerServices {
  store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>
  memories: Pick<Memories, 'get' | 'visibleTo' | 'withWordsKey' | 'revise'>
  agents: Pick<Agents, 'holding'>
  now?(): Date
}

interface Target {
  scope: string
  agentId: string
}

interface Statement extends MemoryInput {
  /** The id of a memory that this one overwrites. */
  replaces?: string
  origin?: MemoryOrigin
}

interface NewLesson {
  content: string
  provenance: string
  replaces?: string
  lesson: Lesson
}

interface Behaviour extends Pick<Observation['evidence'][number], 'polarity' | 'origin'> {
  /** The model's words, which are screened but not stored. */
  content: string
  topic: string
  provenance: string
}

const MAX_LESSON_LENGTH = 300

/** How much of a memory the model sees that learns: as much as it may write. */
export const SEEN_LENGTH = 300

/** Whether the model that learns has seen all of a memory. Else a text in its place would lose the rest. */
export function isSeenWhole({ content }: StoredMemory): boolean {
  return content.length <= SEEN_LENGTH
}

/** What the agent formed itself, or what the user has reviewed and shares with all. */
export function mayReplace(agentId: string, memory: StoredMemory): boolean {
  const isOpen = memory.agentId === agentId || (memory.scope === USER_SCOPE && memory.reviewState !== 'unreviewed')
  return isOpen && isSeenWhole(memory)
}

/** Each operation answers the memory that it formed or changed, and nothing when there was nothing to learn. */
export class MemoryFormer {
  readonly #with: MemoryFormerServices
  readonly #now: () => Date

  constructor(services: MemoryFormerServices) {
    this.#with = services
    this.#now = services.now ?? (() => new Date())
  }

  async formMemory(owner: string, statement: Statement, target: Target): Promise<Memory | undefined> {
    const { store, memories, agents } = this.#with
    const { scope, agentId } = target
    const { replaces, origin, ...given } = store.cleanRecord(owner, statement)
    const input = parseMemoryInput(given)
    const { content, kind, subject, provenance } = input
    const key = wordsKey(content)
    if (!key || isSecret(content)) return undefined

    return agents.holding(owner, agentId, async () => {
      const { same, forgotten } = await this.#known(owner, agentId, { content, key })
      if (forgotten) return undefined
      const revision = { agentId, origin, provenance, explicitStatement: true }
      const old = await this.#predecessor(owner, { ...input, replaces }, target)
      if (old && wordsKey(old.content) !== key) {
        return unlessOvertaken(
          memories.revise(owner, old.id, { content, kind, subject, reviewState: 'unreviewed' }, revision),
        )
      }

      if (!same)
        return insertMemory(store.query, owner, { ...input, scope, agentId, origin, reviewState: 'unreviewed' })
      if (!origin) return undefined
      if (same.observation && !same.observation.confirmed) {
        return unlessOvertaken(memories.revise(owner, same.id, { kind, reviewState: 'unreviewed' }, revision))
      }
      // What was known without a source now has one.
      const witness = { ...origin, contentHash: sha256Hex(same.content), witnessOnly: true } as const
      return updateMemory(store.query, owner, same.id, { origin: witness }, 'origin is null')
    })
  }

  /** A lesson replaces only one that is neither reviewed nor paused; otherwise it is added beside it. */
  async formLesson(owner: string, given: NewLesson, { agentId }: { agentId: string }): Promise<Memory | undefined> {
    const { store, memories, agents } = this.#with
    const { content: whole, provenance, replaces, lesson } = store.cleanRecord(owner, given)
    const content = head(cleanText.parse(whole).trim(), MAX_LESSON_LENGTH)
    const key = wordsKey(content)
    if (!key || isSecret(content) || isSecret(lesson.evidence)) return undefined

    return agents.holding(owner, agentId, async () => {
      const { same, forgotten } = await this.#known(owner, agentId, { content, key })
      if (same || forgotten) return undefined
      const values = { content, provenance, lesson }
      const old = replaces ? await memories.get(owner, replaces) : undefined
      if (old?.enabled && old.agentId === agentId && isOpenLesson(old, agentId) && isSeenWhole(old)) {
        return updateMemory(store.query, owner, old.id, values, `review_state = 'unreviewed'`).catch((error) => {
          if (!hasCode(error, UNIQUE_VIOLATION)) throw error
          return undefined
        })
      }
      const scope = agentScope(agentId)
      return insertMemory(store.query, owner, { ...values, kind: 'lesson', scope, agentId, reviewState: 'unreviewed' })
    })
  }

  /** Counts one message for or against a habit. Only support begins one, and never one that was forgotten. */
  async observe(owner: string, given: Behaviour, target: Target): Promise<Memory | undefined> {
    const { store, agents } = this.#with
    const behaviour = store.cleanRecord(owner, given)
    const { polarity, origin } = behaviour
    const topic = cleanText.parse(behaviour.topic)
    const habitKey = wordsKey(topic)
    if (!habitKey || [topic, behaviour.content, origin.quote].some(isSecret)) return undefined

    const now = this.#now()
    const count = async (query: Query) => {
      if (polarity === 'support') await beginHabit(query, owner, habitKey, { ...behaviour, topic }, target)
      const ofTheHabit = 'scope = $2 and habit_key = $3 for update'
      const [habit] = await selectMemories(query, owner, ofTheHabit, [target.scope, habitKey])
      if (!habit?.observation) return undefined
      const shown = { polarity, origin: { ...origin, contentHash: sha256Hex(habit.content) } }
      const observation = withEvidence(habit.observation, shown, now)
      return observation ? updateMemory(query, owner, habit.id, { observation, origin: shown.origin }) : habit
    }
    const habit = await agents.holding(owner, target.agentId, () => store.transaction(count))
    return habit && withHabit(habit, now)
  }

  /** Asks in this order, so that a memory which is being forgotten just now is found by one question or the other. */
  async #known(owner: string, agentId: string, { content, key }: { content: string; key: string }) {
    const { store, memories } = this.#with
    const same = await memories.withWordsKey(owner, agentId, key)
    const barred = forgottenKey(content)
    return { same, forgotten: await isForgotten(store.query, 'memories_forgotten', owner, scopesOf(agentId), barred) }
  }

  /**
   * What a statement replaces. Never a paused memory: it would stay paused, its old text lost and the new one unused. And
   * since it takes the scope of the old one, a secret replaces none that others see. A preference on some aspect does:
   * beside an older one for all it would go unheeded.
   */
  async #predecessor(owner: string, { replaces, kind, subject }: Statement, { scope, agentId }: Target) {
    const hasAspect = kind === 'preference' && subject !== undefined
    if (!replaces && !hasAspect) return undefined
    const visible = await this.#with.memories.visibleTo(owner, agentId)
    const staysPrivate = (old: Memory) => scope === USER_SCOPE || old.scope === scope || hasAspect
    const open = visible.filter((old) => old.enabled && mayReplace(agentId, old) && staysPrivate(old))
    // Who eats no mutton, and then no coriander, eats neither.
    const onThatAspect = (old: Memory) =>
      hasAspect && old.kind === kind && old.subject === subject && old.scope === scope && !isVital(old)
    return open.find(({ id }) => id === replaces) ?? open.find(onThatAspect)
  }
}

/** A lesson of the agent that the user hasn't reviewed: the agent may still change it by itself. */
export function isOpenLesson({ kind, scope, reviewState }: StoredMemory, agentId: string): boolean {
  return kind === 'lesson' && scope === agentScope(agentId) && reviewState === 'unreviewed'
}

async function beginHabit(query: Query, owner: string, habitKey: string, behaviour: Behaviour, target: Target) {
  const { topic, provenance } = behaviour
  const { scope, agentId } = target
  const input = parseMemoryInput({ content: zhCN.memory.observationContent(topic), provenance })
  if (await isForgotten(query, 'memories_habits_forgotten', owner, scopesOf(agentId), habitKey)) return
  if (await isForgotten(query, 'memories_forgotten', owner, scopesOf(agentId), forgottenKey(input.content))) return
  const observation = { topic, evidence: [], seen: [] }
  await insertMemory(query, owner, { ...input, scope, agentId, reviewState: 'unreviewed', habitKey, observation })
}

/** Answers nothing when another memory has that content already, or this one was forgotten meanwhile. */
async function unlessOvertaken(revision: Promise<{ memory: Memory }>): Promise<Memory | undefined> {
  try {
    return (await revision).memory
  } catch (error) {
    if (error instanceof MemoryRefusedError || error instanceof MemoryNotFoundError) return undefined
    throw error
  }
}
