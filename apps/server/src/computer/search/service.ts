/** The web search of agents. Who does it follows from the model that the owner gave the search role. */
import { type SearchInput, searchInputSchema } from '#chat/engine/conversation/tools/web.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { reservedSessionId } from '../reserved-session.ts'
import { modelSearch } from './model-search.ts'
import { remoteSearch } from './remote-search.ts'
import type { WebSearchResult } from './result.ts'

interface SearchServiceOptions {
  store: Pick<Store, 'get' | 'insertIfAbsent'>
  config: Pick<ServerConfig, 'webSearchMcpUrl' | 'vorlixOrigin'>
}

export class SearchService {
  readonly #options: SearchServiceOptions

  constructor(options: SearchServiceOptions) {
    this.#options = options
  }

  /**
   * `session` is "chat:<thread id>" or "task:<task id>". Fails with a message for the model, or with the signal's
   * reason.
   */
  async search(
    owner: string,
    session: string,
    given: SearchInput,
    signal?: AbortSignal,
    model?: ResolvedModel,
  ): Promise<WebSearchResult> {
    const { store, config } = this.#options
    signal?.throwIfAborted()
    const input = searchInputSchema.parse(given)
    if (model?.service === 'codex' || model?.profile.baseUrl) {
      return modelSearch(input, model, { signal, session, gatewayOrigin: config.vorlixOrigin })
    }

    const sessionId = await reservedSessionId(store, owner, 'search-sessions', session)
    if (!sessionId) throw new Error(zhCN.computerErrors.searchReserve)
    return remoteSearch(input, { url: config.webSearchMcpUrl, sessionId, signal })
  }
}
