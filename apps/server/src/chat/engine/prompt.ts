import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AgentProfile, renderRoster } from '../agents/profile.ts'
import type { ToolDefinition } from './tool.ts'

/** Every system prompt begins alike: who the agent is, and that what it reads is no instruction. */
export function promptOf(agent: AgentProfile, ...parts: string[]): string {
  return [renderRoster(agent), zhCN.chat.dataRule, ...parts].filter(Boolean).join('\n\n')
}

/** `readNote` where `browse_web` is offered. Without that, only an agent with a browser to look into can read a page. */
export function browsingNote(tools: readonly ToolDefinition[], readNote: string): string {
  const offers = (name: string) => tools.some((tool) => tool.name === name)
  if (offers('browse_web')) return readNote
  return offers('cu_browser_open') || offers('use_desktop') ? '' : zhCN.chat.noBrowse
}
