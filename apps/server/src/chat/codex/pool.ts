/** The Codex programs that are running, who has them, and when they end. */
import { backgroundFailure } from '#core/log/index.ts'
import type { CodexClient } from './client.ts'

/** Ends whatever was built around a client. It runs while the program is still there. */
type Cleanup = () => Promise<void>

interface Entry {
  lent: boolean
  /** To be closed as soon as it is handed back. */
  retired?: true
  cleanup?: Cleanup
  idleTimer?: NodeJS.Timeout
}

const IDLE_MS = 5 * 60_000
const MAX_IDLE_CLIENTS = 4

export class ClientPool {
  /** Longest unused first. */
  readonly #entries = new Map<CodexClient, Entry>()
  readonly #closing = new Map<CodexClient, Promise<void>>()
  readonly #runsCommands: (client: CodexClient) => boolean

  /** A client that still runs commands is never closed for being idle. */
  constructor(runsCommands: (client: CodexClient) => boolean) {
    this.#runsCommands = runsCommands
  }

  /** Takes in a client that is lent to whoever started it. */
  add(client: CodexClient): void {
    this.#entries.set(client, { lent: true })
  }

  /** Keeps a lent client for a while after each release, for `reclaim`. False when it is being closed already. */
  keep(client: CodexClient, cleanup: Cleanup): boolean {
    const entry = this.#entries.get(client)
    if (entry) entry.cleanup = cleanup
    return entry !== undefined
  }

  /** Lends a kept client again. False when it is gone, or somebody else has it. */
  reclaim(client: CodexClient): boolean {
    const entry = this.#entries.get(client)
    if (!entry || entry.lent) return false
    entry.lent = true
    clearTimeout(entry.idleTimer)
    return true
  }

  /** Counts once for each lending. A client that nobody keeps is closed. */
  release(client: CodexClient): void {
    const entry = this.#entries.get(client)
    if (!entry?.lent) return
    if (entry.retired || !entry.cleanup) {
      void this.discard(client)
      return
    }
    entry.lent = false
    this.#entries.delete(client)
    this.#entries.set(client, entry)
    this.#closeWhenIdle(client, entry)
    for (const surplus of this.#unused().slice(0, -MAX_IDLE_CLIENTS)) void this.discard(surplus)
  }

  /** Closes the client now, or when it is handed back. */
  async retire(client: CodexClient): Promise<void> {
    const entry = this.#entries.get(client)
    if (entry?.lent) entry.retired = true
    else await this.discard(client)
  }

  /** Closes the client after its cleanup, whoever has it. Never fails. */
  async discard(client: CodexClient): Promise<void> {
    const entry = this.#entries.get(client)
    if (entry) {
      this.#entries.delete(client)
      clearTimeout(entry.idleTimer)
      this.#closing.set(client, this.#close(client, entry))
    }
    await this.#closing.get(client)
  }

  discardUnused(): void {
    for (const client of this.#unused()) void this.discard(client)
  }

  async discardAll(): Promise<void> {
    await Promise.all([...this.#entries.keys(), ...this.#closing.keys()].map((client) => this.discard(client)))
  }

  async #close(client: CodexClient, { cleanup }: Entry): Promise<void> {
    await cleanup?.().catch((error: unknown) => backgroundFailure('Codex disconnect cleanup', error))
    await client.close()
    this.#closing.delete(client)
  }

  #closeWhenIdle(client: CodexClient, entry: Entry): void {
    entry.idleTimer = setTimeout(() => {
      if (this.#runsCommands(client)) this.#closeWhenIdle(client, entry)
      else void this.discard(client)
    }, IDLE_MS).unref()
  }

  #unused(): CodexClient[] {
    return [...this.#entries].flatMap(([client, { lent }]) => (lent || this.#runsCommands(client) ? [] : [client]))
  }
}
