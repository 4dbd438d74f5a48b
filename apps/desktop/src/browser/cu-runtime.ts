/** Agents' work in the user's Chrome: one connection to the extension, and one tool session for each run. */
import { type ExtensionInfo, NativeBridge, type ToolResult } from '@assistant/browser-cu'
import type { EndReason } from '@assistant/server/computer/desktop/tool-host'
import { SerialQueues } from '@assistant/server/core/util/serial'
import { messageOf } from '@assistant/server/core/util/text'
import { compatible, type Log, RUN_STOPPED, SERVICE_CLOSED } from './channel.ts'
import { cleanUp } from './cleanup.ts'
import { ExtensionConnection } from './connection.ts'
import { Installer, type PrepareOptions } from './installer.ts'
import type { Labeler } from './label.ts'
import { Registration, type RegistrationOptions } from './registration.ts'
import { BrowserRun, type RunServices } from './run.ts'
import type { ChromeSetup } from './setup.ts'
import { type BrowserStatus, browserStatus } from './status.ts'
import { TabChoice } from './tab-choice.ts'

export interface BrowserOptions extends RegistrationOptions {
  log: Log
  bridge?: NativeBridge
  /** How long a post's card waits for the site's own data. */
  postDataMs?: number
  /** There is one only on macOS. */
  setup?: ChromeSetup
  /** Used by the older tools alone: the runtime paints no numbers. */
  labeler?: Labeler
}

/** A tab of a run: by its id, or the one that a task is working on. */
type TaskTabTarget = number | { tabId?: number; taskId?: string }

const PREVIEW = { format: 'jpeg', quality: 55, fromSurface: true, captureBeyondViewport: false }

export class TamskBrowserCU {
  readonly #bridge: NativeBridge
  readonly #registration: Registration
  readonly #connection: ExtensionConnection
  readonly #installer: Installer
  readonly #services: RunServices
  readonly #setup?: ChromeSetup
  readonly #log: Log
  readonly #lifetime = new AbortController()
  /** An ended run stays here until its session has stopped. */
  readonly #runs = new Map<string, BrowserRun>()
  /** The id of an ended run is never taken again. */
  readonly #retired = new Set<string>()
  readonly #steps = new SerialQueues()
  #started = false

  constructor(options: BrowserOptions) {
    const { dataDir, bridge = new NativeBridge(), postDataMs = 8000, setup, log } = options
    const lifetime = this.#lifetime.signal
    const registration = new Registration(bridge, options)
    const connection = new ExtensionConnection({
      bridge,
      registration,
      lifetime,
      log,
      wake: setup && ((signal) => setup.wake(signal)),
      busy: () => this.#all.some((run) => run.service),
      holdsSessions: (info) => this.#all.some((run) => holdsSession(run, info)),
    })
    const tabChoice = new TabChoice(bridge, () =>
      this.#all.flatMap((run) => [...(run.service?.engine.tabs.keys() ?? [])]),
    )
    this.#bridge = bridge
    this.#registration = registration
    this.#connection = connection
    this.#installer = new Installer({ bridge, registration, connection, setup, lifetime, log })
    this.#services = { bridge, connection, tabChoice, dataDir, postDataMs, log }
    this.#setup = setup
    this.#log = log
    bridge.on('ready', (info) => this.#onReady(info))
  }

  /** Connects in the background. */
  start(): void {
    if (this.#started || this.#lifetime.signal.aborted) return
    this.#started = true
    this.#connection.ensure().catch((error) => {
      this.#connection.lastError = messageOf(error)
      this.#log(`浏览器连接：${messageOf(error)}`)
    })
  }

