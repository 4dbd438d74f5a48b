import { ACTIONS } from '#chat/actions/types.ts'
import type { Holdings } from '#chat/agents/holdings.ts'
import { agentScope } from '#chat/agents/profile.ts'
import { GOALS } from './goals/types.ts'
import { IDEAS } from './ideas/types.ts'
import { CONSOLIDATIONS } from './memory/consolidation/changes.ts'
import type { Memories } from './memory/store.ts'
import { MONITORS } from './monitors/types.ts'
import { NOTIFICATIONS } from './notifications/notifications.ts'
import type { Routines } from './routines/store.ts'
import { AGENT_RESULTS } from './tasks/results.ts'
import { RUN_EVENTS, TASK_RUNS, TASKS } from './tasks/types.ts'

interface Holders {
  memories: Pick<Memories, 'removeScopeIn'>
  routines: Pick<Routines, 'removeAgentIn'>
}

/** Record kinds that go with one of the agent's tasks, and those that go with the agent. */
const KINDS_OF_TASK = [MONITORS, NOTIFICATIONS, AGENT_RESULTS, RUN_EVENTS, TASK_RUNS, 'task-lessons', ACTIONS]
const KINDS_OF_AGENT = [TASKS, GOALS, IDEAS, CONSOLIDATIONS, ...KINDS_OF_TASK]

const ITS_TASKS = `(select id from records where owner = $1 and kind = '${TASKS}' and agent_id = $2)`
const ITS_MONITORS = `(select id from records where owner = $1 and kind = '${MONITORS}' and agent_id = $2)`
const ITS_GOALS = `(select id from records where owner = $1 and kind = '${GOALS}' and agent_id = $2)`

/** What it has noted about the user for all agents stays theirs. */
export function backgroundHoldings({ memories, routines }: Holders): Holdings {
  return {
    async removeIn(query, { owner, agentId }) {
      await memories.removeScopeIn(query, owner, agentScope(agentId))
      await query(`delete from proactive_messages where owner = $1 and (agent_id = $2 or task_id in ${ITS_TASKS})`, [
        owner,
        agentId,
      ])
      await query(
        `delete from records where owner = $1 and (
           (kind = any($3::text[]) and agent_id = $2)
           or (kind = any($4::text[]) and data->>'taskId' in ${ITS_TASKS})
           or (kind = 'monitor-pages' and id in ${ITS_MONITORS})
           or (kind = '${IDEAS}' and data->>'status' = 'new' and data->'input'->>'goalId' in ${ITS_GOALS}))`,
        [owner, agentId, KINDS_OF_AGENT, KINDS_OF_TASK],
      )
      // Last: a webhook's key that has left the keychain doesn't come back with a rollback.
      await routines.removeAgentIn(query, owner, agentId)
    },
  }
}
