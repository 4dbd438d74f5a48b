import type { Holdings } from '#chat/agents/holdings.ts'
import type { Artifacts } from './artifacts/artifacts.ts'
import type { DesktopSessions } from './desktop/sessions.ts'
import type { Transcripts } from './transcripts/service.ts'

interface Holders {
  artifacts: Pick<Artifacts, 'removeAgentIn' | 'dropSnapshots'>
  desktop: Pick<DesktopSessions, 'discardReviews'>
  transcripts: Pick<Transcripts, 'removeAgentIn' | 'cancel'>
}

/**
 * What its tasks have presented stays in the owner's list of artifacts, with the commands that those show. So do the
 * commands' log files, and the sessions of the browser worker, which the user lists and closes.
 */
export function computerHoldings({ artifacts, desktop, transcripts }: Holders): Holdings {
  return {
    async removeIn(query, { owner, agentId, threadIds }) {
      const artifactIds = await artifacts.removeAgentIn(query, owner, agentId)
      const transcriptIds = await transcripts.removeAgentIn(query, owner, agentId)
      await query(
        `delete from command_runs where owner = $1 and agent_id = $2
         and id not in (select source from artifacts where owner = $1 and kind = 'command')`,
        [owner, agentId],
      )
      await query(
        `delete from records where owner = $1 and (
           (kind = 'chat-browsers' and id = any($3::text[]))
           or (kind = 'search-sessions' and id in (
             select 'chat:' || unnest($3::text[])
             union select 'task:' || id from records where owner = $1 and kind = 'tasks' and agent_id = $2)))`,
        [owner, agentId, threadIds],
      )
      return [...artifactIds, ...transcriptIds]
    },
    // Transcripts and artifacts each pass over the other's ids.
    async release({ agentId }, ids) {
      transcripts.cancel(ids)
      await desktop.discardReviews(agentId)
      await artifacts.dropSnapshots(ids)
    },
  }
}
