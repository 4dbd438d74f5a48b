/** The one main window. The user may close it any number of times, and whoever needs it has it made again. */
import { join } from 'node:path'
import type { RunTarget } from '@assistant/server/computer/desktop/tool-host'
import { hasCode } from '@assistant/server/core/util/error-code'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import type { Framework, ShellWindow } from '../framework.ts'
import type { IsOwnPage } from './addresses.ts'
import { type GuardNavigation, limitPermissions, sandboxedWith } from './confinement.ts'
import { attachContextMenu } from './context-menu.ts'
import { BACKEND_ERROR_URL } from './error-page.ts'
import type { WindowStateStore } from './window-state.ts'

export const PAGE_BRIDGE = join(import.meta.dirname, '../bridge/page-bridge.cjs')

const MAC_TITLE_BAR = { titleBarStyle: 'hidden', trafficLightPosition: { x: 20, y: 15 } } as const

interface MainWindowOptions {
  /** No window is made before it has settled. After a failure the window shows the error page. */
  backend: Promise<unknown>
  appUrl: string
  windowState: WindowStateStore
  isOwnPage: IsOwnPage
  guardNavigation: GuardNavigation
  /** Hidden until somebody calls `show`. */
  hidden: boolean
  onClosed(): void
}

export class MainWindow {
  readonly #framework: Pick<Framework, 'BrowserWindow' | 'Menu' | 'screen'>
  readonly #options: MainWindowOptions
  readonly #making = new SingleFlight<ShellWindow>()
  #window?: ShellWindow
  #loaded: Promise<void> = Promise.resolve()

  constructor(framework: Pick<Framework, 'BrowserWindow' | 'Menu' | 'screen'>, options: MainWindowOptions) {
    this.#framework = framework
    this.#options = options
  }

  /** Its page may still be loading. */
  get current(): ShellWindow | undefined {
    return this.#window?.isDestroyed() ? undefined : this.#window
  }

  /** The window with its page loaded. Fails when that doesn't load, but not when the user closes the window meanwhile. */
  async open(url = this.#options.appUrl): Promise<ShellWindow> {
    const window = await this.#present(url)
    await this.#loaded
    return window
  }

  /** Brings the window forward, though its page still loads, and then to the target's thread if there is one. */
  async show(target?: RunTarget): Promise<void> {
    const window = await this.#present()
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
    if (!target) return
    await this.#loaded
    if (!window.isDestroyed()) window.webContents.send('orvanel:focus-thread', target)
  }

  /** Calls share the window that is being made. */
  #present(url = this.#options.appUrl): Promise<ShellWindow> {
    return this.#making.run(async () => this.current ?? this.#create(url))
  }

  async #create(url: string): Promise<ShellWindow> {
    const { BrowserWindow, Menu, screen } = this.#framework
    const { backend, windowState, isOwnPage, guardNavigation, hidden, onClosed } = this.#options
    const page = await backend.then(
      () => url,
      () => BACKEND_ERROR_URL,
    )

    const placement = windowState.resolve(screen.getAllDisplays().map(({ workArea }) => workArea))
    const window = new BrowserWindow({
      ...placement.windowOptions,
      // The stored size is the page's. Taken for the frame's, the window would shrink at every start.
      useContentSize: true,
      ...(process.platform === 'darwin' && MAC_TITLE_BAR),
      show: false,
      webPreferences: sandboxedWith(PAGE_BRIDGE),
    })
    this.#window = window
    if (placement.maximize) window.maximize()
    windowState.attach(window, placement)
    if (!hidden) window.once('ready-to-show', () => window.show())
    limitPermissions(window.webContents.session, isOwnPage)
    guardNavigation(window)
    attachContextMenu(window, Menu)
    window.on('closed', onClosed)

    this.#loaded = loaded(window, page)
    return window
  }
}

async function loaded(window: ShellWindow, url: string): Promise<void> {
  const { webContents } = window
  try {
    await window.loadURL(url)
  } catch (error) {
    // The page has gone on to another address by itself.
    const closed = window.isDestroyed() || webContents.isDestroyed()
    if (!closed && !hasCode(error, 'ERR_ABORTED')) throw error
  }
}
