/** The public web: searching it, and reading one page. */
import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ResolvedModel } from '../../../models/profile.ts'
import type { ZovService } from '../../../zov/service.ts'
import type { ToolDefinition } from '../../tool.ts'
import { browseDefinition, PAGE_BUDGET } from '../../tool-registry.ts'
import type { AgentModels } from '../models.ts'
import type { Turn } from '../turn.ts'
import { fallibleTool } from './fallible.ts'

export interface WebSearch {
  /** Through the model's provider when there is a model, else through the remote search service. */
  search(
    owner: string,
    session: string,
    input: SearchInput,
    signal: AbortSignal,
    model?: ResolvedModel,
  ): Promise<unknown>
}

export interface PageReader {
  /** Opens the page in the thread's browser session. `url` of the answer is where the page has ended up. */
  observeForThread(owner: string, threadId: string, url: string, signal: AbortSignal): Promise<Page>
}

interface Page {
  url: string
  text: string
  truncated: boolean
}

export type SearchInput = z.output<typeof searchInputSchema>

export const searchInputSchema = z.object({
  objective: z.string().trim().min(1).max(2000),
  search_queries: z.array(z.string().trim().min(1).max(200)).min(1).max(5),
})

export function searchWeb(web: WebSearch, models: Pick<AgentModels, 'search'>, turn: Turn): ToolDefinition {
  const { owner, threadId, signal } = turn
  return fallibleTool(turn, {
    name: 'search_web',
    description: zhCN.chatTools.searchWeb,
    parameters: searchInputSchema,
    fallback: zhCN.chatTools.searchFailed,
    execute: async (input) => web.search(owner, `chat:${threadId}`, input, signal, await models.search?.()),
  })
}

/** What it has read may back a choice panel of this turn. */
export function browseWeb(
  browser: PageReader,
  choices: Pick<ZovService, 'noteEvidence'> | undefined,
  turn: Turn,
): ToolDefinition {
  return fallibleTool(turn, {
    ...browseDefinition,
    fallback: zhCN.chatTools.browseFailed,
    async execute({ url }) {
      const page = readablePage(await browser.observeForThread(turn.owner, turn.threadId, url, turn.signal))
      await choices?.noteEvidence(turn, 'web', page.url, page.text)
      return page
    },
  })
}

/** Within the tool's budget: what the registry cuts off would take the word that something is missing with it. */
export function readablePage<Read extends Page>(page: Read): Read {
  if (!page.text.trim()) throw new Error(zhCN.chatTools.blankPage)
  if (JSON.stringify(page).length <= PAGE_BUDGET) return page
  // Tasks read up to 100,000 characters. What JSON adds for its line breaks concerns only those that are kept.
  const text = head(page.text, PAGE_BUDGET)
  const excess = JSON.stringify({ ...page, text }).length - PAGE_BUDGET
  return { ...page, text: head(text, text.length - excess), truncated: true }
}
