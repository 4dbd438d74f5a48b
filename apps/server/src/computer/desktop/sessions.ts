/**
 * The server's one state of desktop work. A turn or a task takes a lease here; an approved step comes back here to be
 * carried out. All of it is in memory: after a restart the tool host has no runs either.
 */
import { randomUUID } from 'node:crypto'
import type { ProposalData } from '@assistant/domain/proposals'
import type { ActionStatus } from '#chat/actions/types.ts'
import type { DesktopBackend } from './backend.ts'
import { Desk } from './desk.ts'
import { DesktopLease, type SharedDesktop } from './lease.ts'
import { replayApproved } from './replay.ts'
import { imagesOf } from './results.ts'
import { Runs } from './runs.ts'
import { screenshotFolder } from './screenshots.ts'
import {
  type DesktopRunId,
  type DesktopToolResult,
  type EndReason,
  isBrowserTool,
  type RunTarget,
} from './tool-host.ts'

/** The last picture that any tool gave an agent. It goes with the agent's last run. */
interface DesktopFrame {
  /** In base64. */
  data: string
  mimeType: string
  at: string
}

export interface DesktopSessionsOptions {
  onFrame(sessionId: string, frame: DesktopFrame): void
  /** How long a run waits for the desk. */
  waitMs?: number
  /** The folder for pictures. */
  screenshots?: string
}

export class DesktopSessions {
  readonly #backend: DesktopBackend
  readonly #onFrame: DesktopSessionsOptions['onFrame']
  readonly #frames = new Map<string, DesktopFrame>()
  readonly #runs: Runs
  readonly #shared: SharedDesktop

  constructor(backend: DesktopBackend, { onFrame, waitMs, screenshots = screenshotFolder() }: DesktopSessionsOptions) {
    this.#backend = backend
    this.#onFrame = onFrame
    this.#runs = new Runs(backend, (sessionId) => this.#frames.delete(sessionId))
    this.#shared = {
      backend: {
        list: (sessionId) => backend.list(sessionId),
        call: async (sessionId, ...step) => this.#keepFrame(sessionId, await backend.call(sessionId, ...step)),
      },
      desk: new Desk(waitMs),
      runs: this.#runs,
      screenshots,
    }
  }

  /**
   * `view` must be new, since the host refuses a run that has ended. A lease that goes on after one of `approvalIds`
   * takes over the run that asked for it, with its tabs. The caller releases the lease at every end.
   */
  lease(
    sessionId: string,
    view: string = randomUUID(),
    target?: RunTarget,
    approvalIds: readonly string[] = [],
  ): DesktopLease {
    const runId = this.#runs.approvedRun(sessionId, target, approvalIds) ?? `${sessionId}:${view}`
    const lease = new DesktopLease(this.#shared, sessionId, runId, target)
    // At once: the run has to end with this lease even if it takes no further step.
    if (this.#runs.hasApproval(runId)) lease.use()
    return lease
  }

  /** Whether agents can work on websites. A host that doesn't answer just now is taken to. */
  async hasBrowser(sessionId: string): Promise<boolean> {
    const tools = await this.#shared.backend.list(sessionId).catch(() => undefined)
    return !tools || tools.some(({ name }) => isBrowserTool(name))
  }

  /** Carries out an approved step, between two steps of whoever holds the desk. Answers as `replayApproved` does. */
  replay(step: ProposalData<'computer.desktop'>): Promise<string> {
    const { sessionId, run = `${sessionId}:replay:${randomUUID()}` } = step
    return this.#shared.desk.onScreen(async () => {
      try {
        // This lease never joins: it only looks with fresh eyes, and must leave the run's review as it is.
        return await replayApproved(new DesktopLease(this.#shared, sessionId, run), step)
      } finally {
        await this.#runs.endReplay(sessionId, run)
      }
    })
  }

  /** To be told of every action that settles, before its chat or task goes on. Never fails. */
  reviewSettled(actionId: string, status: ActionStatus): Promise<void> {
    return this.#runs.reviewSettled(actionId, status)
  }

  /** Stops keeping a run for its approvals. */
  discardReview(sessionId: string, runId: DesktopRunId, reason: EndReason): Promise<void> {
    return this.#runs.discardReview(sessionId, runId, reason)
  }

  /** Stops keeping any of the agent's runs for approvals. Never fails. */
  discardReviews(sessionId: string): Promise<void> {
    return this.#runs.concludeReviews(sessionId)
  }

  frame(sessionId: string): DesktopFrame | undefined {
    return this.#frames.get(sessionId)
  }

  close(): Promise<void> {
    this.#runs.dropReviews()
    return this.#backend.close()
  }

  #keepFrame(sessionId: string, result: DesktopToolResult): DesktopToolResult {
    const image = imagesOf(result).at(-1)
    if (image) {
      const frame = { data: image.data, mimeType: image.mimeType, at: new Date().toISOString() }
      this.#frames.set(sessionId, frame)
      this.#onFrame(sessionId, frame)
    }
    return result
  }
}
