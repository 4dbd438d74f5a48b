/*
 * Plays the part of Electron's app object in a plain Node process. Paths and the login setting
 * live in memory and are gone with the process, while calls without a counterpart here go to
 * `printing`. The user-data path has to be set before the single-instance lock is requested,
 * because the lock is named after it and an unknown path throws. `quit` asks the listeners first,
 * whereas `exit` ends the process at once.
 */
import { EventEmitter } from 'node:events'
import { connect, createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { sha256Hex } from '@assistant/server/core/util/hash'
import type { App } from '../../src/framework.ts'
import { printing } from './stand-ins.ts'

export class ChromiumApp extends EventEmitter implements App {
  readonly isPackaged = false
  readonly setAboutPanelOptions = printing('app.setAboutPanelOptions')
  readonly setActivationPolicy = printing('app.setActivationPolicy')
  readonly relaunch = printing('app.relaunch')
  readonly commandLine = { appendSwitch: printing('app.commandLine.appendSwitch') }
  readonly #launch: () => Promise<unknown>
  readonly #paths = new Map<string, string>([['downloads', join(homedir(), 'Downloads')]])
  #openAtLogin = false

  constructor(launch: () => Promise<unknown>) {
    super()
    this.#launch = launch
  }

  getName = () => 'orvanel-on-chromium'
  getVersion = () => '0.0.0'
  getAppPath = () => join(import.meta.dirname, '../..')

  getPath(name: string): string {
    const path = this.#paths.get(name)
    if (!path) throw new Error(`Failed to get '${name}' path`)
    return path
  }

  setPath(name: string, path: string): void {
    this.#paths.set(name, path)
  }

  getLoginItemSettings() {
    return { openAtLogin: this.#openAtLogin, wasOpenedAtLogin: false }
  }

  setLoginItemSettings({ openAtLogin = false }): void {
    this.#openAtLogin = openAtLogin
  }

  /** A socket of Linux's abstract kind, named after the user-data folder: binding answers at once, and none is stale. */
  requestSingleInstanceLock(): boolean {
    // The hash keeps the name at 73 bytes however long the path is; Linux allows 108 for a socket
    // address.
    const name = `\0orvanel-${sha256Hex(this.getPath('userData'))}`
    // A connection carries no data. That it was made is the whole message from the second start.
    const lock = createServer((knock) => {
      knock.destroy()
      this.emit('second-instance')
    })
    // A name that is taken leaves the server not listening, and the error event follows later.
    // Without a listener it would end the process.
    if (lock.on('error', () => {}).listen(name).listening) return true
    connect(name).on('error', () => {})
    return false
  }

  async whenReady(): Promise<void> {
    await this.#launch()
  }

  quit(): void {
    const quit = new Event('before-quit', { cancelable: true })
    // Listeners run inside `emit`, so a `preventDefault` has been recorded by the next line.
    this.emit(quit.type, quit)
    // Deferred, so that the code that called `quit` can finish first.
    if (!quit.defaultPrevented) setImmediate(() => this.exit())
  }

  exit(code = 0): void {
    process.exit(code)
  }
}
