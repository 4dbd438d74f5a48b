/** Who a classmate is: the profile that the user gives it, and the names and texts that follow from it. */
import { cleanText } from '@assistant/domain/clean-text'
import { z } from 'zod'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

export interface AgentProfile extends AgentInput {
  id: string
  /** Kept for the window. */
  hidden: boolean
  /** Something has arrived that the user hasn't looked at. The window clears it. */
  unread: boolean
  createdAt: string
  updatedAt: string
}

export const MAX_AGENT_NAME_LENGTH = 40
const MAX_LOOK_LENGTH = 4096

const modelProfileId = z.string().min(1).max(64).optional()

const fields = {
  name: cleanText.trim().min(1).max(MAX_AGENT_NAME_LENGTH),
  description: z.string().trim().max(200),
  /** The user's instructions on tone and focus. */
  persona: z.string().trim().max(4000),
  /** Kept for the window; the server doesn't read it. */
  look: z
    .record(z.string().max(40), z.unknown())
    .refine((look) => JSON.stringify(look).length <= MAX_LOOK_LENGTH, '外观设置太大了。'),
  /** For each role, the model profile that this agent uses in place of the owner's choice. */
  modelRoleOverrides: z.strictObject({
    chat: modelProfileId,
    task: modelProfileId,
    summary: modelProfileId,
    search: modelProfileId,
    vision: modelProfileId,
  }),
}

export const agentInputSchema = z.object({
  name: fields.name,
  description: fields.description.default(''),
  persona: fields.persona.default(''),
  look: fields.look.default({}),
  modelRoleOverrides: fields.modelRoleOverrides.default({}),
})

/** Has no defaults: what a patch leaves out stays as it is. */
export const agentPatchSchema = z.strictObject({ ...fields, hidden: z.boolean(), unread: z.boolean() }).partial()

export type AgentInput = z.output<typeof agentInputSchema>
export type AgentPatch = z.output<typeof agentPatchSchema>

/** The default agent as it begins, for code that has no registry at hand. */
export function defaultAgentProfile(): AgentProfile {
  const epoch = new Date(0).toISOString()
  return {
    id: DEFAULT_AGENT,
    name: zhCN.agents.defaultName,
    description: zhCN.agents.defaultDescription,
    persona: '',
    look: {},
    modelRoleOverrides: {},
    hidden: false,
    unread: false,
    createdAt: epoch,
    updatedAt: epoch,
  }
}

/** The scope of one agent's memories. The scope "user" is shared by all. */
export function agentScope(agentId: string): string {
  return `agent:${agentId}`
}

/** The id of the `conversation-settings` record that names the agent's main thread. */
export function mainThreadSetting(agentId: string): string {
  return agentId === DEFAULT_AGENT ? 'main' : `main:${agentId}`
}

/** The identity block that opens every system prompt. It names only the agent itself. */
export function renderRoster({ id, name, description, persona }: AgentProfile): string {
  return [
    zhCN.agents.rosterSelf(name),
    `- ${name} (id ${id})${description && `: ${description}`}`,
    zhCN.agents.identity,
    ...(persona ? [zhCN.agents.persona, persona] : []),
  ].join('\n')
}
