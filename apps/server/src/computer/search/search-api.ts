/** Searching through a model provider's search API: one request for each query, merged into one list. */
import { setTimeout as sleep } from 'node:timers/promises'
import { z } from 'zod'
import type { SearchInput } from '#chat/engine/conversation/tools/web.ts'
import { DEFAULT_SEARCH_URL } from '#chat/models/profile.ts'
import { parseFencedJson, parseJson } from '#core/util/json.ts'
import { discardBody, readAtMost } from '#core/util/response.ts'
import { head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  MAX_ANSWER_BYTES,
  MAX_RESULTS,
  SEARCH_TIMEOUT_MS,
  type SearchSource,
  sourceDateSchema,
  sourceUrlSchema,
  validItems,
  type WebSearchResult,
  withinLimits,
} from './result.ts'

export interface SearchApiOptions {
  apiKey: string
  endpoint?: string
  signal?: AbortSignal
  timeoutMs?: number
  fetch?: typeof fetch
}

const MAX_QUERY_CHARACTERS = 128
/**
 * Two pauses make at most three tries for each query.
 */
const RETRY_DELAYS_MS = [1000, 2000]
const MAX_ERROR_BYTES = 2000
const MAX_DETAIL_LENGTH = 300

const texts = zhCN.search
const answerSchema = z.object({ results: z.array(z.unknown()) })
/**
 * An empty message doesn't fit, so that the raw body is reported instead.
 */
const refusalSchema = z.object({ error: z.object({ message: z.string().min(1) }) })

/**
 * Also checks the sources that Codex returns. Only the URL is required.
 */
export const searchItemSchema = z.object({
  url: sourceUrlSchema,
  title: z.string().nullish(),
  snippet: z.string().nullish(),
  summary: z.string().nullish(),
  date: sourceDateSchema,
})

/** A query that fails becomes a warning. The search fails when all do, or with the signal's reason. */
export async function deepSeekSearch(input: SearchInput, options: SearchApiOptions): Promise<WebSearchResult> {
  // One timer covers all queries with their retries. It is kept apart from the joined signal to
  // tell a timeout from the caller's abort.
  const timer = AbortSignal.timeout(options.timeoutMs ?? SEARCH_TIMEOUT_MS)
  const signal = options.signal ? AbortSignal.any([timer, options.signal]) : timer

  // Each query catches its own failure and yields a string in place of an answer, so one failure
  // doesn't reject the others. The type of an outcome is what tells them apart below.
  const outcomes = await Promise.all(
    input.search_queries.map((query) =>
      ask(query, input.objective, { ...options, signal }).catch((error) =>
        texts.queryFailed(query, timer.aborted ? texts.slow : masked(messageOf(error), options.apiKey)),
      ),
    ),
  )
  // An abort by the caller also fails the running queries. Without this check it would come out as
  // a list of warnings, or as a partial result.
  options.signal?.throwIfAborted()
  const warnings = outcomes.filter((outcome) => typeof outcome === 'string')
  const answers = outcomes.filter((outcome) => typeof outcome !== 'string')
  // An answer with no results still counts as an answer, so a search that finds nothing succeeds.
  if (answers.length === 0) throw new Error(timer.aborted ? texts.timedOut : texts.failed(warnings.join('；')))

  return withinLimits('deepseek', {
    sources: merged(answers.map(({ valid }) => valid.map(toSource))),
    dropped: answers.reduce((sum, { dropped }) => sum + dropped, 0),
    warnings,
  })
}

/** The items of an answer, not yet checked. */
export function searchItems(answer: string): unknown[] {
  const { data } = answerSchema.safeParse(parseFencedJson(answer))
  if (!data) throw new Error(texts.invalid)
  return data.results
}

async function ask(query: string, objective: string, options: SearchApiOptions) {
  // Spreading the text splits it by code points, so the cut can't halve a surrogate pair.
  const shortened = (text: string) => [...text].slice(0, MAX_QUERY_CHARACTERS).join('')
  const response = await post(
    { query: shortened(query), count: MAX_RESULTS, ori_question: shortened(objective) },
    options,
  )

  if (!response.ok) {
    const body = (await readAtMost(response, MAX_ERROR_BYTES)).toString()
    const detail = refusalSchema.safeParse(parseJson(body)).data?.error.message ?? body
    // Masked first: the cut could leave half a key, which no mask would find.
    throw new Error(`HTTP ${response.status} ${head(masked(detail, options.apiKey), MAX_DETAIL_LENGTH)}`.trim())
  }
  // The extra byte tells an answer that is too long from one that just fits: 1,048,577 bytes read
  // means too large.
  const answer = await readAtMost(response, MAX_ANSWER_BYTES + 1)
  if (answer.length > MAX_ANSWER_BYTES) throw new Error(texts.tooLarge)
  return validItems(searchItems(answer.toString()), searchItemSchema)
}

/** Tries again while the service is busy. The last answer is yielded whatever its status. */
async function post(body: object, options: SearchApiOptions): Promise<Response> {
  const { apiKey, endpoint = DEFAULT_SEARCH_URL, signal, fetch: send = fetch } = options
  const request = () =>
    send(endpoint, {
      method: 'POST',
      headers: { authorization: `Bearer ${apiKey}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
      redirect: 'error',
      signal,
    })

  // Only a status of 408, 429 or at least 500 leads to another try. A request that rejects, as on
  // a refused connection, ends the query at once.
  for (const delay of RETRY_DELAYS_MS) {
    const response = await request()
    if (response.status !== 408 && response.status !== 429 && response.status < 500) return response
    await discardBody(response)
    // The signal cuts the pause short, so a waiting query doesn't outlast the search.
    await sleep(delay, undefined, { signal })
  }
  // The last try stands outside the loop, because no pause follows it. Its status is left for ask
  // to judge.
  return request()
}

/**
 * An empty string counts as missing: an empty summary gives way to the snippet, and an empty title
 * becomes null. Only a numeric fragment is removed, so "a1#12" becomes "a1" while "b3#part" stays.
 */
function toSource({ url, title, snippet, summary, date }: z.output<typeof searchItemSchema>): SearchSource {
  const excerpt = summary || snippet
  return {
    url: url.replace(/#\d+$/, ''),
    title: title || null,
    excerpts: excerpt ? [excerpt] : [],
    publish_date: date ?? null,
  }
}

/** Takes from the queries' sources in rotation, so that each gets its best ones in. Each page comes once. */
function merged(lists: SearchSource[][]): SearchSource[] {
  // Sorts by the place within each list alone. The sort is stable, so equal places keep the order
  // of the queries: [a1, a2] and [b1, b2] give a1, b1, a2, b2.
  const ranked = lists.flatMap((list) => [...list.entries()]).sort(([a], [b]) => a - b)
  const byPage = new Map<string, SearchSource>()
  for (const [, source] of ranked) {
    // This form serves only for comparing, and ignores the fragment and one closing slash. The
    // source keeps its own URL.
    const page = source.url.replace(/#.*/s, '').replace(/\/$/, '')
    if (!byPage.has(page)) byPage.set(page, source)
  }
  return [...byPage.values()]
}

/**
 * An empty key is skipped, since replaceAll would otherwise put the mask between all characters.
 */
function masked(text: string, apiKey: string): string {
  return apiKey ? text.replaceAll(apiKey, '***') : text
}
