/**
 * Which runs the tool host still has to keep. A run is live from its first step until no lease works in it and no
 * approval needs its browser tabs. The host is told of every end, and of the end of an agent's last run.
 */
import { type ActionStatus, actionSettled } from '#chat/actions/types.ts'
import { log } from '#core/log/index.ts'
import { messageOf } from '#core/util/text.ts'
import type { DesktopBackend } from './backend.ts'
import type { RunMemory } from './run-memory.ts'
import type { DesktopRunId, EndReason, RunEnd, RunTarget } from './tool-host.ts'

interface Run {
  id: DesktopRunId
  sessionId: string
  /** How many leases have joined and aren't released. */
  leases: number
  /** The memory of the lease that works in the run. */
  memory?: RunMemory
}

/** Keeps a run live for its approved steps, and for the lease that goes on after them. */
interface DesktopReview {
  run: Run
  target?: RunTarget
  /** The actions that are still pending, or have succeeded. */
  ids: Set<string>
  approved: Set<string>
  /** In epoch milliseconds. */
  until: number
  timer: NodeJS.Timeout
}

type Backend = Pick<DesktopBackend, 'endRun' | 'finish'>

export class Runs {
  readonly #backend: Backend
  readonly #onSessionEnd: (sessionId: string) => void
  readonly #live = new Map<DesktopRunId, Run>()
  readonly #reviews = new Map<DesktopRunId, DesktopReview>()
  /** How many runs each agent has: the live ones, and those that the host is ending just now. */
  readonly #holders = new Map<string, number>()

  constructor(backend: Backend, onSessionEnd: (sessionId: string) => void) {
    this.#backend = backend
    this.#onSessionEnd = onSessionEnd
  }

  memoryOf(runId: DesktopRunId): RunMemory | undefined {
    return this.#live.get(runId)?.memory
  }

  /** To be called once for each lease. The lease then keeps the run, and its review only those steps that still wait. */
  join(sessionId: string, runId: DesktopRunId, memory: RunMemory): void {
    this.#forgetApproved(runId)
    const run = this.#live.get(runId)
    if (run) {
      run.leases++
      run.memory = memory
      return
    }
    this.#live.set(runId, { id: runId, sessionId, leases: 1, memory })
    this.#holders.set(sessionId, (this.#holders.get(sessionId) ?? 0) + 1)
  }

  /** To be called once for each `join`. When the host fails, the run counts as ended all the same. */
  async leave(runId: DesktopRunId, end: RunEnd): Promise<void> {
    const run = this.#live.get(runId)
    if (!run || --run.leases > 0) return
    run.memory = undefined
    if (end.reason === 'complete' && this.#reviews.has(runId)) return
    this.#closeReview(runId)
    await this.#end(run, end)
  }

  /** Further approvals of the run join the first one's review, which lasts as long as the last of them. */
  waitForReview(runId: DesktopRunId, actionId: string, expiresAt: string, target?: RunTarget): void {
    const run = this.#live.get(runId)
    if (!run) return
    const known = this.#reviews.get(runId)
    const until = Math.max(known?.until ?? 0, Date.parse(expiresAt))
    clearTimeout(known?.timer)
    this.#reviews.set(runId, {
      run,
      target: known?.target ?? target,
      ids: new Set(known?.ids).add(actionId),
      approved: known?.approved ?? new Set(),
      until,
      timer: setTimeout(() => void this.#conclude(run), Math.max(0, until - Date.now())).unref(),
    })
  }

  /** Never fails. */
  async reviewSettled(actionId: string, status: ActionStatus): Promise<void> {
    if (!actionSettled({ status })) return
    for (const { run, ids, approved } of [...this.#reviews.values()].filter(({ ids }) => ids.has(actionId))) {
      if (status === 'succeeded') approved.add(actionId)
      else ids.delete(actionId)
      if (ids.size === 0) await this.#conclude(run)
    }
  }

  /** The run in which one of these actions has succeeded, if it is this agent's and for the same thread. */
  approvedRun(
    sessionId: string,
    target: RunTarget | undefined,
    actionIds: readonly string[],
  ): DesktopRunId | undefined {
    return [...this.#reviews.values()].find(
      (review) =>
        review.run.sessionId === sessionId &&
        review.target?.threadId === target?.threadId &&
        actionIds.some((id) => review.approved.has(id)),
    )?.run.id
  }

  /** Whether the user is still to decide on a step of it. */
  isInReview(runId: DesktopRunId): boolean {
    const review = this.#reviews.get(runId)
    return !!review && review.ids.size > review.approved.size
  }

  hasApproval(runId: DesktopRunId): boolean {
    return Boolean(this.#reviews.get(runId)?.approved.size)
  }

  /** Ends the run with its review, unless a lease still works in it. */
  async discardReview(sessionId: string, runId: DesktopRunId, reason: EndReason): Promise<void> {
    const review = this.#reviews.get(runId)
    if (review?.run.sessionId !== sessionId) return
    const { run, target } = review
    this.#closeReview(runId)
    if (run.leases === 0) await this.#end(run, { reason, ...(target && { target }) })
  }

  /** Never fails. */
  async concludeReviews(sessionId: string): Promise<void> {
    for (const { run } of [...this.#reviews.values()]) if (run.sessionId === sessionId) await this.#conclude(run)
  }

  dropReviews(): void {
    for (const runId of this.#reviews.keys()) this.#closeReview(runId)
  }

  /** Ends what an approved step has opened anew, when its own run had ended before. Never fails. */
  async endReplay(sessionId: string, runId: DesktopRunId): Promise<void> {
    if (this.#live.has(runId)) return
    await this.#backend.endRun(sessionId, runId, { reason: 'complete' }).catch(() => {})
    await this.#finishIdle(sessionId, 'complete').catch(() => {})
  }

  async #finishIdle(sessionId: string, reason: EndReason): Promise<void> {
    if (this.#holders.has(sessionId)) return
    this.#onSessionEnd(sessionId)
    await this.#backend.finish(sessionId, reason)
  }

  #conclude({ sessionId, id }: Run): Promise<void> {
    return this.discardReview(sessionId, id, 'complete').catch((error: unknown) =>
      log('warn', '审批页清理失败', { error: messageOf(error) }),
    )
  }

  #forgetApproved(runId: DesktopRunId): void {
    const review = this.#reviews.get(runId)
    if (!review) return
    for (const id of review.approved) review.ids.delete(id)
    review.approved.clear()
    if (review.ids.size === 0) this.#closeReview(runId)
  }

  #closeReview(runId: DesktopRunId): void {
    clearTimeout(this.#reviews.get(runId)?.timer)
    this.#reviews.delete(runId)
  }

  async #end({ id, sessionId }: Run, end: RunEnd): Promise<void> {
    const failures: unknown[] = []
    this.#live.delete(id)
    await this.#backend.endRun(sessionId, id, end).catch((error: unknown) => failures.push(error))

    // Counted only now: another run of this agent may have begun meanwhile, and finishing would end that too.
    const holders = (this.#holders.get(sessionId) ?? 1) - 1
    if (holders > 0) this.#holders.set(sessionId, holders)
    else this.#holders.delete(sessionId)
    await this.#finishIdle(sessionId, end.reason).catch((error: unknown) => failures.push(error))
    if (failures.length > 0) throw new AggregateError(failures, '任务已停止，但资源清理未完成')
  }
}
