/** Every tool the system knows: where it may be offered, and how much of its result reaches the model. */
import { z } from 'zod'
import { isPlainObject } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isPartList, textOf } from '../messages/content.ts'
import { isAcceptedSchema } from './accepted-schema.ts'
import { resultText } from './model-loop/tool-results.ts'
import { jsonSchemaOf, type ToolDefinition } from './tool.ts'
import { mindingUnknown } from './unknown-arguments.ts'
import { checkWhole } from './written-back.ts'

/** Who offers a tool: the agent of a chat turn, or that of a background task. */
export type ToolEntry = 'chat' | 'task'

const CHAT: readonly ToolEntry[] = ['chat']
const TASK: readonly ToolEntry[] = ['task']
const BOTH: readonly ToolEntry[] = ['chat', 'task']

export const toolEntries = {
  cancel_pending_action: CHAT,
  read_calendar: CHAT,
  search_mail: CHAT,
  read_mail_thread: BOTH,
  search_web: BOTH,
  browse_web: BOTH,
  delegate_task: CHAT,
  agent_status: CHAT,
  update_profile: CHAT,
  create_goal: CHAT,
  watch_page: CHAT,
  send_to_agent: CHAT,
  send_message: CHAT,
  remember_memory: CHAT,
  remember_fact: CHAT,
  update_memory: BOTH,
  forget_memory: CHAT,
  list_memories: BOTH,
  create_routine: CHAT,
  update_routine: CHAT,
  delete_routine: CHAT,
  list_routines: BOTH,
  save_skill: BOTH,
  read_skill: BOTH,
  delete_skill: BOTH,
  find_connections: BOTH,
  request_connection: BOTH,
  list_tools: BOTH,
  call_tool: BOTH,
  cancel_connection: BOTH,
  find_extension: BOTH,
  inspect_extension: BOTH,
  install_extension: BOTH,
  import_extensions: BOTH,
  list_extensions: BOTH,
  read_skill_file: BOTH,
  set_extension_enabled: BOTH,
  remove_extension: BOTH,
  search_conversations: BOTH,
  read_conversation_message: BOTH,
  todo_write: CHAT,
  present_choices: CHAT,
  set_plan: TASK,
  read_workspace: TASK,
  import_pdf: BOTH,
  inspect_pdf: BOTH,
  fill_pdf: BOTH,
  save_artifact: BOTH,
  prepare_email: BOTH,
  prepare_event: BOTH,
  ask_user: TASK,
  finish_task: TASK,
  computer_status: BOTH,
  start_computer: BOTH,
  stop_computer: BOTH,
  run_computer_command: BOTH,
  list_computer_files: BOTH,
  read_computer_file: BOTH,
  write_computer_file: BOTH,
  mkdir_computer: BOTH,
  import_computer_pdf: BOTH,
  export_computer_pdf: BOTH,
  present_content: BOTH,
  present_file: BOTH,
  file_operations: BOTH,
  edit_file: BOTH,
  list_dir: BOTH,
  run_command_background: BOTH,
  command_status: BOTH,
  cancel_command: BOTH,
  use_desktop: BOTH,
} satisfies Record<string, readonly ToolEntry[]>

/** The desktop, the connected servers and the pages name their tools themselves. */
export type ToolName = keyof typeof toolEntries | `${'cu_' | 'mcp_' | 'AGUI'}${string}`

/** They change nothing. Of a connected service's tools nobody knows that. */
export const READING_TOOLS: ReadonlySet<string> = new Set<ToolName>([
  'read_calendar',
  'search_mail',
  'read_mail_thread',
  'read_workspace',
  'inspect_pdf',
  'search_web',
  'browse_web',
  'agent_status',
  'list_routines',
  'list_memories',
  'search_conversations',
  'read_conversation_message',
  'read_skill',
  'read_skill_file',
  'find_connections',
  'list_tools',
  'find_extension',
  'inspect_extension',
  'list_extensions',
  'computer_status',
  'list_computer_files',
  'read_computer_file',
  'list_dir',
  'command_status',
  'cu_browser_read',
  'cu_browser_tabs',
  'cu_browser_status',
  'cu_browser_screenshot',
  'cu_browser_scroll',
  'cu_computer_window',
])

/** In characters, as JSON. */
export const PAGE_BUDGET = 30_000
export const RESULT_BUDGET = 40_000

