/** One run of an agent in the browser: its tool session from start to stop, and its way back from a lost connection. */
import { join } from 'node:path'
import {
  type Engine,
  type NativeBridge,
  ReconnectError,
  type StopReport,
  type ToolResult,
  ToolService,
  type ToolSession,
} from '@assistant/browser-cu'
import { abortable } from '@assistant/server/core/util/abort'
import { sha256Hex } from '@assistant/server/core/util/hash'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { head, messageOf } from '@assistant/server/core/util/text'
import { answerOf, firstText, type Log, RUN_STOPPED, reportsLoss, withMembers } from './channel.ts'
import type { ExtensionConnection } from './connection.ts'
import { keepResult, leaveFields } from './result-tabs.ts'
import { type ChoosingRun, mayHoldUserText, type TabChoice, TabLostError } from './tab-choice.ts'
import { withWebCard } from './web-card/enrich.ts'
import { PostResponses } from './web-card/observed-media.ts'

export interface RunServices {
  bridge: NativeBridge
  connection: Pick<
    ExtensionConnection,
    'waitUntilConnected' | 'clearLeftoverSessions' | 'extensionReloading' | 'compatible'
  >
  tabChoice: Pick<TabChoice, 'openWhere' | 'noteLeft'>
  dataDir: string
  /** How long a post's card waits for the site's own data. */
  postDataMs: number
  log: Log
}

interface ListedPage {
  tabId: number
  elements: { index: number; role: string; checked?: boolean }[]
}

const MAX_LEFTOVER_RELOADS = 2
const RECOVERED = '连接已恢复，下面是重新读取的任务页。刚才的动作没有重放；请先核对页面与回执，再决定下一步。'

export class BrowserRun implements ChoosingRun {
  readonly agentId: string
  readonly id: string
  /** The tool session, until it has stopped or the extension no longer knows it. */
  service?: ToolSession
  /** The extension has been asked for a session and hasn't answered yet. */
  startingSession = false
  /** Since when the run has been waiting for the connection, in epoch milliseconds. */
  waitingSince?: number
  collected?: boolean
  reclaimed?: number
  resumedTab?: number
  readonly filledTabs = new Set<number>()
  readonly #with: RunServices
  readonly #abort = new AbortController()
  readonly #starting = new SingleFlight<ToolSession>()
  readonly #stopping = new SingleFlight<void>()
  #posts?: PostResponses
  #resume?: Promise<void>
  /** A reconnect got no answer: the extension may hold the session, whatever it says next. */
  #reconnecting = false

  constructor(agentId: string, id: string, services: RunServices) {
    this.agentId = agentId
    this.id = id
    this.#with = services
  }

  /** Aborts when the run is ended. */
  get signal(): AbortSignal {
    return this.#abort.signal
  }

  cancel(): void {
    this.waitingSince = undefined
    this.#abort.abort(new Error(RUN_STOPPED))
  }

