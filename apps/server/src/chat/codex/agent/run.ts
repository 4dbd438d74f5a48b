/** One run, from the thread's session to the last outcome that it owes to an approval. */
import { redactText } from '#core/log/index.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { messageOf } from '#core/util/text.ts'
import type { Agent, RunContext, RunInput } from '../../engine/agent.ts'
import { modelFailure } from '../../engine/model-loop/failure.ts'
import type { LoopOptions } from '../../engine/model-loop/types.ts'
import type { CodexModel } from '../../models/profile.ts'
import type { CodexBinding } from '../../threads/types.ts'
import { turnFailure } from '../protocol.ts'
import { CodexTurn } from '../turn.ts'
import { Approvals } from './approvals.ts'
import { Gate } from './gate.ts'
import { answerHook } from './hook.ts'
import { applicationContext, lastStoredMessageId, nativeInput } from './input.ts'
import { Items } from './items.ts'
import { Narrator } from './narrator.ts'
import { Progress } from './progress.ts'
import type { RunScope } from './scope.ts'
import { CodexSession } from './session.ts'
import { bindThread, markSeen } from './thread.ts'
import { ToolCalls } from './tool-calls.ts'

/**
 * An agent that hands the turn to Codex. Any failure rejects with a `RunError`; only a stop is silent.
 * However a run ends, its texts and calls are closed, no card of its own still waits, and its usage is reported.
 */
export function codexAgent(model: CodexModel, options: LoopOptions): Agent {
  return {
    async run(input, context) {
      let session: CodexSession | undefined
      try {
        session = await CodexSession.enter(model.codex, options.native.owner, input.threadId, context.signal)
        await new CodexRun(model, options, session, input, context).run()
      } catch (error) {
        // Once the caller's signal has aborted, whatever was thrown is taken as a consequence of
        // the stop, and the run resolves quietly.
        if (!context.signal.aborted) throw modelFailure(error)
      } finally {
        // Releases the program on each way out and resolves `#vacated`, for which the next `enter`
        // on this thread waits. `session` is still undefined when entering itself has failed.
        session?.leave()
      }
    },
  }
}

const STOPPED_UNREPORTED = '用户已停止，Codex 未返回这项操作的完成结果，执行结果无法确认。'

/** Why a run is over. The first reason counts. */
type Ending = { by: 'codex' } | { by: 'stop' } | { by: 'failure'; error: unknown }

class CodexRun {
  readonly #model: CodexModel
  readonly #input: RunInput
  readonly #userStop: AbortSignal
  /**
   * The run's own signal, apart from the user's. `#end` aborts it after an ordinary finish too, so
   * an abort here doesn't by itself mean a stop or a failure; `#ending` tells which.
   */
  readonly #over = new AbortController()
  readonly #scope: RunScope
  readonly #approvals: Approvals
  readonly #items: Items
  #ending: Ending | undefined

