/** What the user's "连接浏览器" does: repair the registration, reload the extension, or get it installed. */
import type { NativeBridge } from '@assistant/browser-cu'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { messageOf } from '@assistant/server/core/util/text'
import { compatible, type Log } from './channel.ts'
import type { ExtensionConnection } from './connection.ts'
import type { Registration } from './registration.ts'
import type { ChromeSetup, InstallationState } from './setup.ts'

export interface PrepareOptions {
  install?: boolean
  /**
   * Takes effect only if the bridge has an extension's info; otherwise the preparation goes on to
   * the registration as without it.
   */
  reload?: boolean
}

interface Collaborators {
  bridge: Pick<NativeBridge, 'info' | 'connection' | 'wait'>
  registration: Registration
  connection: ExtensionConnection
  setup?: ChromeSetup
  lifetime: AbortSignal
  log: Log
}

type Outcome = InstallationState | typeof CONNECTED

const CONNECTED = { state: 'connected' } as const
/** A sleeping extension is woken once a minute. */
const EXISTING_WAIT_MS = 65_000
const SUBMITTED_WAIT_MS = 15_000

export class Installer {
  /**
   * Outlives the call that set it when the installation still needs the user or a connection, so
   * that a later call or `complete` can pick it up.
   */
  installing?: InstallationState
  readonly #with: Collaborators
  readonly #preparation = new SingleFlight<Outcome>()
  /**
   * Whether the latest preparation was started with `reload`; read only while one is running.
   */
  #reloads = false

  constructor(collaborators: Collaborators) {
    this.#with = collaborators
  }

  /** Shares a preparation that is under way, unless that one wouldn't do the reload that is asked for. */
  async prepareExtension({ install = false, reload = false }: PrepareOptions = {}): Promise<Outcome> {
    // A loop, since another caller may have started a preparation without a reload by the time
    // this one resumes. If two callers wait for a reload, the first starts it and the second
    // shares it. `allSettled` keeps the failure of the earlier preparation from reaching this
    // caller.
    while (reload && this.#preparation.running && !this.#reloads) await Promise.allSettled([this.#preparation.running])
    return this.#preparation.run(() => {
      this.#reloads = reload
      return this.#prepare(install, reload)
    })
  }

  async openExtensionPage(): Promise<void> {
    const { setup, registration, connection } = this.#with
    if (!setup) throw new Error('当前环境无法打开 Chrome 扩展页。')
    connection.requireOpen()
    await registration.register()
    await setup.openManager()
  }

  /** To be called when the extension has connected. */
  complete(): void {
    if (!this.installing) return
    this.installing = undefined
    this.#with.setup?.complete().catch((error) => this.#with.log(`浏览器安装：${messageOf(error)}`))
  }

  /** Forgets an installation whose dialog the user has closed. */
  async dropAbandoned(): Promise<void> {
    const { installing } = this
    if (installing?.state !== 'awaiting_confirmation' || (await this.#with.setup?.pending(installing))) return
    // The field may have changed during the await, and a newer installation must not be forgotten
    // in place of the one that was checked.
    if (this.installing === installing) this.installing = undefined
  }

  async #prepare(install: boolean, reload: boolean): Promise<Outcome> {
    const { bridge, registration, connection, setup, lifetime } = this.#with
    connection.requireOpen()
    // An extension that is there but incompatible is reloaded even if no reload was asked for.
    if (bridge.info && (reload || !connection.compatible)) {
      await connection.reloadExtension()
      return CONNECTED
    }
    await (registration.done && !connection.compatible
      ? registration.renew({ syncExtension: false })
      : registration.register())
    // The service may have been closed while the registration was being written.
    connection.requireOpen()
    if (connection.connected && (await this.#answers())) return CONNECTED
    if (!setup) throw new Error('当前环境没有本地浏览器安装助手。')

    const earlier = this.installing
    // A dialog that is still open is shown again; preparing anew would start a second installation
    // beside it.
    if (earlier?.state === 'awaiting_confirmation' && (await setup.pending(earlier))) {
      await setup.show()
      return earlier
    }

    const path = registration.extensionPath
    this.installing = { state: 'preparing', path }
    const installation = await setup.prepare(path, { install, signal: lifetime }).catch((error) => {
      this.installing = undefined
      throw error
    })
    // This puts back a state that `complete` may have cleared during the preparation, so the
    // extension is asked once more before anything is returned or awaited.
    this.installing = installation
    if (!(await this.#answers())) {
      // The user has yet to act, so the state is handed back and stays in `installing`.
      if (installation.state !== 'existing_extension' && installation.state !== 'awaiting_connection')
        return installation
      await this.#awaitHandshake(installation.state === 'existing_extension')
    }
    this.installing = undefined
    return CONNECTED
  }

  async #awaitHandshake(existing: boolean): Promise<void> {
    const { bridge, connection, lifetime } = this.#with
    try {
      if (!connection.compatible) {
        // Without info the connection has completed no handshake, so it is dropped before the wait
        // for `ready`.
        if (!bridge.info) bridge.connection?.destroy()
        await bridge.wait('ready', compatible, existing ? EXISTING_WAIT_MS : SUBMITTED_WAIT_MS, lifetime)
      }
      if (!(await this.#answers())) throw new Error('浏览器扩展没有响应。')
    } catch (error) {
      connection.lastError = messageOf(error)
      // `installing` is kept here, so an extension that connects after the time limit still
      // reaches `complete`. For an existing extension it is cleared, and the next call starts
      // afresh.
      if (!existing) throw new Error('已提交扩展安装，但没有收到连接信号。请检查 Chrome 中的安装提示后重试。')
      this.installing = undefined
      throw new Error(`浏览器扩展没有连上墨萤，请在 Chrome 扩展页重新加载墨萤扩展后再试。${messageOf(error)}`)
    }
  }

  async #answers(): Promise<boolean> {
    await this.#with.connection.checkHealth({ force: true })
    return this.#with.connection.connected
  }
}
