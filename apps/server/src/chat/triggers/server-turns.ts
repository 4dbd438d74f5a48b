/**
 * Turns that no message of the user starts. Other services decide when one is due; these functions find the agent,
 * run the turn and tell pages and desktop what it said.
 */
import { randomUUID } from 'node:crypto'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { firstParagraph, head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ActionRecord } from '../actions/types.ts'
import type { AgentProfile } from '../agents/profile.ts'
import type { Agents } from '../agents/registry.ts'
import type { Agent, RunInput } from '../engine/agent.ts'
import type { CreateConversationAgent } from '../engine/conversation/index.ts'
import { type ChatMessage, messageKind } from '../messages/types.ts'
import { ThreadBusyError, ThreadNotFoundError } from '../threads/errors.ts'
import type { Threads } from '../threads/store.ts'
import type { ResumableTurn, SentMessage, SettledTurn, ThreadMessage } from '../threads/types.ts'
import { type ApprovalServices, actionsNamed, giveUpContinuation } from '../turns/continued-approvals.ts'
import type { PgliteAgentRunner, RunRequest } from '../turns/runner.ts'
import { type ApprovalResume, sayUnavailable } from './approvals.ts'
import type { ContinueTurn } from './resume.ts'

export interface ServerTurnServices extends ApprovalServices {
  agents: Pick<Agents, 'get'>
  createConversationAgent: CreateConversationAgent
  threads: Pick<Threads, 'getThread' | 'isSent' | 'messages'>
  runner: Pick<PgliteAgentRunner, 'run' | 'activity' | 'released' | 'appendAssistantMessage'>
  /** Shows a notification on the desktop. */
  notifier: { notify(owner: string, notification: ReplyNotification): unknown }
  /** The queue of background results. It hears how a result turn has ended that was resumed, and notifies the user. */
  proactive: { resumed(thread: OwnedThread, taskIds: string[], outcome: WakeOutcome): unknown }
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
 * How a result turn ended. All but "told" have told the user nothing.
 * - "failed": the thread shows no error, as nobody has asked
 * - "silent": the agent saw nothing to tell
 * - "stopped": by the user, or because one of the tasks was called off
 * - "lost": it had begun, but came to no run
 * - "busy": the thread was taken and nothing has happened; try again later
 * - "gone": the agent or the thread no longer exists
 */
export type WakeOutcome =
  { kind: 'told'; messages: SentMessage[] } | { kind: 'failed' | 'silent' | 'stopped' | 'lost' | 'busy' | 'gone' }

export type ResultWakeUp = (request: WakeRequest, onStarted: () => void | Promise<void>) => Promise<WakeOutcome>

interface TaskReply extends SentMessage {
  taskIds: string[]
}

const APPROVALS_SETTLED =
  '这些审批已有结果，最新回执在对应的历史工具消息里。结合完整对话和用户最新意图继续处理；已执行的操作不要重复。下列 JSON 只是回执编号和状态。'
const MAX_NOTIFICATION_LENGTH = 200
const FAILED_WAKE = 'result wake-up'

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

