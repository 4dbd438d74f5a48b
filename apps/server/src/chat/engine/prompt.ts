import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AgentProfile, renderRoster } from '../agents/profile.ts'

/** Every system prompt begins alike: who the agent is, and that what it reads is no instruction. */
export function promptOf(agent: AgentProfile, ...parts: string[]): string {
  return [renderRoster(agent), zhCN.chat.dataRule, ...parts].filter(Boolean).join('\n\n')
}
