/** What the computer service needs of a provider: the user's own Mac, a Docker container or a remote desktop. */
import type { z } from 'zod'
import type { CommandReceipt } from './receipts.ts'

/** A provider. What its `AppError`s say is shown. The service holds the owner's lease around every call but `state`. */
export interface ComputerBackend {
  /** Whether the computer has one, as the snapshot tells it: "enabled" or "disabled". */
  readonly network: string
  /** "running" when it runs; anything else counts as stopped. Fails when the provider can't be asked. */
  state(owner: string): Promise<string>
  start(owner: string): Promise<void>
  /** Ends every process and keeps the workspace. Fails unless that is certain. */
  stop(owner: string): Promise<void>
  /** Fails when the computer isn't started. */
  running(owner: string): Promise<RunningComputer>
}

export interface RunningComputer {
  /** At its time limit a command reports `timedOut` or exit code 124; when the signal aborts, `interrupted`. */
  exec(command: string, cwd: string, signal: AbortSignal, options: ExecOptions): Promise<CommandResult>
  /** Takes a `FileRequest` as JSON, and prints its answer as JSON. A refusal is an exit code other than 0. */
  file(request: string, timeoutSeconds: number, outputLimit: number): Promise<CommandResult>
  /** Called after a command has timed out or was interrupted. As the backend's `stop`. */
  stop(): Promise<void>
}

export interface ExecOptions {
  timeoutMs: number
  /** The user has approved this command. */
  approved?: boolean
  /** The command runs without the sandbox's limits on writing. */
  outside?: boolean
}

export interface CommandResult {
  stdout: string
  stderr: string
  /** `null` when it didn't end by itself, or never started. */
  exitCode: number | null
  timedOut: boolean
  interrupted: boolean
  truncated: boolean
}

/** The exit code with which a shell answers a command that it may not run. */
export const REFUSED = 126

export function commandResult(known: Partial<CommandResult> = {}): CommandResult {
  return { stdout: '', stderr: '', exitCode: null, timedOut: false, interrupted: false, truncated: false, ...known }
}

/** The screen of a provider that has one. It takes the owner's lease itself. */
export interface RemoteDesktop {
  /** The screen's size, such as "1280x800". */
  readonly size: string
  readonly actionSchema: z.ZodObject
  /** Validates the action. Under a key that has a receipt, no input is sent again. */
  desktopAction(owner: string, action: unknown, options?: DesktopActionOptions): Promise<DesktopActionResult>
  /** A command that opens a window counts as input. Fails as for a busy computer while another works there. */
  takeScreen(owner: string, options: DesktopActionOptions): void
  latestScreenshot(owner: string, receiptId?: string): Promise<{ mimeType: string; bytes: Uint8Array }>
  desktopUrl(owner: string): Promise<{ url: string }>
}

export interface DesktopActionOptions {
  idempotencyKey?: string
  /** Who acts. Their input waits while another's turn or run works there. What the user does has no actor. */
  actor?: DesktopActor
  /** Aborted when the actor's turn or run ends. That ends the typing of a long text, and lets others to the screen. */
  signal?: AbortSignal
}

/** A chat or task. What it does in one step of its model, it does without having seen the screenshots of that step. */
export interface DesktopActor {
  id: string
  /** Settles when its model gets to see the answer. */
  answered: Promise<unknown>
}

export interface DesktopActionResult {
  receipt: CommandReceipt
  width: number
  height: number
  mimeType: string
  /** The screenshot in base64; empty when there is none. */
  data: string
  /** Where the screenshot lies inside the computer. */
  path?: string
  warning?: string
}
