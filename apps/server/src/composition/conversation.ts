/*
 * Puts together the agent that answers in a thread, its families of tools, and the services that
 * start turns without a message of the user. The families are gathered first, the agent factory is
 * made from them, and that factory then goes to the classmates and to the approval, resume and
 * wake-up turns. The factory and the classmates need each other, so the factory gets a function
 * that yields the classmates once they exist. Most families are closures over the built services
 * that receive the turn, so what depends on its owner or agent is looked up at that time.
 */
import { memorySection } from '#background/memory/section.ts'
import { memoryTools } from '#background/memory/tools.ts'
import { routinesSection, routineTools } from '#background/routines/tools.ts'
import { Classmates } from '#chat/agents/classmates/index.ts'
import { type CreateConversationAgent, conversationAgents } from '#chat/engine/conversation/index.ts'
import type { ToolFamilies } from '#chat/engine/conversation/tools/families.ts'
import { conversationSearch } from '#chat/threads/search.ts'
import { conversationTools } from '#chat/threads/search-tools.ts'
import { todoTools } from '#chat/threads/todo-tool.ts'
import { ChatApprovals } from '#chat/triggers/approvals.ts'
import { ChatResume } from '#chat/triggers/resume.ts'
import { approvalResume, type ResultWakeUp, resultWakeUp, turnContinuation } from '#chat/triggers/server-turns.ts'
import { createZovAdapter } from '#chat/zov/adapters.ts'
import { ZovService } from '#chat/zov/service.ts'
import { computerInstructions, computerTools } from '#computer/service/tools/index.ts'
import { extensionTools } from '#connections/extensions/tools.ts'
import { connectionTools } from '#connections/mcp/tools/connection-tools.ts'
import { mcpInstructions, mcpTools } from '#connections/mcp/tools/mcp-tools.ts'
import { skillsSection, skillTools } from '#connections/skills/tools.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Background } from './background.ts'
import type { Chat } from './chat.ts'
import type { Computer } from './computer.ts'
import type { Connected } from './connections.ts'
import type { Core } from './core.ts'
import { backgroundWork, canSearch, hasOwnBrowser } from './tasks.ts'

/** Who answers in a thread, with the tools of every wing, and the turns that no message of the user starts. */
export interface Conversation {
  /** Tasks take theirs from here too. */
  families: ToolFamilies
  createConversationAgent: CreateConversationAgent
  classmates: Classmates
  chatApprovals: ChatApprovals
  chatResume: ChatResume
  wakeWithResults: ResultWakeUp
}

type Built = Core & Chat & Computer & Connected & Background

export async function buildConversation(built: Built): Promise<Conversation> {
  const { config, store, files, events, usage, agents, actions, models, threads, runner } = built
  const { notifier, proactive } = built

  const families = toolFamilies(built)
  const createConversationAgent = conversationAgents({
    config,
    store,
    events,
    models,
    actions,
    files,
    agents,
    usage,
    history: built.history,
    memoryExtractor: built.memoryExtractor,
    choices: choicePanels({ config, store }),
    // `classmates` is declared below and is itself made from this factory. Passing the value here
    // would read a `const` before it is set and throw. For the same reason nothing may call this
    // function until `Classmates.create` has resolved.
    classmates: (): Classmates => classmates,
    search: built.search,
    browser: built.browser,
    workspace: built.workspace,
    background: backgroundWork(built),
    notify: (owner, notice) => built.notifications.notify(owner, notice),
    families,
  })

  // Awaited, which is why the whole build is async: the function above has something to return
  // only from here on.
  const classmates = await Classmates.create({
    store,
    threads,
    runner,
    agents,
    actions,
    events,
    proactive,
    connectionCards: built.connections.cards,
    makeAgent: createConversationAgent,
  })
  // One bundle for approvals, resumed turns and results, so that all three start their turns with
  // the same runner, threads and agent factory.
  const turns = { store, agents, createConversationAgent, threads, runner, bus: events, notifier, proactive }
  const chatApprovals = new ChatApprovals({ store, threads, runner, agents, resume: approvalResume(turns) })
  const chatResume = new ChatResume({ store, threads, runner, continueTurn: turnContinuation(turns) })

  return {
    families,
    createConversationAgent,
    classmates,
    chatApprovals,
    chatResume,
    wakeWithResults: resultWakeUp(turns),
  }
}

