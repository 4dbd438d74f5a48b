/** Turn preparation: from a request and a thread's stored history to what the agent is run with. */
import { randomUUID } from 'node:crypto'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { resolveApprovalReceipts } from '../actions/receipts.ts'
import type { ActionRecord } from '../actions/types.ts'
import type { Agent, ForwardedProps, RunContext, RunInput } from '../engine/agent.ts'
import { insertToolResult, openCallIndex } from '../messages/tool-calls.ts'
import { type ChatMessage, isClassmateStep, messageKind, typedMessages } from '../messages/types.ts'
import type { Trigger } from '../threads/types.ts'

export interface PreparedTurn {
  /** The request's input under a fresh run id. */
  input: RunInput
  trigger: Trigger
  /** The messages that the turn opens with: `history` with the newest receipts, and a note for each approval. */
  opening(history: readonly ChatMessage[], actions: readonly ActionRecord[]): ChatMessage[]
  /** Runs the agent on those messages, and settles as it does. */
  execute(messages: ChatMessage[], run: RunContext): Promise<void>
}

export function runTurn({ agent, input: request }: { agent: Agent; input: Omit<RunInput, 'runId'> }): PreparedTurn {
  // A page shows the steps of classmates among its messages, and sends them back.
  const input = { ...request, runId: randomUUID(), messages: request.messages.filter((one) => !isClassmateStep(one)) }
  const { approvalIds = [] } = input.forwardedProps
  return {
    input,
    trigger: triggerOf(input.forwardedProps),
    opening: (history, actions) => [
      ...typedMessages(actions.length > 0 ? resolveApprovalReceipts(history, actions) : history),
      ...actions.filter(({ id }) => approvalIds.includes(id)).map(settledNote),
    ],
    execute: (messages, run) => agent.run({ ...input, messages }, run),
  }
}

export function triggerOf({ approvalIds, trigger }: ForwardedProps): Trigger {
  return approvalIds?.length ? 'approval' : (trigger ?? 'user')
}

/**
 * The stored history holds. Of what a page sends, only two things count: new user messages, and the result of a
 * call that was left open because the page runs that tool itself.
 */
export function turnHistory(stored: readonly ChatMessage[], incoming: readonly ChatMessage[]): ChatMessage[] {
  const messages = [...stored]
  const known = new Set(stored.map(({ id }) => id))
  for (const message of incoming) {
    if (known.has(message.id)) continue
    known.add(message.id)
    const { id, role, toolCallId, content = '' } = message
    if (role === 'user') messages.push(message)
    else if (role === 'tool' && openCallIndex(messages, toolCallId) >= 0) {
      insertToolResult(messages, { id, role, toolCallId, content })
    }
  }
  return messages
}

function settledNote({ id, title, status }: ActionRecord): ChatMessage {
  const content = zhCN.threads.approvalSettled(title, status)
  const metadata = { actionId: id, outcome: status }
  return messageKind({ id: randomUUID(), role: 'assistant', content, metadata }, 'approval')
}
