/** Which tabs the session tracks and whose they are, kept up to date from the extension's events. */
import { isRecord } from '@assistant/server/core/util/json'
import { z } from 'zod'

export interface TabRecord {
  url: string
  title: string
  /** The debugger is attached. */
  attached: boolean
  run?: string
  windowId: number
  /** The tabs that its page opened, and the addresses that it asked a window for, since the tools last looked. */
  opened: number[]
  popups: string[]
  /** The page's address at the tools' last listing. */
  listedUrl?: string
}

const createdSchema = z.object({
  tabId: z.number(),
  openerTabId: z.number().nullish(),
  windowId: z.number(),
  url: z.string().catch(''),
})
const navigationSchema = z.object({ frame: z.object({ parentId: z.string().optional(), url: z.string().optional() }) })
const popupSchema = z.object({ userGesture: z.literal(true), url: z.string().regex(/^https?:/i) })

export class TabBook {
  /** In the order in which they became tracked. */
  readonly tabs = new Map<number, TabRecord>()
  /** Each run's current tab. */
  readonly current = new Map<string, number>()
  /** The windows that the session made, as long as the user has taken no tab in them. */
  readonly ownWindows = new Set<number>()
  readonly #closed = new Set<number>()

  own(run: string): number[] {
    return [...this.tabs].filter(([, tab]) => tab.run === run).map(([id]) => id)
  }

  /** Gives a run without tabs the first that is nobody's. */
  claim(run: string): void {
    const [id, tab] = [...this.tabs].find(([, tab]) => tab.run === undefined) ?? []
    if (id === undefined || !tab || this.own(run).length > 0) return
    tab.run = run
    this.current.set(run, id)
  }

  /** Why that tab can't be used, for the model. */
  missing(tabId: number): string {
    return this.#closed.has(tabId)
      ? `标签页 ${tabId} 已经关掉了（用户关掉它或它所在的窗口也算），不能再操作；要继续请用 browser_open 新开一个。`
      : `没有标签页 ${tabId}；先用 browser_tabs 看看有哪些。`
  }

  track(tabId: number, tab: Pick<TabRecord, 'url' | 'title' | 'run' | 'windowId'>): void {
    this.tabs.set(tabId, { ...tab, attached: false, opened: [], popups: [] })
  }

  forget(tabId: number): void {
    const run = this.tabs.get(tabId)?.run
    this.tabs.delete(tabId)
    if (run === undefined || this.current.get(run) !== tabId) return
    const [next] = this.own(run)
    if (next === undefined) this.current.delete(run)
    else this.current.set(run, next)
  }

  /** The tab is the user's from now on, so its window must outlast ours. */
  handOver(tabId: number): void {
    const tab = this.tabs.get(tabId)
    if (tab) this.ownWindows.delete(tab.windowId)
    this.forget(tabId)
  }

  forgetAll(): void {
    this.tabs.clear()
    this.current.clear()
    this.ownWindows.clear()
  }

  detachAll(): void {
    for (const tab of this.tabs.values()) tab.attached = false
  }

  follow(event: string, [subject, method, params]: unknown[]): void {
    if (event === 'extension.tabCreated') this.#created(subject)
    const tabId = isRecord(subject) ? subject.tabId : subject
    if (typeof tabId !== 'number') return
    const tab = this.tabs.get(tabId)
    if (!tab) return
    switch (event) {
      case 'chrome.tabs.onRemoved':
        this.#closed.add(tabId)
        this.forget(tabId)
        break
      case 'extension.inputRevoked':
        this.handOver(tabId)
        break
      case 'chrome.debugger.onDetach':
        tab.attached = false
        break
      case 'chrome.debugger.onEvent':
        followPage(tab, method, params)
    }
  }

  #created(event: unknown): void {
    const created = createdSchema.safeParse(event).data
    if (!created || this.tabs.has(created.tabId)) return
    const { tabId, openerTabId, windowId, url } = created
    const hasOpener = typeof openerTabId === 'number'
    const opener = hasOpener ? this.tabs.get(openerTabId) : undefined
    if (hasOpener && !opener) return
    this.track(tabId, { url, title: '', run: opener?.run, windowId })
    opener?.opened.push(tabId)
  }
}

function followPage(tab: TabRecord, method: unknown, params: unknown): void {
  if (method === 'Page.frameNavigated') {
    const frame = navigationSchema.safeParse(params).data?.frame
    if (frame && !frame.parentId) Object.assign(tab, { url: frame.url ?? tab.url, title: '' })
  } else if (method === 'Page.windowOpen') {
    const popup = popupSchema.safeParse(params).data
    if (popup) tab.popups.push(popup.url)
  }
}
