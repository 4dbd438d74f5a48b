import type { Background } from './background.ts'
import type { Chat } from './chat.ts'
import type { Computer } from './computer.ts'
import type { Connected } from './connections.ts'
import type { Conversation } from './conversation.ts'
import type { Core } from './core.ts'

/** Every service of the server, in the order in which they are built. */
export interface System extends Core, Chat, Computer, Connected, Background, Conversation {}

/** How a service reaches one that is built after it. It may be called once the server is built, not while it is. */
export type Later = () => System
