import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'
import { RUN_EVENTS, type RunEvent } from './types.ts'

export async function addRunEvent(store: Pick<Store, 'put'>, owner: string, event: Omit<RunEvent, 'id'>) {
  await store.put(owner, RUN_EVENTS, { id: randomUUID(), ...event })
}

/** The newest so many, oldest first. Events of one millisecond keep the order in which they were stored. */
export async function timelineOf(store: Pick<Store, 'listByTaskId'>, owner: string, taskId: string, limit?: number) {
  const newestFirst = await store.listByTaskId(owner, RUN_EVENTS, taskId, limit)
  return newestFirst.reverse().sort((a, b) => Date.parse(a.date) - Date.parse(b.date))
}
