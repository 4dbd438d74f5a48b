/**
 * The older way of driving the user's Chrome: tabs in a window of the session's own, each belonging to one run, and
 * protocol commands to them through the relay.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { SingleFlights } from '@assistant/server/core/util/single-flight'
import { messageOf } from '@assistant/server/core/util/text'
import { z } from 'zod'
import type { Labeler } from '../label.ts'
import { ExtensionLink, type LinkOptions, type LinkStatus, type Relay } from './link.ts'
import { PAGE_STATE, type PageState, type Script } from './page.ts'
import { TabBook, type TabRecord } from './tab-book.ts'

export interface SessionOptions extends LinkOptions {
  labeler: Labeler
}

/** The session as one run sees it. */
export interface BrowserRunView
  extends Pick<BrowserSession, 'cdp' | 'evaluate' | 'adopt' | 'closeTab' | 'waitLoaded' | 'info'>,
    Pick<TabBook, 'missing'>,
    Pick<Labeler, 'label'> {
  readonly tabs: Map<number, TabRecord>
  get current(): number | undefined
  set current(tabId: number)
  /** Connects, and claims a tab if the run has none. */
  ensure(): Promise<void>
  currentTab(): Promise<number>
  createTab(url: string): Promise<number>
}

interface Evaluation<T> {
  result: { value: T }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

const BLANK = 'about:blank'

const optionalText = z.string().optional()
const tabSchema = z.object({
  id: z.number(),
  windowId: z.number(),
  pendingUrl: optionalText,
  url: optionalText,
  title: optionalText,
})
const windowSchema = z.object({ tabs: z.array(tabSchema) })

export class BrowserSession {
  readonly #book = new TabBook()
  readonly #attaching = new SingleFlights<void>()
  readonly #link: ExtensionLink
  readonly #labeler: Labeler

