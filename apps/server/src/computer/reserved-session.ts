import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'

type Reservation = { id: string; sessionId: string }

/**
 * The id under which an outside service knows a thread or a task, made at its first use. First uses that race agree
 * on one. Nothing only when the record is removed at that very moment.
 */
export async function reservedSessionId(
  store: Pick<Store, 'get' | 'insertIfAbsent'>,
  owner: string,
  kind: 'chat-browsers' | 'search-sessions',
  id: string,
): Promise<string | undefined> {
  const stored = () => store.get<Reservation>(owner, kind, id)
  const reserve = () => store.insertIfAbsent<Reservation>(owner, kind, { id, sessionId: randomUUID() })
  return ((await stored()) ?? (await reserve()) ?? (await stored()))?.sessionId
}
