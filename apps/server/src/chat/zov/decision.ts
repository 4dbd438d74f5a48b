/** ZOV, the decision model: it scores an agent's candidate options, or says that no panel is needed. */
import type { ZovOption, ZovPanel } from '@assistant/domain/zov'
import { zhCN } from '#i18n/zh-CN/index.ts'

export interface ZovAdapter {
  /** Fails with the signal's reason once it aborts, and otherwise with a message that is fit for the model. */
  decide(request: ZovRequest, signal: AbortSignal): Promise<ZovDecision>
}

/** "agent": no panel, the agent should answer itself. */
type ZovControl = ZovPanel['type'] | 'agent'

export interface ZovRequest {
  userMessage: string
  message: string
  context: string
  options: ZovOption[]
  /** The one that the agent asked for comes first. */
  allowedControls: [ZovControl, ...ZovControl[]]
  /** The option that the user chose on the current panel. */
  selectedId?: string
}

export interface ZovDecision {
  control: ZovControl
  /** By option id. */
  scores: Record<string, number>
}

/** Best first. Scores count as whole numbers, so a small difference doesn't overturn the agent's own order. */
export function rankZovOptions(options: readonly ZovOption[], decision: Pick<ZovDecision, 'scores'>): ZovOption[] {
  const scores = new Map(Object.entries(decision.scores))
  if (scores.size !== options.length || options.some(({ id }) => !scores.has(id))) {
    throw new Error(zhCN.server.zovBadScoreIds)
  }
  if (![...scores.values()].every(Number.isFinite)) throw new Error(zhCN.server.zovBadScore)
  const rounded = ({ id }: ZovOption) => Math.round(scores.get(id) ?? 0)
  return options.toSorted((a, b) => rounded(b) - rounded(a))
}
