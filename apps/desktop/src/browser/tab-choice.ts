/**
 * Which tab a page opens in: one that shows it already, or an idle one on its site, before a new one. And how a run goes
 * on in a tab of an earlier one: after each answer of the user's, a new run does the work.
 */
import { type Engine, pageFunction } from '@assistant/browser-cu'
import { settlesWithin } from '@assistant/server/core/util/abort'
import { SerialQueues } from '@assistant/server/core/util/serial'
import { RUN_STOPPED } from './channel.ts'
import { type Extension, isInFront, isInView, type ReusableTab, type TabListing, touchedTabs } from './result-tabs.ts'

export interface ChoosingRun {
  agentId: string
  signal: AbortSignal
  /** Earlier results have been closed for this run. */
  collected?: boolean
  /** The earlier result that this run took over. */
  reclaimed?: number
  /** An earlier run's tab that it goes on in, until it opens another address. */
  resumedTab?: number
  /** The tabs with something filled in, the first one first. When the run ends, only those that still hold it. */
  filledTabs: Set<number>
}

type Arguments = Record<string, unknown>
type RunEngine = Pick<Engine, 'state' | 'current' | 'tabs' | 'claim' | 'closeTab' | 'cdp' | 'browserInstanceId'>

/** The model is told, as of any step that wasn't taken. */
export class TabLostError extends Error {}

interface LeftTab {
  domain: string | undefined
  /** After a restart of Chrome the same id may be another tab's. */
  browserInstanceId: string
}

const HOLDS_USER_TEXT = `(${pageFunction(new URL('user-text.page.js', import.meta.url))})()`
/** A frozen tab doesn't answer at all. */
const ANSWER_LIMIT_MS = 5000
const KEPT_FORMS = 4

export class TabChoice {
  readonly #extension: Extension
  readonly #ownedTabs: () => number[]
  /** One choice at a time among all runs, or two would take the same tab. */
  readonly #opening = new SerialQueues()
  /** The tabs that ended runs have left open, by agent and tab id. */
  readonly #left = new Map<string, Map<number, LeftTab>>()
  /**
   * Each agent's last tabs with something filled in. They may be forms that wait for the user's answer, so other runs
   * neither take nor close them.
   */
  readonly #forms = new Map<string, number[]>()

  /** `ownedTabs` lists the tabs of all runs. */
  constructor(extension: Extension, ownedTabs: () => number[]) {
    this.#extension = extension
    this.#ownedTabs = ownedTabs
  }

  /** The arguments to give to `browser_open`. A run's first opening also closes earlier results. */
  async openWhere(run: ChoosingRun, engine: RunEngine, given: Arguments): Promise<Arguments> {
    const { tab, url: address } = given
    if (engine.state === 'running' && typeof tab === 'number' && !engine.tabs.has(tab)) {
      const goesOn = await this.#opening.run('', () => this.#goOnIn(tab, address, run, engine))
      if (goesOn) return { tab }
    }
    const args = address && tab == null && (await wouldLoseUserText(run, engine)) ? { ...given, new_tab: true } : given
    const wantsNewTab = args.tab == null && (!!args.new_tab || engine.current === undefined)
    if (engine.state !== 'running' || !args.url || (!wantsNewTab && run.collected)) return args
    const url = wantsNewTab ? webUrl(String(args.url)) : undefined
    return this.#opening.run('', () => this.#pickTab(run, engine, args, url))
  }

  /** To be called before a run's session stops. Never fails: without its record, a tab can only be opened anew. */
  async noteLeft(
    { agentId, filledTabs }: ChoosingRun,
    engine: Pick<Engine, 'listTabs' | 'tabs' | 'browserInstanceId'>,
  ): Promise<void> {
    const { browserInstanceId, tabs } = engine
    const staying = (await engine.listTabs().catch(() => [])).filter(({ tabId }) => {
      return tabs.get(tabId)?.mark !== 'close'
    })
    const left = this.#left.get(agentId) ?? new Map<number, LeftTab>()
    for (const { tabId, url } of staying) left.set(tabId, { domain: domainOf(url), browserInstanceId })
    this.#left.set(agentId, left)
    const others = this.#formsOf(agentId).filter((tabId) => !tabs.has(tabId))
    this.#forms.set(agentId, [...others, ...filledTabs].slice(-KEPT_FORMS))
  }

