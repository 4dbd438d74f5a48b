/**
 * What a turn makes of messages that earlier ones have stored, as the outcome of an approval changes a tool's result.
 * Only the rows that hold those are written anew.
 */
import { jsonb, type Query } from '#core/db/store.ts'
import type { ChatMessage } from '../messages/types.ts'
import { isSame, withTimes } from './message-lists.ts'
import { asRead, byteSize } from './rows.ts'
import type { ThreadHead } from './types.ts'

export interface Revision {
  /** The stored list as it is from now on. */
  messages: readonly ChatMessage[]
  revised: readonly RevisedRow[]
}

interface RevisedRow {
  seq: number
  messages: readonly ChatMessage[]
  /** By how many bytes they have grown. */
  growth: number
}

/** `list` begins with the stored one, whatever its messages say by now. `clean` replaces saved credentials. */
export function revisionOf(
  head: ThreadHead,
  list: readonly ChatMessage[],
  clean: (messages: ChatMessage[]) => ChatMessage[],
): Revision {
  const revised: RevisedRow[] = []
  let end = 0
  const messages = head.rows.flatMap(({ seq, count }) => {
    const start = end
    end += count
    const before = head.messages.slice(start, end)
    const now = list.slice(start, end)
    if (now.every((message, index) => message === before[index])) return before

    const timed = withTimes(now, (id) => String(before.find((message) => message.id === id)?.metadata?.at))
    const after = clean(timed).map((message, index) => {
      const [known, read] = [before[index], asRead(message)]
      return known && isSame(known, read) ? known : read
    })
    if (after.some((message, index) => message !== before[index])) {
      revised.push({ seq, messages: after, growth: byteSize(jsonb(after)) - byteSize(jsonb(before)) })
    }
    return after
  })
  return { messages, revised }
}

/** Changes a row only once: a commit whose answer was lost is tried again. */
export async function reviseRow(query: Query, { seq, messages, growth }: RevisedRow): Promise<void> {
  await query(
    'update runs set messages = $2::jsonb, byte_size = byte_size + $3 where seq = $1 and messages <> $2::jsonb',
    [seq, jsonb(messages), growth],
  )
}
