import { compactEvents } from '@ag-ui/client'
import { type BaseEvent, EventType } from '@ag-ui/core'
import { log } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { applyStatePatch } from '../engine/state-patch.ts'

/**
 * A shorter list with the same meaning: streamed pieces are joined, and the state changes of a run become one
 * snapshot. A patch that doesn't apply is dropped; one whose base neither `initialState` nor the list tells stays.
 */
export function compactSafely(events: readonly ChatEvent[], initialState?: object): ChatEvent[] {
  return compactEvents(withPatchesApplied(events, initialState) as BaseEvent[]) as ChatEvent[]
}

// The library would skip a bad patch too, but print the whole state to the console and look no further than one run.
function withPatchesApplied(events: readonly ChatEvent[], initialState?: object): ChatEvent[] {
  let state: unknown = initialState
  return events.flatMap((event): ChatEvent | [] => {
    if (event.type === EventType.RUN_STARTED && isFilled(event.input?.state)) state = event.input?.state
    if (event.type === EventType.STATE_SNAPSHOT) state = event.snapshot
    if (event.type !== EventType.STATE_DELTA || state === undefined) return event
    try {
      state = applyStatePatch(state, event.delta)
      return { type: EventType.STATE_SNAPSHOT, snapshot: state }
    } catch {
      log('warn', 'dropped a state patch that does not apply')
      return []
    }
  })
}

/** The turns that the server starts carry an empty state, which says nothing about the thread's. */
function isFilled(state: unknown): boolean {
  return isRecord(state) && Object.keys(state).length > 0
}
