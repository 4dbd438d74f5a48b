/** Finding and reading messages in stored threads. Only a thread's newest list is read: it holds all that was said. */

import type { Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { howeverWritten } from '#core/util/pattern.ts'
import { head, tail } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { CLASSMATE_RUNS } from '../agents/classmates/types.ts'
import { parsePartList, textOf } from '../messages/content.ts'
import type { ToolCall } from '../messages/types.ts'
import { BEGINS_LIST } from './rows.ts'

export interface ConversationSearch {
  /**
   * The messages that hold all terms, in whatever case, those of the latest thread first. Archived threads and running
   * turns count. The system's notices don't, nor do copies of what these searches have answered, nor the message that is
   * being `asked`. An agent also finds what was handed to it.
   *
   * The same reminder may come and the same folder be listed each day. So of tool results that read alike only the newest
   * counts, and when there are too many hits, first those are left out, then what the agent has said.
   */
  searchConversations(
    owner: string,
    terms: readonly string[],
    options?: { agentId?: string; asked?: string; limit?: number },
  ): Promise<SearchHit[]>
  /** What the user has said next in the thread. In a hand-off that is nothing. */
  userSaidAfter(owner: string, hit: Pick<SearchHit, 'threadId' | 'messageId'>, limit: number): Promise<Said[]>
  readConversationMessage(
    owner: string,
    threadId: string,
    messageId: string,
    options?: { agentId?: string },
  ): Promise<FoundMessage | undefined>
}

/** The `sender` is whoever handed the work of a thread on, and speaks there in the user's place. */
type Speaker = 'user' | 'sender' | 'assistant' | 'tool'

interface Said {
  at: string
  text: string
}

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
  /** When it was said. */
  updatedAt: string
  role: Speaker
  text: string
  toolCalls?: ToolCall['function'][]
  /** The tool whose result it is, if it is one. */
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
  updatedAt: string
  role: Speaker
  toolCalls: ToolCall['function'][] | null
  toolName: string | null
  nextMessageId: string | null
}

export const MAX_HITS = 20
const EXCERPT_BEFORE = 60
const EXCERPT_AFTER = 120
/** So many messages are read for each hit, since most of them may be the same tool result. */
const REPETITIONS = 5

export function conversationSearch(store: Pick<Store, 'query'>): ConversationSearch {
  return {
    async searchConversations(owner, given, { agentId, asked, limit = MAX_HITS } = {}) {
      const terms = given.map((term) => term.toLowerCase()).filter(Boolean)
      const [first] = terms
      if (!first) return []
      const inJson = terms.map((term) => JSON.stringify(term).slice(1, -1))
      const patterns = [terms.map(howeverWritten), inJson.map(howeverWritten)]
      const { rows } = await store.query<Candidate>(SEARCH, [owner, agentId, ...patterns, limit * REPETITIONS, asked])
      const matching = rows.filter((row) => !row.packed || holdsAll(wordsOf(row), terms))
      const hits = withoutRepetitions(matching.map((row) => searchHit(row, first)))
      const chosen = new Set(hits.toSorted((a, b) => WEIGHT[b.role] - WEIGHT[a.role]).slice(0, limit))
      return hits.filter((hit) => chosen.has(hit))
    },

    async readConversationMessage(owner, threadId, messageId, { agentId } = {}) {
      const [row] = (await store.query<Read>(READ, [owner, agentId, threadId, messageId])).rows
      if (!row) return undefined
      const { updatedAt, role, toolCalls, toolName, nextMessageId } = row
      return {
        threadId,
        messageId,
        updatedAt,
        role,
        text: wordsOf(row),
        ...(toolCalls && { toolCalls }),
        ...(toolName && { toolName }),
        ...(nextMessageId && { nextMessageId }),
      }
    },

    async userSaidAfter(owner, { threadId, messageId }, limit) {
      const { rows } = await store.query<Words & Pick<Said, 'at'>>(SAID_AFTER, [
        owner,
        null,
        threadId,
        messageId,
        limit,
      ])
      return rows.map(({ at, ...words }) => ({ at, text: wordsOf(words) }))
    },
  }
}

