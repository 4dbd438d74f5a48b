/** What a search yields, whoever did it, and the limits that it keeps. */
import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

export interface WebSearchResult {
  provider: 'codex' | 'deepseek' | 'parallel'
  results: SearchSource[]
  /** What went wrong without failing the whole search. */
  warnings: string[]
  /** Whether anything was dropped or cut. */
  truncated: boolean
}

export interface SearchSource {
  url: string
  title: string | null
  excerpts: string[]
  publish_date: string | null
}

/** The time for all queries and retries of one search together. */
export const SEARCH_TIMEOUT_MS = 45_000
export const MAX_ANSWER_BYTES = 1024 * 1024
export const MAX_RESULTS = 10
export const MAX_WARNING_LENGTH = 500
const MAX_WARNINGS = 10
const MAX_TITLE_LENGTH = 300
/** The length of the excerpts of all results together. */
const MAX_EXCERPTS_LENGTH = 30_000

export const sourceUrlSchema = z.url({ protocol: /^https?$/ }).max(4096)
export const sourceDateSchema = z.string().max(100).nullish()

/** The items that fit the schema, and how many didn't. */
export function validItems<Schema extends z.ZodType>(items: unknown[], schema: Schema) {
  const valid = items.flatMap((item) => schema.safeParse(item).data ?? []) as z.output<Schema>[]
  return { valid, dropped: items.length - valid.length }
}

export function withinLimits(
  provider: WebSearchResult['provider'],
  { sources, dropped, warnings }: { sources: SearchSource[]; dropped: number; warnings: string[] },
): WebSearchResult {
  let truncated = dropped > 0
  function noting<Value extends { length: number }>(whole: Value, kept: Value): Value {
    truncated ||= kept.length < whole.length
    return kept
  }
  const first = <Item>(items: Item[], count: number) => noting(items, items.slice(0, count))
  const cut = (text: string, length: number) => noting(text, head(text, length))

  let budget = MAX_EXCERPTS_LENGTH
  function withinBudget(excerpt: string): string {
    const kept = cut(excerpt, budget)
    budget -= kept.length
    return kept
  }

  const results = first(sources, MAX_RESULTS).map((source) => ({
    ...source,
    title: source.title && cut(source.title, MAX_TITLE_LENGTH),
    excerpts: source.excerpts.map(withinBudget).filter(Boolean),
  }))
  const all = dropped > 0 ? [zhCN.search.dropped(dropped), ...warnings] : warnings
  const told = first(all, MAX_WARNINGS).map((warning) => cut(warning, MAX_WARNING_LENGTH))
  return { provider, results, warnings: told, truncated }
}
