import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { approvalReceipt } from '../../../actions/receipts.ts'
import type { ActionService } from '../../../actions/service.ts'
import type { ToolDefinition } from '../../tool.ts'
import type { Turn } from '../turn.ts'
import { fallibleTool } from './fallible.ts'

const parameters = z.object({ actionId: z.string().min(1).max(200) })

export function cancelPendingAction(actions: Pick<ActionService, 'withdraw'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'cancel_pending_action',
    description: zhCN.chatTools.cancelPendingAction,
    parameters,
    execute: async ({ actionId }) => approvalReceipt(await actions.withdraw(turn.owner, actionId, turn.threadId)),
  })
}
