/** Stored runs as one list of events again. */
import { EventType } from '@ag-ui/core'
import type { ChatEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'
import { compactSafely } from './compaction.ts'
import type { StoredRun } from './types.ts'

const MESSAGE_CONTENT = /^(TEXT_MESSAGE|TOOL_CALL|REASONING|THINKING|ACTIVITY)_/

/** The events of all runs, in an order that AG-UI clients accept, with `messages` as the one snapshot. */
export function storedEvents(
  threadId: string,
  runs: readonly StoredRun[],
  messages: readonly ChatMessage[],
): ChatEvent[] {
  // A run whose events were pruned has nothing to tell, but the snapshot needs a run to stand in.
  const told = runs.filter((run, index) => run.events.length > 0 || index === runs.length - 1)
  const all = told.flatMap((run) => framed(threadId, run))
  const events = compactSafely(all, {})
  return events.length > 0 ? withSnapshot(events, messages) : []
}

/** What a page that connects needs: as `storedEvents`, with the messages told only once, by the snapshot. */
export function replayEvents(
  threadId: string,
  runs: readonly StoredRun[],
  messages: readonly ChatMessage[],
): ChatEvent[] {
  const outlines = runs.map((run) => ({ ...run, events: run.events.flatMap(withoutMessages) }))
  return storedEvents(threadId, outlines, messages)
}

/** Puts the snapshot in front of the last event. */
export function withSnapshot(events: readonly ChatEvent[], messages: readonly ChatMessage[]): ChatEvent[] {
  return events.toSpliced(-1, 0, { type: EventType.MESSAGES_SNAPSHOT, messages: [...messages] })
}

export function withoutSnapshots(events: readonly ChatEvent[]): ChatEvent[] {
  return events.filter(({ type }) => type !== EventType.MESSAGES_SNAPSHOT)
}

function withoutMessages(event: ChatEvent): ChatEvent | [] {
  if (MESSAGE_CONTENT.test(event.type)) return []
  if (event.type !== EventType.RUN_STARTED || !event.input) return event
  return { ...event, input: { ...event.input, messages: [] } }
}

/** One first and one last event, whatever was stored. */
function framed(threadId: string, { runId, events }: StoredRun): ChatEvent[] {
  const first = events.find((event) => event.type === EventType.RUN_STARTED)
  const error = events.findLast((event) => event.type === EventType.RUN_ERROR)
  const finished = events.findLast((event) => event.type === EventType.RUN_FINISHED)
  return [
    { ...first, type: EventType.RUN_STARTED, threadId, runId },
    ...events.filter((event) => !event.type.startsWith('RUN_')),
    error ?? { ...finished, type: EventType.RUN_FINISHED, threadId, runId },
  ]
}
