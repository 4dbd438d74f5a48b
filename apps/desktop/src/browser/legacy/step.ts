/** What every acting tool does around its action: look at the page before, and tell what has become of it after. */
import { setTimeout as sleep } from 'node:timers/promises'
import { COLLECT, formatPage, type Gone, type Listing, PAGE_STATE, type PageState, type Script } from './page.ts'
import type { BrowserRunView } from './session.ts'

export async function list(view: BrowserRunView, tabId: number): Promise<Listing & { text: string }> {
  const listing = await view.evaluate(tabId, COLLECT)
  const tab = view.tabs.get(tabId)
  if (tab) Object.assign(tab, { url: listing.url, title: listing.title, listedUrl: listing.url })
  return { ...listing, text: formatPage(listing) }
}

export class Step {
  /** The page before the action, if it could be read. */
  readonly before?: PageState
  readonly #view: BrowserRunView
  readonly #tabId: number
  readonly #tabCount: number
  #rereadNote = ''

  private constructor(view: BrowserRunView, tabId: number, before?: PageState) {
    this.before = before
    this.#view = view
    this.#tabId = tabId
    this.#tabCount = view.tabs.size
  }

  /** A step in the run's current tab. */
  static async begin(view: BrowserRunView): Promise<Step> {
    const tabId = await view.currentTab()
    return new Step(view, tabId, await view.evaluate(tabId, PAGE_STATE).catch(() => undefined))
  }

  /** A step on element `n`. A page that has changed since its listing is listed again first. */
  static async beginOn(view: BrowserRunView, n: number): Promise<Step> {
    const step = await Step.begin(view)
    const { before } = step
    const listedUrl = view.tabs.get(step.#tabId)?.listedUrl
    if (before?.listed && (!listedUrl || listedUrl === before.url)) return step

    const stale = `清单已过期（${before?.listed ? `网址从 ${listedUrl} 变成了 ${before.url}` : '页面重载过'}）`
    const { items, total, text } = await list(view, step.#tabId)
    const item = items[n - 1]
    if (!item) throw new Error(`${stale}，重读后只有 ${total} 个元素，没有编号 ${n}。新清单：\n${text}`)
    step.#rereadNote = `${stale}，已重读，按新清单的 [${n}]「${item.text}」操作。\n`
    return step
  }

  send<T>(method: string, params?: object): Promise<T> {
    return this.#view.cdp<T>(this.#tabId, method, params)
  }

  evaluate<T>(script: Script<T>): Promise<T> {
    return this.#view.evaluate(this.#tabId, script)
  }

  waitLoaded(ms: number): Promise<PageState | undefined> {
    return this.#view.waitLoaded(this.#tabId, ms)
  }

  /** Evaluates a script about element `n`. When that is gone, fails with a fresh listing to choose from. */
  async onElement<T extends object>(n: number, script: Script<T>): Promise<Exclude<T, Gone>> {
    const answer = await this.evaluate(script)
    const error = 'error' in answer && answer.error
    if (error !== 'detached' && error !== 'missing') return answer as Exclude<T, Gone>
    const { total, text } = await list(this.#view, this.#tabId)
    const gone = error === 'detached' ? `编号 ${n} 的元素已经不在页面上` : `清单里没有编号 ${n}`
    throw new Error(`${gone}（现有 ${total} 个）。重读后的清单：\n${text}`)
  }

  /** The tool's answer: what was done, where that has led, and the listing of the page that is now current. */
  async finish(done: string, pauseMs = 600): Promise<string> {
    if (pauseMs > 0) await sleep(pauseMs)
    const [urlBefore, url] = [this.before?.url ?? '', (await this.waitLoaded(8000))?.url]
    const navigation = url && url !== urlBefore ? `，页面从 ${urlBefore} 跳到了 ${url}` : '，网址没变'
    const { tabId, note } = await this.#followNewTab()
    return `${this.#rereadNote}${done}${navigation}${note}\n${(await list(this.#view, tabId)).text}`
  }

  async #followNewTab(): Promise<{ tabId: number; note: string }> {
    const { tabs } = this.#view
    const more =
      tabs.size > this.#tabCount ? '，并且开了新标签页（browser_tabs 可见，用 browser_open 的 tab 切过去）' : ''
    const tab = tabs.get(this.#tabId)
    const children = tab?.opened.splice(0) ?? []
    // A sign-in window may have closed itself already. It isn't opened a second time.
    const opened = children.find((id) => tabs.has(id))
    const popup = tab?.popups.splice(0)[0]
    const original = `原页面还在标签页 ${this.#tabId}`

    if (tab && opened !== undefined) {
      await this.#view.adopt(opened, tab.windowId)
      return { tabId: opened, note: `，页面新开了标签页 ${opened}，墨萤已接管并切过去（${original}）` }
    }
    if (!popup || children.length > 0) return { tabId: this.#tabId, note: more }
    const tabId = await this.#view.createTab(popup)
    await this.#view.waitLoaded(tabId, 10_000, popup)
    const note = `，页面要新开窗口打开 ${popup}，墨萤自己在新标签页 ${tabId} 打开了它（已切过去，${original}）`
    return { tabId, note: more + note }
  }
}