/** Chat and tasks each add their own `execute`, which answers with `readablePage`. */
export const browseDefinition = {
  name: 'browse_web' as const,
  description: zhCN.chatTools.browseWeb,
  parameters: z.object({ url: z.url().max(4096) }),
}

/** OpenAI takes 128 in a request. The page and the thread's state add up to three of their own. */
const MAX_TOOLS = 125
/** In characters, as JSON: those of all connected servers together, which every request carries. */
const MAX_SERVER_SCHEMAS = 60_000

/**
 * The tools that this entry may offer, their arguments' names checked and their results cut to their budgets. Throws for
 * a tool it doesn't know. Of the connected servers' tools it leaves out those that would fail the request, and all of a
 * server for which it has no room: `call_tool` reaches them too.
 */
export function toolsFor(entry: ToolEntry, tools: readonly ToolDefinition[]): ToolDefinition[] {
  const offered = tools
    .filter(({ name }) => entriesOf(name).includes(entry))
    .filter((tool) => !isOfServer(tool) || isAcceptedSchema(jsonSchemaOf(tool)))
  const fitting = fittingServers(offered)
  return offered
    .filter((tool) => !isOfServer(tool) || fitting.has(tool.server))
    .map((tool) => (isOfServer(tool) ? tool : mindingUnknown(tool)))
    .map(refusingCuts)
    .map((tool) => ({ ...tool, execute: async (args) => budgetResult(await tool.execute(args), budgetOf(tool.name)) }))
}

/** Takes those with the shortest schemas first: a large server costs only its own tools. */
function fittingServers(offered: readonly ToolDefinition[]): Set<string | undefined> {
  const servers = [...Map.groupBy(offered.filter(isOfServer), ({ server }) => server)]
    .map(([server, tools]) => ({ server, count: tools.length, size: JSON.stringify(tools.map(jsonSchemaOf)).length }))
    .sort((a, b) => a.size - b.size)
  const fitting = new Set<string | undefined>()
  let count = offered.filter((tool) => !isOfServer(tool)).length
  let size = 0
  for (const next of servers) {
    if (count + next.count > MAX_TOOLS || size + next.size > MAX_SERVER_SCHEMAS) continue
    fitting.add(next.server)
    count += next.count
    size += next.size
  }
  return fitting
}

/** A connected server knows its own arguments, and may take more than it has listed. */
function isOfServer({ name }: ToolDefinition): boolean {
  return name.startsWith('mcp_')
}

/** What a model copies from a shortened result isn't whole: no mail, document or task may be made of it. */
function refusingCuts(tool: ToolDefinition): ToolDefinition {
  if (READING_TOOLS.has(tool.name)) return tool
  return {
    ...tool,
    async execute(args) {
      checkWhole(String(JSON.stringify(args)))
      return tool.execute(args)
    },
  }
}

function entriesOf(name: string): readonly ToolEntry[] {
  // The desktop and the connected servers name their tools themselves.
  if (name.startsWith('cu_') || name.startsWith('mcp_')) return BOTH
  if (!isEntered(name)) throw new Error(`Tool "${name}" is not in the tool registry`)
  return toolEntries[name]
}

function isEntered(name: string): name is keyof typeof toolEntries {
  return Object.hasOwn(toolEntries, name)
}

/** In characters. */
function budgetOf(name: string): number {
  if (name.startsWith('cu_browser_') || name.startsWith('mcp_') || name === 'call_tool') return Number.POSITIVE_INFINITY
  if (name === 'browse_web') return PAGE_BUDGET
  // Twice the longest skill.
  if (name === 'read_skill') return 200_000
  return RESULT_BUDGET
}

/** A part list becomes one text followed by its media. Any other result stays as it is unless it has to be cut. */
export function budgetResult(result: unknown, budget: number): unknown {
  if (isPartList(result)) {
    const media = result.filter((part) => part.type !== 'text')
    return [{ type: 'text', content: cut(textOf(result, '\n'), budget) }, ...media]
  }
  const text = resultText(result)
  if (text.length <= budget) return result
  // The tool only knew that it had left nothing out itself.
  const isWhole = isPlainObject(result) && result.truncated === false
  return cut(isWhole ? resultText({ ...result, truncated: true }) : text, budget)
}

function cut(text: string, budget: number): string {
  return text.length > budget ? `${head(text, budget)}\n[已截断，原长 ${text.length}]` : text
}