  /** Waits without a time limit: it fails only when the run is ended. */
  async waitForConnection(): Promise<void> {
    try {
      await this.#with.connection.waitUntilConnected(this.signal, () => {
        this.waitingSince ??= Date.now()
      })
    } finally {
      this.waitingSince = undefined
    }
  }

  /** A step that meets a lost connection is never repeated: the page is read again instead. */
  async call(tool: string, given: Record<string, unknown>): Promise<ToolResult> {
    const { tabChoice, postDataMs, log } = this.#with
    const service = this.service ?? (await this.#starting.run(() => this.#start()))
    const { engine } = service
    this.signal.throwIfAborted()
    if (tool === 'browser_stop') {
      await this.#leaveTabs(engine, true)
      return service.call(tool, given)
    }
    if (!engine.connected) return this.#recover(service)

    let args = given
    try {
      if (tool === 'browser_open') args = await tabChoice.openWhere(this, engine, given)
    } catch (error) {
      if (error instanceof TabLostError) return failure(error)
      throw error
    }
    this.signal.throwIfAborted()
    if (/^browser_(type|set_value|select)$/.test(tool) && engine.current !== undefined) {
      this.filledTabs.add(engine.current)
    }
    if (tool === 'browser_call') engine.scriptedAt = Date.now()
    // Made before the step, to see the responses that it brings.
    this.#posts ??= new PostResponses(engine)
    const result = await service.call(tool, args)
    const tickedTab = tool === 'browser_click' ? tabOfTicked(result) : undefined
    if (tickedTab !== undefined) this.filledTabs.add(tickedTab)
    if (!engine.connected || reportsLoss(result)) return this.#recover(service, result)
    if (result.isError || (tool !== 'browser_open' && tool !== 'browser_read')) return result
    return withWebCard(result, { service, posts: this.#posts, postDataMs, signal: this.signal, log })
  }

  /**
   * Ends the run and its session. Fails when tabs may be left in the extension's hands; it can be called again.
   * `savesFields`: not when the user has stopped it, maybe because of what it has filled in.
   */
  stop(savesFields: boolean): Promise<void> {
    this.cancel()
    return this.#stopping.run(async () => {
      await Promise.allSettled([this.#starting.running, this.#resume])
      if (!this.service) return
      const { bridge } = this.#with
      const { engine } = this.service
      await this.#leaveTabs(engine, savesFields)
      const report = await engine.stop()
      const clean = report.stopped && report.cleanupComplete
      const unknown = report.error === 'session_ended_or_stale'
      // No later try finds a session that a restarted Chrome doesn't know. Should another browser still hold it, it is
      // cleared there as a leftover.
      if (clean || unknown) {
        this.#posts?.close()
        engine.unsubscribe()
        this.service = undefined
      }
      const endedAlready = unknown && !this.#reconnecting && bridge.info?.browserInstanceId === engine.browserInstanceId
      if (!clean && !endedAlready) throw cleanupIncomplete(report)
    })
  }

  async #leaveTabs(engine: Engine, savesFields: boolean): Promise<void> {
    if (engine.state !== 'running' || !engine.connected) return
    const { bridge, tabChoice, log } = this.#with
    const open = [...this.filledTabs].filter((tabId) => engine.tabs.has(tabId))
    await Promise.all(
      [...this.filledTabs].map(async (tabId) => {
        if (!open.includes(tabId) || !(await mayHoldUserText(engine, tabId))) this.filledTabs.delete(tabId)
      }),
    )
    // Only now: what counts as written also goes by the focus.
    if (savesFields) await leaveFields(bridge, engine, open)
    await keepResult(bridge, engine, this, log)
    await tabChoice.noteLeft(this, engine)
  }

  async #start(): Promise<ToolSession> {
    const { bridge, connection, dataDir } = this.#with
    for (let reloads = 0; ; ) {
      await this.waitForConnection()
      const socket = bridge.connection
      if (reloads < MAX_LEFTOVER_RELOADS && (await connection.clearLeftoverSessions(this.signal))) {
        reloads++
        continue
      }
      while (connection.extensionReloading !== undefined) {
        await abortable(Promise.allSettled([connection.extensionReloading]), this.signal)
      }
      this.signal.throwIfAborted()
      if (socket === bridge.connection && !socket?.destroyed && connection.compatible) break
    }

    this.startingSession = true
    try {
      const artifactDir = join(dataDir, 'browser-artifacts', sha256Hex(this.id))
      this.service = await new ToolService(bridge, { artifactDir }).start()
      return this.service
    } finally {
      this.startingSession = false
    }
  }

  async #recover({ engine, call }: ToolSession, previous?: ToolResult): Promise<ToolResult> {
    this.waitingSince = Date.now()
    await this.waitForConnection()
    this.signal.throwIfAborted()
    this.#resume = engine.reconnect()
    try {
      await this.#resume
      this.#reconnecting = false
    } catch (error) {
      this.#reconnecting = error instanceof ReconnectError && error.phase === 'unknown'
      this.#with.log(`浏览器恢复：原任务页面接不回来：${messageOf(error)}`)
      throw pagesLost(error, previous && firstText(previous))
    }
    this.signal.throwIfAborted()
    const now = await call(engine.current === undefined ? 'browser_tabs' : 'browser_read', {})
    return withMembers(now, { connectionRecovery: { connected: true, previousResult: previous, message: RECOVERED } })
  }
}

/** The tab, if the click has ticked an answer. Pages tick some by themselves, so no other click counts. */
function tabOfTicked(result: ToolResult): number | undefined {
  const { clicked, page } = answerOf(result) as { clicked?: number; page?: ListedPage }
  const { role, checked } = page?.elements.find(({ index }) => index === clicked) ?? {}
  return checked !== undefined && role !== 'tab' && role !== 'button' ? page?.tabId : undefined
}

function failure({ message }: Error): ToolResult {
  return { content: [{ type: 'text', text: JSON.stringify({ error: message }) }], isError: true }
}

function pagesLost(cause: unknown, receipt: string | undefined): Error {
  const outcome = receipt === undefined ? '可能做了也可能没做' : `断线前的回执：${head(receipt, 600)}`
  return new Error(
    `浏览器连接断过，这个任务的页面接不回来（${messageOf(cause)}）。刚才那一步没有重放，${outcome}。请直接告诉用户浏览器断过、这件事要重新发起；不要换别的办法重做刚才那一步。`,
  )
}

function cleanupIncomplete(cleanup: StopReport): Error {
  const reasons = [...new Set([cleanup, ...cleanup.errors].map(({ error }) => error))].filter(Boolean).join('；')
  const error = new Error(`浏览器任务已停止，但清理尚未完成${reasons && `：${reasons}`}`)
  return Object.assign(error, { code: 'browser_cleanup_incomplete', cleanup })
}
