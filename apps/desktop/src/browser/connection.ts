/**
 * The one connection to the extension: getting it, telling whether it still answers, and reloading an extension that
 * is out of date. The connection can change at any `await`, so what a probe learns counts only for the one it asked.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { ExtensionInfo, NativeBridge } from '@assistant/browser-cu'
import { abortable } from '@assistant/server/core/util/abort'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { messageOf } from '@assistant/server/core/util/text'
import { compatible, EXTENSION_ID, type Log, PROTOCOL, QUICKLY, SERVICE_CLOSED, VERSION } from './channel.ts'
import type { Registration } from './registration.ts'
import { restoreResultTabs, resultTabRecords } from './result-tabs.ts'

const HANDSHAKE_WAIT_MS = 3000

interface Collaborators {
  bridge: NativeBridge
  registration: Pick<Registration, 'register' | 'renew' | 'running'>
  /** Aborts when the runtime closes. */
  lifetime: AbortSignal
  log: Log
  /** Starts Chrome, where we can. */
  wake?(signal: AbortSignal): Promise<unknown>
  /** Whether any run has a tool session. */
  busy(): boolean
  /** Whether a reload would take a session from a run. With `info`, ended runs count whose sessions it still holds. */
  holdsSessions(info?: ExtensionInfo): boolean
}

/** One connection with its handshake. */
type Link = Pick<NativeBridge, 'info' | 'connection'>

const HEALTHY_FOR_MS = 5000
/** An extension that serves a run may have screenshots queued before its answer. */
const BUSY_PROBE = { timeoutMs: 10_000 }
const RELOAD_WAIT_MS = 10_000
const WAKE_INTERVAL_MS = 3000
const RETRY_MS = 300

export class ExtensionConnection {
  /** The last probe of this connection failed. */
  unresponsive = false
  lastError?: string
  reloading = false
  readonly #with: Collaborators
  readonly #bridge: NativeBridge
  readonly #connecting = new SingleFlight<void>()
  readonly #reload = new SingleFlight<void>()
  readonly #healthProbe = new SingleFlight<void>()
  #healthChecked?: Link & { at: number }
  #wakeChecked = -Infinity

  constructor(collaborators: Collaborators) {
    const { bridge, log } = collaborators
    this.#with = collaborators
    this.#bridge = bridge
    keepBrowserConnection(bridge, () => log('浏览器连接：已有浏览器连着，拒绝了另一个浏览器的连接'))
    bridge.on('disconnect', () => log(`浏览器连接：已断开${this.lastError ? `（${this.lastError}）` : ''}`))
  }

