/** The record of each foreground command. It goes from "running" to one final status, and is never deleted. */
import { jsonb } from '#core/db/parameters.ts'
import type { Kind, Store } from '#core/db/store.ts'

export interface CommandReceipt {
  id: string
  status: 'running' | 'succeeded' | 'failed' | 'timed_out' | 'interrupted'
  exitCode?: number
  truncated: boolean
  startedAt: string
  completedAt?: string
  cwd: string
  command: string
  stderr: string
  stdout: string
}

export type CommandLine = Pick<CommandReceipt, 'command' | 'cwd'>

const MAX_LISTED = 100

export class Receipts {
  readonly #store: Store
  readonly #kind: Kind<CommandReceipt>

  constructor(store: Store, kind: string) {
    this.#store = store
    this.#kind = kind
  }

  async get(owner: string, id: string): Promise<CommandReceipt | undefined> {
    const receipt = await this.#store.get(owner, this.#kind, id)
    return receipt && inReadingOrder(receipt)
  }

  async newest(owner: string): Promise<CommandReceipt[]> {
    const { rows } = await this.#store.query<{ data: CommandReceipt }>(
      `select data from records where owner = $1 and kind = $2 order by data->>'startedAt' collate "C" desc limit $3`,
      [owner, this.#kind, MAX_LISTED],
    )
    return rows.map(({ data }) => inReadingOrder(data))
  }

  running(owner: string): Promise<CommandReceipt[]> {
    return this.#store.listByStatus(owner, this.#kind, 'running')
  }

  /** Compares them as they are stored, where a saved credential, a NUL and half a character are replaced. */
  sameCommand(owner: string, one: CommandLine, other: CommandLine): boolean {
    const stored = ({ command, cwd }: CommandLine) => jsonb(this.#store.cleanRecord(owner, { command, cwd }))
    return stored(one) === stored(other)
  }

  /** Answers whether the receipt is new. */
  async open(owner: string, command: CommandLine & { id: string }): Promise<boolean> {
    const startedAt = new Date().toISOString()
    const receipt: CommandReceipt = {
      ...command,
      status: 'running',
      stdout: '',
      stderr: '',
      truncated: false,
      startedAt,
    }
    return (await this.#store.insertIfAbsent(owner, this.#kind, receipt)) !== undefined
  }

  /** Receipts of commands that have ended meanwhile stay as they are. */
  async interrupt(owner: string, receipts: readonly Pick<CommandReceipt, 'id'>[], stderr: string): Promise<void> {
    for (const { id } of receipts) await this.#end(owner, id, 'running', { status: 'interrupted', stderr })
  }

  /** A receipt that was interrupted meanwhile stays so: it gets the output, above the reason that it holds. */
  async finish(owner: string, id: string, outcome: Partial<CommandReceipt>): Promise<void> {
    if (await this.#end(owner, id, 'running', outcome)) return
    const stderr = joinLines(outcome.stderr, (await this.get(owner, id))?.stderr)
    await this.#end(owner, id, 'interrupted', { ...outcome, status: 'interrupted', stderr })
  }

  #end(owner: string, id: string, status: CommandReceipt['status'], outcome: Partial<CommandReceipt>) {
    const completedAt = new Date().toISOString()
    return this.#store.compareAndSwap(owner, this.#kind, id, { status }, { ...outcome, completedAt })
  }
}

export function joinLines(...texts: (string | undefined)[]): string {
  return texts.filter(Boolean).join('\n')
}

/** The store reorders members, and a long tool result is cut at its end: the outcome must come before the output. */
function inReadingOrder(receipt: CommandReceipt): CommandReceipt {
  const { id, status, exitCode, truncated, startedAt, completedAt, cwd, command, stderr, stdout } = receipt
  return { id, status, exitCode, truncated, startedAt, completedAt, cwd, stderr, command, stdout }
}
