// A result turn brings the outcome of background work into a thread. The user hears of it only through
// `send_message`: whatever else the model writes in that turn stays hidden.
import { z } from 'zod'
import { isRecord, parseJson } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ChatMessage, messageKind, type ReturnedMark, returnedMessage } from '../../../messages/types.ts'
import type { ForwardedProps } from '../../agent.ts'
import { fitArguments, parseArguments } from '../../arguments.ts'
import { defineTool, type ToolDefinition } from '../../tool.ts'

export const SEND_MESSAGE = 'send_message'
const sendMessageSchema = z.object({ message: z.string().trim().min(1).max(8000) })

interface WakeResults {
  taskIds: string[]
  title?: string
}

/** What a result turn, or the resumption of one, carries. Nothing for any other turn. */
export function wakeResults({ trigger, taskIds, title }: ForwardedProps): WakeResults | undefined {
  if ((trigger !== 'result' && trigger !== 'resume') || !taskIds?.length) return undefined
  return title === undefined ? { taskIds } : { taskIds, title }
}

/** The call does nothing by itself: `sentMessages` delivers when the turn is stored. */
export function sendMessageTool({ onSent }: { onSent(): void }): ToolDefinition {
  return defineTool({
    name: SEND_MESSAGE,
    description: zhCN.proactive.sendMessageTool,
    parameters: sendMessageSchema,
    execute() {
      onSent()
      return zhCN.proactive.sendMessageSent
    },
  })
}

/** Derived from the call, so that a turn rewritten twice delivers once. */
const sentMessageId = (toolCallId: string) => `${toolCallId}:sent`

/** Puts a delivery after the result of each `send_message` call, unless it is `told`, and hides the turn's other words. */
export function sentMessages(
  messages: readonly ChatMessage[],
  earlier: ReadonlySet<string>,
  returned: ReturnedMark,
  told: ReadonlySet<unknown> = new Set(),
) {
  const deliveries = new Map<string | undefined, ChatMessage>()
  const sent: ChatMessage[] = []
  const rewritten = messages.flatMap((message) => {
    if (earlier.has(message.id)) return [message]
    if (message.role === 'assistant') {
      for (const { id, function: call } of message.toolCalls ?? []) {
        // Read as the tool itself has, which then said that it was sent.
        const content =
          call.name === SEND_MESSAGE && fitArguments(sendMessageSchema, parseArguments(call.arguments)).data?.message
        if (!content) continue
        // A provider that numbers its calls may repeat the id of one that has been folded out of its sight.
        const unique = earlier.has(sentMessageId(id)) ? `${message.id}:${id}` : id
        const delivery = messageKind({ id: sentMessageId(unique), role: 'assistant', content }, 'delivery')
        deliveries.set(id, returnedMessage(delivery, returned))
      }
      return [hidden(message)]
    }
    const delivery = deliveries.get(message.toolCallId)
    if (!delivery || wasRefused(message) || told.has(delivery.content)) return [message]
    sent.push(delivery)
    return [message, delivery]
  })
  return { messages: rewritten, said: sent.length > 0, sent }
}

/** As a call that came in an answer that was cut: the model will send it again. */
function wasRefused({ content }: ChatMessage): boolean {
  const result = typeof content === 'string' ? parseJson(content) : undefined
  return isRecord(result) && result.error !== undefined
}

function hidden(message: ChatMessage): ChatMessage {
  if (typeof message.content !== 'string' || message.content === '') return message
  const emptied = { ...message, content: '', metadata: { ...message.metadata, unsent: message.content } }
  return message.toolCalls?.length ? emptied : messageKind(emptied, 'system')
}
