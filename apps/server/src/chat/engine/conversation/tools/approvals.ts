/*
 * Builds the tool with which the model takes back a proposed action. The turn's owner and thread
 * go into `withdraw`, and the action that it returns becomes a receipt, with a note on calling
 * again only where that yields a new card.
 */
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { approvalReceipt } from '../../../actions/receipts.ts'
import type { ActionService } from '../../../actions/service.ts'
import type { ToolDefinition } from '../../tool.ts'
import type { Turn } from '../turn.ts'
import { fallibleTool } from './fallible.ts'

const EQUAL_CALLS_TOO =
  '完全相同的调用如果有过几次，共用的是这张卡片，都一起撤回了：用户只是少要一次，就再调用一次，会有一张新的卡片。'

const parameters = z.object({ actionId: z.string().min(1).max(200) })

export function cancelPendingAction(actions: Pick<ActionService, 'withdraw'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'cancel_pending_action',
    description: zhCN.chatTools.cancelPendingAction,
    parameters,
    async execute({ actionId }) {
      const action = await actions.withdraw(turn.owner, actionId, turn.threadId)
      // In answer to the message that it was proposed for, another call would find this action again.
      const mayCallAgain = action.status === 'cancelled' && action.chat?.userMessageId !== turn.userMessageId
      // An action that comes back with another status, such as `succeeded`, gets no note.
      return approvalReceipt(action, mayCallAgain ? EQUAL_CALLS_TOO : undefined)
    },
  })
}
