/** The agent and its classmates: taking a new name, and handing work on. */
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AgentProfile, agentInputSchema } from '../../../agents/profile.ts'
import { defineTool, type ToolDefinition } from '../../tool.ts'
import { requestKey, type Turn } from '../turn.ts'

export interface AgentDirectory {
  list(owner: string): Promise<AgentProfile[]>
  update(owner: string, agentId: string, patch: { name: string }): Promise<AgentProfile>
}

export interface HandOffs {
  /** Whether the thread holds work that a classmate has handed on. */
  isSent(threadId: string): boolean
  roster(owner: string, parent: Parent): Promise<string>
  dispatch(owner: string, parent: Parent, work: { agentId: string; message: string; key: string }): Promise<unknown>
  steer(owner: string, parent: Parent, addition: { runId: string; message: string }): Promise<unknown>
}

type Parent = Pick<Turn, 'threadId' | 'agentId'>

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

export function sendToAgent(classmates: Pick<HandOffs, 'steer' | 'dispatch'>, turn: Turn): ToolDefinition {
  const { owner } = turn
  const parent = { threadId: turn.threadId, agentId: turn.agentId }
  return defineTool({
    name: 'send_to_agent',
    description: zhCN.chatTools.sendToAgent,
    parameters: sendParameters,
    execute: ({ agentId, message, runId }) =>
      runId
        ? classmates.steer(owner, parent, { runId, message })
        : classmates.dispatch(owner, parent, { agentId, message, key: requestKey(turn, 'send', [agentId, message]) }),
  })
}
