/*
 * Looks up a bare project name in GitHub's repository search and hands back at most four matches,
 * reshaped and shortened by the zod schema; a refused request becomes an `AppError` with a text
 * for the user.
 */
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { discardBody } from '#core/util/response.ts'
import { head } from '#core/util/text.ts'
import { timelyFetch } from './download.ts'

const SEARCH = 'https://api.github.com/search/repositories'
const HEADERS = { Accept: 'application/vnd.github+json', 'User-Agent': 'orvanel-mcp-installer' }
const MAX_RESULTS = 4
const MAX_DESCRIPTION_CHARS = 350

const repository = z
  .object({
    full_name: z.string(),
    html_url: z.string(),
    description: z.string().nullish(),
    archived: z.boolean().default(false),
  })
  .transform(({ full_name, html_url, description, archived }) => ({
    name: full_name,
    source: html_url,
    description: head(description ?? '', MAX_DESCRIPTION_CHARS),
    archived,
  }))
const answer = z.object({ items: z.array(repository).default([]) })

/** Public repositories on GitHub, for a user who has only named a project. */
export async function findSources(query: string, signal?: AbortSignal): Promise<z.output<typeof repository>[]> {
  // Encoding keeps an `&` in the query from adding parameters: "a b" is sent as
  // `q=a+b+in%3Aname%2Cdescription`.
  const search = new URLSearchParams({ q: `${query.trim()} in:name,description`, per_page: `${MAX_RESULTS}` })
  const response = await timelyFetch(`${SEARCH}?${search}`, signal, HEADERS)
  // A body without `items` gives an empty list; one of another shape makes `parse` throw, which is
  // no `AppError`.
  if (response.ok) return answer.parse(await response.json()).items.slice(0, MAX_RESULTS)

  await discardBody(response)
  // GitHub uses both statuses for its rate limits.
  if (response.status === 403 || response.status === 429) {
    throw new AppError('GitHub 搜索暂时限流。已有仓库链接可以直接解析，不必等搜索恢复。', 422)
  }
  throw new AppError(`仓库搜索失败（${response.status}）。`, 422)
}
