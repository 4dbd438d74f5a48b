/** Which models serve an agent. */
import type { AgentProfile } from '../../agents/profile.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { describe, type ResolvedModel } from '../../models/profile.ts'
import type { ModelResolver } from '../../models/registry.ts'
import { isPictureFromUser } from './turn.ts'

export interface AgentModels {
  /** What kept the model from being resolved stands in its place, and fails the run. */
  chat: ResolvedModel | Error
  /** Absent when the owner has given no model that role. */
  search?(): Promise<ResolvedModel>
  /** Absent when the chat model reads pictures itself. */
  vision?(): Promise<ResolvedModel>
}

/** Never fails. */
export async function agentModels(
  resolver: Pick<ModelResolver, 'resolve' | 'settings'>,
  owner: string,
  { id, modelRoleOverrides: overrides }: AgentProfile,
): Promise<AgentModels> {
  const resolve = (role: 'chat' | 'search' | 'vision') => resolver.resolve(owner, role, overrides[role])
  try {
    const [chat, { roles }] = await Promise.all([resolve('chat'), resolver.settings(owner)])
    console.log(`[Kelvarn] chat model ${describe(chat)} agent=${id}`)
    // An agent that was given a model of its own keeps it for pictures too, if that model can see.
    const seesItself = !overrides.vision && chat.profile.id === overrides.chat && chat.profile.vision
    return {
      chat,
      search: roles.search ? () => resolve('search') : undefined,
      vision: seesItself ? undefined : () => resolve('vision'),
    }
  } catch (error) {
    return { chat: error instanceof Error ? error : new Error(String(error)) }
  }
}

/** Once the user has sent a picture, the vision model takes the thread over. Fails when it can't be resolved. */
export async function modelsFor(messages: readonly ChatMessage[], models: AgentModels): Promise<AgentModels> {
  return models.vision && messages.some(isPictureFromUser) ? { ...models, chat: await models.vision() } : models
}
