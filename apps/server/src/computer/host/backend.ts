/** The user's own computer as a provider. It is always running, and its workspace is the home folder. */
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandPolicy, clearance, type HostDecision } from '../policy/commands.ts'
import {
  type CommandResult,
  type ComputerBackend,
  commandResult,
  type ExecOptions,
  REFUSED,
  type RunningComputer,
} from '../service/backend.ts'
import { fileRequestSchema } from '../service/file-request.ts'
import type { SandboxedFiles } from './files/sandboxed.ts'
import { checkAccess, type HostAccess, HostPathError, hostPath } from './paths.ts'
import { runHost } from './process.ts'
import type { BackgroundOptions, CommandRun, HostCommandRuns } from './runs.ts'
import type { Sandbox } from './sandbox-darwin.ts'
import type { HostShell, Program } from './shell.ts'

interface HostParts {
  access: HostAccess
  shell: HostShell
  policy: CommandPolicy
  runs: HostCommandRuns
  sandbox: Sandbox
  files: Pick<SandboxedFiles, 'request' | 'close'>
  /** The name of the user's default browser, if it can be found. Never fails. */
  defaultBrowser(): Promise<string | undefined>
}

export class HostComputerBackend implements ComputerBackend {
  readonly network = 'enabled'
  readonly workspace: string
  readonly runs: HostCommandRuns
  readonly defaultBrowser: HostParts['defaultBrowser']
  readonly #parts: HostParts

  constructor(parts: HostParts) {
    this.workspace = parts.access.home
    this.runs = parts.runs
    this.defaultBrowser = parts.defaultBrowser
    this.#parts = parts
  }

  async state(): Promise<string> {
    return 'running'
  }

  async start(): Promise<void> {}

  async stop(): Promise<void> {}

  /** This computer answers a refusal as a result, not as a failure. */
  async running(): Promise<RunningComputer> {
    return {
      exec: (command, cwd, signal, options) => this.#exec(command, cwd, signal, options),
      file: (request) => this.#file(request),
      stop: () => this.stop(),
    }
  }

  /** Absolute and normalised. This, `resolve` and `background` refuse with a `HostPathError`. */
  path(path: string): string {
    return hostPath(path, this.workspace)
  }

  /** The real path, if file tools may reach it, or if it lies in one of these folders and isn't hidden. */
  resolve(path: string, alsoIn: readonly string[] = []): Promise<string> {
    const { access } = this.#parts
    return checkAccess(path, { ...access, roots: [...access.roots, ...alsoIn] })
  }

  /** Puts the program into the relaxed sandbox. */
  confined(program: Program): Promise<Program> {
    return this.#parts.sandbox(program, { relaxed: true })
  }

  /** `undefined` when no command may run in that folder. */
  async decide(command: string, folder: string): Promise<HostDecision | undefined> {
    const cwd = await this.#commandFolder(folder)
    return cwd instanceof HostPathError ? undefined : this.#parts.policy.decide(command, cwd)
  }

  async background(owner: string, command: string, folder: string, options: BackgroundOptions): Promise<CommandRun> {
    const cwd = await this.#commandFolder(folder)
    if (cwd instanceof HostPathError) throw cwd
    return this.runs.start(owner, command, cwd, options)
  }

  /** The server's stop calls this. Background runs go on, and a file request that is under way is finished. */
  close(): void {
    this.runs.close()
    this.#parts.files.close()
  }

  async #exec(command: string, folder: string, signal: AbortSignal, options: ExecOptions): Promise<CommandResult> {
    const cwd = await this.#commandFolder(folder)
    if (cwd instanceof HostPathError) return commandResult({ exitCode: REFUSED, stderr: cwd.message })
    const cleared = clearance(this.#parts.policy, command, cwd, options)
    if (cleared instanceof AppError) return commandResult({ exitCode: REFUSED, stderr: cleared.message })

    const { run, relaxed } = cleared
    const { timeoutMs } = options
    return runHost(this.#parts.shell, run, { cwd, signal, approved: relaxed, timeoutMs })
  }

  async #file(request: string): Promise<CommandResult> {
    try {
      const answer = await this.#parts.files.request(fileRequestSchema.parse(JSON.parse(request)))
      return commandResult({ exitCode: 0, stdout: JSON.stringify(answer) })
    } catch (error) {
      if (error instanceof HostPathError) return commandResult({ exitCode: 1, stderr: error.message })
      backgroundFailure('file request', error)
      return commandResult({ exitCode: 1, stderr: zhCN.computerHost.fileFailed('') })
    }
  }

  /** The roots bind only the file tools: a command may run in any folder that isn't protected. */
  async #commandFolder(folder: string): Promise<string | HostPathError> {
    try {
      return await checkAccess(folder, { ...this.#parts.access, roots: ['/'] })
    } catch (error) {
      if (error instanceof HostPathError) return error
      throw error
    }
  }
}
