/** Searching with a model: Codex does it itself, any other has its provider do it. */
import { codexComplete } from '#chat/codex/agent/index.ts'
import type { SearchInput } from '#chat/engine/conversation/tools/web.ts'
import { type CodexModel, type ModelProfile, providerBaseUrls, type ResolvedModel } from '#chat/models/profile.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { SEARCH_TIMEOUT_MS, type WebSearchResult } from './result.ts'
import { deepSeekSearch, searchItemSchema, searchItems } from './search-api.ts'

interface ModelSearchOptions {
  /** The model gateway serves the search API at a path of its own. */
  gatewayOrigin: string
  signal?: AbortSignal
  timeoutMs?: number
  /** The thread or task, for the model gateway. */
  session?: string
}

/** Fails with a message for the model, or with the signal's reason. */
export function modelSearch(
  input: SearchInput,
  model: ResolvedModel,
  { gatewayOrigin, session, ...limits }: ModelSearchOptions,
): Promise<WebSearchResult> {
  if (model.service === 'codex') return codexSearch(input, model, limits)
  return deepSeekSearch(input, {
    ...limits,
    apiKey: model.apiKey,
    endpoint: searchEndpoint(model.profile, gatewayOrigin),
    fetch: model.fetchFor?.(session),
  })
}

function searchEndpoint(profile: Pick<ModelProfile, 'kind' | 'baseUrl'>, gatewayOrigin: string): string {
  const base = profile.baseUrl ?? providerBaseUrls[profile.kind]
  const url = URL.parse(base)
  if (url?.origin === gatewayOrigin && /^\/gateway(\/v1)?\/?$/.test(url.pathname)) {
    return `${gatewayOrigin}/gateway/deepseek/v1/tools/search`
  }
  return `${base.replace(/\/(v1|anthropic)\/?$/, '').replace(/\/$/, '')}/v1/tools/search`
}

const CODEX_SEARCH_PROMPT =
  '用网页搜索核实用户的问题。只返回 JSON，不要别的文字：' +
  '{"results":[{"url":"来源网址","title":"标题","snippet":"来源能支持的简短摘录","date":null}]}。不要编造来源。'

/** A model that gets one source's form wrong can't be trusted with the others: that fails the search. */
async function codexSearch(
  input: SearchInput,
  model: CodexModel,
  { signal, timeoutMs = SEARCH_TIMEOUT_MS }: Pick<ModelSearchOptions, 'signal' | 'timeoutMs'>,
): Promise<WebSearchResult> {
  const timer = AbortSignal.timeout(timeoutMs)
  const reply = await codexComplete(model, {
    system: CODEX_SEARCH_PROMPT,
    prompt: JSON.stringify(input),
    webSearch: true,
    signal: signal ? AbortSignal.any([timer, signal]) : timer,
  }).catch((error) => {
    signal?.throwIfAborted()
    throw timer.aborted ? new Error(zhCN.search.timedOut) : error
  })

  const items = searchItemSchema.array().parse(searchItems(reply))
  const results = items.map(({ url, title, snippet, summary, date }) => ({
    url,
    title: title ?? null,
    excerpts: [snippet ?? summary ?? ''],
    publish_date: date ?? null,
  }))
  return { provider: 'codex', results, warnings: [], truncated: false }
}
