/** The tools that other parts of the system make themselves. A turn or a task only asks for them, and gives each its place. */
import type { EventBus } from '#core/events/bus.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ForwardedProps } from '../../agent.ts'
import type { ToolDefinition } from '../../tool.ts'
import type { ToolContext } from '../../tool-context.ts'
import type { ToolTurn, Turn } from '../turn.ts'

interface ToolFamily<Given = FamilyContext> {
  tools(turn: Given): ToolDefinition[] | Promise<ToolDefinition[]>
  /** What the model has to know to use them. */
  prompt(turn: Request): string | Promise<string>
}

/** What is being answered. For a task the words are its prompt, and the message's id is "task:<its id>". */
interface Request
  extends Pick<ToolContext, 'owner' | 'agentId' | 'threadId' | 'taskId' | 'signal'>,
    Pick<Turn, 'profile' | 'userMessageId' | 'userText'> {}

/** What a chat turn and a task's run both give to the families that they share. */
export interface FamilyContext extends ToolContext, Request {
  /** Says that a connection card waits for the user, which ends the turn or run. Await it: a task may refuse the card. */
  onWaiting(card: { id: string }, installationId?: string): void | Promise<void>
}

type WithoutPrompt<Given = FamilyContext> = Pick<ToolFamily<Given>, 'tools'>

/** Unless it says otherwise, a family that fails, fails the turn. */
export interface ToolFamilies {
  computer: ToolFamily
  /** Its prompt depends on the user's words, so it joins the turn's context. The turn can go without that prompt. */
  memory: ToolFamily<MemoryTurn>
  /** Its prompt, which the turn can go without too, tells what may have to change with what is being said. */
  routines: ToolFamily
  skills: ToolFamily
  /** Searching and reading earlier conversations. */
  conversations: WithoutPrompt
  todos: WithoutPrompt<ToolTurn>
  /** The turn can go without its tools, and without its prompt. */
  mcp: ToolFamily
  extensions: WithoutPrompt
  connections: WithoutPrompt & {
    /** Replaces the owner's saved credentials by their references. */
    redact(owner: string, text: string): string | Promise<string>
  }
  /** When its tools can't be listed, the model is told why. */
  desktop: Desktop
}

interface MemoryTurn extends FamilyContext {
  onSaved(memory: { id: string }): void
  onForgotten(id: string): void
}

export interface Desktop {
  /** With the id of an approval, the lease takes over the run that asked for it. */
  lease(
    agentId: string,
    view: string,
    target: { threadId: string; agentId: string },
    approvalIds: string[],
  ): DesktopLease
}

export interface DesktopLease extends WithoutPrompt<ToolTurn> {
  release(reason: 'complete' | 'cancelled'): Promise<void>
}

// Both are async so that a family that throws at once leaves none of the others' failures unhandled.

export async function toolsOf<Given>(family: WithoutPrompt<Given>, turn: Given): Promise<ToolDefinition[]> {
  return family.tools(turn)
}

export async function pieceOf(family: Pick<ToolFamily, 'prompt'>, turn: Request): Promise<string> {
  return family.prompt(turn)
}

/** Tells the owner's pages of each memory that the turn saves or forgets. */
export function announcingMemories(events: Pick<EventBus, 'publish'>, turn: ToolTurn): MemoryTurn {
  const { owner, threadId, agentId, userMessageId: messageId, forgotten } = turn
  return {
    ...turn,
    onSaved: ({ id }) => events.publish(owner, 'memory.updated', { threadId, agentId, messageId, ids: [id] }),
    onForgotten(id) {
      forgotten.add(id)
      events.publish(owner, 'memory.updated', { agentId, ids: [id] })
    },
  }
}

/** Leases the desktop until the turn ends, and lists its tools. */
export async function leaseDesktop(
  desktop: Desktop,
  turn: ToolTurn,
  { approvalIds = [] }: ForwardedProps,
): Promise<{ tools: ToolDefinition[]; problem?: string }> {
  const { agentId, threadId, runId, signal } = turn
  signal.throwIfAborted()
  const lease = desktop.lease(agentId, `chat:${runId}`, { threadId, agentId }, approvalIds)
  signal.addEventListener('abort', () => {
    lease
      .release(signal.reason === 'complete' ? 'complete' : 'cancelled')
      .catch((error: unknown) => backgroundFailure('browser run cleanup', error, true))
  })
  try {
    return { tools: await lease.tools(turn) }
  } catch (error) {
    return { tools: [], problem: zhCN.chat.desktopUnavailable(messageOf(error)) }
  }
}
