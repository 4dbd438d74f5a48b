/** The shell commands that Codex runs: in memory while they run, in the store for whoever asks later. */
import { retentionDays } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { backgroundFailure, redactText } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { messageOf, tail } from '#core/util/text.ts'
import type { CodexClient } from './client.ts'
import { type Item, itemFailed, itemKey } from './protocol.ts'
import type { CodexTurn } from './turn.ts'

export const CODEX_COMMANDS = 'codex-commands'

/** A command as the user and the model are shown it. */
export interface CommandStatus {
  /** Codex's item id. */
  id: string
  command: string
  cwd: string
  status: 'running' | 'succeeded' | 'failed' | 'cancelled'
  startedAt: string
  /** The end of it, when `truncated`. */
  output: string
  truncated: boolean
  exitCode?: number
  completedAt?: string
}

interface CommandOrigin {
  owner: string
  agentId: string
  client: CodexClient
  turn: CodexTurn
}

export interface CodexCommand extends CommandOrigin {
  value: CommandStatus
  /** Somebody has asked for its end. The status follows when it has ended. */
  cancelled: boolean
  ended: PromiseWithResolvers<void>
}

const MAX_OUTPUT_LENGTH = 64_000
const DISCONNECTED = 'Codex 连接已断开，命令的执行结果无法确认：'

export class CodexCommands {
  readonly #store: Pick<Store, 'put' | 'query'>
  readonly #running = new Map<string, CodexCommand>()
  readonly #saves = new SerialQueues()

  constructor(store: Pick<Store, 'put' | 'query'>) {
    this.#store = store
  }

  begin(origin: CommandOrigin, { id, command = '', cwd = '' }: Item): CodexCommand {
    const startedAt = new Date().toISOString()
    const value: CommandStatus = { id, command, cwd, status: 'running', startedAt, output: '', truncated: false }
    const record: CodexCommand = { ...origin, value, cancelled: false, ended: Promise.withResolvers() }
    this.#running.set(keyOf(record), record)
    this.#save(record)
    return record
  }

  appendOutput(threadId: string, itemId: string, delta: string): void {
    const record = this.#running.get(itemKey(threadId, itemId))
    if (record) record.value = withOutput(record.value, record.value.output + delta)
  }

  /** Takes Codex's report on an item. Without an exit code or a failure, the command goes on in the background. */
  complete(threadId: string, item: Item): CommandStatus | undefined {
    const record = this.#running.get(itemKey(threadId, item.id))
    if (!record) return undefined
    const { aggregatedOutput, exitCode } = item
    if (aggregatedOutput !== undefined)
      record.value = withOutput({ ...record.value, truncated: false }, aggregatedOutput)
    record.value = { ...record.value, exitCode }

    if (record.cancelled || itemFailed(item)) this.#end(record, 'failed')
    else if (exitCode !== undefined) this.#end(record, exitCode === 0 ? 'succeeded' : 'failed')
    else this.#save(record)
    return record.value
  }

  /** The program is gone, and with it every report on its commands. */
  lose(client: CodexClient, error: unknown): void {
    for (const record of this.runningOn(client)) {
      record.value = disconnected(record.value, redactText(messageOf(error)))
      this.#end(record, 'failed')
    }
  }

  runningOn(client: CodexClient): CodexCommand[] {
    return [...this.#running.values()].filter((record) => record.client === client)
  }

  /** Answers once those that have ended are stored. */
  async countRunning(owner: string, agentId: string): Promise<number> {
    const running = [...this.#running.values()].filter((record) => record.owner === owner && record.agentId === agentId)
    await this.saved()
    return running.length
  }

  /** The newest of several commands with that id. */
  findRunning(owner: string, id: string): CodexCommand | undefined {
    return [...this.#running.values()].findLast((record) => record.owner === owner && record.value.id === id)
  }

  async findEnded(owner: string, id: string): Promise<CommandStatus | undefined> {
    await this.saved()
    const { rows } = await this.#store.query<{ value: CommandStatus }>(
      `select data->'value' as value from records
       where owner = $1 and kind = $2 and data->'value'->>'id' = $3 order by updated_at desc limit 1`,
      [owner, CODEX_COMMANDS, id],
    )
    const value = rows[0]?.value
    // Stored as running and unknown in memory: the server was killed under it.
    return value?.status === 'running' ? { ...disconnected(value, '服务已重启。'), status: 'failed' } : value
  }

  /** Resolves when every change so far is stored. A write that fails is only logged. */
  saved(): Promise<void> {
    return this.#saves.idle()
  }

  #end(record: CodexCommand, status: 'succeeded' | 'failed'): void {
    const completedAt = new Date().toISOString()
    record.value = { ...record.value, status: record.cancelled ? 'cancelled' : status, completedAt }
    this.#running.delete(keyOf(record))
    this.#save(record)
    record.ended.resolve()
  }

  #save(record: CodexCommand): void {
    const { owner, agentId, value } = record
    const id = keyOf(record)
    const write = async () => {
      await this.#store.put(owner, CODEX_COMMANDS, { id, agentId, value })
      if (value.completedAt) await this.#forgetOld(owner)
    }
    this.#saves.run(id, write).catch((error: unknown) => backgroundFailure('Codex command save', error))
  }

  async #forgetOld(owner: string): Promise<void> {
    await this.#store.query(
      'delete from records where owner = $1 and kind = $2 and updated_at < now() - make_interval(days => $3)',
      [owner, CODEX_COMMANDS, retentionDays.commands],
    )
  }
}

function keyOf({ turn, value }: CodexCommand): string {
  return itemKey(turn.threadId, value.id)
}

function withOutput(value: CommandStatus, output: string): CommandStatus {
  const truncated = value.truncated || output.length > MAX_OUTPUT_LENGTH
  return { ...value, output: tail(output, MAX_OUTPUT_LENGTH), truncated }
}

function disconnected(value: CommandStatus, reason: string): CommandStatus {
  return withOutput(value, [value.output, DISCONNECTED + reason].filter(Boolean).join('\n'))
}
