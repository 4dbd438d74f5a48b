/** What a desktop host brings: the tools that work the user's screen (`computer_…`) and browser (`browser_…`). */

export interface DesktopToolHost {
  list(agentId: string): Promise<{ tools: DesktopToolInfo[] }>
  /** Refuses a run that has ended. The host, not the server, gives a step up after three minutes. */
  call(agentId: string, tool: string, args: DesktopArguments, runId: DesktopRunId): Promise<DesktopToolResult>
  endRun(agentId: string, runId: DesktopRunId, info: RunEnd): Promise<void>
  /** Ends every run of the agent, and its session on the screen. */
  finish?(agentId: string, reason: EndReason): Promise<void>
  close?(): Promise<void>
}

export interface DesktopToolInfo {
  name: string
  description?: string
  /** A JSON Schema. */
  inputSchema: Record<string, unknown>
}

export type DesktopArguments = Record<string, unknown>

export interface DesktopToolResult {
  content: DesktopContent[]
  /** The tool reports a failure. */
  isError?: boolean
}

export type DesktopContent = { type: 'text'; text: string } | DesktopImage

export interface DesktopImage {
  type: 'image'
  /** In base64. */
  data: string
  mimeType: string
}

/**
 * "<agent>:chat:<chat run>", "<agent>:task:<task>:<lease>" or "<agent>:replay:<UUID>". The host finds a task's tab by
 * that prefix.
 */
export type DesktopRunId = string

export type EndReason = 'complete' | 'cancelled' | 'error'

export interface RunEnd {
  reason: EndReason
  /** The thread that the host may bring to the front. */
  target?: RunTarget
}

export interface RunTarget {
  threadId: string
  agentId: string
}

export function isBrowserTool(tool: string): boolean {
  return tool.startsWith('browser_')
}

export function isScreenTool(tool: string): boolean {
  return tool.startsWith('computer_')
}
