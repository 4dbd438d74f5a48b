import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { LanguageModelV4FunctionTool } from '@ai-sdk/provider'
import { redactText } from '#core/log/index.ts'
import { head, messageOf } from '#core/util/text.ts'
import { type Content, isPartList } from '../../messages/content.ts'
import type { ChatMessage, ToolCall } from '../../messages/types.ts'
import { type RunContext, type RunInput, TOOL_STARTED } from '../agent.ts'
import { parseArguments } from '../arguments.ts'
import { jsonSchemaOf, type ToolDefinition } from '../tool.ts'
import { stateTools } from './state.ts'
import { maskResult, resultText, textOnlyToolResult, withoutImages } from './tool-results.ts'

/** A model that repeats itself can write one without end. */
const MAX_SHOWN_NAME = 100

/** Pages and MCP servers may leave these out, for which a provider would refuse the whole request. */
const NO_PARAMETERS = { type: 'object', properties: {} }

/** The tools of one run: the page's, the server's and the two for the state. */
export class Toolbox {
  /** As the model is told of them. */
  readonly offered: LanguageModelV4FunctionTool[]
  readonly #own: Map<string, ToolDefinition>
  readonly #pageNames: Set<string>
  readonly #run: RunContext
  readonly #vision: boolean

  constructor(tools: ToolDefinition[], input: RunInput, run: RunContext, { vision }: { vision: boolean }) {
    this.#own = new Map([...tools, ...stateTools(input.state, run.emit)].map((tool) => [tool.name, tool]))
    const pageTools = input.tools.filter(({ name }) => !this.#own.has(name))
    this.#pageNames = new Set(pageTools.map(({ name }) => name))
    this.#run = run
    this.#vision = vision
    // The page's come last: turns that no page has begun lack them, and can still use what the provider has cached.
    this.offered = [...this.#own.values(), ...pageTools].map(({ name, description, parameters }) => ({
      type: 'function',
      name,
      description,
      inputSchema: { ...NO_PARAMETERS, ...jsonSchemaOf({ parameters }) },
    }))
  }

  /**
   * Runs the server's calls side by side, emits each result when it is there, and answers them in the order of the
   * calls. What goes wrong in a tool becomes its result. Fails only when the run is stopped: no tool starts after that.
   * A call of the page's is left without a result: only then does the page run it, and it answers in a run of its own.
   */
  run(calls: ToolCall[]): Promise<ChatMessage[]> {
    const own = calls.filter((call) => !this.#pageNames.has(call.function.name))
    return Promise.all(own.map((call) => this.#answer(call)))
  }

  /** Answers the calls with `error`, the page's too, and runs none. */
  refuse(calls: ToolCall[], error: string): ChatMessage[] {
    return calls.map((call) => this.#tell(call, resultText({ error })))
  }

  async #answer(call: ToolCall): Promise<ChatMessage> {
    this.#run.signal.throwIfAborted()
    const content = await this.#execute(call).catch((error: unknown) => {
      // A tool that the stop has cut short didn't fail: the caller tells the model that it may have had its effect.
      this.#run.signal.throwIfAborted()
      return resultText({ error: redactText(messageOf(error)) })
    })
    return this.#tell(call, content)
  }

  #tell(call: ToolCall, content: Content): ChatMessage {
    const result = { role: 'tool', toolCallId: call.id } as const
    const id = randomUUID()
    this.#run.emit(
      textOnlyToolResult({ type: EventType.TOOL_CALL_RESULT, ...result, messageId: id, content: resultText(content) }),
    )
    return { ...result, id, content }
  }

  async #execute({ id, function: { name, arguments: text } }: ToolCall): Promise<Content> {
    const tool = this.#own.get(name)
    if (!tool) {
      // The computer's own tools name each other without the prefix that they have here.
      const meant = [...this.#own.keys()].find((known) => known.endsWith(`_${name}`))
      throw new Error(`没有名为 ${head(name, MAX_SHOWN_NAME)} 的工具${meant ? `，请用 ${meant}` : ''}。`)
    }
    const args = parseArguments(text)
    if (args === undefined) throw new Error('参数不是有效的 JSON，工具没有执行。')
    this.#run.emit({ type: EventType.CUSTOM, name: TOOL_STARTED, value: { toolCallId: id } })
    const result = await tool.execute(args)
    const masked = maskResult(this.#vision ? result : withoutImages(result))
    return isPartList(masked) ? masked : resultText(masked)
  }
}
