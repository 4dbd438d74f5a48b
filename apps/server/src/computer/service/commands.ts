/** Foreground commands. Each has a receipt before it starts, so under one key it runs once, whatever becomes of the server. */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { AppError, NotNowError } from '#core/errors.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandResult, type ComputerBackend, commandResult, type ExecOptions } from './backend.ts'
import type { ComputerLease, ComputerLeases } from './lease.ts'
import { type CommandReceipt, joinLines, type Receipts } from './receipts.ts'

export const MAX_TIMEOUT_SECONDS = 600
const DEFAULT_TIMEOUT_SECONDS = 30
/** What the `timeout` program exits with. */
const TIMED_OUT = 124

export const computerCommandSchema = z.object({
  command: z.string().trim().min(1).max(16_000),
  cwd: z.string().optional(),
  timeoutSeconds: z.int().min(1).max(MAX_TIMEOUT_SECONDS).optional(),
})

export type CommandInput = z.output<typeof computerCommandSchema>

export interface ExecuteOptions extends Omit<ExecOptions, 'timeoutMs'> {
  idempotencyKey?: string
  signal?: AbortSignal
}

interface Command extends ExecOptions {
  id: string
  command: string
  cwd: string
  signal: AbortSignal
}

interface CommandServices {
  backend: Pick<ComputerBackend, 'running' | 'stop'>
  leases: ComputerLeases
  receipts: Receipts
  /** On a remote computer a command can't be ended by itself: the whole computer is stopped. */
  isRemote: boolean
}

const texts = zhCN.computerErrors

export class ForegroundCommands {
  readonly #services: CommandServices

  constructor(services: CommandServices) {
    this.#services = services
  }

  /** Fails only before the command has started; whatever happens to it afterwards is in its receipt. */
  async execute(
    owner: string,
    input: CommandInput & { cwd: string },
    options: ExecuteOptions,
  ): Promise<CommandReceipt> {
    const { leases, receipts } = this.#services
    const { idempotencyKey: key, signal, approved, outside } = options
    const command: Command = {
      id: key ? sha256Hex(`computer-command:${key}`) : randomUUID(),
      command: input.command,
      cwd: input.cwd,
      timeoutMs: (input.timeoutSeconds ?? DEFAULT_TIMEOUT_SECONDS) * 1000,
      signal: AbortSignal.any([leases.closing, ...(signal ? [signal] : [])]),
      approved,
      outside,
    }
    if (key && (await receipts.get(owner, command.id))) {
      await this.#sweep(owner)
      return this.#receiptOf(owner, command)
    }
    const run = async (lease: ComputerLease) => {
      await this.#run(owner, lease, command)
      return this.#receiptOf(owner, command)
    }
    return leases.exclusive(owner, run, command)
  }

  /** Newest first. */
  async list(owner: string): Promise<CommandReceipt[]> {
    await this.#sweep(owner)
    return this.#services.receipts.newest(owner)
  }

  /** Stops the computer, and with it the command that runs there. */
  stopAll(owner: string): Promise<void> {
    const { backend, leases, receipts } = this.#services
    return leases.stopForUser(owner, async () => {
      await receipts.interrupt(owner, await receipts.running(owner), texts.stoppedByUser)
      await backend.stop(owner)
    })
  }

  async #run(owner: string, lease: ComputerLease, { id, command, cwd, signal, ...options }: Command): Promise<void> {
    const { backend, leases, receipts, isRemote } = this.#services
    const computer = await backend.running(owner)
    if (signal.aborted) throw new NotNowError(texts.interruptedBeforeRun)
    if (!(await receipts.open(owner, { id, command, cwd }))) return

    // A stop that began before the receipt was there has marked nothing; one that began later has marked it.
    const held = await leases.live(owner)
    if (held?.token !== lease.token || held.stopping) return receipts.interrupt(owner, [{ id }], texts.stoppedBeforeRun)
    if ((await receipts.get(owner, id))?.status !== 'running') return

    const result = await computer
      .exec(command, cwd, signal, options)
      .catch(() => commandResult({ interrupted: true, stderr: texts.interruptedRetry }))
    // In a remote computer the command may still be running, and only a stop is sure to end it.
    if (result.timedOut || result.interrupted) {
      const told = await leases
        .stopUnder(owner, lease, () => computer.stop())
        .then(
          (stopped) => (stopped && isRemote ? texts.allStopped : undefined),
          () => texts.stopUnconfirmed,
        )
      result.stderr = joinLines(result.stderr, told)
    }
    const { stdout, stderr, truncated, exitCode } = result
    await receipts.finish(owner, id, {
      status: statusOf(result),
      exitCode: exitCode ?? undefined,
      stdout,
      stderr,
      truncated,
    })
  }

  async #receiptOf(owner: string, command: Command): Promise<CommandReceipt> {
    const { receipts } = this.#services
    const receipt = await receipts.get(owner, command.id)
    if (!receipt) throw new AppError(texts.receiptNotSaved, 500)
    if (!receipts.sameCommand(owner, receipt, command)) throw new AppError(texts.operationIdTaken, 409)
    return receipt
  }

  /** What is "running" without a lease was cut off by a kill. Listed first: a command that starts meanwhile isn't among them. */
  async #sweep(owner: string): Promise<void> {
    const { leases, receipts } = this.#services
    const running = await receipts.running(owner)
    if (running.length > 0 && !(await leases.live(owner))) {
      await receipts.interrupt(owner, running, texts.interruptedUnknown)
    }
  }
}

function statusOf({ interrupted, timedOut, exitCode }: CommandResult): CommandReceipt['status'] {
  if (interrupted) return 'interrupted'
  if (timedOut || exitCode === TIMED_OUT) return 'timed_out'
  return exitCode === 0 ? 'succeeded' : 'failed'
}
