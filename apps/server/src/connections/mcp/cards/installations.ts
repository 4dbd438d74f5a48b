/**
 * An extension that waits for its keys stands in the list of services as a placeholder, so that a card can name it.
 * The placeholder lives as long as an installer holds it or a card waits for it.
 */
import type { Kind, Store, StoredRecord } from '#core/db/store.ts'
import { CONNECTIONS, type ConnectionDefinition } from '../service/types.ts'
import { CONNECTION_CARDS, type ConnectionCard } from './types.ts'

/** The record kind of what has been inspected and may be installed. */
export const EXTENSION_CANDIDATES: Kind<StoredRecord> = 'extension-candidates'

interface InstallationsOptions {
  store: Pick<Store, 'list' | 'put' | 'remove'>
  checkOwner(owner: string): void
  /** Completes the cards that wait for this service. */
  complete(serviceId: string): Promise<void>
}

const PREFIX = 'install_'

/** The service id of a candidate's placeholder. */
export function installationId(candidateId: string): string {
  return PREFIX + candidateId
}

export function candidateIdOf(serviceId: string): string | undefined {
  return serviceId.startsWith(PREFIX) ? serviceId.slice(PREFIX.length) : undefined
}

export class Installations {
  readonly #options: InstallationsOptions
  readonly #holds = new Map<string, number>()
  #firstReclaim: Promise<void> | undefined

  constructor(options: InstallationsOptions) {
    this.#options = options
  }

  /** Writes the placeholder, and holds it until `releaseInstallation`. */
  async beginInstallation(owner: string, definition: ConnectionDefinition): Promise<void> {
    await this.reclaimOnce(owner)
    this.#hold(definition.id, 1)
    try {
      await this.#options.store.put(owner, CONNECTIONS, definition)
    } catch (error) {
      this.#hold(definition.id, -1)
      throw error
    }
  }

  async releaseInstallation(owner: string, candidateId: string): Promise<void> {
    this.#options.checkOwner(owner)
    this.#hold(installationId(candidateId), -1)
    await this.#removeUnused(owner, [installationId(candidateId)])
  }

  /** The extension has been installed: the work that waited for it goes on. */
  async extensionReady(owner: string, candidateId: string): Promise<void> {
    this.#options.checkOwner(owner)
    await this.#options.complete(installationId(candidateId))
    await this.reclaimInstallations(owner)
  }

  async reclaimInstallations(owner: string): Promise<void> {
    const [placeholders, definitions] = await Promise.all([
      this.#placeholderIds(owner),
      this.#options.store.list(owner, CONNECTIONS),
    ])
    await this.#removeUnused(
      owner,
      definitions.map(({ id }) => id).filter((id) => placeholders.has(id)),
    )
  }

  /** Clears what an earlier process left behind. After a failure the next call tries again. */
  async reclaimOnce(owner: string): Promise<void> {
    this.#options.checkOwner(owner)
    this.#firstReclaim ??= this.reclaimInstallations(owner).catch((error: unknown) => {
      this.#firstReclaim = undefined
      throw error
    })
    await this.#firstReclaim
  }

  /** The placeholders that cards name. */
  async installationServiceIds(owner: string): Promise<Set<string>> {
    const [placeholders, cards] = await Promise.all([this.#placeholderIds(owner), this.#cards(owner)])
    return new Set(cards.flatMap(({ services }) => services).filter((id) => placeholders.has(id)))
  }

  async #removeUnused(owner: string, ids: readonly string[]): Promise<void> {
    // One that is held now may get its card, and be let go, while the cards are being read.
    const free = ids.filter((id) => !this.#holds.has(id))
    if (free.length === 0) return
    const awaited = (await this.#cards(owner)).flatMap(({ state, services }) => (state === 'waiting' ? services : []))
    for (const id of free) {
      if (!awaited.includes(id) && !this.#holds.has(id)) await this.#options.store.remove(owner, CONNECTIONS, id)
    }
  }

  #hold(id: string, change: 1 | -1): void {
    const count = (this.#holds.get(id) ?? 0) + change
    if (count > 0) this.#holds.set(id, count)
    else this.#holds.delete(id)
  }

  async #placeholderIds(owner: string): Promise<Set<string>> {
    this.#options.checkOwner(owner)
    const candidates = await this.#options.store.list(owner, EXTENSION_CANDIDATES)
    return new Set(candidates.map(({ id }) => installationId(id)))
  }

  #cards(owner: string): Promise<ConnectionCard[]> {
    return this.#options.store.list(owner, CONNECTION_CARDS)
  }
}
