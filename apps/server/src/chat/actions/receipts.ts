/** A tool that proposes an action answers "waiting". In the history that answer gives way to the action's receipt. */

import { isRecord, parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { type ContentPart, parsePartList } from '../messages/content.ts'
import { type ChatMessage, messageKind } from '../messages/types.ts'
import type { ActionRecord } from './types.ts'

interface ApprovalReceipt extends Pick<ActionRecord, 'kind' | 'status' | 'result' | 'error'> {
  actionId: string
  command?: string
  verification: string
  note?: string
}

const MAX_COMMAND = 3000
const MAX_RESULT = 8000
const VERIFICATION = '操作回执，不代表用户的整个任务已完成或产物已验证。'
const SAME_AS_BEFORE = '和前面那次是同一项操作，一共只做了一次，没有再做；用户要的不止一次，就请他再说一遍。'

/** An MCP call that answered with text and pictures is its own receipt, so that the model sees the pictures. */
export function approvalReceipt(action: ActionRecord, note?: string): ApprovalReceipt | ContentPart[] {
  const { id, kind, status, result, error } = action
  const parts = kind === 'mcp.call' && status === 'succeeded' ? parsePartList(result ?? '') : undefined
  if (parts?.[0]?.type === 'text') return note ? [...parts, { type: 'text', content: note }] : parts
  return {
    actionId: id,
    kind,
    status,
    ...(action.kind === 'computer.command' && { command: head(action.data.command, MAX_COMMAND) }),
    ...(result !== undefined && { result: head(result, MAX_RESULT) }),
    ...(error !== undefined && { error }),
    verification: VERIFICATION,
    ...(note && { note }),
  }
}

/**
 * Gives every tool result that names one of the actions its current receipt. Other messages are returned themselves.
 * Equal calls have one action: of two orders, the second receipt says that nothing was ordered for it.
 */
export function resolveApprovalReceipts(
  messages: readonly ChatMessage[],
  actions: readonly ActionRecord[],
): ChatMessage[] {
  const byId = new Map<string | undefined, ActionRecord>(actions.map((action) => [action.id, action]))
  const told = new Set<ActionRecord>()
  return messages.map((message) => {
    const action = byId.get(actionIdOf(message))
    if (!action) return message
    const note = told.has(action) && action.status === 'succeeded' ? SAME_AS_BEFORE : undefined
    told.add(action)
    return messageKind({ ...message, content: JSON.stringify(approvalReceipt(action, note)) }, 'approval')
  })
}

/** The action that a tool result names. */
export function actionIdOf({ role, content }: ChatMessage): string | undefined {
  // The search spares parsing every page and picture of a long history.
  if (role !== 'tool' || typeof content !== 'string' || !content.includes('"actionId"')) return undefined
  const result = parseJson(content)
  return isRecord(result) && typeof result.actionId === 'string' ? result.actionId : undefined
}
