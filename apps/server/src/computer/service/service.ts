/** The one service through which tools, routes and approved actions use the computer, whichever provider it is. */
import { posix } from 'node:path'
import type { CodexRuntime } from '#chat/codex/runtime.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { encodingOf } from '#core/util/encoding.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { screenshotFolder } from '../desktop/screenshots.ts'
import type { HostComputerBackend } from '../host/backend.ts'
import type { BackgroundOptions, CommandRun, CommandSummary } from '../host/runs.ts'
import type { Program } from '../host/shell.ts'
import type { HostDecision } from '../policy/commands.ts'
import type { ComputerBackend, RemoteDesktop } from './backend.ts'
import { askFiles } from './bridge.ts'
import { type CommandInput, type ExecuteOptions, ForegroundCommands } from './commands.ts'
import { isPdf, MAX_PDF_BYTES, MAX_TEXT_BYTES } from './file-limits.ts'
import type { FileContent, FileRequest, Listing } from './file-request.ts'
import { KnownTexts } from './known-texts.ts'
import type { ComputerLeases } from './lease.ts'
import { type CommandLine, type CommandReceipt, joinLines, Receipts } from './receipts.ts'
import { WORKSPACE, workspacePath } from './remote.ts'

export type Provider =
  | { name: 'host'; backend: HostComputerBackend }
  | { name: 'docker'; backend: ComputerBackend }
  | { name: 'e2b-desktop'; backend: ComputerBackend; desktop: RemoteDesktop }

export interface ComputerSnapshot {
  status: 'unconfigured' | 'running' | 'stopped' | 'error'
  /** Why it is unconfigured, or what the error is. */
  message?: string
  enabled: boolean
  provider: Provider['name']
  workspacePath: string
  network: string
  commands: CommandReceipt[]
}

interface ComputerServices {
  config: Pick<ServerConfig, 'computerEnabled'>
  store: Store
  leases: ComputerLeases
  provider: Provider
  /** Codex runs its commands itself, but they are asked for and cancelled here too. */
  native: Pick<CodexRuntime, 'command'>
}

const { computerErrors: texts, computerHost: hostTexts } = zhCN

const BY_PROVIDER = {
  host: { receipts: 'computer-host-commands', off: hostTexts.disabled, hint: hostTexts.disabled },
  docker: { receipts: 'computer-commands', off: texts.unconfiguredDocker, hint: texts.enableDocker },
  'e2b-desktop': { receipts: 'computer-desktop-commands', off: texts.unconfiguredDesktop, hint: texts.enableDesktop },
}

/**
 * What uses the computer fails with 503 while it is off, and with 409 while another operation holds the owner's lease.
 * What only the user's own computer can do fails with 404 elsewhere.
 */
export class ComputerService {
  readonly provider: Provider
  /** The folder that is meant when none is named. */
  readonly workspace: string
  readonly knownTexts = new KnownTexts()
  readonly #services: ComputerServices
  readonly #host: HostComputerBackend | undefined
  readonly #receipts: Receipts
  readonly #commands: ForegroundCommands
  readonly #userStops = new Map<string, number>()

