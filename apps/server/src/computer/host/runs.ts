/**
 * Commands that run in the background. Each writes straight into its log file, so it outlives the server; the next
 * start can only say that it has lost sight of it.
 */
import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { closeSync, openSync, rmSync } from 'node:fs'
import { mkdir, open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import type { CredentialReferences } from '#core/secrets/references.ts'
import { maskInFile } from '#core/secrets/scrub-files.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { unlessMissing } from '#core/util/error-code.ts'
import { endGroup } from '#core/util/process-group.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandLog, commandLogFolder } from '../command-logs.ts'
import { type CommandPolicy, clearance } from '../policy/commands.ts'
import { HOST_OUTPUT_LIMIT, startInGroup } from './process.ts'
import type { HostShell, Program } from './shell.ts'

/** A run without its output. */
export interface CommandSummary {
  id: string
  /** "interrupted": an earlier server started it. It may go on, and `message` says so. */
  status: 'running' | 'succeeded' | 'failed' | 'cancelled' | 'interrupted'
  message?: string
  exitCode?: number
  startedAt: string
  completedAt?: string
  cwd: string
  /** The command as it was asked for, though a move to the Trash may have run in its place. */
  command: string
}

export interface CommandRun extends CommandSummary {
  truncated: boolean
  /** What both streams hold, or only its end, when `truncated`. */
  output: string
}

export interface BackgroundOptions {
  agentId?: string
  approved?: boolean
  outside?: boolean
}

interface RunServices {
  store: Pick<Store, 'query' | 'cleanRecord'>
  events: Pick<EventBus, 'publish'>
  credentials: Pick<CredentialReferences, 'formsOf'>
  dataDir: string
  shell: HostShell
  policy: CommandPolicy
}

interface LiveRun {
  id: string
  owner: string
  agentId: string
  log: string
  child: ChildProcess
  cancelled: boolean
}

interface Row {
  id: string
  command: string
  cwd: string
  status: CommandRun['status']
  exit_code: number | null
  started_at: Date
  completed_at: Date | null
}

const TAIL_INTERVAL_MS = 500

export class HostCommandRuns {
  readonly #services: RunServices
  /** `ended` settles when the row has its final status. */
  readonly #live = new Map<string, { run: LiveRun; ended: Promise<unknown> }>()
  #closed = false

  constructor(services: RunServices) {
    this.#services = services
  }

  /** A server that starts calls this before any run of its own. */
  async recover(): Promise<void> {
    await this.#services.store.query(
      `update command_runs set status = 'interrupted', completed_at = now() where status = 'running'`,
    )
  }

  /** `cwd` has passed the path rules. When this fails, nothing is left running. */
  async start(owner: string, command: string, cwd: string, options: BackgroundOptions): Promise<CommandRun> {
    const { store, dataDir, shell, policy } = this.#services
    const cleared = clearance(policy, command, cwd, options)
    if (cleared instanceof AppError) throw cleared
    const program = await shell.command(cleared.run, { approved: cleared.relaxed })
    await mkdir(commandLogFolder(dataDir), { recursive: true, mode: 0o700 })

    const { agentId = DEFAULT_AGENT } = options
    const id = randomUUID()
    const log = commandLog(dataDir, id)
    const child = startIntoLog(program, cwd, log)
    // Listened to before the next wait: a quick command has ended by the time its row is written.
    const exit = new Promise<number | null>((resolve) => child.once('exit', resolve).on('error', () => resolve(null)))
    try {
      await store.query(
        `insert into command_runs (id, owner, agent_id, command, cwd, status, pid, output_path)
         values ($1, $2, $3, $4, $5, 'running', $6, $7)`,
        [id, owner, agentId, store.cleanRecord(owner, command), cwd, child.pid, log],
      )
    } catch (error) {
      await endGroup(child.pid)
      throw error
    }

    const run: LiveRun = { id, owner, agentId, log, child, cancelled: false }
    const ended = exit.then((code) => this.#finish(run, code))
    this.#live.set(id, { run, ended })
    void this.#stream(run, ended)
    return this.status(owner, id)
  }

  async status(owner: string, id: string): Promise<CommandRun> {
    const { rows } = await this.#services.store.query<Row>('select * from command_runs where id = $1 and owner = $2', [
      id,
      owner,
    ])
    const row = rows[0]
    if (!row) throw new AppError(zhCN.computerHost.runNotFound, 404)
    const { bytes, end } = await readTail(commandLog(this.#services.dataDir, id))
    return { ...summaryOf(row), truncated: end > bytes.length, output: bytes.toString() }
  }

  async newest(owner: string, most: number): Promise<CommandSummary[]> {
    const { rows } = await this.#services.store.query<Row>(
      'select * from command_runs where owner = $1 order by started_at desc, id limit $2',
      [owner, most],
    )
    return rows.map(summaryOf)
  }

  /** Ends the run with all that it has started. One that has ended, or that an earlier server started, is only told. */
  async cancel(owner: string, id: string): Promise<CommandRun> {
    const { run, ended } = this.#live.get(id) ?? {}
    if (run?.owner === owner && run.child.exitCode === null && run.child.signalCode === null) {
      run.cancelled = true
      await endGroup(run.child.pid)
    }
    if (run?.owner === owner) await ended
    return this.status(owner, id)
  }

  /** The server's stop calls this. The runs go on, unwatched, and don't keep this process alive. */
  close(): void {
    this.#closed = true
    for (const { run } of this.#live.values()) run.child.unref()
  }

  /** Never fails. */
  async #finish({ id, cancelled }: LiveRun, exitCode: number | null): Promise<CommandRun['status']> {
    const outcome = exitCode === 0 ? 'succeeded' : 'failed'
    const status = cancelled ? 'cancelled' : outcome
    await this.#services.store
      .query(
        `update command_runs set status = $2, exit_code = $3, completed_at = now() where id = $1 and status = 'running'`,
        [id, status, exitCode],
      )
      .catch((error: unknown) => backgroundFailure('command run finish', error))
    this.#live.delete(id)
    return status
  }

  /** Tells the owner's pages what is new in the log, and at last how the run has ended. Never fails. */
  async #stream({ id: runId, owner, agentId, log }: LiveRun, ended: Promise<CommandRun['status']>): Promise<void> {
    const { events, credentials } = this.#services
    const decoder = new StringDecoder('utf8')
    let position = 0
    for (let over = false; !over; ) {
      over = await settlesWithin(ended, TAIL_INTERVAL_MS)
      if (this.#closed) return
      try {
        const { bytes, end } = await readTail(log, position)
        position = end
        const chunk = decoder.write(bytes)
        if (chunk) events.publish(owner, 'command.output', { runId, agentId, chunk })
      } catch (error) {
        backgroundFailure('command output stream', error)
      }
    }
    await maskInFile(log, credentials.formsOf(owner)).catch((error) => backgroundFailure('command log scrub', error))
    events.publish(owner, 'command.output', { runId, agentId, chunk: decoder.end(), done: true, status: await ended })
  }
}