  /** A run's calls are carried out in the order given. While the extension is away they wait, until the run is ended. */
  async call(agentId: string, tool: string, args: Record<string, unknown> | undefined, runId: string) {
    if (!runId) throw new Error('浏览器调用缺少任务标识')
    this.#connection.requireOpen()
    if (this.#retired.has(runId)) throw new Error(RUN_STOPPED)
    const run = this.#runOf(agentId, runId) ?? new BrowserRun(agentId, runId, this.#services)
    this.#runs.set(runId, run)
    return this.#steps.run(runId, async (): Promise<ToolResult> => {
      if (tool !== 'browser_status') return run.call(tool, args ?? {})
      await run.waitForConnection()
      return { content: [{ type: 'text', text: JSON.stringify(await this.status()) }] }
    })
  }

  /** Doesn't wait for the run's steps. A session that can't be stopped now is stopped when the extension is back. */
  async endRun(agentId: string, runId: string, reason: EndReason = 'complete'): Promise<void> {
    const run = this.#runOf(agentId, runId)
    this.#retired.add(runId)
    try {
      await run?.stop(reason !== 'cancelled')
    } finally {
      if (!run?.service) this.#runs.delete(runId)
    }
  }

  finish(agentId: string): Promise<void> {
    return this.#endAll(
      '浏览器任务清理失败',
      this.#all.filter((run) => run.agentId === agentId),
    )
  }

  async close(): Promise<void> {
    if (this.#lifetime.signal.aborted) return
    this.#lifetime.abort(new Error(SERVICE_CLOSED))
    for (const run of this.#all) run.cancel()
    await this.#connection.idle()
    try {
      await this.#endAll('浏览器关闭时清理失败', this.#all)
    } finally {
      await this.#bridge.close()
    }
  }

  /** Never fails because of Chrome or the extension. */
  status(): Promise<BrowserStatus> {
    if (!this.#bridge.info) this.start()
    return browserStatus({
      bridge: this.#bridge,
      registration: this.#registration,
      connection: this.#connection,
      installer: this.#installer,
      setup: this.#setup,
      waitingRuns: () =>
        this.#all.flatMap(({ agentId, id, waitingSince: since }) => (since ? { agentId, run: id, since } : [])),
    })
  }

  prepareExtension(options?: PrepareOptions) {
    return this.#installer.prepareExtension(options)
  }

  openExtensionPage(): Promise<void> {
    return this.#installer.openExtensionPage()
  }

  /** A picture of a tab of one of the agent's runs; nothing for any other tab. */
  async preview(agentId: string, target: TaskTabTarget): Promise<{ tabId: number; dataUrl: string } | undefined> {
    const found = this.#taskTab(agentId, target)
    if (!found) return undefined
    const { engine, tabId } = found
    const picture = await engine.cdp<{ data: string }>(tabId, 'Page.captureScreenshot', PREVIEW).catch((error) => {
      if (this.#taskTab(agentId, tabId)) throw error
    })
    return picture && this.#taskTab(agentId, tabId)
      ? { tabId, dataUrl: `data:image/jpeg;base64,${picture.data}` }
      : undefined
  }

  /** Brings a task's tab to the front, which nothing here does but at the user's request. */
  async showTab(agentId: string, target: TaskTabTarget): Promise<{ shown: boolean; tabId: number }> {
    const tabId = this.#taskTab(agentId, target)?.tabId
    if (tabId === undefined) throw new Error('这个任务标签页尚未打开或已经结束。')
    const reply = await this.#bridge.request<{ shown: boolean; tabId: number }>('tamsk.tab.show', { tabId })
    await this.#setup?.show()
    return reply
  }

  get #all(): BrowserRun[] {
    return [...this.#runs.values()]
  }

  #runOf(agentId: string, runId: string): BrowserRun | undefined {
    const run = this.#runs.get(runId)
    if (run && run.agentId !== agentId) throw new Error('浏览器任务归属不匹配')
    return run
  }

  #endAll(message: string, runs: BrowserRun[]): Promise<void> {
    return cleanUp(
      message,
      runs.map((run) => () => this.endRun(run.agentId, run.id)),
    )
  }

  #onReady(info: ExtensionInfo): void {
    if (!compatible(info) || this.#lifetime.signal.aborted) return
    this.#installer.complete()
    for (const { agentId, id } of this.#all.filter((run) => run.signal.aborted && run.service)) {
      this.endRun(agentId, id).catch((error) => this.#log(`浏览器恢复后清理：${messageOf(error)}`))
    }
  }

  #taskTab(agentId: string, target: TaskTabTarget) {
    const { tabId: given, taskId } = typeof target === 'number' ? { tabId: target } : target
    const live = this.#all.filter((run) => run.agentId === agentId && !run.signal.aborted)
    const ofTask = live.find(({ id }) => `${id}:`.startsWith(`${agentId}:task:${taskId}:`))
    const tabId = Number.isInteger(given) ? given : ofTask?.service?.engine.current
    if (tabId === undefined) return undefined
    const instance = this.#bridge.info?.browserInstanceId
    const engine = live
      .map((run) => run.service?.engine)
      .find((it) => it?.connected && it.browserInstanceId === instance && it.tabs.has(tabId))
    return engine && { engine, tabId }
  }
}

function holdsSession({ startingSession, service, signal }: BrowserRun, info: ExtensionInfo | undefined): boolean {
  if (startingSession || (service && !signal.aborted)) return true
  return !!info?.sessions && service?.engine.browserInstanceId === info.browserInstanceId
}
