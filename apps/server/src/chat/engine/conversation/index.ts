/** The agent that answers a chat turn. `agent.ts` tells the story of a turn, `services.ts` what it stands on. */
export { type CreateConversationAgent, conversationAgents } from './agent.ts'
export { CHAT_MAX_STEPS } from './model-turn.ts'
export type { ConversationServices } from './services.ts'