  get compatible(): boolean {
    return compatible(this.#bridge.info)
  }

  get connected(): boolean {
    return this.compatible && !this.unresponsive
  }

  /** The reload that is under way. */
  get extensionReloading(): Promise<void> | undefined {
    return this.#reload.running
  }

  /** One try to have a compatible handshake. */
  async ensure(): Promise<void> {
    this.requireOpen()
    if (this.extensionReloading !== undefined) await this.extensionReloading
    this.requireOpen()
    if (!this.compatible) await this.#connecting.run(() => this.#connect())
  }

  /** Tries until the extension answers, however long that takes. Fails only when `signal` aborts or we close. */
  async waitUntilConnected(signal: AbortSignal, onWaiting: () => void): Promise<void> {
    if (!this.compatible) onWaiting()
    for (;;) {
      signal.throwIfAborted()
      if (!this.compatible) await this.#wakeChrome(signal)
      try {
        await abortable(this.ensure(), signal)
        return await abortable(this.#probe(), signal)
      } catch (error) {
        signal.throwIfAborted()
        if (this.#with.lifetime.aborted) throw error
        this.lastError = messageOf(error)
        onWaiting()
        await abortable(sleep(RETRY_MS), signal)
      }
    }
  }

  /** Brings `unresponsive` up to date, with at most one probe in five seconds unless forced. Never fails. */
  async checkHealth({ force = false } = {}): Promise<void> {
    if (force) this.#healthChecked = undefined
    while (!this.#with.lifetime.aborted && this.compatible) {
      const checked = this.#healthChecked
      if (checked && this.#isCurrent(checked) && Date.now() - checked.at < HEALTHY_FOR_MS) return
      await this.#healthProbe.run(async () => {
        const link = this.#link()
        await this.#probe().catch(() => {})
        this.#healthChecked = { ...link, at: Date.now() }
      })
    }
  }

  /** Makes Chrome load the extension's files anew, and carries the record of result tabs across. */
  reloadExtension(): Promise<void> {
    return this.#reload.run(async () => {
      this.requireOpen()
      const link = this.#link()
      const info = await this.#info(QUICKLY).catch((error) => {
        this.#release(link, error)
        throw error
      })
      if (info.extensionId !== EXTENSION_ID || info.protocol !== PROTOCOL) {
        throw new Error('扩展协议不兼容，请在 Chrome 扩展页重新加载。')
      }
      if (this.#with.holdsSessions(info)) throw new Error('扩展仍有浏览器任务，请等任务结束后重新加载')
      this.reloading = true
      try {
        await this.#replaceExtension(link)
      } catch (cause) {
        throw new Error(`Chrome 中的扩展需要更新到 ${VERSION}，请在扩展页确认或重新加载`, { cause })
      } finally {
        this.reloading = false
      }
    })
  }

  /** An app that was killed leaves its sessions in the extension. Says whether that led to a reload. */
  async clearLeftoverSessions(signal: AbortSignal): Promise<boolean> {
    const { holdsSessions, log } = this.#with
    if (holdsSessions()) return false
    const info = await abortable(this.#info(QUICKLY), signal).catch(() => undefined)
    if (!info?.sessions || holdsSessions(info)) return false
    log(`浏览器连接：扩展里有 ${info.sessions} 个之前的墨萤没结束的会话，重新加载扩展清掉`)
    await this.reloadExtension().catch((error) => log(`浏览器连接：没能清掉之前的墨萤留下的会话：${messageOf(error)}`))
    return true
  }

  requireOpen(): void {
    if (this.#with.lifetime.aborted) throw new Error(SERVICE_CLOSED)
  }

  /** Settles when no connecting or registering is under way. */
  async idle(): Promise<void> {
    await Promise.allSettled([this.#connecting.running, this.#with.registration.running])
  }

  async #connect(): Promise<void> {
    const { registration, lifetime } = this.#with
    await registration.register()
    const info = this.#bridge.info ?? (await this.#bridge.wait('ready', () => true, HANDSHAKE_WAIT_MS, lifetime))
    if (info.extensionId !== EXTENSION_ID) throw new Error('请连接墨萤自己的浏览器扩展')
    if (info.protocol !== PROTOCOL) throw new Error('浏览器扩展协议不兼容，请更新扩展后重新加载')
    if (info.version !== VERSION) await this.reloadExtension()
  }

  async #replaceExtension({ connection }: Link): Promise<void> {
    const { bridge, registration, lifetime, log } = this.#with
    this.requireOpen()
    await registration.renew()
    const records = await resultTabRecords(bridge, log)
    if (bridge.connection !== connection) throw new Error('浏览器连接已换到另一个浏览器，没有重新加载')
    try {
      await Promise.all([bridge.wait('ready', compatible, RELOAD_WAIT_MS, lifetime), bridge.request('runtime.reload')])
      await restoreResultTabs(bridge, records, log)
      await this.checkHealth({ force: true })
      if (!this.connected) throw new Error('扩展重新连接失败。')
    } catch (error) {
      if (bridge.connection === connection) {
        log('浏览器连接：扩展重新加载没有完成，放开这条连接')
        connection?.destroy()
      }
      throw error
    }
  }

  async #wakeChrome(signal: AbortSignal): Promise<void> {
    if (!this.#with.wake || Date.now() - this.#wakeChecked <= WAKE_INTERVAL_MS) return
    this.#wakeChecked = Date.now()
    await this.#with.wake(signal).catch((error) => {
      this.lastError = messageOf(error)
    })
  }

  async #probe(): Promise<void> {
    const link = this.#link()
    try {
      const info = await this.#info(this.#with.busy() ? BUSY_PROBE : QUICKLY)
      if (!compatible(info)) throw new Error('扩展握手或协议已变化，请重新加载')
    } catch (error) {
      this.#release(link, error)
      throw error
    }
    if (!this.#isCurrent(link)) return
    this.unresponsive = false
    this.lastError = undefined
  }

  /** Gives up a connection that doesn't answer, so that Chrome makes a new one. */
  #release(link: Link, error: unknown): void {
    if (!link.connection || !this.#isCurrent(link)) return
    this.unresponsive = true
    this.lastError = messageOf(error)
    this.#with.log(`浏览器连接：扩展没有回应，放开这条连接：${this.lastError}`)
    link.connection.destroy()
  }

  #info(limit: { timeoutMs: number }): Promise<ExtensionInfo> {
    return this.#bridge.request('runtime.info', {}, limit)
  }

  #link(): Link {
    return { info: this.#bridge.info, connection: this.#bridge.connection }
  }

  #isCurrent({ info, connection }: Link): boolean {
    return info === this.#bridge.info && connection === this.#bridge.connection
  }
}

/** A second browser with the extension can't take over a connection that has shaken hands. */
function keepBrowserConnection(bridge: NativeBridge, onRefused: () => void): void {
  const accept = bridge.accept.bind(bridge)
  bridge.accept = (socket) => {
    if (!bridge.info || !bridge.connection || bridge.connection.destroyed) return accept(socket)
    socket.destroy()
    onRefused()
  }
}
