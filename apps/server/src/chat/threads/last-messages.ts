/** The last thing said with each agent, for the list of agents. */
import { zovActionPrefix } from '@assistant/domain/zov'
import type { Query } from '#core/db/store.ts'
import { IS_RUN } from './rows.ts'
import type { LastMessage, ThreadRow } from './types.ts'

const LAST_MESSAGE_LENGTH = 80

interface Said {
  agent_id: string
  role: LastMessage['role']
  text: string
  at: string | null
  stored_at: Date
}

/**
 * By agent id, the newest real words in any of these threads. Choices and notices aren't words. It can take long to find
 * them in a thread, so those that changed last come first, and the rest only while they can still hold something newer.
 */
export async function lastMessagesOf(query: Query, threads: readonly ThreadRow[]): Promise<Map<string, LastMessage>> {
  const latest = new Map<string, LastMessage>()
  const isNewer = (agentId: string, time: string) => time > (latest.get(agentId)?.at ?? '')
  let unread = threads.toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
  for (let count = 1; unread.length > 0; count *= 2) {
    const byAgent = [...Map.groupBy(unread, ({ agentId }) => agentId).values()]
    const ids = byAgent.flatMap((itsOwn) => itsOwn.slice(0, count).map(({ id }) => id))
    for (const said of (await query<Said>(LAST_SAID, [ids, zovActionPrefix])).rows) {
      // A page may have put anything there.
      const at = new Date(Date.parse(said.at ?? '') || said.stored_at).toISOString()
      const text = oneLine(said.text)
      if (text && isNewer(said.agent_id, at)) latest.set(said.agent_id, { text, role: said.role, at })
    }
    const rest = byAgent.flatMap((itsOwn) => itsOwn.slice(count))
    unread = rest.filter(({ agentId, updatedAt }) => isNewer(agentId, updatedAt))
  }
  return latest
}

const graphemes = new Intl.Segmenter()

/** Cut by characters as a reader counts them. */
function oneLine(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  let count = 0
  for (const { index } of graphemes.segment(line)) {
    if (count++ === LAST_MESSAGE_LENGTH) return line.slice(0, index).trimEnd()
  }
  return line
}

/** The runs are gone through from the newest on, and each from its end, until there are words. */
const LAST_SAID = `
  select threads.agent_id, message->>'role' as role, left(regexp_replace(said.text, '^\\s+', ''), 2000) as text,
    message->'metadata'->>'at' as at,
    coalesce(case when message->'metadata'->>'at' is null then (
      select min(created_at) from runs where thread_id = threads.id and jsonb_path_exists(
        events, '$[*] ? (@.messageId == $id || @.messages[*].id == $id)', jsonb_build_object('id', message->'id'))
    ) end, said.created_at) as stored_at
  from threads
  cross join lateral (
    select last.*, runs.created_at from runs
    cross join lateral (
      select message, words.text
      from jsonb_array_elements(runs.messages) with ordinality as entry (message, place)
      cross join lateral (
        select case jsonb_typeof(message->'content')
          when 'string' then message->>'content'
          when 'array' then (
            select string_agg(coalesce(part->>'text', part->>'content'), ' ' order by place)
            from jsonb_array_elements(message->'content') with ordinality as parts (part, place)
            where part->>'type' = 'text')
        end as text
      ) words
      where words.text ~ '\\S' and (message->>'role' = 'assistant' or (
        message->>'role' = 'user' and message->'metadata'->>'kind' is distinct from 'system'
        and not starts_with(message->>'content', $2)))
      order by place desc limit 1
    ) last
    where runs.thread_id = threads.id and ${IS_RUN}
    order by runs.seq desc limit 1
  ) said
  where threads.id = any($1::text[])`
