/** How a request to "/api/agent" names the agent that it is about. */
import { z } from 'zod'
import type { Agents } from '#chat/agents/registry.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'

export type AgentLookup = Pick<Agents, 'required'>

export const agentSelector = z.object({ agentId: z.string().min(1).max(200).optional() })

/** The default agent when none is named. Fails with 404 for one that the owner doesn't have. */
export async function agentFor(agents: AgentLookup, owner: string, agentId = DEFAULT_AGENT): Promise<string> {
  return agentId === DEFAULT_AGENT ? agentId : (await agents.required(owner, agentId)).id
}
