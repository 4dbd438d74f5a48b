/**
 * A post from its site's own data, for when the markup lacks it: from the API responses that the tab has received, or
 * from the state that the page was served with. Nothing here fails: what can't be read is not found.
 */
import type { Engine, TabEvent, ToolSession } from '@assistant/browser-cu'
import { SITES } from '@assistant/domain/sites'
import { parseJson } from '@assistant/server/core/util/json'
import { answerOf } from '../channel.ts'
import { XHS_STATE_CAPTURE } from './capture.ts'
import { type FoundPost, isWatched, postPage } from './post-pages.ts'
import { at, type Social, textAt } from './site-data.ts'
import { noteInState } from './xiaohongshu.ts'

export type Commands = Pick<ToolSession, 'call'>

type EventSource = Pick<Engine, 'cdpEvents'> & Record<'on' | 'off', (name: 'event', listener: Listener) => unknown>
type Listener = (event: TabEvent) => void

interface ObservedResponse {
  tabId: number
  /** Names the frame or worker that asked, unless the page itself did. */
  sessionId?: string
  requestId: unknown
  url: URL
  finished: boolean
}

const MAX_RESPONSES = 40
const MAX_BODY_CHARS = 4_000_000

/** Remembers only where the responses are. Their bodies stay in Chrome until a card needs one. */
export class PostResponses {
  /** Oldest first. */
  readonly #responses = new Map<string, ObservedResponse>()
  readonly #waiters = new Set<() => void>()
  readonly #engine: EventSource

  constructor(engine: EventSource) {
    this.#engine = engine
    engine.on('event', this.#record)
    for (const { source, ...event } of engine.cdpEvents) {
      this.#record({ tabId: source.tabId, cdpSessionId: source.sessionId, ...event })
    }
  }

  close(): void {
    this.#engine.off('event', this.#record)
    this.#wake()
  }

  /** The page's post from the newest response that holds it, waiting up to `waitMs` for one to arrive. */
  async read(
    service: Commands,
    tabId: number,
    pageUrl: string,
    { waitMs = 0, signal, poster }: { waitMs?: number; signal?: AbortSignal; poster?: string } = {},
  ): Promise<FoundPost | undefined> {
    const page = postPage(pageUrl)
    if (!page) return undefined
    const { api, id } = page
    const deadline = Date.now() + waitMs
    const tried = new Set<ObservedResponse>()
    const untried = (it: ObservedResponse) =>
      it.tabId === tabId && it.finished && !tried.has(it) && api.serves(it.url) && api.carries(it.url, id)

    for (;;) {
      // Looked for anew each time: one may have finished while a body was being read.
      const response = [...this.#responses.values()].findLast(untried)
      if (response) {
        tried.add(response)
        const found = api.read(await bodyOf(service, response), id, poster)
        if (found.social || found.video) return found
      } else if (Date.now() >= deadline || signal?.aborted) {
        return undefined
      } else {
        await this.#changed(deadline - Date.now(), signal)
      }
    }
  }

  readonly #record = ({ tabId, cdpSessionId: sessionId, method, params }: TabEvent) => {
    const { requestId, response } = params
    if (!requestId) return
    const key = `${tabId}:${sessionId ?? ''}:${requestId}`
    const known = this.#responses.get(key)
    if (method === 'Network.loadingFinished' && known) {
      known.finished = true
      this.#wake()
    } else if (method === 'Network.responseReceived') {
      const url = URL.parse(textAt(response, 'url'))
      if (at(response, 'status') !== 200 || !url || !isWatched(url)) return
      this.#responses.delete(key)
      this.#responses.set(key, { tabId, sessionId, requestId, url, finished: false })
      for (const old of [...this.#responses.keys()].slice(0, -MAX_RESPONSES)) this.#responses.delete(old)
    }
  }

  #wake(): void {
    for (const waiter of this.#waiters) waiter()
  }

  #changed(ms: number, signal: AbortSignal | undefined): Promise<void> {
    return new Promise((resolve) => {
      const waiter = () => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', waiter)
        this.#waiters.delete(waiter)
        resolve()
      }
      const timer = setTimeout(waiter, ms)
      signal?.addEventListener('abort', waiter)
      this.#waiters.add(waiter)
    })
  }
}

/** The note that a Xiaohongshu page was served with. */
export async function servedPost(service: Commands, tabId: number, pageUrl: string): Promise<Social | undefined> {
  const page = postPage(pageUrl)
  if (page?.site !== SITES.xiaohongshu) return undefined
  const { value } = await command(service, tabId, { type: 'playwright_evaluate', expression: XHS_STATE_CAPTURE })
  return Array.isArray(value) ? noteInState(value.join(''), page.id) : undefined
}

/** The answer of a `browser_call` command on that tab. A failure is its member `error`. */
export async function command(service: Commands, tabId: number, members: object): Promise<Record<string, unknown>> {
  return answerOf(await service.call('browser_call', { command: { ...members, tab_id: `${tabId}` } }))
}

async function bodyOf(service: Commands, { tabId, sessionId, requestId }: ObservedResponse): Promise<unknown> {
  const { body, base64Encoded } = await command(service, tabId, {
    type: 'tab_cdp_call',
    method: 'Network.getResponseBody',
    params: { requestId },
    ...(sessionId && { target: { sessionId } }),
  })
  if (typeof body !== 'string' || body.length > MAX_BODY_CHARS) return undefined
  return parseJson(base64Encoded ? Buffer.from(body, 'base64').toString() : body)
}
