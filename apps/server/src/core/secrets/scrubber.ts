/**
 * A credential may have been typed, printed or written down before it was saved. This takes it out of all those
 * places, and notes how far it has come: a scrub that was cut off is done again at the next start.
 */
import type { Store } from '../db/store.ts'
import { SerialQueues } from '../util/serial.ts'
import { type CredentialReferences, isCredentialName } from './references.ts'
import { type Scrub, scrubCredentialHistory } from './scrub.ts'
import type { Secrets } from './secrets.ts'

export interface ScrubberOptions {
  store: Pick<Store, 'transaction' | 'shred' | 'get' | 'put'>
  secrets: Pick<Secrets, 'list'>
  credentials: Pick<CredentialReferences, 'hydrate' | 'sanitize'>
  tables: readonly Scrub[]
  /** Caches and files, once the tables are clean. Each can be repeated. */
  others: readonly ((owner: string) => Promise<void>)[]
}

/** Of the credentials that a finished scrub has looked for, when the newest was saved. */
interface Mark {
  id: string
  through: string
}

const MARK = { kind: 'credential-scrubs', id: 'latest' }

export class CredentialScrubber {
  readonly #options: ScrubberOptions
  readonly #scrubs = new SerialQueues()

  constructor(options: ScrubberOptions) {
    this.#options = options
  }

  /** A place that fails doesn't keep the others from their turn: its failure is raised at the end. */
  scrub(owner: string): Promise<void> {
    return this.#scrubs.run(owner, () => this.#scrub(owner, false))
  }

  /** For the start of a server. */
  async finishInterrupted(owner: string): Promise<void> {
    const { store, credentials } = this.#options
    const mark = await store.get<Mark>(owner, MARK.kind, MARK.id)
    if ((await this.#lastSaved(owner)) <= (mark?.through ?? '')) return
    await credentials.hydrate(owner)
    await this.#scrubs.run(owner, () => this.#scrub(owner, true))
  }

  async #scrub(owner: string, repeated: boolean): Promise<void> {
    const { store, credentials, tables, others } = this.#options
    const through = await this.#lastSaved(owner)
    const rewritten = await scrubCredentialHistory(store, owner, credentials, tables)
    // Rows that an earlier scrub has rewritten look clean, but their old versions may still be there.
    const shred = async () => (rewritten || repeated ? store.shred() : undefined)

    const failures: unknown[] = []
    for (const step of [...others, shred]) await step(owner).catch((error: unknown) => failures.push(error))
    if (failures.length > 0) throw failures[0]
    await store.put<Mark>(owner, MARK.kind, { id: MARK.id, through })
  }

  /** The empty text when there is no credential. */
  async #lastSaved(owner: string): Promise<string> {
    const saved = (await this.#options.secrets.list(owner)).filter(({ name }) => isCredentialName(name))
    const times = saved.map(({ updatedAt }) => updatedAt)
    return times.sort().at(-1) ?? ''
  }
}
