/** The agent that answers a chat turn. `agent.ts` tells the story of a turn, `services.ts` what it stands on. */
export { type CreateConversationAgent, conversationAgents } from './agent.ts'
export type { ConversationServices } from './services.ts'
