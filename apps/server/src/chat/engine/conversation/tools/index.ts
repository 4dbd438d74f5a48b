import { presentChoicesTool } from '../../../zov/tool.ts'
import type { ForwardedProps } from '../../agent.ts'
import type { ToolDefinition } from '../../tool.ts'
import { toolsFor } from '../../tool-registry.ts'
import type { AgentModels } from '../models.ts'
import { orElse } from '../or-else.ts'
import type { ConversationServices } from '../services.ts'
import type { ToolTurn } from '../turn.ts'
import { handingOn, handOffsOf, sendToAgent, updateProfile } from './agents.ts'
import { cancelPendingAction } from './approvals.ts'
import { agentStatus, createGoal, delegateTask, saveArtifact, watchPage } from './background.ts'
import { fallibleTool } from './fallible.ts'
import { announcingMemories, leaseDesktop, pieceOf, toolsOf } from './families.ts'
import { fillPdf, importPdf, inspectPdf } from './pdf.ts'
import { sendMessageTool } from './send-message.ts'
import { browseWeb, searchWeb } from './web.ts'
import { prepareEmail, prepareEvent, readCalendar, readMailThread, searchMail } from './workspace.ts'

export interface ToolOffer {
  /** In the order in which the model is told of them, their results bounded. */
  tools: ToolDefinition[]
  /** What the families add to the system prompt. Each may be empty. */
  prompts: Record<'computer' | 'desktopProblem' | 'mcp' | 'skills', string>
}

/** The tools of one turn: those that the settings have switched on. */
export async function chatTools(
  services: ConversationServices,
  turn: ToolTurn,
  props: ForwardedProps,
  models: Pick<AgentModels, 'search'>,
): Promise<ToolOffer> {
  const { config, actions, files, agents, events, choices, background, families } = services
  const { owner, threadId, runId, signal } = turn
  const workspace = config.googleWorkspace ? services.workspace : undefined
  const search = models.search || config.webSearchEnabled ? services.search : undefined
  const browser = config.workerUrl && config.workerToken ? services.browser : undefined
  const handOffs = handOffsOf(services.classmates(), turn)
  // In a hidden thread nobody could answer a panel, and a result turn shows none.
  const panels = services.classmates().isSent(threadId) || turn.tellsResults ? undefined : choices
  const userMessage = turn.userText.trim() || undefined
  const desktop = leaseDesktop(families.desktop, turn, props)

  const listing = Promise.all([
    cancelPendingAction(actions, turn),
    toolsOf(families.computer, turn),
    workspace && [
      readCalendar(workspace, turn),
      searchMail(workspace, turn),
      readMailThread(workspace, choices, turn),
      prepareEmail(actions, turn),
      prepareEvent(actions, turn),
      fallibleTool(turn, importPdf({ files, workspace }, turn.owner)),
    ],
    fallibleTool(turn, inspectPdf(files, turn.owner)),
    fillPdf(files, turn),
    saveArtifact(background, turn),
    search && searchWeb(search, models, turn),
    browser && browseWeb(browser, choices, turn),
    agentStatus(background, agents, turn),
    updateProfile(agents, turn),
    createGoal(background, turn),
    watchPage(background, turn),
    toolsOf(families.memory, announcingMemories(events, turn)),
    toolsOf(families.routines, turn),
    toolsOf(families.skills, turn),
    toolsOf(families.conversations, turn),
    toolsOf(families.todos, turn),
    orElse([], 'MCP tools', () => families.mcp.tools(turn)),
    toolsOf(families.extensions, turn),
    toolsOf(families.connections, turn),
    desktop.then(({ tools }) => tools),
    // Those that not every turn offers stand last: from the first that is missing, a provider reads everything anew.
    // A hand-off is in the background already, and its end mustn't be told before the task's.
    handOffs && handingOn(turn, delegateTask(background, turn, { documents: workspace !== undefined })),
    handOffs && handingOn(turn, sendToAgent(handOffs, turn)),
    panels && presentChoicesTool(panels, { owner, threadId, runId, signal, userMessage }),
    turn.tellsResults ? sendMessageTool(turn) : undefined,
  ])
  const [listed, computer, desktopProblem = '', mcp, skills] = await Promise.all([
    listing,
    pieceOf(families.computer, turn),
    desktop.then(({ problem }) => problem),
    orElse('', 'MCP instructions', () => pieceOf(families.mcp, turn)),
    pieceOf(families.skills, turn),
  ])
  const tools = listed.flatMap((entry) => entry ?? [])
  return { tools: toolsFor('chat', tools), prompts: { computer, desktopProblem, mcp, skills } }
}