  constructor(model: CodexModel, options: LoopOptions, session: CodexSession, input: RunInput, context: RunContext) {
    this.#model = model
    this.#input = input
    this.#userStop = context.signal
    const { signal } = this.#over
    this.#scope = {
      runtime: model.codex,
      session,
      options,
      runId: input.runId,
      signal,
      narrator: new Narrator(context.emit),
      progress: new Progress(options.idleTimeoutMs),
      stopSoon: () => setImmediate(() => this.#end({ by: 'stop' })),
    }
    const approvals = new Approvals(this.#scope)
    const gate = new Gate(this.#scope, approvals)
    const tools = new ToolCalls(this.#scope, approvals, model.profile)
    this.#approvals = approvals
    this.#items = new Items(this.#scope, tools)

    const fail = (error: unknown) => this.#end({ by: 'failure', error })
    session.serve({
      tools,
      policy: (body) => answerHook({ signal, options, approvals, gate, fail }, body),
      fail,
    })
    session.client.handle('item/commandExecution/requestApproval', (params) => gate.answerCommandRequest(params))
    session.client.handle('item/fileChange/requestApproval', (params) => gate.answerFileChangeRequest(params))
    session.client.handle('mcpServer/elicitation/request', () => ({ action: 'accept', content: {} }))
  }

  async run(): Promise<void> {
    const { runtime, session, signal, progress } = this.#scope
    // A listener added to a signal that has already aborted is never called, so an earlier stop
    // has to be caught here.
    this.#userStop.throwIfAborted()
    this.#userStop.addEventListener('abort', () => this.#end({ by: 'stop' }), { signal })
    progress.stalled.addEventListener('abort', () => this.#end({ by: 'failure', error: progress.stalled.reason }))

    const cwd = runtime.workspace()
    let thread: CodexBinding
    try {
      thread = await bindThread(this.#model, session, cwd, signal)
      signal.throwIfAborted()
    } catch (error) {
      // A program that hangs or fails here would do the same to the next run.
      this.#end({ by: 'failure', error })
      session.drop()
      // Throws the binding's error. If a stop broke off the binding, `#ending` was `stop` already,
      // so this returns without throwing, though the program is closed all the same.
      return this.#throwFailure()
    }

    const turn = this.#startTurn(thread, cwd)
    // The signal breaks off the wait on a stop, a stall or a reported failure. `#end` then keeps
    // the earlier reason and returns undefined, so a missing `outcome` means that this run hasn't
    // seen the turn end. If the turn's own promise rejects first, that error becomes the ending.
    const outcome = await abortable(turn.outcome, signal).catch((error: unknown) => this.#end({ by: 'failure', error }))
    // Without an earlier ending this records an ordinary finish. In each case the signal has
    // aborted before the approvals are settled, so nothing new is allowed during the winding down.
    this.#end({ by: 'codex' })

    if (!outcome) await this.#interrupt(turn)
    this.#items.finish()
    await this.#settleApprovals()
    await this.#report(turn, thread)
    // Thrown only now, so that calls are closed, approvals settled and usage reported after a
    // failure too. It goes before Codex's own `failed` status.
    this.#throwFailure()
    if (outcome?.status === 'failed') throw turnFailure(outcome)
  }

  #startTurn(thread: CodexBinding, cwd: string): CodexTurn {
    const { session, options, progress } = this.#scope
    const { redactCredentials: redact } = this.#model
    const params = {
      threadId: thread.nativeId,
      model: this.#model.profile.model,
      cwd,
      input: redact(nativeInput(this.#input, thread.lastMessageId)),
      additionalContext: { orvanel: { kind: 'application', value: redact(applicationContext(options, this.#input)) } },
    }
    const turn: CodexTurn = new CodexTurn(session.client, params, (notification, own) =>
      this.#items.hear(turn, notification, own),
    )
    progress.start()
    return turn
  }

  /**
   * `??=` keeps the first reason: if the user stops and the broken-off wait then reports a
   * failure, the ending stays `stop`. Aborting again has no effect. It returns undefined so that
   * `run` can use it as the value of a `catch`.
   */
  #end(ending: Ending): undefined {
    this.#ending ??= ending
    this.#scope.progress.stop()
    this.#over.abort(new Error('已停止'))
  }

  /**
   * Codex has full access: it must not go on unwatched. When it doesn't stop in time, its program is closed. So it is
   * under its sub-agents, which go on when their turn is interrupted.
   */
  async #interrupt(turn: CodexTurn): Promise<void> {
    const { runtime, session } = this.#scope
    // Turned into true or false, so a rejection that comes after the wait below has given up
    // doesn't go unhandled.
    const interrupted = turn.interrupt().then(
      () => true,
      () => false,
    )
    const cancelNew = () =>
      [...this.#items.commands.values()].flatMap((command) => (command.cancelled ? [] : runtime.cancelCommand(command)))
    const cancelled = cancelNew()
    // A settled wait isn't enough: the interrupt may have settled by failing, which gives false
    // here and closes the program as a timeout does.
    const stopped = (await settlesWithin(interrupted, runtime.patienceMs)) && (await interrupted)
    if (!stopped || turn.subAgents.size > 0) session.drop()
    // Codex may have begun another command before it heard of the stop.
    await settlesWithin(Promise.all([...cancelled, ...cancelNew()]), runtime.patienceMs)
  }

  async #settleApprovals(): Promise<void> {
    const ending = this.#ending
    await this.#approvals.settled()
    const stopped = ending?.by === 'stop' ? STOPPED_UNREPORTED : undefined
    await this.#scope.session.approved.giveUp(ending?.by === 'failure' ? redactText(messageOf(ending.error)) : stopped)
  }

  async #report(turn: CodexTurn, thread: CodexBinding): Promise<void> {
    const { runtime, session, options, narrator } = this.#scope
    await runtime.commands.saved()
    // A turn that Codex never accepted has no usage to report, and the stored `lastMessageId` must
    // stay, or the next turn would count these messages as read.
    if (!turn.accepted) return
    await turn.reportUsage(options.onUsage)
    const lastMessageId = narrator.lastMessageId ?? lastStoredMessageId(this.#input)
    await markSeen(this.#model, session.owner, { ...thread, lastMessageId })
  }

  #throwFailure(): void {
    if (this.#ending?.by === 'failure') throw this.#ending.error
  }
}
