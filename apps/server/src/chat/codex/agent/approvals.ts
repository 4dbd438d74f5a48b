/** A run's waits for the user: for Codex's own commands, and for what our tools have proposed. */
import { MAX_COMMAND_LENGTH } from '@assistant/domain/proposals'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ACTIONS, type ActionRecord } from '../../actions/types.ts'
import { waitForAction } from '../../engine/confirm.ts'
import type { NativeContext } from '../../engine/model-loop/types.ts'
import { Permit } from '../permit.ts'
import { itemKey } from '../protocol.ts'
import { COMMAND_TOOL } from './narrator.ts'
import type { RunScope } from './scope.ts'

interface CommandQuestion {
  itemId: string
  /** The Codex thread, where it isn't the run's. */
  threadId?: string
  command: string
  cwd: string
  reason: string
}

const NOT_APPROVED = '这项操作未获批准，没有执行。'
const TOO_LONG = `这项操作需要用户审批，但超过 ${MAX_COMMAND_LENGTH} 个字符，放不进审批卡片，没有执行。请拆成较短的几步。`

export class Approvals {
  readonly #scope: RunScope
  readonly #waits = new Set<Promise<unknown>>()
  #listing: Promise<ActionRecord[]> | undefined

  constructor(scope: RunScope) {
    this.#scope = scope
  }

  /** Puts a command to the user. Answers why it may not run, or `undefined` when it may. */
  refusalOf(native: NativeContext, question: CommandQuestion): Promise<string | undefined> {
    const { signal, narrator } = this.#scope
    if (signal.aborted) return Promise.resolve(NOT_APPROVED)
    const { itemId, command, cwd } = question
    if (command.length > MAX_COMMAND_LENGTH) return Promise.resolve(TOO_LONG)
    narrator.announce(itemId, COMMAND_TOOL, { command, cwd })
    return this.#track(native.taskId ? this.#askForTask(native, question) : this.#askInChat(native, question))
  }

  /** Holds Codex back while actions that our tools proposed in this chat turn are open. Answers how many there were. */
  async awaitToolApprovals(): Promise<number> {
    const { options, progress } = this.#scope
    if (options.native.taskId) return 0
    this.#listing ??= this.#openToolActions().finally(() => {
      this.#listing = undefined
    })
    const open = await this.#listing
    if (open.length > 0) await progress.during(Promise.all(open.map((action) => this.#outcome(action))))
    return open.length
  }

  /** Once the run's signal has aborted: resolves when every card that still waited has been taken back. */
  async settled(): Promise<void> {
    while (this.#waits.size > 0) await Promise.allSettled(this.#waits)
  }

  /** A task can't wait with Codex: its run ends, and the server runs the command if the user approves. */
  async #askForTask({ agentId, taskId, confirm }: NativeContext, question: CommandQuestion) {
    const { itemId, command, cwd, reason } = question
    const data = { command, cwd, reason, agentId, taskId }
    const { options, narrator, stopSoon } = this.#scope
    try {
      const action = await confirm({ kind: 'computer.command', data }, `codex:${this.#identify(question)}`)
      if (action.status === 'succeeded') return undefined
      narrator.waiting(itemId, action)
    } catch (error) {
      // A task that another call has just made wait takes no second card. That is no failure of its run.
      if (options.shouldContinue()) throw error
    }
    stopSoon()
    return zhCN.tasks.stopActing
  }

  async #askInChat({ owner, confirm }: NativeContext, question: CommandQuestion) {
    const { runtime, session, runId, signal, narrator, progress } = this.#scope
    const { itemId, threadId = session.nativeId ?? '', command, cwd, reason } = question
    // With the run in it, what was approved for one turn is never taken for another's.
    const nativeItemId = this.#identify(question, runId)
    const permit = new Permit(owner)
    const refuse = () => permit.refuse()
    runtime.permits.set(nativeItemId, permit)
    signal.addEventListener('abort', refuse)
    try {
      const data = { command, cwd, reason, nativeItemId }
      const action = await confirm({ kind: 'computer.command', data }, `codex:${nativeItemId}`)
      if (action.status === 'succeeded') return undefined
      narrator.waiting(itemId, action)

      // An approval grants the permit long before the action settles; anything else settles the action first.
      const outcome = this.#outcome(action)
      outcome.then(refuse, refuse)
      if (await progress.during(permit.granted)) {
        session.approved.add(threadId, itemId, { permit, actionId: action.id, nativeItemId })
        return undefined
      }
      await outcome
      progress.release(itemId)
      return NOT_APPROVED
    } finally {
      signal.removeEventListener('abort', refuse)
      runtime.permits.delete(nativeItemId)
    }
  }

  /** An item id alone may come again, with another command, and would then meet an action that has succeeded. */
  #identify({ itemId, command, cwd }: CommandQuestion, runId = ''): string {
    return `${itemKey(this.#scope.session.nativeId ?? '', itemId)}:${sha256Hex(JSON.stringify([command, cwd, runId]))}`
  }

  /** Resolves when the action has settled, or when the run is over and its card is taken back. */
  #outcome(action: ActionRecord): Promise<unknown> {
    const { runtime, session, signal } = this.#scope
    return this.#track(
      waitForAction(runtime.services, session.owner, action, signal).catch((error: unknown) => {
        if (error !== signal.reason) throw error
      }),
    )
  }

  async #openToolActions(): Promise<ActionRecord[]> {
    const { runtime, session, runId } = this.#scope
    const withStatus = (status: string) => runtime.services.store.listByStatus(session.owner, ACTIONS, status)
    // In the order of an action's life, so that one that is approved between the reads is still found.
    const open = [...(await withStatus('awaiting_review')), ...(await withStatus('executing'))]
    return open.filter(({ chat, data }) => chat?.runId === runId && !('nativeItemId' in data))
  }

  #track<T>(wait: Promise<T>): Promise<T> {
    const tracked = wait.finally(() => this.#waits.delete(tracked))
    this.#waits.add(tracked)
    return tracked
  }
}
