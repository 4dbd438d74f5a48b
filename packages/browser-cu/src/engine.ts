/** The tabs of one tool session, and its standing with the extension. */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { type CdpEvent, type NativeBridge, REPLY_TIMEOUT, Refusal, type SessionTab } from './bridge.ts'
import { Tab } from './page/tab.ts'
import { CONNECTION_LOST, reasonOf } from './results.ts'

/** What becomes of a tab when the session stops: only "close" closes it. */
type Mark = 'close' | 'release' | 'handoff' | 'deliverable'

export interface StopReport {
  stopped: boolean
  cleanupComplete: boolean
  error?: string
  errors: { error: string }[]
}

export interface TabEvent extends Omit<CdpEvent, 'source'> {
  tabId: number
  cdpSessionId?: string
}

export class ReconnectError extends Error {
  /** "unknown": no answer came, so the extension may still hold the session. */
  readonly phase: 'refused' | 'unknown'

  constructor(cause: unknown) {
    super(reasonOf(cause), { cause })
    this.phase = cause instanceof Refusal ? 'refused' : 'unknown'
  }
}

interface TabCall {
  tabId: number
  [member: string]: unknown
}

const CDP_TIMEOUT_MS = 60_000
const OTHER_EXTENSION =
  '标签页里有别的浏览器扩展的页面（PDF、密码管理器、翻译等），这时 Chrome 不让操作它。先重新读一次页面；还是不行，就用 browser_open 加 new_tab 打开别的网页。'
const CLOSED = '标签页已经关闭。请用 browser_open 重新打开网址。'
const NOTHING_OPEN =
  '这一轮还没有打开网页。要接着用之前打开的网页，就调用 browser_open，只写 tab（当时结果里的 tabId），不写 url：页面会原样接上，填好的内容都在。要打开别的网页，就写 url。'
const REMEMBERED_EVENTS = 200

export class Engine extends EventEmitter<{ event: [TabEvent] }> {
  state: 'running' | 'stopped' = 'running'
  browserInstanceId = ''
  /** The tab that actions work on. */
  current?: number
  /** Oldest first. `created`: the session opened it, or one of its pages did. */
  readonly tabs = new Map<number, { created: boolean; mark: Mark }>()
  /** How many tabs the pages have opened so far, those that are gone included. */
  openedByPages = 0
  /** When the agent last sent a command that may have been a script of its own, in epoch milliseconds. */
  scriptedAt = 0
  /** The latest network events, for a listener that comes late. */
  readonly cdpEvents: CdpEvent[] = []
  readonly #bridge: NativeBridge
  readonly #artifactDir: string
  readonly #sessionId = randomUUID()
  readonly #attached = new Map<number, Tab>()
  #lost = false
  #hadTabs = false
  #cleanStop?: StopReport

  constructor(bridge: NativeBridge, artifactDir: string) {
    super()
    this.#bridge = bridge
    this.#artifactDir = artifactDir
  }

  /** A stopped session has no connection to lose. */
  get connected(): boolean {
    return !this.#lost || this.state === 'stopped'
  }

  async start(): Promise<void> {
    const { browserInstanceId } = await this.#request<{ browserInstanceId: string }>('session.start')
    this.browserInstanceId = browserInstanceId
    this.#subscription('on')
  }

  /** To be called when the session is done with for good. */
  unsubscribe(): void {
    this.#subscription('off')
  }

  /** Opens a blank tab in the background and makes it current. */
  async createTab(): Promise<number> {
    const { tabId } = await this.#request<{ tabId: number }>('tab.create')
    this.tabs.set(tabId, { created: true, mark: 'close' })
    this.current = tabId
    return tabId
  }

  /** Takes over a tab that is open already and makes it current. The session never closes it. */
  async claim(tabId: number): Promise<void> {
    await this.#request('tab.claim', { tabId })
    if (!this.tabs.has(tabId)) this.tabs.set(tabId, { created: false, mark: 'release' })
    this.current = tabId
  }

  mark(tabId: number, mark: Mark): void {
    this.#held(tabId).mark = mark
  }

  /** Closes a tab that the session opened, and only lets go of any other. Says whether it was closed. */
  async closeTab(tabId: number): Promise<boolean> {
    const close = this.#held(tabId).created
    await this.#request('tab.release', { tabId, close })
    this.#forget(tabId)
    return close
  }

