/** How much a model can read of a thread, by our estimate. */
import { contextLimit, FOLD_BUDGET } from '../messages/types.ts'
import type { ResolvedModel } from '../models/profile.ts'

export interface HistoryRoom {
  chat: ResolvedModel
  /** What every call spends outside the history: prompt, turn context, state and tools. */
  fixedTokens: number
  /** What the provider really takes, once it has refused more. By our estimate, like all sizes here. */
  window?: number
}

/** How much of a window is used, since our estimate may be too low. */
export const WINDOW_SHARE = 0.9
/** Our estimate may leave nothing of a small window, where the model still takes some turns. */
const LEAST_ROOM = 3000
const MAX_SUMMARY_TOKENS = 6000

/** The tokens left for the history: within the cap on any call, and within the model's window alone. */
export function budgetOf({ chat, fixedTokens, window: refused }: HistoryRoom) {
  const window = Math.floor((refused ?? contextLimit(chat.profile)) * WINDOW_SHARE)
  const roomIn = (tokens: number) => (refused ? tokens - fixedTokens : Math.max(LEAST_ROOM, tokens - fixedTokens))
  return { available: roomIn(Math.min(window, FOLD_BUDGET)), wholeWindow: roomIn(window) }
}

/** What a summary may take of `available` tokens. */
export function summaryReserve(available: number): number {
  return Math.min(MAX_SUMMARY_TOKENS, Math.floor(available / 4))
}
