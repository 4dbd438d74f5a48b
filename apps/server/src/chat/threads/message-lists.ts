/** What happens to a thread's message list on its way into the store and out of it. */
import { isDeepStrictEqual } from 'node:util'
import { EventType } from '@ag-ui/core'
import type { ChatEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'
import type { ThreadHead } from './types.ts'

/** Gives each message that has no time yet the one that `timeOf` answers. */
export function withTimes(messages: readonly ChatMessage[], timeOf: (id: string) => string): ChatMessage[] {
  return messages.map((message) =>
    hasTime(message) ? message : { ...message, metadata: { ...message.metadata, at: timeOf(message.id) } },
  )
}

export function hasTime(message: ChatMessage): boolean {
  return typeof message.metadata?.at === 'string'
}

/** For each message id, the time of the first run that mentions it. */
export function firstSeen(runs: readonly { events: readonly ChatEvent[]; createdAt: string }[]): Map<string, string> {
  const times = new Map<string, string>()
  for (const { events, createdAt } of runs) {
    for (const id of events.flatMap(mentionedIds)) if (!times.has(id)) times.set(id, createdAt)
  }
  return times
}

function mentionedIds(event: ChatEvent): string[] {
  if (event.type === EventType.MESSAGES_SNAPSHOT) return event.messages.map(({ id }) => id)
  if (event.type === EventType.RUN_STARTED) return event.input?.messages?.map(({ id }) => id) ?? []
  return 'messageId' in event && event.messageId ? [event.messageId] : []
}

/** Whether a row can follow those that hold the thread's list, with only the messages that were added to it. */
export function goesOnFrom(head: ThreadHead, messages: readonly ChatMessage[]): boolean {
  return beginsWith(head, messages) && head.messages.every((message, index) => isSame(message, messages[index]))
}

/** Whether the stored list stands at the beginning of `messages`, whatever its messages say by now. */
export function beginsWith({ stored, messages: before }: ThreadHead, messages: readonly ChatMessage[]): boolean {
  return stored && before.length > 0 && before.every(({ id }, index) => id === messages[index]?.id)
}

/** A turn hands on the messages it didn't change as the very same objects, so this seldom looks into one. */
export function isSame(one: ChatMessage, other: ChatMessage | undefined): boolean {
  return one === other || isDeepStrictEqual(one, other)
}

/**
 * Joins the list of a turn with the thread's, when another run was stored while the turn was under way. All of
 * `newest` stays. The turn's own messages follow it, unless a later turn has overtaken this one: then they go where
 * the two lists part.
 */
export function joinLists(
  newest: readonly ChatMessage[],
  turn: readonly ChatMessage[],
  overtaken: boolean,
): ChatMessage[] {
  const stored = new Set(newest.map(({ id }) => id))
  if (!overtaken) return [...newest, ...turn.filter(({ id }) => !stored.has(id))]

  let shared: string | undefined
  const ownAfter = new Map<string | undefined, ChatMessage[]>()
  for (const message of turn) {
    if (stored.has(message.id)) shared = message.id
    else ownAfter.set(shared, [...(ownAfter.get(shared) ?? []), message])
  }
  return [
    ...(ownAfter.get(undefined) ?? []),
    ...newest.flatMap((message) => [message, ...(ownAfter.get(message.id) ?? [])]),
  ]
}