  /**
   * Takes the tab over as it stands, also in the user's view, unless another address is wanted. Any but the agent's own
   * is left to the engine to refuse.
   */
  async #goOnIn(tabId: number, address: unknown, run: ChoosingRun, engine: RunEngine): Promise<boolean> {
    if (this.#ownedTabs().includes(tabId)) {
      if (address) return false
      throw new TabLostError(
        `标签页 ${tabId} 还留给另一件没做完的事，多半是等用户审批的那一步。要改那里填的内容，先撤回那项审批，就能接着用它；只是查看，就另外打开网址。`,
      )
    }
    const left = this.#left.get(run.agentId)?.get(tabId)
    if (left?.browserInstanceId !== engine.browserInstanceId) return false
    const { tabs } = await this.#extension.request<TabListing>('tamsk.tabs.reusable')
    requireRunning(run, engine)
    const tab = tabs.find(({ id }) => id === tabId)
    if (address && webUrl(String(address))?.href !== tab?.url) return false
    if (!tab) throw new TabLostError(`标签页 ${tabId} 已经关闭。请用 browser_open 重新打开网址。`)
    if (domainOf(tab.url) !== left.domain) {
      throw new TabLostError(`用户已经在标签页 ${tabId} 里打开了别的网站，不能再用它。请用 browser_open 重新打开网址。`)
    }
    await engine.claim(tabId)
    run.resumedTab = tabId
    if (this.#formsOf(run.agentId).includes(tabId)) run.filledTabs.add(tabId)
    if (tab.kept) run.reclaimed = tabId
    return true
  }

  async #pickTab(run: ChoosingRun, engine: RunEngine, args: Arguments, url: URL | undefined): Promise<Arguments> {
    requireRunning(run, engine)
    let adopted: ReusableTab | undefined
    if (url) {
      const listing = await this.#extension.request<TabListing>('tamsk.tabs.reusable')
      requireRunning(run, engine)
      const showing = listing.tabs.find((tab) => {
        const mark = engine.tabs.get(tab.id)?.mark
        return mark && mark !== 'handoff' && !isInView(tab, listing) && webUrl(tab.url)?.href === url.href
      })
      if (showing) return { tab: showing.id }
      adopted = this.#idleTabOn(siteOf(url), listing)
    }

    if (!run.collected) {
      run.collected = true
      await this.#extension.request('tamsk.tabs.collect', { except: this.#takenTabs().concat(adopted?.id ?? []) })
      requireRunning(run, engine)
    }
    if (!adopted) return args
    await engine.claim(adopted.id)
    if (adopted.kept) run.reclaimed = adopted.id
    if ((await this.#isUsers(adopted)) && (await mayHoldUserText(engine, adopted.id))) {
      await engine.closeTab(adopted.id)
      return { ...args, new_tab: true }
    }
    const { new_tab: _, ...inCurrentTab } = args
    return inCurrentTab
  }

  /** An earlier result is the user's from their first look at it on. */
  async #isUsers({ id, kept }: ReusableTab): Promise<boolean> {
    return !kept || (await touchedTabs(this.#extension).catch(() => [id])).includes(id)
  }

  #formsOf(agentId: string): number[] {
    return this.#forms.get(agentId) ?? []
  }

  #takenTabs(): number[] {
    return [...this.#ownedTabs(), ...[...this.#forms.values()].flat()]
  }

  #idleTabOn(site: string | undefined, listing: TabListing): ReusableTab | undefined {
    const taken = this.#takenTabs()
    return listing.tabs
      .filter((tab) => !taken.includes(tab.id) && !isInFront(tab, listing) && !tab.audible)
      .filter(({ url }) => siteOf(webUrl(url)) === site)
      .sort((a, b) => Number(b.kept) - Number(a.kept) || b.lastAccessed - a.lastAccessed)[0]
  }
}

/** Whether the address would open over what the user has written since the earlier run. */
async function wouldLoseUserText(run: ChoosingRun, engine: RunEngine): Promise<boolean> {
  const { resumedTab } = run
  run.resumedTab = undefined
  return resumedTab !== undefined && resumedTab === engine.current && mayHoldUserText(engine, resumedTab)
}

/**
 * Most pages are left without a question, whatever the user has written there. Asked by a plain call: after one of the
 * page library's, Chrome takes the page for touched, and some would ask after all.
 */
export async function mayHoldUserText(engine: Pick<Engine, 'cdp'>, tabId: number): Promise<boolean> {
  const asking = engine
    .cdp<{ result: { value?: unknown } }>(tabId, 'Runtime.evaluate', {
      expression: HOLDS_USER_TEXT,
      returnByValue: true,
    })
    .then(({ result }) => result.value !== false)
    .catch(() => true)
  return (await settlesWithin(asking, ANSWER_LIMIT_MS)) ? asking : true
}

function requireRunning(run: ChoosingRun, engine: RunEngine): void {
  if (run.signal.aborted || engine.state !== 'running') throw new Error(RUN_STOPPED)
}

function webUrl(text: string): URL | undefined {
  const url = URL.parse(text)
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

function siteOf(url: URL | undefined): string | undefined {
  return url?.host.replace(/^www\./, '')
}

/** "jd.com" of "passport.jd.com", where the user signs in and comes back from. Such endings as "com.cn" count as one. */
function domainOf(address: string): string | undefined {
  const host = webUrl(address)?.hostname
  return /(^|[^.]+\.)((com|net|org|gov|edu|ac|co)\.)?[a-z][^.]*$/.exec(host ?? '')?.[0] ?? host
}