  constructor(services: ComputerServices) {
    const { store, leases, provider } = services
    this.provider = provider
    this.#services = services
    this.#host = provider.name === 'host' ? provider.backend : undefined
    this.workspace = this.#host?.workspace ?? WORKSPACE
    this.#receipts = new Receipts(store, BY_PROVIDER[provider.name].receipts)
    this.#commands = new ForegroundCommands({
      backend: provider.backend,
      leases,
      receipts: this.#receipts,
      isRemote: !this.#host,
    })
  }

  // The computer itself.

  async snapshot(owner: string): Promise<ComputerSnapshot> {
    const { name: provider, backend } = this.provider
    return {
      ...(await this.#state(owner)),
      enabled: this.#services.config.computerEnabled,
      provider,
      workspacePath: this.workspace,
      network: backend.network,
      commands: await this.#commands.list(owner),
    }
  }

  async start(owner: string): Promise<ComputerSnapshot> {
    this.#enabled()
    await this.#services.leases.exclusive(owner, () => this.provider.backend.start(owner))
    this.#userStops.delete(owner)
    return this.snapshot(owner)
  }

  /** The user's own computer is never stopped. */
  async stop(owner: string): Promise<ComputerSnapshot> {
    this.#enabled()
    if (!this.#host) await this.#commands.stopAll(owner)
    return this.snapshot(owner)
  }

  /** A page calls this, no agent. Agents at work then must not start the computer again. */
  async stopForUser(owner: string): Promise<ComputerSnapshot> {
    // Before it is off: an agent may be waiting to start it.
    this.#userStops.set(owner, Date.now())
    return this.stop(owner).catch((error) => {
      this.#userStops.delete(owner)
      throw error
    })
  }

  /** When the user has stopped the computer, unless it was started since. */
  userStop(owner: string): number | undefined {
    return this.#userStops.get(owner)
  }

  /** The server's stop: interrupts the foreground commands and waits for their receipts. Background runs go on. */
  close(): Promise<void> {
    this.#host?.close()
    return this.#services.leases.close()
  }

  desktopOnly(): RemoteDesktop {
    this.#enabled()
    if (this.provider.name !== 'e2b-desktop') throw new AppError(texts.noDesktop, 404)
    return this.provider.desktop
  }

  // Commands.

  /** Under a key that has a receipt, nothing runs: the answer is that receipt, or 409 when it is another command's. */
  async execute(owner: string, input: CommandInput, options: ExecuteOptions = {}): Promise<CommandReceipt> {
    this.#enabled()
    return this.#commands.execute(owner, { ...input, cwd: this.commandCwd(input.cwd) }, options)
  }

  async startBackground(owner: string, command: string, cwd = this.workspace, options: BackgroundOptions = {}) {
    return this.#hostOnly().background(owner, command, cwd, options)
  }

  /** Newest first. None on a remote computer, where no command runs in the background. */
  async backgroundRuns(owner: string, most: number): Promise<CommandSummary[]> {
    return this.#host ? this.#host.runs.newest(owner, most) : []
  }

  /** Finds a command of any kind: Codex's, a foreground one or a background run. */
  async commandStatus(owner: string, id: string) {
    const native = await this.#services.native.command(owner, id)
    if (native) return { execution: 'background', ...native }
    const receipt = await this.#receipts.get(owner, id)
    if (receipt) return { execution: 'foreground', ...receipt, output: joinLines(receipt.stdout, receipt.stderr) }
    if (!this.#host) throw new AppError(hostTexts.runNotFound, 404)
    return { execution: 'background', ...(await this.#host.runs.status(owner, id)) }
  }

  /** Cancels a background command. One in the foreground ends with its signal, or with the computer. */
  async cancelCommand(owner: string, id: string): Promise<CommandRun | undefined> {
    return (await this.#services.native.command(owner, id, true)) ?? this.#host?.runs.cancel(owner, id)
  }

  /** `undefined` in a protected folder, and on a remote computer, which has no policy. */
  async commandDecision(command: string, cwd = this.workspace): Promise<HostDecision | undefined> {
    return this.#host?.decide(command, cwd)
  }

  /** Why the user has to be asked first. Nobody is asked for what couldn't run afterwards. */
  async needsApproval(command: string, cwd?: string): Promise<{ reason: string } | undefined> {
    this.#enabled()
    const decided = await this.commandDecision(command, cwd)
    return decided?.decision === 'confirm' ? { reason: hostTexts.confirmApproval(decided.reason) } : undefined
  }

  /** The absolute, normalised path. Fails for a relative one, and on a remote computer outside the workspace. */
  commandCwd(path = this.workspace): string {
    return this.#host ? this.#host.path(path) : workspacePath(path)
  }

  sameCommand(owner: string, one: CommandLine, other: CommandLine): boolean {
    return this.#receipts.sameCommand(owner, one, other)
  }

  // Files.

  list(owner: string, path = this.workspace): Promise<Listing> {
    return this.#file(owner, { operation: 'list', path })
  }

  async read(owner: string, path: string): Promise<FileContent> {
    const content = await this.#file<FileContent | { path: string; base64: string }>(owner, { operation: 'read', path })
    if (!('base64' in content)) return content
    // A remote computer gives what isn't UTF-8 as it is.
    const bytes = Buffer.from(content.base64, 'base64')
    const encoding = encodingOf(bytes)
    if (!encoding) throw new AppError(hostTexts.notText(path), 422)
    const text = new TextDecoder(encoding).decode(bytes)
    return { path: content.path, message: hostTexts.otherEncoding(path, encoding), text }
  }

  write(owner: string, path: string, text: string): Promise<{ path: string }> {
    return this.#file(owner, { operation: 'write', path, text })
  }

  mkdir(owner: string, path: string): Promise<{ path: string }> {
    return this.#file(owner, { operation: 'mkdir', path })
  }

  async writePdf(owner: string, path: string, bytes: Uint8Array, options: { isNew?: boolean } = {}) {
    if (bytes.length > MAX_PDF_BYTES || !isPdf(bytes)) throw new AppError(texts.pdfTooLarge, 422)
    const base64 = Buffer.from(bytes).toString('base64')
    const request: FileRequest = { operation: 'write_pdf', path, base64, ...options }
    // The user's own computer refuses by itself.
    const { exists, ...written } = await this.#file<{ path: string; exists?: true }>(owner, request)
    if (exists) throw new AppError(hostTexts.operations.exists(path), 422)
    return written
  }

  async pdfBytes(owner: string, path: string): Promise<{ name: string; bytes: Buffer }> {
    const answer = await this.#file<{ path: string; base64: string }>(owner, { operation: 'read_pdf', path })
    return { name: posix.basename(answer.path), bytes: Buffer.from(answer.base64, 'base64') }
  }

  async hostFiles<Answer = object>(owner: string, request: FileRequest): Promise<Answer> {
    this.#hostOnly()
    return this.#file(owner, request)
  }

  /** The real path of a file that may be shown to the user: also of a picture that an agent was given of the screen. */
  async presentable(path: string): Promise<string> {
    return this.#hostOnly().resolve(path, [screenshotFolder()])
  }

  /** Puts a program into the relaxed sandbox, for work of the server's own where agents can interfere. */
  async confined(program: Program): Promise<Program> {
    return this.#hostOnly().confined(program)
  }

  async #file<Answer>(owner: string, request: FileRequest): Promise<Answer> {
    this.#enabled()
    const path = this.commandCwd(request.path)
    if (Buffer.byteLength(request.text ?? '') > MAX_TEXT_BYTES) throw new AppError(texts.textTooLarge, 413)
    return this.#services.leases.exclusive(owner, async () =>
      askFiles<Answer>(await this.provider.backend.running(owner), { ...request, path }, { explained: !!this.#host }),
    )
  }

  async #state(owner: string): Promise<Pick<ComputerSnapshot, 'status' | 'message'>> {
    const { name, backend } = this.provider
    if (!this.#services.config.computerEnabled) return { status: 'unconfigured', message: BY_PROVIDER[name].hint }
    try {
      return { status: (await backend.state(owner)) === 'running' ? 'running' : 'stopped' }
    } catch (error) {
      return { status: 'error', message: error instanceof AppError ? error.message : texts.inspectFailed }
    }
  }

  #enabled(): void {
    if (!this.#services.config.computerEnabled) throw new AppError(BY_PROVIDER[this.provider.name].off, 503)
  }

  #hostOnly(): HostComputerBackend {
    this.#enabled()
    if (!this.#host) throw new AppError(hostTexts.disabled, 404)
    return this.#host
  }
}
