import { head } from '#core/util/text.ts'
import type { Agents } from '../registry.ts'

const MAX_TITLE_LENGTH = 80

/** What a hand-off is called: the beginning of its message, on one line. */
export function runTitle(message: string): string {
  const line = message.replace(/\s+/g, ' ').trim()
  return line.length > MAX_TITLE_LENGTH ? `${head(line, MAX_TITLE_LENGTH - 1)}…` : line
}

/** An agent that is gone goes by its id. */
export async function nameOf(agents: Pick<Agents, 'get'>, owner: string, agentId: string): Promise<string> {
  return (await agents.get(owner, agentId))?.name ?? agentId
}
