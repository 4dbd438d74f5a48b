import type { Proposal } from '@assistant/domain/proposals'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { System } from './system.ts'

/** Hands an approved action to whoever carries out its kind. With nobody there, the action fails. */
export async function execute(system: System, owner: string, { kind, data }: Proposal): Promise<string> {
  if (kind === 'computer.command' && data.nativeItemId) return system.codex.executeApproved(owner, data.nativeItemId)
  throw new AppError(zhCN.server.notSetUp, 503)
}
