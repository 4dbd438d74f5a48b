/**
 * Runs our tools for Codex. Each call reaches us twice, in either order and with no common id: as a request to the
 * bridge, and as an item that the page is shown. They are paired by name and arguments, so that the item can show
 * the card of an action that the tool proposes.
 */
import type { CallToolResult } from '@modelcontextprotocol/server'
import { redactText } from '#core/log/index.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { messageOf } from '#core/util/text.ts'
import type { ActionRecord } from '../../actions/types.ts'
import { nativeToolCall } from '../../engine/confirm.ts'
import { maskResult, resultText, withoutImages } from '../../engine/model-loop/tool-results.ts'
import type { ToolDefinition } from '../../engine/tool.ts'
import { isPartList, partText } from '../../messages/content.ts'
import type { Approvals } from './approvals.ts'
import type { BridgedTools } from './bridge.ts'
import type { RunScope } from './scope.ts'

interface Execution {
  key: string
  itemId: string | undefined
  proposed: ActionRecord[]
}

export class ToolCalls implements BridgedTools {
  readonly #scope: RunScope
  readonly #approvals: Pick<Approvals, 'awaitToolApprovals'>
  readonly #vision: boolean
  /** The items that no execution belongs to yet, oldest first, each with the key of its call. */
  readonly #unpairedItems = new Map<string, string>()
  readonly #executions = new Set<Execution>()

  constructor(scope: RunScope, approvals: Pick<Approvals, 'awaitToolApprovals'>, { vision }: { vision: boolean }) {
    this.#scope = scope
    this.#approvals = approvals
    this.#vision = vision
  }

  list(): ToolDefinition[] {
    return this.#scope.options.tools
  }

  /** Never fails: what goes wrong fails this call only, and Codex reads why. */
  async call(name: string, args: unknown): Promise<CallToolResult> {
    const { signal } = this.#scope
    try {
      signal.throwIfAborted()
      await this.#approvals.awaitToolApprovals()
      signal.throwIfAborted()
      const tool = this.list().findLast((candidate) => candidate.name === name)
      if (!tool) throw new Error(`没有名为 ${name} 的工具。`)
      const result = await this.#execute(tool, args)
      return { content: contentOf(maskResult(this.#vision ? result : withoutImages(result))) }
    } catch (error) {
      return { content: contentOf({ error: redactText(messageOf(error)) }), isError: true }
    }
  }

  reported(itemId: string, name: string, args: unknown): void {
    const key = callKey(name, args)
    const execution = [...this.#executions].find((candidate) => candidate.key === key && !candidate.itemId)
    if (!execution) {
      this.#unpairedItems.set(itemId, key)
      return
    }
    execution.itemId = itemId
    this.#showCards(execution)
  }

  /** An item that has ended must not be taken for a later, equal call. */
  completed(itemId: string): void {
    this.#unpairedItems.delete(itemId)
  }

  async #execute(tool: ToolDefinition, args: unknown): Promise<unknown> {
    const { options, progress, stopSoon } = this.#scope
    const key = callKey(tool.name, args)
    const itemId = [...this.#unpairedItems].find(([, itemKey]) => itemKey === key)?.[0]
    if (itemId) this.#unpairedItems.delete(itemId)
    const execution: Execution = { key, itemId, proposed: [] }
    const onProposal = (action: ActionRecord) => {
      execution.proposed.push(action)
      this.#showCards(execution)
    }

    this.#executions.add(execution)
    try {
      return await progress.during(nativeToolCall.run(onProposal, () => tool.execute(args)))
    } finally {
      this.#executions.delete(execution)
      if (options.native.taskId && !options.shouldContinue()) stopSoon()
    }
  }

  #showCards({ itemId, proposed }: Execution): void {
    if (itemId) for (const action of proposed.splice(0)) this.#scope.narrator.waiting(itemId, action)
  }
}

function callKey(name: string, args: unknown): string {
  const value = typeof args === 'string' ? (parseJson(args) ?? args) : args
  const sorted = (_key: string, member: unknown) =>
    isRecord(member) ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1))) : member
  return `${name}:${JSON.stringify(value, sorted)}`
}

function contentOf(result: unknown): CallToolResult['content'] {
  if (!isPartList(result)) return [{ type: 'text', text: resultText(result) }]
  return result.flatMap((part): CallToolResult['content'] => {
    if (part.type === 'text') return [{ type: 'text', text: partText(part) }]
    const { type, value, mimeType = 'image/png' } = part.source
    return part.type === 'image' && type === 'data' ? [{ type: 'image', data: value, mimeType }] : []
  })
}
