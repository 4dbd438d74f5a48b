/** Approved commands whose actions wait for the outcome. Codex may report it after the run has ended. */
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { waitForAction } from '../../engine/confirm.ts'
import { maskResult, resultText } from '../../engine/model-loop/tool-results.ts'
import type { Permit } from '../permit.ts'
import { type Item, itemFailed, itemKey } from '../protocol.ts'
import type { CodexServices } from '../runtime.ts'

interface ApprovedCommand {
  permit: Permit
  actionId: string
  nativeItemId: string
}

export class ApprovedCommands {
  readonly #services: CodexServices
  readonly #owner: string
  readonly #unreported = new Map<string, ApprovedCommand>()
  readonly #recording = new SerialQueues()

  constructor(services: CodexServices, owner: string) {
    this.#services = services
    this.#owner = owner
  }

  add(threadId: string, itemId: string, command: ApprovedCommand): void {
    const key = itemKey(threadId, itemId)
    // Should Codex use an id twice, the first action must not stay "executing" for ever.
    this.#unreported.get(key)?.permit.fail(outcomeUnknown(NO_REPORT))
    this.#unreported.set(key, command)
  }

  /** Gives the item's outcome to its action, if it has one. */
  report(threadId: string, item: Item, result: unknown): void {
    const key = itemKey(threadId, item.id)
    const command = this.#unreported.get(key)
    if (!command || !isFinished(item)) return
    this.#unreported.delete(key)

    const error = failureOf(item)
    const outcome = error ? { error } : { result: resultText(maskResult(result)) }
    if (outcome.result === undefined) command.permit.fail(new Error(error))
    else command.permit.finish(outcome.result)
    // This changes only an action that `giveUp` has left with an unknown outcome.
    this.#whenSettled(command, () =>
      this.#services.actions.recordNativeResult(this.#owner, command.actionId, command.nativeItemId, outcome),
    )
  }

  /** For the end of a run: what is unreported becomes "outcome_unknown". Resolves when every outcome is stored. */
  async giveUp(reason = NO_REPORT): Promise<void> {
    for (const command of this.#unreported.values()) {
      command.permit.fail(outcomeUnknown(reason))
      this.#whenSettled(command)
    }
    await this.#recording.idle()
  }

  /** The wait also marks the outcome as known to the chat, so that no second turn is started for it. */
  #whenSettled({ actionId }: ApprovedCommand, then?: () => Promise<void>): void {
    this.#recording
      .run(actionId, () => waitForAction(this.#services, this.#owner, { id: actionId }).then(then))
      .catch((error: unknown) => backgroundFailure('Codex approval outcome', error))
  }
}

const NO_REPORT = 'Codex 会话已结束，但未返回这项操作的完成结果，执行结果无法确认。'

function outcomeUnknown(message: string): Error {
  return Object.assign(new Error(message), { outcomeUnknown: true })
}

function isFinished(item: Item): boolean {
  if (itemFailed(item)) return true
  if (item.type === 'commandExecution') return item.exitCode !== undefined
  return item.type === 'fileChange' ? item.status === 'completed' : item.status !== 'inProgress'
}

function failureOf(item: Item): string | undefined {
  if (item.type === 'fileChange') {
    if (item.status === 'completed') return undefined
    return item.status === 'declined' ? 'Codex 文件修改未获执行' : 'Codex 文件修改失败'
  }
  if (item.exitCode) return `Codex 命令退出码：${item.exitCode}`
  return itemFailed(item) ? 'Codex 命令执行失败' : undefined
}
