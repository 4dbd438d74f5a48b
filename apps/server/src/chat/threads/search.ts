/** Finding and reading messages in stored threads. Only a thread's newest list is read: it holds all that was said. */

import type { Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { escapePattern, inAnyCase } from '#core/util/pattern.ts'
import { head, tail } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { CLASSMATE_RUNS } from '../agents/classmates/types.ts'
import { parsePartList, textOf } from '../messages/content.ts'
import type { ToolCall } from '../messages/types.ts'
import { BEGINS_LIST } from './rows.ts'

export interface ConversationSearch {
  /**
   * The messages that hold all terms, in whatever case, those of the latest thread first. Archived threads and running
   * turns count; the system's notices don't, nor do hand-offs, but for the `current` thread.
   */
  searchConversations(
    owner: string,
    terms: readonly string[],
    options?: { agentId?: string; current?: string; limit?: number },
  ): Promise<SearchHit[]>
  readConversationMessage(
    owner: string,
    threadId: string,
    messageId: string,
    options?: { agentId?: string },
  ): Promise<FoundMessage | undefined>
}

type Speaker = 'user' | 'assistant' | 'tool'

export interface SearchHit {
  threadId: string
  threadName: string | null
  agentId: string
  agentName: string
  archived: boolean
  /** When the message was said. */
  updatedAt: string
  messageId: string
  role: Speaker
  excerpt: string
}

export interface FoundMessage {
  threadId: string
  messageId: string
  role: Speaker
  text: string
  toolCalls?: ToolCall['function'][]
  /** Of a tool result: the tool that gave it. */
  toolName?: string
  /** What was said after it, tool results aside. */
  nextMessageId?: string
}

/** What `MESSAGES` knows of a message's words. */
interface Words {
  text: string | null
  /** The text may be a tool's list of parts, as JSON. PostgreSQL 15 can't try to parse it without failing. */
  packed: boolean
}

type Candidate = Words & Omit<SearchHit, 'agentName' | 'excerpt'> & { agentName: string | null }

interface Read extends Words {
  role: Speaker
  toolCalls: ToolCall['function'][] | null
  toolName: string | null
  nextMessageId: string | null
}

const MAX_HITS = 20
const EXCERPT_BEFORE = 60
const EXCERPT_AFTER = 120

export function conversationSearch(store: Pick<Store, 'query'>): ConversationSearch {
  return {
    async searchConversations(owner, given, { agentId, current, limit = MAX_HITS } = {}) {
      const terms = given.map((term) => term.toLowerCase()).filter(Boolean)
      const [first] = terms
      if (!first) return []
      const inJson = terms.map((term) => JSON.stringify(term).slice(1, -1))
      const patterns = [terms.map(inAnyCase), inJson.map(inAnyCase)]
      const { rows } = await store.query<Candidate>(SEARCH, [owner, agentId, ...patterns, limit, current])
      return rows
        .filter((row) => !row.packed || holdsAll(wordsOf(row), terms))
        .slice(0, limit)
        .map((row) => searchHit(row, first))
    },

    async readConversationMessage(owner, threadId, messageId, { agentId } = {}) {
      const [row] = (await store.query<Read>(READ, [owner, agentId, threadId, messageId])).rows
      if (!row) return undefined
      const { role, toolCalls, toolName, nextMessageId } = row
      return {
        threadId,
        messageId,
        role,
        text: wordsOf(row),
        ...(toolCalls && { toolCalls }),
        ...(toolName && { toolName }),
        ...(nextMessageId && { nextMessageId }),
      }
    },
  }
}

function wordsOf({ text, packed }: Words): string {
  const parts = packed && text ? parsePartList(text) : undefined
  return textOf(parts ?? text ?? '', '\n')
}

function holdsAll(text: string, terms: readonly string[]): boolean {
  const lowered = text.toLowerCase()
  return terms.every((term) => lowered.includes(term))
}

function searchHit({ text, packed, agentName, ...row }: Candidate, term: string): SearchHit {
  return {
    ...row,
    agentName: agentName ?? (row.agentId === DEFAULT_AGENT ? zhCN.agents.defaultName : ''),
    excerpt: excerpt(wordsOf({ text, packed }), term),
  }
}

function excerpt(text: string, term: string): string {
  // Not looked for in the lowercased text, which may have another length.
  const { index = 0, 0: found = '' } = new RegExp(escapePattern(term), 'iu').exec(text) ?? {}
  const before = tail(text.slice(0, index), EXCERPT_BEFORE)
  const after = head(text.slice(index), found.length + EXCERPT_AFTER)
  const window = `${before}${after}`.replace(/\s+/g, ' ').trim()
  return `${before.length < index ? '…' : ''}${window}${index + after.length < text.length ? '…' : ''}`
}

/** The messages of all threads, each with its `place` among those of its thread. A draft follows the stored runs. */
const MESSAGES = `
  threads
  cross join lateral (
    select coalesce(max(seq), 0) as first from runs
    where thread_id = threads.id and meta->>'kind' is distinct from 'summary' and ${BEGINS_LIST}
  ) list
  join runs on runs.thread_id = threads.id and runs.seq >= list.first
  cross join lateral jsonb_array_elements(runs.messages) with ordinality as entry (message, position)
  cross join lateral (select runs.seq * 1000000 + position as place) whereabouts`

/** Only what owner $1 or, if it is given, agent $2 and a user, an assistant or a tool have said. */
const MAY_BE_READ = `
  threads.owner = $1 and threads.agent_id = coalesce($2, threads.agent_id)
  and message->>'role' in ('user', 'assistant', 'tool')`

const WORDS = `(
    select
      case jsonb_typeof(message->'content')
        when 'string' then message->>'content'
        when 'array' then (
          select string_agg(coalesce(part->>'text', part->>'content'), chr(10) order by place)
          from jsonb_array_elements(message->'content') with ordinality as parts (part, place)
          where part->>'type' = 'text')
      end as text,
      coalesce(message->>'role' = 'tool' and jsonb_typeof(message->'content') = 'string'
        and message->>'content' ~ '^\\s*\\[\\s*\\{' and message->>'content' like '%"type"%', false) as packed
    offset 0 -- Worked out once for each message, not wherever it is used.
  ) words`

/**
 * A packed text is only a candidate: the terms may stand in a picture's bytes, or be spelled with escapes. So the rows
 * go on until there are $5 that surely match.
 */
const SEARCH = `
  select "threadId", "threadName", "agentId", agents.name as "agentName", archived, "updatedAt",
    "messageId", role, text, packed
  from (
    select threads.id as "threadId", threads.name as "threadName", threads.agent_id as "agentId", threads.archived,
      threads.updated_at as last_said, message->>'id' as "messageId", message->>'role' as role, text, packed, place,
      -- Old messages have no time of their own.
      coalesce(message->'metadata'->>'at', to_jsonb(runs.created_at)#>>'{}') as "updatedAt",
      count(*) filter (where not packed) over (
        order by threads.updated_at desc, threads.id, place desc rows between unbounded preceding and 1 preceding
      ) as sure_before
    from ${MESSAGES} cross join lateral ${WORDS}
    where ${MAY_BE_READ}
      and (threads.id = $6 or not exists (
        select from records where owner = $1 and kind = '${CLASSMATE_RUNS}' and data->>'threadId' = threads.id))
      and (message->>'role' <> 'user' or message->'metadata'->>'kind' is distinct from 'system')
      and (text ~* all ($3::text[]) or (packed and (text ~* all ($4::text[]) or text ~ '\\\\[u/]')))
  ) candidates
  left join agents on agents.owner = $1 and agents.id = "agentId"
  where sure_before < $5
  order by last_said desc, "threadId", place desc`

const READ = `
  with said as materialized (
    select message, place from ${MESSAGES} where ${MAY_BE_READ} and threads.id = $3
  )
  select message->>'role' as role, text, packed,
    (select jsonb_agg(jsonb_build_object(
        'name', coalesce(call->'function'->>'name', ''), 'arguments', coalesce(call->'function'->>'arguments', '')
      ) order by place)
      from jsonb_path_query(message, '$.toolCalls[*] ? (@ != null)') with ordinality as calls (call, place)
    ) as "toolCalls",
    -- Some providers number the calls of each answer anew: a result belongs to the nearest call with its id.
    (select call->'function'->>'name'
      from said other cross join lateral jsonb_path_query(other.message, '$.toolCalls[*]') as call
      where call->>'id' = said.message->>'toolCallId'
      order by other.place > said.place, abs(other.place - said.place) limit 1
    ) as "toolName",
    (select next.message->>'id' from said next
      where next.place > said.place and next.message->>'role' <> 'tool' order by next.place limit 1
    ) as "nextMessageId"
  from said cross join lateral ${WORDS} where message->>'id' = $4
  limit 1`
