/** Owns the Codex programs, and what their turns share with the rest of the server. There is one for each server. */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { Environment } from '#core/env-file.ts'
import { AppError } from '#core/errors.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { hasCode } from '#core/util/error-code.ts'
import type { ActionService } from '../actions/service.ts'
import type { ConfirmServices } from '../engine/confirm.ts'
import { CodexClient, codexEnvironment } from './client.ts'
import { type CodexCommand, CodexCommands, type CommandStatus } from './commands.ts'
import type { HostPolicy } from './host-policy.ts'
import type { Permit } from './permit.ts'
import { ClientPool } from './pool.ts'
import { type CodexLogin, CodexSignIn, type CodexStatus } from './sign-in.ts'

export interface CodexServices {
  store: Pick<Store, 'get' | 'put' | 'compareAndSwap' | 'listByStatus' | 'query'>
  events: ConfirmServices['events']
  actions: ConfirmServices['actions'] & Pick<ActionService, 'recordNativeResult'>
  config: Pick<
    ServerConfig,
    'mode' | 'dataDir' | 'envFile' | 'computerEnabled' | 'computerProvider' | 'computerHostRoots'
  >
  policy: HostPolicy
  /** What the programs get besides the few variables that they inherit: their way to the network, a longer PATH. */
  addedEnvironment(): Record<string, string>
  /** The server's environment. */
  env?: Environment
  /** How long Codex is given to stop a turn or a command before its program is closed. */
  patienceMs?: number
}

const PATIENCE_MS = 3000
const START_TIMEOUT_MS = 30_000

export class CodexRuntime {
  readonly services: CodexServices
  readonly patienceMs: number
  readonly commands: CodexCommands
  readonly clients: ClientPool
  /** The commands that wait for an approval, by their action's `nativeItemId`. */
  readonly permits = new Map<string, Permit>()
  readonly #signIn: CodexSignIn
  #cleared: Promise<void> | undefined
  #closed = false

  constructor(services: CodexServices) {
    this.services = services
    this.patienceMs = services.patienceMs ?? PATIENCE_MS
    this.commands = new CodexCommands(services.store)
    this.clients = new ClientPool((client) => this.commands.runningOn(client).length > 0)
    this.#signIn = new CodexSignIn({
      start: () => this.client(this.workspace()),
      release: (client) => this.clients.release(client),
      signedIn: () => this.clients.discardUnused(),
    })
  }

  /** That of the programs, and so of their hooks and commands. */
  environment(): Record<string, string> {
    const { env = process.env, addedEnvironment } = this.services
    return codexEnvironment(env, addedEnvironment())
  }

  /** Where threads and commands work unless they say otherwise. */
  workspace(): string {
    return this.services.policy.home
  }

  /** For what other users may not read. Whatever a killed server has left there is of no more use, and goes first. */
  async privateFolder(): Promise<string> {
    const folder = join(this.services.config.dataDir, 'codex')
    this.#cleared ??= rm(folder, { recursive: true, force: true })
    await this.#cleared
    await mkdir(folder, { recursive: true, mode: 0o700 })
    return folder
  }

  /** Starts a program and lends it until `clients.release`. When it fails or is aborted, no program is left. */
  async client(folder: string, signal?: AbortSignal): Promise<CodexClient> {
    signal?.throwIfAborted()
    if (this.#closed) throw new Error('服务正在关闭，Codex 不再启动。')
    if (this.services.config.mode === 'sample') throw new Error('演示模式下谁都能登录，所以不启动 Codex。')
    const client = new CodexClient('codex', folder, this.environment())
    this.clients.add(client)
    try {
      const initialized = client.initialize()
      const inTime = await abortable(settlesWithin(initialized, START_TIMEOUT_MS), signal)
      if (!inTime) throw new Error('Codex 启动超时。')
      await initialized
      return client
    } catch (error) {
      this.clients.release(client)
      throw hasCode(error, 'ENOENT') ? new Error('没有找到 Codex 命令行程序（codex），请先安装。') : error
    }
  }

  /** The status of a command that Codex ran, if `id` names one. With `cancel` it is stopped first. */
  async command(owner: string, id: string, cancel = false): Promise<CommandStatus | undefined> {
    const running = this.commands.findRunning(owner, id)
    if (!running) return this.commands.findEnded(owner, id)
    if (cancel) await this.cancelCommand(running)
    return running.value
  }

  /**
   * Codex can't stop a single command: its turn is interrupted. A command that outlives that, or has outlived its turn,
   * ends with the program, which is closed as soon as no turn needs it. Never fails.
   */
  async cancelCommand(command: CodexCommand): Promise<void> {
    if (command.value.status !== 'running') return
    command.cancelled = true
    if (!command.turn.over) {
      const stopped = command.turn.interrupt().then(() => command.ended.promise)
      await settlesWithin(stopped, this.patienceMs)
    }
    if (command.value.status === 'running') await this.clients.retire(command.client)
  }

  /** The executor of an approved "computer.command" with a `nativeItemId`: lets Codex run it, and answers its result. */
  async executeApproved(owner: string, nativeItemId: string): Promise<string> {
    const permit = this.permits.get(nativeItemId)
    const outcome = permit?.owner === owner ? permit.grant() : undefined
    if (!outcome) throw new AppError('提出这项操作的 Codex 会话已经结束，没有执行。', 409)
    return outcome
  }

  status(owner: string): Promise<CodexStatus> {
    return this.#signIn.status(owner)
  }

  login(owner: string): Promise<CodexLogin> {
    return this.#signIn.login(owner)
  }

  loginCancel(owner: string, loginId: string): { cancelled: boolean } {
    return this.#signIn.cancel(owner, loginId)
  }

  /** Ends every program, and cuts off the turns that still use one. Call it before the store is closed. */
  async close(): Promise<void> {
    this.#closed = true
    await this.clients.discardAll()
    await this.commands.saved()
  }
}