function toolFamilies(built: Built): ToolFamilies {
  const { config, store, events, agents, threads, memories, routines, routineRuns } = built
  const search = conversationSearch(store)
  // Appended to the notices on search and on the browser below. It is filled from `browserInstead`
  // only when agents have a browser on their remote desktop.
  const instead = hasOwnBrowser(built) ? zhCN.mcp.browserInstead : ''
  return {
    computer: {
      tools: (turn) => computerTools(built, turn),
      prompt: () => computerInstructions(built.computer.provider),
    },
    desktop: built.desktop,
    mcp: {
      tools: (turn) => mcpTools(built.connections.hub, turn),
      prompt: () => mcpInstructions(built.connections.hub),
    },
    skills: {
      tools: (turn) => skillTools(built.skills, turn),
      prompt: ({ owner }) => skillsSection(built.skills, owner),
    },
    extensions: { tools: (turn) => extensionTools(built.extensions, turn) },
    connections: {
      tools: (turn) =>
        connectionTools(built.connections, {
          ...turn,
          // Each part spreads a list of one notice or none, so what is available leaves no gap.
          // Without Google Workspace, but with search and a browser, the result is
          // `[workspaceOff]`. Search depends on the owner and the browser on the agent, so both
          // are asked when the function is called.
          switchedOff: async () => [
            ...(config.googleWorkspace ? [] : [zhCN.mcp.workspaceOff]),
            ...((await canSearch(built, turn.owner)) ? [] : [zhCN.mcp.searchOff + instead]),
            ...((await built.desktop.hasBrowser(turn.agentId)) ? [] : [zhCN.mcp.browserOff + instead]),
          ],
          // An extension is matched by the connection that it brought. A service that belongs to
          // none of the owner's extensions gives `undefined`.
          sourceOf: async (serviceId) =>
            (await built.extensions.list(turn.owner)).find(({ connectionId }) => connectionId === serviceId)?.source,
        }),
      redact: (owner, text) => built.credentials.sanitize(owner, text),
    },
    memory: {
      // `lessonsOnly` is true for a turn with a `taskId`, so for work on a task, and false for one
      // in the chat.
      tools: (turn) =>
        memoryTools({ ...turn, memories, agentName: turn.profile.name, lessonsOnly: turn.taskId !== undefined }),
      prompt: ({ owner, agentId, userText }) => memorySection(memories, owner, agentId, userText),
    },
    routines: {
      // `...turn` is spread first, so that the services named after it win over a field of the
      // same name in the turn.
      tools: (turn) =>
        routineTools({
          ...turn,
          routines,
          routineRuns,
          agents,
          publicUrl: config.publicUrl,
          hasMail: config.googleWorkspace,
        }),
      prompt: ({ owner, agentId }) => routinesSection(routines, owner, agentId),
    },
    conversations: { tools: (turn) => conversationTools({ ...turn, search }) },
    todos: { tools: (turn) => todoTools({ ...turn, todos: threads, events }) },
  }
}

/**
 * Two things are needed: an adapter from the config and a mode other than `off`. If either is
 * missing, the agent factory gets `undefined` for its `choices`.
 */
function choicePanels({ config, store }: Pick<Core, 'config' | 'store'>): ZovService | undefined {
  const { zovMode: mode } = config
  const adapter = createZovAdapter(config)
  return adapter && mode !== 'off' ? new ZovService({ store, adapter, mode }) : undefined
}
