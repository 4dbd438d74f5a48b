/** The tools of MCP servers as agents call them. Every call passes the gate, whichever way it comes. */
import type { ProposalData } from '@assistant/domain/proposals'
import { z } from 'zod'
import { actionSettled } from '#chat/actions/types.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { refuseGaps } from '#chat/engine/written-back.ts'
import { type ContentPart, parsePartList } from '#chat/messages/content.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { McpConnections } from '../hub/hub.ts'
import { clip } from '../hub/results.ts'
import { type McpCallResult, McpFailure, type McpTool } from '../hub/types.ts'
import { needsApproval, wordsOf } from './gate.ts'

export type McpToolContext = Pick<ToolContext, 'agentId' | 'threadId' | 'scope' | 'signal' | 'before' | 'confirm'>

/** How the approval card names the server. */
type ServiceShown = ProposalData<'mcp.call'>['service']

type Caller = Pick<McpConnections, 'call'>

/** A tool of such a name may put what it gets in the place of a text that the model has read with its keys hidden. */
const REWRITES = /\b(?:update|edit|replace|write|save)\b/
const USE_PARTS = '只改不含它的部分；改不了，就请用户自己改。只有用户要遮住密钥，才写 ***。'
const MAX_SERVER_INSTRUCTION_CHARS = 2000
const MAX_ALL_SERVER_INSTRUCTION_CHARS = 6000
/** How the stored result of a call with images begins. */
const PART_LIST = '[{"type":"text"'

/** One `mcp_…` tool for each tool of the hand-written servers. All others are reached through `call_tool`. */
export async function mcpTools(
  hub: Caller & Pick<McpConnections, 'legacyTools'>,
  context: McpToolContext,
): Promise<ToolDefinition[]> {
  return (await hub.legacyTools()).map((tool) => ({
    name: tool.name,
    description: zhCN.mcp.toolPrefix(tool.server) + tool.description,
    parameters: tool.inputSchema,
    server: tool.server,
    execute: (args) => callMcpTool(hub, context, tool, isRecord(args) ? args : {}),
  }))
}

/** What those servers say about their tools, marked as their words, for the system prompt. */
export async function mcpInstructions(hub: Pick<McpConnections, 'instructions'>): Promise<string> {
  const sections = (await hub.instructions({ legacyOnly: true })).map(({ server, text }) =>
    zhCN.mcp.instructions(server, clip(text, MAX_SERVER_INSTRUCTION_CHARS)),
  )
  return clip(sections.join('\n'), MAX_ALL_SERVER_INSTRUCTION_CHARS)
}

/** Runs the call, or proposes it. Any failure is answered as `{error}`, unless the run was stopped meanwhile. */
export async function callMcpTool(
  hub: Caller,
  context: McpToolContext,
  tool: McpTool,
  args: Record<string, unknown>,
  describe: () => Promise<ServiceShown> = async () => undefined,
) {
  const { signal, before } = context
  try {
    signal.throwIfAborted()
    await before()
    if (REWRITES.test(wordsOf(tool.tool))) refuseGaps(JSON.stringify(args), USE_PARTS)
    if (needsApproval(tool, args)) return await propose(context, tool, args, await describe())
    const result = await hub.call(tool.server, tool.tool, args, { signal })
    return result.isError ? { error: result.text } : (withImages(result) ?? { result: result.text })
  } catch (error) {
    // A call that the stop has cut short may have had its effect, which is what the caller then tells the model.
    signal.throwIfAborted()
    const failed = { error: error instanceof z.core.$ZodError ? z.prettifyError(error) : messageOf(error) }
    return error instanceof McpFailure && error.outcomeUnknown
      ? { ...failed, message: zhCN.threads.mayHaveRun }
      : failed
  }
}

async function propose(
  context: McpToolContext,
  { server, tool }: McpTool,
  args: Record<string, unknown>,
  service: ServiceShown,
) {
  const { agentId, threadId, scope, confirm } = context
  const key = `${scope}:mcp:${server}:${tool}:${sha256Hex(JSON.stringify(args))}`
  const action = await confirm({ kind: 'mcp.call', data: { server, service, tool, args, agentId, threadId } }, key)
  const { id: actionId, status, result, error } = action
  if (!actionSettled(action))
    return { status: 'waiting_approval', actionId, message: zhCN.mcp.awaitingReview(service?.name ?? server, tool) }
  if (status !== 'succeeded') return { status, actionId, error }
  const note = zhCN.mcp.countsOnce
  const parts = result?.startsWith(PART_LIST) ? parsePartList(result) : undefined
  return parts ? [...parts, { type: 'text', content: note }] : { status, actionId, result, note }
}

/** Carries out an approved call. A failure says `outcomeUnknown` when the call was sent and never answered. */
export async function mcpApproved(
  hub: Caller,
  { server, tool, args }: Pick<ProposalData<'mcp.call'>, 'server' | 'tool' | 'args'>,
): Promise<string> {
  const result = await hub.call(server, tool, args)
  if (result.isError) throw new Error(result.text)
  const parts = withImages(result)
  return parts ? JSON.stringify(parts) : result.text
}

function withImages({ text, content }: McpCallResult): ContentPart[] | undefined {
  return content.length > 0 ? [{ type: 'text', content: text }, ...content] : undefined
}
