/**
 * A credential may have been typed, printed or written down before it was saved. This takes it out of all those
 * places, and notes how far it has come: a scrub that was cut off is done again at the next start.
 */
import type { Store } from '../db/store.ts'
import { backgroundFailure } from '../log/index.ts'
import { SerialQueues } from '../util/serial.ts'
import { type CredentialReferences, isCredentialName } from './references.ts'
import { type Scrub, scrubCredentialHistory } from './scrub.ts'
import type { Secrets } from './secrets.ts'

interface ScrubberOptions {
  store: Pick<Store, 'transaction' | 'shred' | 'get' | 'put'>
  secrets: Pick<Secrets, 'list'>
  credentials: Pick<CredentialReferences, 'hydrate' | 'sanitize'>
  tables: readonly Scrub[]
  /** Caches and files, once the tables are clean. Each can be repeated. */
  others: readonly ((owner: string) => Promise<void>)[]
}

/** What the last finished scrub has looked for. */
interface Mark {
  id: string
  /** When the newest credential was saved. */
  through: string
  /** The credentials that couldn't be read. Whatever is said meanwhile may hold them, too. */
  without?: string[]
}

const MARK = { kind: 'credential-scrubs', id: 'latest' }

export class CredentialScrubber {
  readonly #options: ScrubberOptions
  readonly #scrubs = new SerialQueues()
  /** The owners whose rows look clean, while their old versions may still be in the database's files. */
  readonly #unshredded = new Set<string>()

  constructor(options: ScrubberOptions) {
    this.#options = options
  }

  /**
   * A place that fails doesn't keep the others from their turn: its failure is raised at the end. That of the
   * database's own files is only logged, or no credential could be saved on a full disk. Either is tried again.
   */
  scrub(owner: string): Promise<void> {
    return this.#scrubs.run(owner, () => this.#scrub(owner))
  }

  /** Finishes at the start of a server what the last one has left. */
  async finishInterrupted(owner: string): Promise<void> {
    const { store, credentials } = this.#options
    const { through = '', without = [] } = (await store.get<Mark>(owner, MARK.kind, MARK.id)) ?? {}
    const unreadable = await credentials.hydrate(owner)
    if ((await this.#lastSaved(owner)) > through || without.some((name) => !unreadable.includes(name))) {
      this.#unshredded.add(owner)
      await this.scrub(owner)
    } else if (unreadable.length > without.length) {
      await store.put<Mark>(owner, MARK.kind, { id: MARK.id, through, without: unreadable })
    }
  }

  async #scrub(owner: string): Promise<void> {
    const { store, credentials, tables, others } = this.#options
    const through = await this.#lastSaved(owner)
    const without = await credentials.hydrate(owner)
    if (await scrubCredentialHistory(store, owner, credentials, tables)) this.#unshredded.add(owner)

    const failures: unknown[] = []
    for (const step of others) await step(owner).catch((error: unknown) => failures.push(error))
    await this.#shred(owner).catch((error) => backgroundFailure('credential scrub', error, true))
    if (failures.length > 0) throw failures[0]
    if (!this.#unshredded.has(owner)) await store.put<Mark>(owner, MARK.kind, { id: MARK.id, through, without })
  }

  async #shred(owner: string): Promise<void> {
    if (!this.#unshredded.has(owner)) return
    await this.#options.store.shred()
    this.#unshredded.delete(owner)
  }

  /** The empty text when there is no credential. */
  async #lastSaved(owner: string): Promise<string> {
    const saved = (await this.#options.secrets.list(owner)).filter(({ name }) => isCredentialName(name))
    const times = saved.map(({ updatedAt }) => updatedAt)
    return times.sort().at(-1) ?? ''
  }
}
