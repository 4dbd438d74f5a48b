import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'
import { RUN_EVENTS, type RunEvent } from './types.ts'

let added = 0

/** Their ids rise: the embedded database's clock doesn't tell events of one millisecond apart. */
export async function addRunEvent(store: Pick<Store, 'put'>, owner: string, event: Omit<RunEvent, 'id'>) {
  const place = String(added++).padStart(12, '0')
  await store.put(owner, RUN_EVENTS, { id: `${place}-${randomUUID()}`, ...event })
}

/** The newest so many, oldest first. */
export async function timelineOf(store: Pick<Store, 'listByTaskId'>, owner: string, taskId: string, limit?: number) {
  const newest = await store.listByTaskId(owner, RUN_EVENTS, taskId, limit)
  return newest.sort((a, b) => Date.parse(a.date) - Date.parse(b.date) || (a.id < b.id ? -1 : 1))
}
