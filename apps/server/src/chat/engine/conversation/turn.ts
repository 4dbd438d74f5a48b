import { sha256Hex } from '#core/util/hash.ts'
import type { AgentProfile } from '../../agents/profile.ts'
import { textOf } from '../../messages/content.ts'
import { type ChatMessage, isFromUser } from '../../messages/types.ts'
import type { RunInput } from '../agent.ts'
import type { ToolContext } from '../tool-context.ts'
import { wakeResults } from './tools/send-message.ts'

/** Whose turn it is, and what it answers. */
export interface Turn {
  owner: string
  profile: AgentProfile
  agentId: string
  threadId: string
  runId: string
  /** The id of the last message in the user's role, or the run's when there is none. */
  userMessageId: string
  /** That message's words, or empty when it isn't plain text. */
  userText: string
  /** The user has just sent a picture, with this message or the one before. */
  showsPictures: boolean
  /** The turn brings the outcome of background work: what it says appears unasked, whoever sits at the screen. */
  tellsResults: boolean
  /** Hangs on the user's message, not on the run: a turn that goes on after a restart, a stop or an approval has the same. */
  key: string
  /** Aborted at every end: with the reason "complete" when the turn has finished, else "cancelled". */
  signal: AbortSignal
  /** The memories that were forgotten in it. */
  forgotten: Set<string>
}

/** A turn as its tools see it. */
export interface ToolTurn extends Turn, ToolContext {
  threadId: string
  /** Whether it may give new work to classmates and to the background. */
  handsOn: boolean
  /** Says that a card waits for the user. The turn then ends after this step, and owes no result. */
  onWaiting(): void
  /** Says that the user will hear of a turn in which only `send_message` reaches them. */
  onSent(): void
}

export function turnOf(owner: string, profile: AgentProfile, input: RunInput, signal: AbortSignal): Turn {
  const { threadId, runId } = input
  const userMessageId = lastUserMessage(input)?.id ?? runId
  // The notice of a stop asks for nothing new: under a key of its own, a mail that had gone out would go out again.
  const request = input.messages.findLast(({ role, metadata }) => role === 'user' && !metadata?.stopped)
  const key = `${threadId}:${request?.id ?? runId}`
  return {
    owner,
    profile,
    agentId: profile.id,
    threadId,
    runId,
    userMessageId,
    userText: userTextOf(input),
    tellsResults: wakeResults(input.forwardedProps) !== undefined,
    showsPictures: input.messages.filter(isFromUser).slice(-2).some(isPictureFromUser),
    key,
    signal,
    forgotten: new Set(),
  }
}

export function lastUserMessage({ messages }: RunInput): ChatMessage | undefined {
  return messages.findLast(({ role }) => role === 'user')
}

/** What the user said last, also the words that came with a picture. */
export function userTextOf(input: RunInput): string {
  return textOf(lastUserMessage(input)?.content, '\n')
}

export function isPictureFromUser({ role, content }: ChatMessage): boolean {
  return role === 'user' && Array.isArray(content) && content.some(({ type }) => type === 'image')
}

/**
 * See `ToolContext.ownWords`. In the thread of a hand-off (`sent`) the "user" is the classmate who sent it, and a
 * choice (`clicked`) quotes the label that a model gave it.
 */
export function ownWordsOf(
  input: RunInput,
  { sent, clicked }: { sent: boolean; clicked: boolean },
): string | undefined {
  const message = lastUserMessage(input)
  return message && isFromUser(message) && !sent && !clicked ? userTextOf(input) : undefined
}

/** False for a turn that a notice of the system began, or that goes on with earlier work. */
export function userJustSpoke({ messages }: RunInput): boolean {
  const last = messages.at(-1)
  return last !== undefined && isFromUser(last)
}

/** Equal calls in answer to one user message have one key, and so one effect. The next message gives new keys. */
export function requestKey(turn: Turn, label: string, data: unknown): string {
  return `${turn.key}:${label}:${sha256Hex(JSON.stringify(data))}`
}
