/** The agent and its classmates: taking a new name, and handing work on. */
import { z } from 'zod'
import type { Store } from '#core/db/store.ts'
import { TASKS } from '#core/tasks.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { CLASSMATE_RUNS } from '../../../agents/classmates/types.ts'
import { type AgentProfile, agentInputSchema } from '../../../agents/profile.ts'
import { TURNS } from '../../../threads/types.ts'
import { defineTool, type ToolDefinition } from '../../tool.ts'
import { requestKey, type ToolTurn, type Turn } from '../turn.ts'

export interface AgentDirectory {
  list(owner: string): Promise<AgentProfile[]>
  update(owner: string, agentId: string, patch: { name: string }): Promise<AgentProfile>
}

export interface HandOffs {
  /** Whether the thread holds work that a classmate has handed on. */
  isSent(threadId: string): boolean
  roster(owner: string, parent: Parent): Promise<string>
  dispatch(owner: string, parent: Parent, work: { agentId: string; message: string; key: string }): Promise<object>
  steer(owner: string, parent: Parent, addition: { runId: string; message: string; key: string }): Promise<object>
}

type Parent = Pick<Turn, 'threadId' | 'agentId'>

const WITHOUT_PICTURES = '图片没有带过去；没写清楚的，带上 runId 把你看到的补过去。'

const profileParameters = z.object({ name: agentInputSchema.shape.name })

const sendParameters = z.object({
  agentId: z.string().min(1).max(200),
  message: z.string().min(1).max(4000),
  runId: z.string().min(1).max(200).optional(),
})

export function updateProfile(agents: Pick<AgentDirectory, 'update'>, { owner, agentId }: Turn): ToolDefinition {
  return defineTool({
    name: 'update_profile',
    description: zhCN.chatTools.updateProfile,
    parameters: profileParameters,
    execute: ({ name }) => agents.update(owner, agentId, { name }),
  })
}

/** The classmates that a turn may hand work to. Work that was itself handed on goes no further. */
export function handOffsOf(classmates: HandOffs, { threadId }: Turn): HandOffs | undefined {
  return classmates.isSent(threadId) ? undefined : classmates
}

/** Within a day, and with no word of the user. */
const MAX_HANDED_ON = 20
const DAY_MS = 86_400_000

/**
 * Each result wakes the agent that has handed the work on, so two could pass it to and fro without end. What the user has
 * ordered doesn't count, nor what a routine has started.
 */
export async function mayHandOn(store: Pick<Store, 'query'>, { owner, threadId }: Turn): Promise<boolean> {
  const { rows } = await store.query<{ count: number }>(
    `select count(*)::int as count from records
     where owner = $1 and coalesce(data->>'startedAt', data->>'createdAt') > greatest($3, (
         select max(data->>'endedAt') from records
         where owner = $1 and kind = '${TURNS}' and data->>'threadId' = $2 and data->>'trigger' = 'user'))
       and (kind = '${CLASSMATE_RUNS}' and data->>'parentThreadId' = $2
         or kind = '${TASKS}' and data->>'originThreadId' = $2 and data->>'routineId' is null)`,
    [owner, threadId, new Date(Date.now() - DAY_MS).toISOString()],
  )
  return (rows[0]?.count ?? 0) < MAX_HANDED_ON
}

/** Stays on offer where it may hand on nothing, so that the model learns what to do instead. */
export function handingOn({ handsOn }: ToolTurn, tool: ToolDefinition): ToolDefinition {
  return handsOn ? tool : { ...tool, execute: async () => ({ error: zhCN.chatTools.askBeforeMore }) }
}

export function sendToAgent(classmates: Pick<HandOffs, 'steer' | 'dispatch'>, turn: Turn): ToolDefinition {
  const { owner } = turn
  const parent = { threadId: turn.threadId, agentId: turn.agentId }
  let toldOfPictures = false
  return defineTool({
    name: 'send_to_agent',
    description: zhCN.chatTools.sendToAgent,
    parameters: sendParameters,
    async execute({ agentId, message, runId }) {
      const key = requestKey(turn, 'send', [runId ?? agentId, message])
      const answer = runId
        ? await classmates.steer(owner, parent, { runId, message, key })
        : await classmates.dispatch(owner, parent, { agentId, message, key })
      const describesThem = runId && toldOfPictures
      if (!turn.showsPictures || describesThem || 'error' in answer) return answer
      toldOfPictures = true
      return { ...answer, message: WITHOUT_PICTURES }
    },
  })
}