/** Whose words count more. `SEARCH` has the same order. */
const WEIGHT: Record<Speaker, number> = { user: 2, sender: 2, assistant: 1, tool: 0 }

function wordsOf({ text, packed }: Words): string {
  const parts = packed && text ? parsePartList(text) : undefined
  return textOf(parts ?? text ?? '', '\n')
}

function holdsAll(text: string, terms: readonly string[]): boolean {
  return terms.every((term) => placeOf(term, text))
}

/** Looks in the text as it stands: the lowercased one may have another length. */
function placeOf(term: string, text: string): RegExpExecArray | null {
  return new RegExp(howeverWritten(term), 'iu').exec(text)
}

function searchHit({ text, packed, agentName, ...row }: Candidate, term: string): SearchHit {
  return {
    ...row,
    agentName: agentName ?? (row.agentId === DEFAULT_AGENT ? zhCN.agents.defaultName : ''),
    excerpt: excerpt(wordsOf({ text, packed }), term),
  }
}

function withoutRepetitions(hits: readonly SearchHit[]): SearchHit[] {
  const told = new Set<string>()
  return hits.filter(({ role, excerpt }) => {
    const isRepeated = role === 'tool' && told.has(excerpt)
    told.add(excerpt)
    return !isRepeated
  })
}

function excerpt(text: string, term: string): string {
  const { index = 0, 0: found = '' } = placeOf(term, text) ?? {}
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

/** When a message was said. Old ones have no time of their own. */
const SAID_AT = `coalesce(message->'metadata'->>'at', to_jsonb(runs.created_at)#>>'{}')`

/** The thread of a hand-off: what stands there in the user's role is another agent's. */
const WAS_HANDED_ON = `
  (threads.id in (select data->>'threadId' from records where owner = $1 and kind = '${CLASSMATE_RUNS}')) is true`

const SPEAKER = `case when message->>'role' = 'user' and ${WAS_HANDED_ON} then 'sender' else message->>'role' end`

/** How a hit or a read message looks in a stored result. A tool may have put a note in front. */
const FOUND_BEFORE = `
  message->>'role' = 'tool'
  and left(text, 500) ~ '"threadId":"[^"]*","messageId":"[^"]*","(from|title|updatedAt)":'`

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
      threads.updated_at as last_said, message->>'id' as "messageId", ${SPEAKER} as role, text, packed, place,
      ${SAID_AT} as "updatedAt",
      count(*) filter (where not packed) over (
        order by array_position(array['user', 'assistant'], message->>'role'), threads.updated_at desc, threads.id, place desc
        rows between unbounded preceding and 1 preceding
      ) as sure_before
    from ${MESSAGES} cross join lateral ${WORDS}
    where ${MAY_BE_READ}
      and ($2 is not null or not ${WAS_HANDED_ON})
      and message->>'id' is distinct from $6
      and (message->>'role' <> 'user' or message->'metadata'->>'kind' is distinct from 'system')
      and (text ~* all ($3::text[]) or (packed and (text ~* all ($4::text[]) or text ~ '\\\\[u/]')))
      and not (${FOUND_BEFORE})
  ) candidates
  left join agents on agents.owner = $1 and agents.id = "agentId"
  where sure_before < $5
  order by last_said desc, "threadId", place desc`

const SAID_IN_THREAD = `
  with said as materialized (
    select message, place, ${SPEAKER} as speaker, ${SAID_AT} as at
    from ${MESSAGES} where ${MAY_BE_READ} and threads.id = $3
  )`

const READ = `${SAID_IN_THREAD}
  select at as "updatedAt", speaker as role, text, packed,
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

const SAID_AFTER = `${SAID_IN_THREAD}
  select at, text, packed from said cross join lateral ${WORDS}
  where place > (select place from said where message->>'id' = $4 limit 1)
    and speaker = 'user' and message->'metadata'->>'kind' is distinct from 'system' and text ~ '\\S'
  order by place limit $5`