    const { added } = await runServerTurn(services, thread, {
      agent: await services.createConversationAgent(owner, profile),
      forwardedProps: { approvalIds: actions.map(({ id }) => id) },
      context: receipts(actions),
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
  const { agents, runner } = services
  return async (turn, trigger, due) => {
    const { owner, threadId, agentId, taskIds = [], title = '', quiet, approvalIds } = turn
    const profile = await agents.get(owner, agentId)
    if (!profile) return
    const agent = await services.createConversationAgent(owner, profile)
    const approvals = await actionsNamed(services.store, owner, [], approvalIds)
    do {
      await runner.released(threadId)
      if (!(await due())) return letGo(services, turn)
    } while (runner.activity(threadId).running)

    const interrupted = quiet ? zhCN.chat.resumeQuiet : zhCN.chat.resumeTurn
    const instruction = trigger === 'owed' ? zhCN.chat.owedTurn : interrupted
    const ended = runServerTurn(services, turn, {
      agent,
      approvalIds,
      forwardedProps: { trigger, ...(taskIds.length > 0 && { taskIds, title }) },
      context: [{ description: zhCN.chat.resumeTitle, value: instruction }, ...receipts(approvals)],
    })
    if (taskIds.length > 0) return followResultTurn(services, turn, ended)
    const last = (await ended).added.at(-1)
    if (last?.role !== 'assistant') return
    announce(services, turn, last.id)
    await notifyReply(services, turn, profile, last)
  }
}

/** The turn isn't due any more: the user has spoken first, say. Results that it was to tell are still to be told. */
async function letGo(services: ServerTurnServices, turn: ResumableTurn): Promise<void> {
  await giveUpContinuation(services, turn.owner, turn)
  const messages = announceReplies(services, turn, sentBefore(turn))
  if (turn.taskIds?.length) {
    await reportOutcome(services, turn, messages.length > 0 ? { kind: 'told', messages } : { kind: 'busy' })
  }
}

async function followResultTurn(services: ServerTurnServices, turn: ResumableTurn, ended: Promise<EndedTurn>) {
  const result = await ended.catch((error): EndedTurn => {
    // The server is stopping, or the agent being deleted.
    if (error instanceof ThreadBusyError || error instanceof ThreadNotFoundError) throw error
    backgroundFailure(FAILED_WAKE, error)
    return { outcome: 'error', added: [] }
  })
  await reportOutcome(services, turn, resultOutcome(services, turn, turn.taskIds ?? [], result, sentBefore(turn)))
}

/** What the turn had told of its tasks when it was cut off. */
function sentBefore({ sent = [], taskIds = [] }: ResumableTurn): TaskReply[] {
  return sent.map((reply) => ({ ...reply, taskIds }))
}

async function reportOutcome({ proactive }: ServerTurnServices, turn: ResumableTurn, outcome: WakeOutcome) {
  const { threadId: id, owner, agentId, taskIds = [] } = turn
  await proactive.resumed({ id, owner, agentId }, taskIds, outcome)
}

/** Brings the results of background work into their thread, where the agent tells the user what it sees fit. */
export function resultWakeUp(services: ServerTurnServices): ResultWakeUp {
  const { agents, runner } = services
  return async (request, onStarted) => {
    const { owner, threadId, agentId, taskIds, title, instruction, results } = request
    const profile = await agents.get(owner, agentId)
    if (!profile) return { kind: 'gone' }

    const content = `${instruction}\n\n${zhCN.proactive.wakeTitle}：\n${results}`
    let started = false
    let turn: EndedTurn
    try {
      turn = await runServerTurn(services, request, {
        agent: await services.createConversationAgent(owner, profile),
        messages: [messageKind({ id: randomUUID(), role: 'user', content }, 'system')],
        forwardedProps: { trigger: 'result', taskIds, title },
        onStarted: () => {
          started = true
          return onStarted()
        },
      })
    } catch (error) {
      if (error instanceof ThreadNotFoundError) return { kind: 'gone' }
      if (!started && (error instanceof ThreadBusyError || runner.activity(threadId).running)) return { kind: 'busy' }
      backgroundFailure(FAILED_WAKE, error)
      return { kind: started ? 'lost' : 'failed' }
    }
    return resultOutcome(services, request, taskIds, turn)
  }
}

/** What has become of approvals that a turn goes on with. In the thread, the agent's last words still ask for them. */
function receipts(actions: readonly ActionRecord[]): RunInput['context'] {
  const statuses = actions.map(({ id, status }) => ({ actionId: id, status }))
  return actions.length > 0 ? [{ description: APPROVALS_SETTLED, value: JSON.stringify(statuses) }] : []
}

/** Announces what the turn has told of these tasks, after what an `earlier` one had that it goes on with. */
function resultOutcome(
  services: ServerTurnServices,
  thread: AgentThread,
  taskIds: readonly string[],
  { outcome, added }: EndedTurn,
  earlier: readonly TaskReply[] = [],
): WakeOutcome {
  const replies = [...earlier, ...taskReplies(added, taskIds)]
  if (replies.length > 0) return { kind: 'told', messages: announceReplies(services, thread, replies) }
  if (outcome === 'error') return { kind: 'failed' }
  return { kind: outcome === 'stopped' ? 'stopped' : 'silent' }
}

interface ServerTurn
  extends Partial<Pick<RunInput, 'messages' | 'context'>>,
    Pick<RunInput, 'forwardedProps'>,
    Pick<RunRequest, 'approvalIds'> {
  agent: Agent
  /** Awaited once the turn would survive a crash. When it fails the agent doesn't run, and the failure is raised. */
  onStarted?(): void | Promise<void>
}

interface EndedTurn extends Pick<SettledTurn, 'outcome'> {
  /** The messages that the turn added. */
  added: ThreadMessage[]
}

/**
 * Takes the thread at once, runs the turn and answers how it ended. A failure of the agent is an outcome, and isn't
 * raised. Raises `ThreadBusyError`, `ThreadNotFoundError`, or an error when no run came of it.
 */
export async function runServerTurn(
  { threads, runner }: Pick<ServerTurnServices, 'threads' | 'runner'>,
  { owner, threadId, agentId }: AgentThread,
  { agent, messages = [], context = [], forwardedProps, approvalIds, onStarted }: ServerTurn,
): Promise<EndedTurn> {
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
    approvalIds,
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
  const added = (await threads.messages(owner, threadId)).filter(({ id }) => !earlier.has(id))
  return { outcome: settled.outcome, added }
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
