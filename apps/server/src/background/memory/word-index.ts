/**
 * An owner's live memories, held in memory with an index from word to memory. Retrieval stands before the first word
 * of every turn, and reading and splitting thousands of rows there would take a fifth of a second.
 *
 * The index asks the database before every use whether it is still true: the credential scrub moves no `updated_at`,
 * and a second server tells nobody. A row's `xmin` changes with every write, and not with a vacuum.
 */
import { setImmediate } from 'node:timers/promises'
import type { Query } from '#core/db/store.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { MEMORY_COLUMNS, type MemoryRow, toMemory } from './rows.ts'
import { type StoredMemory, USER_SCOPE } from './types.ts'
import { wordsKey, wordsOf } from './words.ts'

interface Entry {
  memory: StoredMemory
  version: number
  key?: string
  /** The number by which the words know the entry: adding up scores is much quicker without a visit to each entry. */
  slot: number
}

const LIVE = 'from memories_v2 where owner = $1 and deleted_at is null'
const VERSION = 'xmin::text::bigint'
/** Rows that are read and split in one go, before other work gets its turn. */
const BATCH = 250
const MAX_WORD_SCORE = 3

export class WordIndex {
  readonly #query: Query
  readonly #owner: string
  readonly #uses = new SerialQueues()
  readonly #entries = new Map<string, Entry>()
  readonly #byWord = new Map<string, number[]>()
  #slots = 0
  #newestFirst: Entry[] = []
  /** Tells whether the rows are still those that `#newestFirst` was made from. */
  #stamp = stampOf(0, 0)

  constructor(query: Query, owner: string) {
    this.#query = query
    this.#owner = owner
  }

  /** The memories that share the most words with `search` first; equals from new to old. */
  ranked(scopes: readonly string[], search: string): Promise<StoredMemory[]> {
    return this.#use(() => {
      const scores = new Uint32Array(this.#slots)
      for (const word of wordsOf(search, this.#byWord)) {
        const worth = Math.min(word.length, MAX_WORD_SCORE)
        for (const slot of this.#byWord.get(word) ?? []) scores[slot] = (scores[slot] ?? 0) + worth
      }
      // Thousands of memories have a few dozen scores between them: a list for each is much quicker than a sort.
      const byScore: StoredMemory[][] = []
      for (const { memory, slot } of this.#newestFirst) {
        if (!scopes.includes(memory.scope)) continue
        const score = scores[slot] ?? 0
        byScore[score] ??= []
        byScore[score].push(memory)
      }
      return byScore.reduceRight((ranked, equals) => ranked.concat(equals), [])
    })
  }

  withWordsKey(scopes: readonly string[], wanted: string): Promise<StoredMemory | undefined> {
    return this.#use(
      () => this.#newestFirst.find(({ key, memory }) => key === wanted && scopes.includes(memory.scope))?.memory,
    )
  }

  #use<T>(read: () => T): Promise<T> {
    return this.#uses.run('', async () => {
      const { rows } = await this.#query<{ count: number; sum: number }>(
        `select count(*), coalesce(sum(${VERSION}), 0)::bigint as sum ${LIVE}`,
        [this.#owner],
      )
      if (rows.some(({ count, sum }) => stampOf(count, sum) !== this.#stamp)) await this.#catchUp()
      return read()
    })
  }

  /** When it fails half way, the next use goes on from there. */
  async #catchUp(): Promise<void> {
    this.#stamp = ''
    const { rows } = await this.#query<{ versions: Record<string, number> | null }>(
      `select json_object_agg(id, ${VERSION}) as versions ${LIVE}`,
      [this.#owner],
    )
    const versions = rows[0]?.versions ?? {}
    for (const entry of this.#entries.values()) {
      if (versions[entry.memory.id] !== entry.version) this.#remove(entry)
    }
    const missing = Object.keys(versions).filter((id) => !this.#entries.has(id))
    for (let from = 0; from < missing.length; from += BATCH) {
      if (from > 0) await setImmediate()
      await this.#load(missing.slice(from, from + BATCH))
    }

    this.#newestFirst = [...this.#entries.values()].sort((a, b) => byAge(a.memory, b.memory))
    const sum = this.#newestFirst.reduce((total, { version }) => total + version, 0)
    this.#stamp = stampOf(this.#entries.size, sum)
  }

  async #load(ids: string[]): Promise<void> {
    const { rows } = await this.#query<MemoryRow & { version: number }>(
      `select ${MEMORY_COLUMNS}, ${VERSION} as version ${LIVE} and id = any($2::text[])`,
      [this.#owner, ids],
    )
    for (const { version, ...row } of rows) {
      const slot = this.#slots++
      this.#entries.set(row.id, { memory: toMemory(row), version, key: wordsKey(row.content), slot })
      for (const word of wordsOf(row.content)) this.#byWord.get(word)?.push(slot) ?? this.#byWord.set(word, [slot])
    }
  }

  #remove(entry: Entry): void {
    this.#entries.delete(entry.memory.id)
    for (const word of wordsOf(entry.memory.content)) {
      const slots = this.#byWord.get(word) ?? []
      slots.splice(slots.indexOf(entry.slot), 1)
      if (slots.length === 0) this.#byWord.delete(word)
    }
  }
}

function stampOf(count: number, sumOfVersions: number): string {
  return `${count} ${sumOfVersions}`
}

/** Newest first. Of two memories that changed at once, a shared one comes first. */
function byAge(a: StoredMemory, b: StoredMemory): number {
  return (
    b.updatedAt.getTime() - a.updatedAt.getTime() ||
    Number(b.scope === USER_SCOPE) - Number(a.scope === USER_SCOPE) ||
    (a.id < b.id ? -1 : 1)
  )
}
