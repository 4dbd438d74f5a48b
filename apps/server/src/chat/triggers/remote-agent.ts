/** An agent that runs elsewhere and answers over AG-UI. */
import { type Event, EventType } from '@ag-ui/core'
import { RunAgentInputSchema } from '@ag-ui/core/schemas'
import type { ServerConfig } from '#core/config.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Agent, type RunContext, RunError, type RunInput, TOOL_STARTED } from '../engine/agent.ts'
import { type Content, partText } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'
import { messagesSchema } from './run-input.ts'

type RemoteConfig = Pick<ServerConfig, 'agentUrl' | 'agentToken'>

/** Its run fails on a RUN_ERROR, on events that are malformed or out of order, and on a stream that ends too early. */
export function remoteAgent(config: RemoteConfig): Agent {
  return {
    async run(input, { signal, emit }) {
      const relay = new Relay(input, emit)
      await listen(config, input, signal, (event) => relay.take(event))
      if (!relay.finished) throw new Error('网络连接中断，远程同学的回答没有收完。')
    },
  }
}

/** Posts the input and hands over the answer's events: validated, in order, with chunks as start, content and end. */
async function listen(config: RemoteConfig, input: RunInput, stop: AbortSignal, take: (event: Event) => void) {
  const { agentUrl: url, agentToken } = config
  if (!url) throw new Error(zhCN.server.chatSetup)
  // Few servers have a remote agent, and the others shouldn't start slower for it.
  const client = await import('@ag-ui/client')

  const over = new AbortController()
  const signal = AbortSignal.any([stop, over.signal])
  const http = new client.HttpAgent({
    url,
    headers: agentToken ? { Authorization: `Bearer ${agentToken}` } : {},
    fetch: (target, init) => fetch(target, { ...init, signal }),
  })
  try {
    // Not `runAgent`, which keeps a conversation of its own and prints its failures.
    await new client.CompatibilityBoundary()
      .run(RunAgentInputSchema.parse({ ...input, messages: input.messages.map(wireMessage) }), http)
      .pipe(client.enforceEvents(), client.transformChunks(), client.verifyEvents())
      .forEach((event) => {
        take(event as Event)
      })
  } finally {
    // The client goes on reading after a failure.
    over.abort()
  }
}

/** Passes a remote run on without its frame. */
class Relay {
  finished = false
  readonly #input: RunInput
  readonly #emit: RunContext['emit']
  readonly #pageCalls = new Set<string>()

  constructor(input: RunInput, emit: RunContext['emit']) {
    this.#input = input
    this.#emit = emit
  }

  take(event: Event): void {
    switch (event.type) {
      case EventType.RUN_STARTED:
      case EventType.RUN_FINISHED:
        this.finished = event.type === EventType.RUN_FINISHED
        break
      case EventType.RUN_ERROR:
        throw event.code ? new RunError(event.message, event.code) : new Error(event.message)
      case EventType.MESSAGES_SNAPSHOT:
        this.#emit({ ...event, messages: this.#withOurMetadata(messagesSchema.parse(event.messages)) })
        break
      case EventType.TOOL_CALL_START:
        if (this.#input.tools.some(({ name }) => name === event.toolCallName)) this.#pageCalls.add(event.toolCallId)
        this.#emit(event)
        break
      case EventType.TOOL_CALL_END:
        this.#emit(event)
        // Nothing tells when the other side runs a tool, so a complete call may have had its effect.
        if (!this.#pageCalls.has(event.toolCallId)) {
          this.#emit({ type: EventType.CUSTOM, name: TOOL_STARTED, value: { toolCallId: event.toolCallId } })
        }
        break
      default:
        this.#emit(event)
    }
  }

  /** A remote agent needn't keep metadata, but without it a notice would turn into words of the user. */
  #withOurMetadata(messages: ChatMessage[]): ChatMessage[] {
    const ours = new Map(this.#input.messages.map(({ id, metadata }) => [id, metadata]))
    return messages.map((message) => ({ ...message, metadata: { ...message.metadata, ...ours.get(message.id) } }))
  }
}

/** A message with only the members that the protocol knows. */
function wireMessage({ id, role, content, toolCalls, toolCallId, metadata }: ChatMessage) {
  const calls = { ...(toolCalls && { toolCalls }), ...(toolCallId !== undefined && { toolCallId }) }
  return { id, role, content: wireContent(content), metadata, ...calls }
}

function wireContent(content: Content | undefined): Content | undefined {
  if (!Array.isArray(content)) return content
  return content.map((part) => (part.type === 'text' ? { type: 'text', text: partText(part) } : part))
}