function summaryOf({ id, status, exit_code, started_at, completed_at, cwd, command }: Row): CommandSummary {
  return {
    id,
    status,
    exitCode: exit_code ?? undefined,
    startedAt: started_at.toISOString(),
    // An interrupted run may go on: its row has the time of the restart.
    ...(status === 'interrupted'
      ? { message: zhCN.computerHost.outOfSight }
      : { completedAt: completed_at?.toISOString() }),
    cwd,
    command,
  }
}

export async function countRunning(store: Pick<Store, 'query'>, owner: string, agentId: string): Promise<number> {
  const { rows } = await store.query<{ count: number }>(
    `select count(*) from command_runs where owner = $1 and agent_id = $2 and status = 'running'`,
    [owner, agentId],
  )
  return rows[0]?.count ?? 0
}

/** Masks the texts in all logs, also in those that are still being written, and those whose rows are gone. */
export async function maskCommandLogs(dataDir: string, texts: readonly string[]): Promise<void> {
  const folder = commandLogFolder(dataDir)
  for (const entry of (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? []) {
    if (entry.isFile()) await maskInFile(join(folder, entry.name), texts)
  }
}

/** Never waits, so that the caller can still hear of the process's end. */
function startIntoLog(program: Program, cwd: string, log: string): ChildProcess {
  const descriptor = openSync(log, 'a', 0o600)
  try {
    return startInGroup(program, cwd, descriptor)
  } catch (error) {
    rmSync(log)
    throw error
  } finally {
    closeSync(descriptor)
  }
}

/** What the log holds after `from`, but never more than its last 64 KiB. */
async function readTail(log: string, from = 0): Promise<{ bytes: Buffer; end: number }> {
  await using file = await unlessMissing(open(log))
  const size = (await file?.stat())?.size ?? 0
  const start = Math.max(from, size - HOST_OUTPUT_LIMIT)
  if (!file || size <= start) return { bytes: Buffer.alloc(0), end: from }
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(size - start), position: start })
  return { bytes: buffer.subarray(0, bytesRead), end: start + bytesRead }
}
