/** A connection card is an agent's request that the user connect a service before the work goes on. */
import type { Kind, Store } from '#core/db/store.ts'
import type { McpEntry } from '../config/entries.ts'

/** The record kind. */
export const CONNECTION_CARDS: Kind<ConnectionCard> = 'connection-cards'

/** Who asks. There is one card for each of these. */
export interface CardContext {
  owner: string
  agentId: string
  /** A task gives the thread that it came from, when it has one. */
  threadId?: string
  taskId?: string
  /** A task gives "task:<task id>". */
  userMessageId: string
}

export interface ConnectionCard extends CardContext {
  id: string
  /** An id that is new whenever the card is made anew under its own. A card without one counts as "legacy". */
  phase?: string
  requestedServices?: string[]
  /** The services that it waits for, or was completed with. */
  services: string[]
  reason: string
  state: 'waiting' | 'connected' | 'cancelled'
  /** A pasted configuration is stored for the card. These are its servers' names, and the fields that it lacks. */
  configurationReady?: boolean
  configuredServices?: string[]
  configurationFields?: string[]
  /** What the user agrees to by connecting: each of those servers' program or address, without its keys. */
  configuredEntries?: McpEntry[]
  /** Whether the card needs all of its services. Otherwise any one of them completes it. */
  allRequired?: boolean
  /** The work that asked needs no continuing: it has gone on, or it is gone. */
  resumed: boolean
  createdAt: string
  expiresAt: string
}

/** A card as pages and models see it. */
export type PublicCard = Omit<ConnectionCard, 'owner' | 'resumed' | 'phase' | 'requestedServices'>

export function publicCard({ owner, resumed, phase, requestedServices, ...card }: ConnectionCard): PublicCard {
  return card
}

export function cardExpired({ expiresAt }: PublicCard): boolean {
  return Date.parse(expiresAt) <= Date.now()
}

/** Changes the card only if it is still in the state and phase that the caller saw, and is what `also` says. */
export function swapCard(
  store: Pick<Store, 'compareAndSwap'>,
  { owner, id, state, phase }: ConnectionCard,
  change: Partial<ConnectionCard>,
  also: Partial<ConnectionCard> = {},
): Promise<ConnectionCard | undefined> {
  return store.compareAndSwap(owner, CONNECTION_CARDS, id, { state, phase, ...also }, change)
}

/** `true` for exactly one caller: the one who may continue the work of this connected card. */
export async function markResumed(store: Pick<Store, 'compareAndSwap'>, card: ConnectionCard): Promise<boolean> {
  return (await swapCard(store, card, { resumed: true }, { state: 'connected', resumed: false })) !== undefined
}
