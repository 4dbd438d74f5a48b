/** Keeps what a run has read within its model's window, as in a chat. */
import type { AgentProfile } from '#chat/agents/profile.ts'
import type { RunInput } from '#chat/engine/agent.ts'
import { fitHistory } from '#chat/engine/conversation/fit-history.ts'
import type { LoopOptions } from '#chat/engine/model-loop/index.ts'
import { mapTexts } from '#chat/history/browser-results.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentOf } from '../tasks/types.ts'
import type { AgentRun } from './agent-run.ts'
import type { TaskAgentServices } from './services.ts'

interface Room {
  profile: AgentProfile
  chat: ResolvedModel
  /** What each call spends on the prompt and the tools. */
  fixedTokens: number
}

/** Folding for the loop that begins with `input`, and for no other: it remembers how much of that it has folded. */
export async function foldingOf(
  { history }: Pick<TaskAgentServices, 'history'>,
  { owner, task }: Pick<AgentRun, 'owner' | 'task'>,
  { runId, messages }: RunInput,
  { profile, ...room }: Room,
): Promise<Pick<LoopOptions, 'foldTurn' | 'foldRefused'>> {
  const userMessageId = messages[0]?.id ?? runId
  const whose = { owner, threadId: task.id, taskId: task.id, runId, agentId: agentOf(task), profile, userMessageId }
  const { foldTurn, foldRefused } = await fitHistory(history, whose, messages, room)
  return {
    async foldTurn(current) {
      const fitting = await foldTurn?.(current)
      return fitting && withoutSearch(fitting)
    },
    async foldRefused(current, excess) {
      const shorter = await foldRefused?.(current, excess)
      return shorter && { ...shorter, messages: withoutSearch(shorter.messages) }
    },
  }
}

/** The record of what was folded away would have the model search the user's chats for its own steps. */
function withoutSearch(messages: ChatMessage[]): ChatMessage[] {
  const { canBeFound, isGone } = zhCN.history
  const [first, ...rest] = messages
  return first?.role === 'user' ? [mapTexts(first, (text) => text.replaceAll(canBeFound, isGone)), ...rest] : messages
}
