/** Which tab a page opens in: one that shows it already, or an idle one on its site, before a new one. */
import type { Engine } from '@assistant/browser-cu'
import { SerialQueues } from '@assistant/server/core/util/serial'
import { RUN_STOPPED } from './channel.ts'
import { type Extension, isInFront, isInView, type ReusableTab, type TabListing } from './result-tabs.ts'

export interface ChoosingRun {
  signal: AbortSignal
  /** Earlier results have been closed for this run. */
  collected?: boolean
  /** The earlier result that this run took over. */
  reclaimed?: number
}

type Arguments = Record<string, unknown>
type RunEngine = Pick<Engine, 'state' | 'current' | 'tabs' | 'claim'>

export class TabChoice {
  readonly #extension: Extension
  readonly #ownedTabs: () => number[]
  /** One choice at a time among all runs, or two would take the same tab. */
  readonly #opening = new SerialQueues()

  /** `ownedTabs` lists the tabs of all runs. */
  constructor(extension: Extension, ownedTabs: () => number[]) {
    this.#extension = extension
    this.#ownedTabs = ownedTabs
  }

  /** The arguments to give to `browser_open`. A run's first opening also closes earlier results. */
  async openWhere(run: ChoosingRun, engine: RunEngine, args: Arguments): Promise<Arguments> {
    const wantsNewTab = args.tab == null && (!!args.new_tab || engine.current === undefined)
    if (engine.state !== 'running' || !args.url || (!wantsNewTab && run.collected)) return args
    const url = wantsNewTab ? webUrl(String(args.url)) : undefined
    return this.#opening.run('', () => this.#pickTab(run, engine, args, url))
  }

  async #pickTab(run: ChoosingRun, engine: RunEngine, args: Arguments, url: URL | undefined): Promise<Arguments> {
    const requireRunning = () => {
      if (run.signal.aborted || engine.state !== 'running') throw new Error(RUN_STOPPED)
    }
    requireRunning()
    let adopted: ReusableTab | undefined
    if (url) {
      const listing = await this.#extension.request<TabListing>('tamsk.tabs.reusable')
      requireRunning()
      const showing = listing.tabs.find((tab) => {
        const mark = engine.tabs.get(tab.id)?.mark
        return mark && mark !== 'handoff' && !isInView(tab, listing) && webUrl(tab.url)?.href === url.href
      })
      if (showing) return { tab: showing.id }
      adopted = this.#idleTabOn(siteOf(url), listing)
    }

    if (!run.collected) {
      run.collected = true
      await this.#extension.request('tamsk.tabs.collect', { except: this.#ownedTabs().concat(adopted?.id ?? []) })
      requireRunning()
    }
    if (!adopted) return args
    await engine.claim(adopted.id)
    if (adopted.kept) run.reclaimed = adopted.id
    const { new_tab: _, ...inCurrentTab } = args
    return inCurrentTab
  }

  #idleTabOn(site: string | undefined, listing: TabListing): ReusableTab | undefined {
    const owned = this.#ownedTabs()
    return listing.tabs
      .filter((tab) => !owned.includes(tab.id) && !isInFront(tab, listing) && siteOf(webUrl(tab.url)) === site)
      .sort((a, b) => Number(b.kept) - Number(a.kept) || b.lastAccessed - a.lastAccessed)[0]
  }
}

function webUrl(text: string): URL | undefined {
  const url = URL.parse(text)
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

function siteOf(url: URL | undefined): string | undefined {
  return url?.host.replace(/^www\./, '')
}
