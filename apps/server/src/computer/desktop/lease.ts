import type { ToolDefinition } from '#chat/engine/tool.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { cancelledError, type DesktopBackend, LostStepError } from './backend.ts'
import type { Desk } from './desk.ts'
import { type BrowserProgressEntry, RunMemory, type WindowRef } from './run-memory.ts'
import type { Runs } from './runs.ts'
import { type Aim, aimOf } from './sight.ts'
import type { PageSnapshot, WindowSnapshot } from './snapshots.ts'
import {
  type DesktopArguments,
  type DesktopRunId,
  type DesktopToolInfo,
  type DesktopToolResult,
  type EndReason,
  isBrowserTool,
  type RunTarget,
} from './tool-host.ts'
import { type DesktopToolContext, desktopTools } from './tools.ts'

/** What all leases have in common. */
export interface SharedDesktop {
  backend: Pick<DesktopBackend, 'list' | 'call'>
  desk: Desk
  runs: Pick<Runs, 'join' | 'leave' | 'memoryOf' | 'waitForReview' | 'isInReview'>
  screenshots: string
}

/** The browser waits for a closed Chrome without end, and few tasks run at a time: reminders would wait, too. */
const TASK_WAIT_MS = 5 * 60_000

/** All that one chat turn, or one run of a task, does on the desktop goes through its lease. */
export class DesktopLease {
  readonly sessionId: string
  readonly runId: DesktopRunId
  /** How many steps have failed so far. */
  failures = 0
  /** When it last filled in a page, in epoch milliseconds. */
  filledAt = 0
  readonly #target?: RunTarget
  readonly #shared: SharedDesktop
  readonly #released = new AbortController()
  readonly #steps = new SerialQueues()
  #memory = new RunMemory()
  #joined = false
  #withoutChrome?: LostStepError
  /** The desk, awaited or held, as the way to give it back. */
  #holding?: Promise<() => void>

  constructor(shared: SharedDesktop, sessionId: string, runId: DesktopRunId, target?: RunTarget) {
    this.#shared = shared
    this.sessionId = sessionId
    this.runId = runId
    this.#target = target
  }

  get screenshots(): string {
    return this.#shared.screenshots
  }

  list(): Promise<DesktopToolInfo[]> {
    return this.#shared.backend.list(this.sessionId)
  }

  tools(context: DesktopToolContext): Promise<ToolDefinition[]> {
    return desktopTools(this, context)
  }

  /** Makes the run live. Enough for the browser, where each run has its own tabs. */
  use(): void {
    this.#refuseIfReleased()
    // Joining again would close the review that this very lease has opened.
    if (!this.#joined) this.#shared.runs.join(this.sessionId, this.runId, this.#memory)
    this.#joined = true
  }

  /** Takes the desk until the release. After a wait that failed, the next call asks anew. */
  async hold(signal?: AbortSignal): Promise<void> {
    this.#refuseIfReleased()
    this.#holding ??= this.#shared.desk
      .acquire(AbortSignal.any([this.#released.signal, signal ?? []].flat()))
      .catch((error: unknown) => {
        this.#holding = undefined
        throw error
      })
    await this.#holding
    this.use()
  }

  /** A model's calls of one step start side by side, but are meant one after another. */
  inOrder<T>(place: 'screen' | 'browser', step: () => Promise<T>): Promise<T> {
    return this.#steps.run(place, step)
  }

  onScreen<T>(step: () => Promise<T>): Promise<T> {
    return this.#shared.desk.onScreen(step)
  }

  async call(tool: string, args: DesktopArguments, signal?: AbortSignal): Promise<DesktopToolResult> {
    this.#refuseIfReleased()
    const memory = this.#memory
    const isTask = this.runId.startsWith(`${this.sessionId}:task:`)
    const calling = (until?: AbortSignal) => this.#shared.backend.call(this.sessionId, tool, args, this.runId, until)
    const result = await (isTask && isBrowserTool(tool) ? this.#inTime(calling, signal) : calling(signal))
    // An approved step has a lease of its own. A turn that is still at work must be judged by what that step has left.
    const working = this.#shared.runs.memoryOf(this.runId)
    for (const each of new Set([memory, working])) each?.note(tool, args, result)
    return result
  }

  /** Never fails: `undefined` when the window can't be seen. */
  look({ pid, windowId }: WindowRef, signal?: AbortSignal): Promise<DesktopToolResult | undefined> {
    return this.#tryCall('computer_window', { pid, window_id: windowId }, signal)
  }

  /** `undefined` when the page can't be read. Fails only in a task that has given Chrome up. */
  lookPage(signal?: AbortSignal): Promise<DesktopToolResult | undefined> {
    return this.#tryCall('browser_read', { with_touches: true }, signal)
  }

  windowFor(args: DesktopArguments = {}): WindowSnapshot | undefined {
    return this.#memory.windowFor(args)
  }

  pageFor(): PageSnapshot | undefined {
    return this.#memory.page
  }

  progress(): readonly BrowserProgressEntry[] {
    return this.#memory.progress
  }

  sight(tool: string, args: DesktopArguments): Aim {
    return aimOf(this.#memory, tool, args)
  }

  isInReview(): boolean {
    return this.#shared.runs.isInReview(this.runId)
  }

  /** Lets the run's tabs outlive this lease until the action is decided or has expired. */
  waitForReview(actionId: string, expiresAt: string): void {
    this.#shared.runs.waitForReview(this.runId, actionId, expiresAt, this.#target)
  }

  /** Only the first call counts. It fails when the host couldn't clean up, but the desk is given back in any case. */
  async release(reason: EndReason): Promise<void> {
    if (this.#released.signal.aborted) return
    this.#released.abort()
    this.#memory = new RunMemory()
    const holding = this.#holding?.catch(() => undefined)
    const target = this.#target
    try {
      if (this.#joined) await this.#shared.runs.leave(this.runId, { reason, ...(target && { target }) })
    } finally {
      const giveBack = await holding
      giveBack?.()
    }
  }

  async #tryCall(tool: string, args: DesktopArguments, signal?: AbortSignal): Promise<DesktopToolResult | undefined> {
    const result = await this.call(tool, args, signal).catch((error: unknown) => {
      if (error === this.#withoutChrome) throw error
      return undefined
    })
    return result?.isError ? undefined : result
  }

  /** The host ends the run of a call that is broken off, so a later call would only wait for nothing. */
  async #inTime<T>(calling: (until: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T> {
    if (this.#withoutChrome) throw this.#withoutChrome
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), TASK_WAIT_MS)
    try {
      return await calling(AbortSignal.any([late.signal, signal ?? []].flat()))
    } catch (error) {
      if (!late.signal.aborted || signal?.aborted) throw error
      this.#withoutChrome = new LostStepError('等了 5 分钟，Chrome 还没有连上，没看到网页：要请用户打开 Chrome')
      throw this.#withoutChrome
    } finally {
      clearTimeout(timer)
    }
  }

  #refuseIfReleased(): void {
    if (this.#released.signal.aborted) throw cancelledError()
  }
}
