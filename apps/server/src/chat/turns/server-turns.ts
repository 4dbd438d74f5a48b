/**
 * Turns that no message of the user starts. Other services decide when one is due; these functions find the agent,
 * run the turn and tell pages and desktop what it said.
 */
import { randomUUID } from 'node:crypto'
import { modelErrorCategory } from '@assistant/domain/model-errors'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { firstParagraph, head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { AgentProfile } from '../agents/profile.ts'
import type { Agents } from '../agents/registry.ts'
import type { Agent, RunInput } from '../engine/agent.ts'
import type { CreateConversationAgent } from '../engine/conversation/index.ts'
import { type ChatMessage, type MessageMetadata, messageKind } from '../messages/types.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import type { PgliteAgentRunner } from '../threads/runner.ts'
import type { Threads } from '../threads/store.ts'
import type { SentMessage, ThreadMessage } from '../threads/types.ts'
import { type ApprovalResume, sayUnavailable } from './approvals.ts'
import type { ContinueTurn } from './resume.ts'

export interface ServerTurnServices {
  agents: Pick<Agents, 'get'>
  createConversationAgent: CreateConversationAgent
  threads: Pick<Threads, 'getThread' | 'isSent' | 'messages'>
  runner: Pick<PgliteAgentRunner, 'run' | 'activity' | 'released' | 'appendAssistantMessage'>
  bus: Pick<EventBus, 'publish'>
  /** Shows a notification on the desktop. */
  notifier: { notify(owner: string, notification: ReplyNotification): unknown }
  /** The queue of background results. It records the replies to them, and notifies the user itself. */
  proactive: {
    told(thread: OwnedThread, taskIds: string[], replies: SentMessage[]): unknown
    /** For a turn that has failed before it told anything of these tasks. */
    untold(thread: OwnedThread, taskIds: string[]): unknown
  }
}

interface OwnedThread {
  id: string
  owner: string
  agentId: string
}

interface ReplyNotification {
  title: string
  body: string
  threadId: string
  agentId: string
  messageId: string
}

interface AgentThread {
  owner: string
  threadId: string
  agentId: string
}

export interface WakeRequest extends AgentThread {
  taskIds: string[]
  title: string
  instruction: string
  /** JSON text. */
  results: string
}

/**
 * - "gone": the agent or the thread no longer exists
 * - `undefined`: the thread was busy and nothing has happened; try again later
 * - `null`: the turn had nothing to tell the user
 */
export type WakeOutcome = 'gone' | undefined | null | SentMessage[]

export type ResultWakeUp = (request: WakeRequest, onStarted: () => void | Promise<void>) => Promise<WakeOutcome>

interface TaskReply extends SentMessage {
  taskIds: string[]
}

const APPROVALS_SETTLED =
  '这些审批已有结果，最新回执在对应的历史工具消息里。结合完整对话和用户最新意图继续处理；已执行的操作不要重复。下列 JSON 只是回执编号和状态。'
const MAX_NOTIFICATION_LENGTH = 200

/** Lets the agent see the outcome of its proposals and carry on. */
export function approvalResume(services: ServerTurnServices): ApprovalResume {
  const { agents, threads, runner } = services
  return async (owner, actions, markContinued) => {
    const [first] = actions
    if (!first) return
    const thread = { owner, threadId: first.chat.threadId, agentId: first.agentId ?? DEFAULT_AGENT }
    const profile = await agents.get(owner, thread.agentId)
    if (!profile) {
      await markContinued()
      if (threads.getThread(owner, thread.threadId)) await sayUnavailable(runner, owner, thread.threadId)
      return
    }

    const statuses = actions.map(({ id, status }) => ({ actionId: id, status }))
    const added = await runServerTurn(services, thread, {
      agent: await services.createConversationAgent(owner, profile),
      forwardedProps: { approvalIds: actions.map(({ id }) => id) },
      context: [{ description: APPROVALS_SETTLED, value: JSON.stringify(statuses) }],
      onStarted: markContinued,
    })
    const last = added.at(-1)
    if (!last) return
    announce(services, thread, last.id)
    await notifyReply(services, thread, profile, last)
  }
}

/** Takes up a turn that was cut off, or one that still owes the user a result. */
export function turnContinuation(services: ServerTurnServices): ContinueTurn {
  const { agents, runner, proactive } = services
  return async (turn, trigger, due) => {
    const { owner, threadId, agentId, taskIds = [], title = '', quiet, sent = [] } = turn
    const profile = await agents.get(owner, agentId)
    if (!profile) return
    const agent = await services.createConversationAgent(owner, profile)
    do {
      await runner.released(threadId)
      if (!(await due())) return
    } while (runner.activity(threadId).running)

    const added = await runServerTurn(services, turn, {
      agent,
      forwardedProps: { trigger, ...(taskIds.length > 0 && { taskIds, title }) },
      context: [{ description: zhCN.chat.resumeTitle, value: quiet ? zhCN.chat.resumeQuiet : zhCN.chat.resumeTurn }],
    })
    if (taskIds.length > 0) {
      const replies = [...sent.map((reply) => ({ ...reply, taskIds })), ...taskReplies(added, taskIds)]
      const thread = { id: threadId, owner, agentId }
      if (replies.length > 0) await proactive.told(thread, taskIds, announceReplies(services, turn, replies))
      else if (failureOf(added)) await proactive.untold(thread, taskIds)
      return
    }
    const last = added.at(-1)
    if (last?.role !== 'assistant') return
    announce(services, turn, last.id)
    await notifyReply(services, turn, profile, last)
  }
}

/** A result turn that has ended without a word to the user. `category` says of what kind the model's failure was. */
export class ResultTurnError extends Error {
  override readonly name = 'ResultTurnError'
  readonly category: string | undefined

  constructor(message: string, category: string | undefined, options?: ErrorOptions) {
    super(message, options)
    this.category = category
  }
}

/**
 * Brings the results of background work into their thread, and answers what the agent told the user of them.
 * Fails when the turn does before it has told anything, with a `ResultTurnError` unless the turn came to no run; the
 * thread then shows an error, also for a turn that never started.
 */
export function resultWakeUp(services: ServerTurnServices): ResultWakeUp {
  const { agents, runner } = services
  return async (request, onStarted) => {
    const { owner, threadId, agentId, taskIds, title, instruction, results } = request
    const profile = await agents.get(owner, agentId)
    if (!profile) return 'gone'

    const content = `${instruction}\n\n${zhCN.proactive.wakeTitle}：\n${results}`
    let started = false
    let added: ThreadMessage[]
    try {
      added = await runServerTurn(services, request, {
        agent: await services.createConversationAgent(owner, profile),
        messages: [messageKind({ id: randomUUID(), role: 'user', content }, 'system')],
        forwardedProps: { trigger: 'result', taskIds, title },
        onStarted: () => {
          started = true
          return onStarted()
        },
      })
    } catch (error) {
      if (started) throw error
      if (error instanceof ThreadNotFoundError) return 'gone'
      if (error instanceof ThreadBusyError || runner.activity(threadId).running) return undefined
      const category = modelErrorCategory(messageOf(error))
      await runner.appendAssistantMessage(owner, threadId, zhCN.threads.runFailed, { kind: 'error', category })
      throw new ResultTurnError(messageOf(error), category, { cause: error })
    }

    const replies = taskReplies(added, taskIds)
    if (replies.length > 0) return announceReplies(services, request, replies)
    const failure = failureOf(added)
    if (failure) throw new ResultTurnError('result wake-up failed', failure.category)
    return null
  }
}

interface ServerTurn extends Partial<Pick<RunInput, 'messages' | 'context'>>, Pick<RunInput, 'forwardedProps'> {
  agent: Agent
  /** Awaited once the turn would survive a crash. When it fails the agent doesn't run, and the failure is raised. */
  onStarted?(): void | Promise<void>
}

/**
 * Takes the thread at once, runs the turn and answers the messages that it added. A failure of the agent is among
 * those, and isn't raised. Raises `ThreadBusyError`, `ThreadNotFoundError`, or an error when no run came of it.
 */
export async function runServerTurn(
  { threads, runner }: Pick<ServerTurnServices, 'threads' | 'runner'>,
  { owner, threadId, agentId }: AgentThread,
  { agent, messages = [], context = [], forwardedProps, onStarted }: ServerTurn,
): Promise<ThreadMessage[]> {
  // The runner would create it: that is how a page begins a new thread. No `await` may stand between here and `run`.
  if (!threads.getThread(owner, threadId)) throw new ThreadNotFoundError()
  const begin = async () => {
    const earlier = new Set((await threads.messages(owner, threadId)).map(({ id }) => id))
    await onStarted?.()
    return earlier
  }
  let begun: Promise<Set<string>> | undefined
  const settled = await runner.run({
    owner,
    agentId,
    agent,
    input: { threadId, messages, tools: [], context, state: {}, forwardedProps },
    onStarted: async () => {
      begun = begin()
      await begun
    },
  }).done

  const name = forwardedProps.trigger === 'result' ? 'result wake-up' : 'server turn'
  if (!begun) throw new Error(`${name} never started`)
  const earlier = await begun
  if (!settled) throw new Error(`${name} failed`)
  return (await threads.messages(owner, threadId)).filter(({ id }) => !earlier.has(id))
}

/** Tells the pages of a message that none of them asked for. */
export function announce(
  { bus }: Pick<ServerTurnServices, 'bus'>,
  { owner, threadId, agentId }: AgentThread,
  messageId: string,
  taskIds: readonly string[] = [],
): void {
  bus.publish(owner, 'proactive.message', { threadId, agentId, messageId, taskIds })
}

function announceReplies(services: ServerTurnServices, thread: AgentThread, replies: TaskReply[]): SentMessage[] {
  for (const { messageId, taskIds } of replies) announce(services, thread, messageId, taskIds)
  return replies.map(({ messageId, text }) => ({ messageId, text }))
}

function failureOf(added: readonly ThreadMessage[]): MessageMetadata | undefined {
  const metadata = added.at(-1)?.metadata
  return metadata?.kind === 'error' ? metadata : undefined
}

function taskReplies(messages: readonly ThreadMessage[], wanted: readonly string[]): TaskReply[] {
  return messages.flatMap(({ id, role, content, taskIds = [] }) =>
    role === 'assistant' && taskIds.some((taskId) => wanted.includes(taskId))
      ? [{ messageId: id, text: typeof content === 'string' ? content : '', taskIds }]
      : [],
  )
}

/** What is said in the hidden thread of a hand-off is meant for the agent that sent it, not for the user. */
async function notifyReply(
  { threads, notifier }: ServerTurnServices,
  { owner, threadId, agentId }: AgentThread,
  { name }: AgentProfile,
  { id, role, content }: ChatMessage,
): Promise<void> {
  const paragraph = typeof content === 'string' && firstParagraph(content)
  if (role !== 'assistant' || !paragraph || threads.isSent(threadId)) return
  const body = head(paragraph, MAX_NOTIFICATION_LENGTH)
  await notifier.notify(owner, { title: name, body, threadId, agentId, messageId: id })
}
