/** What each of Codex's notifications means for the page, the idle timer, the command records and the approvals. */
import { maskResult } from '../../engine/model-loop/tool-results.ts'
import type { CodexCommand } from '../commands.ts'
import type { Item, Notification } from '../protocol.ts'
import type { CodexTurn } from '../turn.ts'
import { COMMAND_TOOL } from './narrator.ts'
import type { RunScope } from './scope.ts'
import type { ToolCalls } from './tool-calls.ts'

/** The model's own output. Any other item is work that takes as long as it takes. */
const THINKING = ['agentMessage', 'reasoning', 'plan']

export class Items {
  /** Those that this run has begun, by item id. */
  readonly commands = new Map<string, CodexCommand>()
  readonly #scope: RunScope
  readonly #toolCalls: ToolCalls

  constructor(scope: RunScope, toolCalls: ToolCalls) {
    this.#scope = scope
    this.#toolCalls = toolCalls
  }

  hear(turn: CodexTurn, notification: Notification, own: boolean): void {
    const { runtime, session, signal, narrator, progress } = this.#scope
    const { threadId = turn.threadId } = notification

    // A command may outlive its turn, so its records follow it whoever's it is.
    if (notification.method === 'item/commandExecution/outputDelta') {
      runtime.commands.appendOutput(threadId, notification.itemId, notification.delta)
    } else if (notification.method === 'item/completed') {
      const { item } = notification
      const result = runtime.commands.complete(threadId, item) ?? resultOf(item)
      session.approved.report(threadId, item, result)
      if (own) this.#completed(item, result)
    } else if (own) {
      if (notification.method === 'item/started') this.#started(turn, notification.item)
      // Words after a stop never reach the thread, so they must not count as the last message that Codex has seen.
      if (notification.method === 'item/agentMessage/delta' && !signal.aborted) {
        narrator.say(notification.itemId, notification.delta)
      }
      progress.signOfLife()
    }
  }

  /** Closes what is open. A command without an end is shown as it stands. */
  finish(): void {
    this.#scope.narrator.finish((id) => maskResult(this.commands.get(id)?.value))
  }

  #started(turn: CodexTurn, item: Item): void {
    const { runtime, session, options, narrator, progress } = this.#scope
    const { id, type, command, cwd, changes, tool = '' } = item
    if (!THINKING.includes(type)) progress.hold(id)

    if (type === 'mcpToolCall') {
      narrator.announce(id, tool, item.arguments ?? {})
      this.#toolCalls.reported(id, tool, item.arguments ?? {})
    } else if (type === 'fileChange') {
      narrator.announce(id, 'apply_patch', { command, cwd, changes })
    } else if (type === 'commandExecution') {
      narrator.announce(id, COMMAND_TOOL, { command, cwd, changes })
      const { agentId } = options.native
      this.commands.set(
        id,
        runtime.commands.begin({ owner: session.owner, agentId, client: session.client, turn }, item),
      )
    }
  }

  #completed({ id, type }: Item, result: unknown): void {
    const { narrator, progress } = this.#scope
    progress.release(id)
    this.#toolCalls.completed(id)
    if (type === 'agentMessage') narrator.endText(id)
    // What a command prints may hold a secret, and the thread keeps it.
    else narrator.answer(id, maskResult(result))
  }
}

function resultOf(item: Item): unknown {
  if (item.type !== 'mcpToolCall') return item
  const texts = item.result?.content?.flatMap(({ type, text }) => (type === 'text' ? [text ?? ''] : []))
  return item.result?.structuredContent ?? (texts?.length ? texts.join('\n') : (item.error ?? ''))
}
