import { backgroundHoldings } from '#background/holdings.ts'
import type { Holdings } from '#chat/agents/holdings.ts'
import { chatHoldings } from '#chat/holdings.ts'
import { computerHoldings } from '#computer/holdings.ts'
import { connectionHoldings } from '#connections/holdings.ts'
import type { System } from './system.ts'

/**
 * All that goes with a deleted agent. The background comes last, since the computer asks which tasks there are.
 * The core holds only what the agent has cost, which stays in the owner's totals until it is old.
 */
export function holdingsOf(system: System): Record<string, Holdings> {
  return {
    chat: chatHoldings(system),
    computer: computerHoldings(system),
    connections: connectionHoldings(system.connections.cards),
    background: backgroundHoldings(system),
  }
}
