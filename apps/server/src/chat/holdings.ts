import { ACTIONS } from './actions/types.ts'
import type { Classmates } from './agents/classmates/index.ts'
import type { Holdings } from './agents/holdings.ts'
import { CONVERSATION_SETTINGS } from './agents/main-thread.ts'
import { mainThreadSetting } from './agents/profile.ts'
import { CODEX_COMMANDS } from './codex/commands.ts'
import type { CodexRuntime } from './codex/runtime.ts'

interface Holders {
  classmates: Pick<Classmates, 'removeSent'>
  codex: Pick<CodexRuntime, 'clients'>
}

/**
 * Beside its threads, which the runner deletes. The records of hand-offs and choice panels stay, and so does the
 * owner's log of what was done in their name.
 */
export function chatHoldings({ classmates, codex }: Holders): Holdings {
  return {
    async removeIn(query, { owner, agentId }) {
      await query(
        `delete from records where owner = $1
         and ((kind = any($3::text[]) and agent_id = $2) or (kind = $4 and id = $5))`,
        [owner, agentId, [ACTIONS, CODEX_COMMANDS], CONVERSATION_SETTINGS, mainThreadSetting(agentId)],
      )
    },
    async release({ owner, threadIds }) {
      // Nobody could see what they ask for, or hear their results.
      await Promise.all(threadIds.map((threadId) => classmates.removeSent(owner, threadId)))
      // Those of its threads are among them. Another thread's next turn starts a new one.
      codex.clients.discardUnused()
    },
  }
}
