/** Keeps a relay to the extension: opens one when it is needed, and says what the user must do when that fails. */
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { messageOf } from '@assistant/server/core/util/text'
import { EXTENSION_PAGE, type Log } from '../channel.ts'
import { openConnectPage } from '../connect.ts'
import { chromeExtensionPaths, installExtension } from '../extension-files.ts'
import { EXTENSION_VERSION, ExtensionOutdated, ExtensionRelay, RELOAD_STEPS, type RelayOptions } from './relay.ts'

export type Relay = Pick<ExtensionRelay, 'connect' | 'send' | 'close' | 'connected' | 'manifestVersion'>

export interface LinkOptions {
  dataDir: string
  extensionSource: string
  chromeRoot?: string
  log?: Log
  launch?: RelayOptions['launch']
  relay?(options: RelayOptions): Relay
}

interface Listener {
  /** A new connection is about to be made, to what may be another Chrome. */
  onOpening(): void
  onEvent(method: string, params: unknown[]): void
  onClose(): void
}

export interface LinkStatus {
  /** The folder that Chrome should load. */
  path: string
  state: 'connected' | 'outdated' | 'disconnected'
  label: string
  version?: string
  steps?: string
  page?: string
}

export class ExtensionLink {
  readonly #options: LinkOptions
  readonly #listener: Listener
  readonly #attempt = new SingleFlight<Relay>()
  #relay?: Relay
  #extensionPath?: string
  /** As reported at the last attempt. */
  #extensionVersion?: string

  constructor(options: LinkOptions, listener: Listener) {
    this.#options = options
    this.#listener = listener
  }

  get connected(): boolean {
    return !!this.#relay?.connected
  }

  async status(): Promise<LinkStatus> {
    // The user may have reloaded the extension since.
    if (this.#isOutdated()) await this.ensure().catch(() => {})
    const path = this.#extensionPath ?? (await this.#install())
    const version = this.#extensionVersion
    if (this.connected) return { path, state: 'connected', version, label: `已连上 ${version}` }
    if (!this.#isOutdated()) return { path, state: 'disconnected', label: '还没连上' }
    const label = `Chrome 里是旧版 ${version}，要重新加载一次`
    return { path, state: 'outdated', version, label, steps: RELOAD_STEPS, page: EXTENSION_PAGE }
  }

  /** The connected relay. Fails with `ExtensionOutdated`, or with a hint on how to load the extension. */
  async ensure(): Promise<Relay> {
    return this.#relay?.connected ? this.#relay : this.#attempt.run(() => this.#connect())
  }

  async close(): Promise<void> {
    // An attempt can take half a minute, too long to wait for.
    void this.#attempt.running?.then((late) => late.close()).catch(() => {})
    const relay = this.#relay
    this.#relay = undefined
    await relay?.close().catch(() => {})
  }

  async #connect(): Promise<Relay> {
    const path = await this.#install()
    this.#extensionPath = path
    // Reloading helps only when Chrome loads the folder that was just brought up to date.
    const isLoaded = (await chromeExtensionPaths(this.#options.chromeRoot)).includes(path)
    try {
      return await this.#open(path, isLoaded)
    } catch (error) {
      if (!(error instanceof ExtensionOutdated && error.reloaded)) throw error
      this.#options.log?.(`浏览器扩展 ${error.found} 已让它自己重新加载，再连一次`)
      return this.#open(path, false).catch((again: Error) => {
        again.message = `扩展 ${error.found} 已经让它自己重新加载，但重新连接没有成功：${messageOf(again)}`
        throw again
      })
    }
  }

  async #open(path: string, reloadOutdated: boolean): Promise<Relay> {
    const { dataDir, log, launch, relay: makeRelay = (options) => new ExtensionRelay(options) } = this.#options
    const relay: Relay = makeRelay({
      launch: launch ?? ((address, handshake) => openConnectPage(dataDir, address, handshake, { log })),
      reloadOutdated,
      onEvent: (method, params) => this.#listener.onEvent(method, params),
      onClose: () => {
        log?.('浏览器扩展断开')
        if (this.#relay === relay) this.#listener.onClose()
        // The relay's server would go on listening.
        void relay.close()
      },
    })
    this.#listener.onOpening()
    try {
      await relay.connect()
    } catch (error) {
      throw error instanceof ExtensionOutdated ? error : new Error(loadHint(path), { cause: error })
    } finally {
      this.#extensionVersion = relay.manifestVersion
    }
    this.#relay = relay
    log?.(`浏览器扩展已连上 ${relay.manifestVersion}`)
    return relay
  }

  #install(): Promise<string> {
    const { dataDir, extensionSource, chromeRoot } = this.#options
    return installExtension(dataDir, extensionSource, { chromeRoot })
  }

  #isOutdated(): boolean {
    return this.#extensionVersion !== undefined && this.#extensionVersion !== EXTENSION_VERSION
  }
}

function loadHint(path: string): string {
  return [
    `浏览器扩展没有连上。请在 Chrome 打开 chrome://extensions，右上角打开「开发者模式」，点「加载未打包的扩展程序」选择：${path}`,
    '已经加载过的话，在 chrome://extensions 里点一下这个扩展的「重新加载」。墨萤不会自己改 Chrome 的设置。',
  ].join('\n')
}
