/** Whether chat can run at all, asked before a turn begins and by the health route. */
import type { ServerConfig } from '#core/config.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ModelResolver } from '../models/registry.ts'

type ChatConfig = Pick<ServerConfig, 'agentBackend' | 'agentUrl'>
type Models = Pick<ModelResolver, 'resolve'>

/** What is missing, in words for the user. */
export async function chatSetupProblem(config: ChatConfig, models: Models, owner: string): Promise<string | undefined> {
  const { chatSetup } = zhCN.server
  if (config.agentBackend === 'sample') return undefined
  if (config.agentBackend === 'agui') return config.agentUrl ? undefined : chatSetup
  try {
    await models.resolve(owner, 'chat')
    return undefined
  } catch (error) {
    return (error instanceof Error && error.message) || chatSetup
  }
}

/** Who answers in chats, or what is missing: for whoever starts the server. */
export async function chatAnswerer(config: ChatConfig, models: Models, owner: string): Promise<string> {
  const problem = await chatSetupProblem(config, models, owner)
  if (problem) return problem
  if (config.agentBackend !== 'model') return config.agentBackend === 'agui' ? 'a remote agent' : 'sample answers'
  return (await models.resolve(owner, 'chat')).profile.model
}

export async function agentConfigured(config: ChatConfig, models: Models, owner: string): Promise<boolean> {
  return (await chatSetupProblem(config, models, owner)) === undefined
}
