/** What outlasts the turn: tasks, goals, watched pages, saved artifacts, and the view of them all. */
import {
  type CreateTask,
  createTaskSchema,
  type GoalInput,
  goalInputSchema,
  type MonitorInput,
  monitorInputSchema,
} from '@assistant/domain/tasks'
import { z } from 'zod'
import { sha256Hex } from '#core/util/hash.ts'
import { withLocalTimes } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { defineTool, type ToolDefinition } from '../../tool.ts'
import { requestKey, type Turn } from '../turn.ts'
import type { AgentDirectory } from './agents.ts'

/** What is created answers with its record. The same `key` or `id` always means the same record. */
export interface BackgroundWork {
  /** Also answers with the titles of what that thread has handed over before and is still waiting for. */
  createTask(
    owner: string,
    task: CreateTask,
    origin: { key: string; agentId: string; originThreadId: string },
  ): Promise<{ id: string; status: string; goalId?: string; stillOpen?: string[] }>
  /** Without milestones, the goal is given some in the background. */
  createGoal(
    owner: string,
    goal: GoalInput,
    origin: { id: string; agentId: string },
  ): Promise<{ milestones: readonly unknown[] }>
  createMonitor(owner: string, monitor: MonitorInput, origin: { key: string; agentId: string }): Promise<unknown>
  /** Also answers with what it has replaced. */
  artifact(
    owner: string,
    artifact: Artifact,
    origin: { key: string; agentId: string; threadId: string },
  ): Promise<unknown>
  /** Fails for an agent that the owner doesn't have. */
  agentFor(owner: string, agentId: string): Promise<string>
  /** An agent's tasks, goals and monitors, with the latest results. */
  status(owner: string, agentId: string): Promise<object>
  /** What an agent is busy with and waiting for. */
  activity(owner: string, agentId: string): Promise<object>
}

export type Artifact = z.output<typeof artifactParameters>

export const artifactParameters = z.object({
  kind: z.enum(['plan', 'comparison', 'report']),
  title: z.string().max(160),
  summary: z.string().max(4000),
  data: z.record(z.string(), z.unknown()),
})

const taskWithoutDocuments = createTaskSchema.extend({
  kind: createTaskSchema.shape.kind.unwrap().exclude(['document']).default('agent'),
})

const statusParameters = z.object({
  agentId: z.string().optional(),
  all: z.boolean().optional(),
})

/** A correction is often handed over as a second task, and both would come back with a result. */
const BESIDE_OTHERS =
  'stillOpen 里的还没做完，中途改不了。这件要是更正其中哪一件，就请用户在工作卡上停掉旧的，不然两件各交一份。'
/** Without it, a classmate who has written to guests all week "has done nothing". */
const HAND_OFFS_ELSEWHERE =
  '用 send_to_agent 交出去、已经做完的活不在这里：说谁没做事之前，先用 search_conversations 搜那一位的名字。'
const WAITS_FOR_GOAL = '目标暂停着，没有开始；请用户在工作卡上点继续。'

/** A task of the kind "document" answers a mail, so it is offered only together with the mail tools. */
export function delegateTask(
  background: Pick<BackgroundWork, 'createTask'>,
  turn: Turn,
  { documents }: { documents: boolean },
): ToolDefinition {
  const { owner, agentId, threadId: originThreadId } = turn
  return defineTool({
    name: 'delegate_task',
    description: zhCN.chatTools.delegateTask,
    parameters: documents ? createTaskSchema : taskWithoutDocuments,
    async execute(task) {
      // Only a monitor brings such a task along.
      if (task.kind === 'monitor') return { error: zhCN.chatTools.watchInstead }
      const origin = { key: requestKey(turn, 'task', task), agentId, originThreadId }
      const created = await background.createTask(owner, task, origin)
      const waitsForGoal = created.goalId && created.status === 'paused'
      const notes = [
        waitsForGoal && WAITS_FOR_GOAL,
        created.stillOpen && BESIDE_OTHERS,
        turn.showsPictures && '图片没有带过去。',
      ].filter(Boolean)
      return notes.length > 0 ? { message: notes.join(''), ...created } : created
    },
  })
}

export function createGoal(background: Pick<BackgroundWork, 'createGoal'>, turn: Turn): ToolDefinition {
  const { owner, agentId } = turn
  return defineTool({
    name: 'create_goal',
    description: zhCN.chatTools.createGoal,
    parameters: goalInputSchema,
    async execute(goal) {
      const id = sha256Hex(requestKey(turn, 'goal', goal))
      const created = await background.createGoal(owner, goal, { id, agentId })
      const isDrafting = created.milestones.length === 0
      return { ...created, message: `${isDrafting ? '里程碑正在后台拟。' : ''}${zhCN.chatTools.milestones}` }
    },
  })
}

export function watchPage(background: Pick<BackgroundWork, 'createMonitor'>, turn: Turn): ToolDefinition {
  const { owner, agentId } = turn
  return defineTool({
    name: 'watch_page',
    description: zhCN.chatTools.watchPage,
    parameters: monitorInputSchema,
    execute: (monitor) =>
      background.createMonitor(owner, monitor, { key: requestKey(turn, 'watch', monitor), agentId }),
  })
}

/** Within a thread, one title is one artifact. */
export function saveArtifact(background: Pick<BackgroundWork, 'artifact'>, turn: Turn): ToolDefinition {
  const { owner, agentId, threadId, signal } = turn
  return defineTool({
    name: 'save_artifact',
    description: zhCN.tasks.tools.saveArtifact,
    parameters: artifactParameters,
    execute(artifact) {
      signal.throwIfAborted()
      return background.artifact(owner, artifact, { key: artifact.title, agentId, threadId })
    },
  })
}

export function agentStatus(
  background: Pick<BackgroundWork, 'agentFor' | 'status' | 'activity'>,
  agents: Pick<AgentDirectory, 'list'>,
  turn: Turn,
): ToolDefinition {
  const { owner } = turn
  return defineTool({
    name: 'agent_status',
    description: zhCN.chatTools.agentStatus,
    parameters: statusParameters,
    async execute({ agentId, all }) {
      if (!all) {
        const whose = await background.agentFor(owner, agentId || turn.agentId)
        const status = withLocalTimes(await background.status(owner, whose))
        return whose === turn.agentId ? status : { note: HAND_OFFS_ELSEWHERE, ...status }
      }
      const everyone = await agents.list(owner)
      const classmates = everyone.map(async ({ id, name }) => ({ id, name, ...(await background.activity(owner, id)) }))
      return withLocalTimes({ note: HAND_OFFS_ELSEWHERE, classmates: await Promise.all(classmates) })
    },
  })
}