  constructor(options: SessionOptions) {
    this.#labeler = options.labeler
    this.#link = new ExtensionLink(options, {
      onOpening: () => this.#book.forgetAll(),
      onEvent: (method, params) => this.#book.follow(method, params),
      onClose: () => this.#book.detachAll(),
    })
  }

  get connected(): boolean {
    return this.#link.connected
  }

  status(): Promise<LinkStatus> {
    return this.#link.status()
  }

  ensure(): Promise<Relay> {
    return this.#link.ensure()
  }

  forRun(run: string): BrowserRunView {
    const book = this.#book
    return {
      get tabs() {
        return new Map([...book.tabs].filter(([, tab]) => tab.run === run))
      },
      get current(): number | undefined {
        return book.current.get(run)
      },
      set current(tabId: number) {
        book.current.set(run, tabId)
      },
      ensure: () => this.ensure().then(() => book.claim(run)),
      currentTab: () => this.currentTab(run),
      createTab: (url) => this.createTab(run, url),
      missing: (tabId) => book.missing(tabId),
      label: (...picture) => this.#labeler.label(...picture),
      cdp: this.cdp.bind(this),
      evaluate: this.evaluate.bind(this),
      adopt: this.adopt.bind(this),
      closeTab: this.closeTab.bind(this),
      waitLoaded: this.waitLoaded.bind(this),
      info: this.info.bind(this),
    }
  }

  /** Opens a blank tab for a run that has none. */
  async currentTab(run: string): Promise<number> {
    await this.ensure()
    const { current, tabs } = this.#book
    this.#book.claim(run)
    const chosen = current.get(run)
    const tabId = chosen !== undefined && tabs.has(chosen) ? chosen : this.#book.own(run)[0]
    if (tabId === undefined) return this.createTab(run, BLANK)
    current.set(run, tabId)
    return tabId
  }

  /** The new tab becomes the run's current one. Neither it nor its window comes to the front. */
  async createTab(run: string, url: string): Promise<number> {
    await this.ensure()
    const [first] = this.#book.tabs.values()
    const tab = first ? await this.#openTab(url, first.windowId) : await this.#openWindow(url)
    if (!tab) throw new Error('Chrome 没有返回新标签页')
    const { id, windowId, title = '' } = tab
    const announced = this.#book.tabs.get(id)
    if (announced) announced.run = run
    else this.#book.track(id, { url: tab.pendingUrl || tab.url || url, title, run, windowId })
    this.#book.current.set(run, id)
    return id
  }

  /** Takes a tab that a page opened into that window, and makes it its run's current tab. */
  async adopt(tabId: number, windowId: number): Promise<void> {
    const tab = this.#tracked(tabId)
    if (tab.windowId !== windowId) {
      await this.#send('chrome.tabs.move', tabId, { windowId, index: -1 })
      tab.windowId = windowId
    }
    if (tab.run !== undefined) this.#book.current.set(tab.run, tabId)
    await this.waitLoaded(tabId, 10_000, tab.url)
  }

  async closeTab(tabId: number): Promise<void> {
    await this.#send('chrome.tabs.remove', tabId)
    this.#book.forget(tabId)
  }

  /** Fails for a tab that isn't tracked, and gives up one that the user has taken over. */
  async cdp<T = unknown>(tabId: number, method: string, params: object = {}): Promise<T> {
    try {
      await this.#attaching.run(`${tabId}`, () => this.#attach(tabId))
      return (await this.#command(tabId, method, params)) as T
    } catch (error) {
      if (!messageOf(error).includes('browser_user_intervened')) throw error
      this.#book.handOver(tabId)
      throw new Error(
        `用户正在看标签页 ${tabId}，它已交还给用户，墨萤不再操作它，这一步没有做。要继续请用 browser_open 新开一个标签页。`,
      )
    }
  }

  async evaluate<T>(tabId: number, expression: Script<T>): Promise<T> {
    const params = { expression, returnByValue: true, awaitPromise: true }
    const { result, exceptionDetails: thrown } = await this.cdp<Evaluation<T>>(tabId, 'Runtime.evaluate', params)
    if (thrown) throw new Error(`页面脚本出错：${thrown.exception?.description ?? thrown.text}`)
    return result.value
  }

  /** Answers the last state that was read, loaded or not. Never fails. */
  async waitLoaded(tabId: number, ms = 10_000, url = BLANK): Promise<PageState | undefined> {
    const deadline = Date.now() + ms
    // A new tab is a complete blank page until its address has begun to load.
    const mayBeBlank = !url || url === BLANK
    let last: PageState | undefined
    while (Date.now() < deadline && this.#book.tabs.has(tabId)) {
      const state = await this.evaluate(tabId, PAGE_STATE).catch(() => undefined)
      last = state ?? last
      if (state?.ready === 'complete' && (mayBeBlank || state.url !== BLANK)) break
      await sleep(250)
    }
    return last
  }

  /** What was last known, when Chrome can't be asked. */
  async info(tabId: number): Promise<{ url: string; title: string }> {
    type Answer = { targetInfo?: { url: string; title: string } }
    const answer = await this.cdp<Answer | undefined>(tabId, 'Target.getTargetInfo').catch(() => undefined)
    const tab = this.#book.tabs.get(tabId)
    const { url = '', title = '' } = answer?.targetInfo ?? tab ?? {}
    if (tab) Object.assign(tab, { url, title })
    return { url, title }
  }

  /** Closes the run's tabs. The last run also closes those that are nobody's. */
  async endRun(run: string): Promise<void> {
    this.#book.current.delete(run)
    const othersWork = [...this.#book.tabs.values()].some((tab) => tab.run !== undefined && tab.run !== run)
    if (!othersWork) return this.#closeAll()
    const tabIds = this.#book.own(run)
    for (const tabId of tabIds) this.#book.forget(tabId)
    await this.#removeTabs(tabIds)
  }

  async close(): Promise<void> {
    this.#labeler.close()
    await this.#closeAll().catch(() => {})
    await this.#link.close()
  }

  /** Only a window of our own goes whole: any other holds the user's tabs too. */
  async #closeAll(): Promise<void> {
    const { tabs, ownWindows } = this.#book
    const windows = [...ownWindows].filter((id) => [...tabs.values()].some(({ windowId }) => windowId === id))
    const elsewhere = [...tabs].filter(([, { windowId }]) => !ownWindows.has(windowId)).map(([id]) => id)
    this.#book.forgetAll()
    for (const windowId of windows) if (this.connected) await this.#send('chrome.windows.remove', windowId)
    await this.#removeTabs(elsewhere)
  }

  async #removeTabs(tabIds: number[]): Promise<void> {
    if (tabIds.length > 0 && this.connected) await this.#send('chrome.tabs.remove', tabIds)
  }

  async #openWindow(url: string) {
    const answer = await this.#send('chrome.windows.create', { url, focused: false, state: 'normal' })
    const tab = windowSchema.safeParse(answer).data?.tabs[0]
    if (tab) this.#book.ownWindows.add(tab.windowId)
    return tab
  }

  async #openTab(url: string, windowId: number) {
    return tabSchema.safeParse(await this.#send('chrome.tabs.create', { url, active: false, windowId })).data
  }

  async #attach(tabId: number): Promise<void> {
    await this.ensure()
    const tab = this.#tracked(tabId)
    if (tab.attached) return
    await this.#send('chrome.debugger.attach', { tabId }, '1.3')
    tab.attached = true
    await this.#command(tabId, 'Page.enable', {}).catch(() => {})
    // So that a page in a background window behaves as if it had the focus.
    await this.#command(tabId, 'Emulation.setFocusEmulationEnabled', { enabled: true }).catch(() => {})
  }

  #tracked(tabId: number): TabRecord {
    const tab = this.#book.tabs.get(tabId)
    if (!tab) throw new Error(this.#book.missing(tabId))
    return tab
  }

  #command(tabId: number, method: string, params: object): Promise<unknown> {
    return this.#send('chrome.debugger.sendCommand', { tabId }, method, params)
  }

  async #send(method: string, ...params: unknown[]): Promise<unknown> {
    return (await this.ensure()).send(method, params)
  }
}
