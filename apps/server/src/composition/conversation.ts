import { Classmates } from '#chat/agents/classmates/index.ts'
import { type CreateConversationAgent, conversationAgents } from '#chat/engine/conversation/index.ts'
import { complete } from '#chat/engine/model-loop/index.ts'
import { FoldingHistory } from '#chat/history/compress.ts'
import { conversationSearch } from '#chat/threads/search.ts'
import { conversationTools } from '#chat/threads/search-tools.ts'
import { todoTools } from '#chat/threads/todo-tool.ts'
import { ChatApprovals } from '#chat/turns/approvals.ts'
import { ChatResume } from '#chat/turns/resume.ts'
import { approvalResume, turnContinuation } from '#chat/turns/server-turns.ts'
import { createZovAdapter } from '#chat/zov/adapters.ts'
import { ZovService } from '#chat/zov/service.ts'
import type { Chat } from './chat.ts'
import type { Core } from './core.ts'

/** Who answers in a thread, with the tools of every wing, and the turns that no message of the user starts. */
export interface Conversation {
  createConversationAgent: CreateConversationAgent
  classmates: Classmates
  chatApprovals: ChatApprovals
  chatResume: ChatResume
}

export async function buildConversation(built: Core & Chat): Promise<Conversation> {
  const { config, store, files, events, usage, agents, actions, models, threads, runner } = built

  const search = conversationSearch(store)
  const createConversationAgent = conversationAgents({
    config,
    store,
    events,
    models,
    actions,
    files,
    agents,
    usage,
    history: new FoldingHistory({ threads, models, complete, usage }),
    choices: choicePanels({ config, store }),
    classmates: (): Classmates => classmates,
    families: {
      conversations: { tools: (turn) => conversationTools({ ...turn, search }) },
      todos: { tools: (turn) => todoTools({ ...turn, todos: threads, events }) },
    },
  })

  const classmates = await Classmates.create({
    store,
    threads,
    runner,
    agents,
    actions,
    events,
    makeAgent: createConversationAgent,
  })
  const turns = { agents, createConversationAgent, threads, runner, bus: events }
  const chatApprovals = new ChatApprovals({ store, threads, runner, agents, resume: approvalResume(turns) })
  const chatResume = new ChatResume({ store, threads, runner, continueTurn: turnContinuation(turns) })

  return { createConversationAgent, classmates, chatApprovals, chatResume }
}

function choicePanels({ config, store }: Pick<Core, 'config' | 'store'>): ZovService | undefined {
  const { zovMode: mode } = config
  const adapter = createZovAdapter(config)
  return adapter && mode !== 'off' ? new ZovService({ store, adapter, mode }) : undefined
}