  async listTabs(): Promise<{ tabId: number; url: string; title: string }[]> {
    return (await this.#request<{ tabs: { tabId: number; url: string; title: string }[] }>('tab.list')).tabs
  }

  /** One of the session's tabs, with the debugger on it. Fails for any other. */
  tab(tabId = this.current): Tab {
    if (tabId === undefined) throw new Error(this.#hadTabs ? CLOSED : NOTHING_OPEN)
    this.#held(tabId)
    if (this.state !== 'running') throw new Error('浏览器任务已停止')
    if (this.#lost) throw new Error(CONNECTION_LOST)
    let tab = this.#attached.get(tabId)
    if (!tab || tab.detached) {
      tab = new Tab(tabId, this.#artifactDir, {
        attach: () => this.#onTab('tab.attach', { tabId }),
        send: (method, params, cdpSessionId) => this.#send({ tabId, method, params, cdpSessionId }),
      })
      this.#attached.set(tabId, tab)
    }
    return tab
  }

  /** One call of the DevTools protocol. */
  cdp<Result>(tabId: number, method: string, params?: object): Promise<Result> {
    const tab = this.tab(tabId)
    return tab.step(() => tab.send<Result>(method, params))
  }

  /** Takes the session up again on a new connection. Fails with a `ReconnectError`. */
  async reconnect(): Promise<void> {
    this.#detachAll()
    const { tabs } = await this.#request<{ tabs: number[] }>('session.resume').catch((error) => {
      throw new ReconnectError(error)
    })
    for (const tabId of this.tabs.keys()) if (!tabs.includes(tabId)) this.#forget(tabId)
    for (const tabId of tabs) if (!this.tabs.has(tabId)) this.#onChild({ sessionId: this.#sessionId, tabId })
    this.#lost = false
  }

  /** Ends the session, whatever step is under way. Never fails, and may be repeated until the cleanup is complete. */
  async stop(): Promise<StopReport> {
    if (this.#cleanStop) return this.#cleanStop
    this.state = 'stopped'
    this.#detachAll()
    const close = [...this.tabs].filter(([, { mark }]) => mark === 'close').map(([tabId]) => tabId)
    try {
      const { errors } = await this.#request<Pick<StopReport, 'errors'>>('session.stop', { close })
      if (errors.length > 0) return { stopped: true, cleanupComplete: false, errors }
    } catch (error) {
      return { stopped: false, cleanupComplete: false, error: reasonOf(error), errors: [] }
    }
    this.tabs.clear()
    this.current = undefined
    this.#cleanStop = { stopped: true, cleanupComplete: true, errors: [] }
    return this.#cleanStop
  }

  readonly #onCdp = (event: CdpEvent) => {
    const { source, method, params } = event
    // After a loss, the same id may be another browser's tab.
    if (this.#lost || !this.tabs.has(source.tabId)) return
    this.#attached.get(source.tabId)?.receive(event)
    if (method.startsWith('Network.') && this.cdpEvents.push(event) > REMEMBERED_EVENTS) this.cdpEvents.shift()
    this.emit('event', { tabId: source.tabId, cdpSessionId: source.sessionId, method, params })
  }

  readonly #onDisconnect = () => {
    this.#lost = true
    this.#detachAll()
  }

  readonly #onChild = ({ sessionId, tabId }: SessionTab) => {
    if (sessionId !== this.#sessionId) return
    this.tabs.set(tabId, { created: true, mark: 'close' })
    this.openedByPages++
  }

  readonly #onDetached = ({ sessionId, tabId }: SessionTab) => {
    if (sessionId === this.#sessionId) this.#attached.get(tabId)?.detach(OTHER_EXTENSION)
  }

  readonly #onClosed = ({ sessionId, tabId }: SessionTab) => {
    if (sessionId === this.#sessionId) this.#forget(tabId)
  }

  #subscription(verb: 'on' | 'off'): void {
    this.#bridge[verb]('cdp.event', this.#onCdp)
    this.#bridge[verb]('disconnect', this.#onDisconnect)
    this.#bridge[verb]('tab.child', this.#onChild)
    this.#bridge[verb]('tab.detached', this.#onDetached)
    this.#bridge[verb]('tab.closed', this.#onClosed)
  }

  #held(tabId: number) {
    const tab = this.tabs.get(tabId)
    if (!tab)
      throw new Error(`标签页 ${tabId} 不是这个任务的，或者已经关闭。知道网址就重新打开，否则用 browser_tabs 查看。`)
    return tab
  }

  #forget(tabId: number): void {
    this.#attached.get(tabId)?.detach()
    this.#attached.delete(tabId)
    this.#hadTabs = this.tabs.delete(tabId) || this.#hadTabs
    if (this.current === tabId) this.current = [...this.tabs.keys()].at(-1)
  }

  #detachAll(): void {
    for (const tab of this.#attached.values()) tab.detach()
    this.#attached.clear()
  }

  /** A page that is slow to answer says nothing about the connection. */
  #send(call: TabCall): Promise<unknown> {
    return this.#onTab('cdp.send', call, CDP_TIMEOUT_MS).catch((error) => {
      throw reasonOf(error) === REPLY_TIMEOUT ? new Error('页面没有及时回应。') : error
    })
  }

  async #onTab(method: string, params: TabCall, timeoutMs?: number): Promise<unknown> {
    try {
      return await this.#request(method, params, timeoutMs)
    } catch (error) {
      if (!reasonOf(error).includes('chrome-extension://')) throw error
      // The next step attaches again.
      this.#attached.get(params.tabId)?.detach(OTHER_EXTENSION)
      throw new Error(OTHER_EXTENSION, { cause: error })
    }
  }

  #request<Result>(method: string, params = {}, timeoutMs?: number): Promise<Result> {
    return this.#bridge.request(method, { sessionId: this.#sessionId, ...params }, { timeoutMs })
  }
}
