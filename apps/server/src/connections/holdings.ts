import type { Holdings } from '#chat/agents/holdings.ts'
import type { ConnectionCards } from './mcp/cards/cards.ts'

/** Services and skills are the owner's. A card is never deleted: it is cancelled, and loses what was pasted for it. */
export function connectionHoldings(cards: Pick<ConnectionCards, 'cancelForAgent'>): Holdings {
  return { release: ({ owner, agentId }) => cards.cancelForAgent(owner, agentId) }
}
