/**
 * No chat stays cut off. A start continues the turns that the last process left unfinished and the threads that owe
 * the user a result; later, a turn that ends on a tool result which nobody was told about gets one more turn.
 */
import { Hono } from 'hono'
import type { Store } from '#core/db/store.ts'
import type { AppEnv } from '#core/http/env.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import type { Threads } from '../threads/store.ts'
import { RESULT_OWED, type ResumableTurn, type SettledTurn } from '../threads/types.ts'
import type { PgliteAgentRunner } from '../turns/runner.ts'
import { haltedByUser } from '../turns/turn-state.ts'

type ResumeTrigger = 'resume' | 'owed'

/** Whether a turn is still called for. Others start turns too, and one of theirs may have done the job. */
type Due = () => boolean | Promise<boolean>

/** Runs one turn as soon as the thread is free, if it is `due` then, and resolves when that has ended. */
export type ContinueTurn = (turn: ResumableTurn, trigger: ResumeTrigger, due: Due) => Promise<void>

interface ChatResumeOptions {
  store: Pick<Store, 'get' | 'scan'>
  threads: Pick<Threads, 'getThread'>
  runner: Pick<PgliteAgentRunner, 'onSettled' | 'unfinishedTurns' | 'awaitsResume' | 'latestTurn' | 'activity'>
  continueTurn: ContinueTurn
}

const RETRY_MS = 5000

export class ChatResume {
  readonly #options: ChatResumeOptions
  /** There while started. */
  #unsubscribe: (() => void) | undefined

  constructor(options: ChatResumeOptions) {
    this.#options = options
  }

  /** After the runner's `recover`. */
  start(): void {
    if (this.#started) return
    this.#unsubscribe = this.#options.runner.onSettled((turn) => this.#settled(turn))
    this.#startup().catch((error) => backgroundFailure('chat resume', error))
  }

  /** Running turns go on. What still waits for its thread is left to the next start. */
  stop(): void {
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
  }

  /**
   * Launches a turn at the user's request, started or not. `false`: the owner has no such thread, or has archived it.
   * Raises `ThreadBusyError`.
   */
  async resume(owner: string, threadId: string): Promise<boolean> {
    const { threads, runner } = this.#options
    const thread = threads.getThread(owner, threadId)
    if (thread && runner.activity(threadId).running) throw new ThreadBusyError()
    if (!thread || thread.archived) return false
    const seen = await runner.latestTurn(owner, threadId)
    const due = async () => (await runner.latestTurn(owner, threadId))?.id === seen?.id
    const approvalIds = seen?.outcome === 'error' ? seen.approvalIds : undefined
    this.#launch({ owner, threadId, agentId: thread.agentId, approvalIds }, 'resume', due)
    return true
  }

  get #started(): boolean {
    return this.#unsubscribe !== undefined
  }

  async #startup(): Promise<void> {
    const { store, threads, runner } = this.#options
    const unfinished = runner.unfinishedTurns()
    for (const turn of unfinished) {
      this.#launch(turn, 'resume', () => this.#started && runner.awaitsResume(turn.owner, turn.threadId))
    }

    for (const { owner, value } of await store.scan(RESULT_OWED)) {
      const { id: threadId, owed } = value
      const thread = threads.getThread(owner, threadId)
      if (!owed || !thread || unfinished.some((turn) => turn.threadId === threadId)) continue
      const latest = await runner.latestTurn(owner, threadId)
      // Requests are coming in already: `latest` may be a turn that is about to clear the flag.
      const stillOwed = async () => (await store.get(owner, RESULT_OWED, threadId))?.owed === true
      const due = async () => (await stillOwed()) && this.#standsAt(owner, threadId, latest?.id)
      this.#launch({ owner, threadId, agentId: thread.agentId }, 'owed', due)
    }
  }

  /** An owed result is chased once: a turn that the server started by itself brings about no further one. */
  #settled({ owner, threadId, agentId, runId, trigger, owed }: SettledTurn): void {
    if (!owed || (trigger !== 'user' && trigger !== 'approval')) return
    this.#launch({ owner, threadId, agentId }, 'owed', () => this.#standsAt(owner, threadId, runId))
  }

  /** Whether that turn is still the thread's last, and neither the user nor a shut-down has called a halt since. */
  async #standsAt(owner: string, threadId: string, runId: string | undefined): Promise<boolean> {
    const latest = await this.#options.runner.latestTurn(owner, threadId)
    return this.#started && latest?.id === runId && !haltedByUser(latest)
  }

  /** Whatever else wants to go on in a thread waits until its turn that was cut off has: that one is tried again. */
  #launch(turn: ResumableTurn, trigger: ResumeTrigger, due: Due): void {
    const { threads, runner, continueTurn } = this.#options
    const dueAndOpen = async () => (await due()) && threads.getThread(turn.owner, turn.threadId)?.archived === false
    const retry = () => {
      if (this.#started && runner.awaitsResume(turn.owner, turn.threadId)) this.#launch(turn, trigger, due)
    }
    continueTurn(turn, trigger, dueAndOpen).catch((error) => {
      backgroundFailure(`chat ${trigger}`, error)
      setTimeout(retry, RETRY_MS).unref()
    })
  }
}

/** Mounted at "/api/copilotkit". */
export function resumeRoutes({ chatResume }: { chatResume: Pick<ChatResume, 'resume'> }): Hono<AppEnv> {
  return new Hono<AppEnv>().post('/threads/:id/resume', async (c) => {
    if (!(await chatResume.resume(c.var.owner, c.req.param('id')))) throw new ThreadNotFoundError()
    return c.json({ ok: true }, 202)
  })
}
