/*
 * Plays the shell's window over one headless page. Showing, focusing and maximizing just set flags
 * that the `is…` methods read back, while loading and destroying are passed to the page. The page
 * also decides whether the window counts as destroyed, so no second flag can disagree with it.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindowConstructorOptions } from 'electron'
import type { Rectangle, ShellWindow } from '../../src/framework.ts'
import { ChromiumPage, type Surroundings } from './page.ts'
import { print, printing } from './stand-ins.ts'

/** A headless page has no frame, so all but the page is only remembered. */
export class ChromiumWindow extends EventEmitter implements ShellWindow {
  readonly webContents: ChromiumPage
  readonly setAlwaysOnTop = printing('window.setAlwaysOnTop')
  readonly setVisibleOnAllWorkspaces = printing('window.setVisibleOnAllWorkspaces')
  readonly restore = printing('window.restore')
  readonly #bounds: Rectangle
  #visible: boolean
  #focused = false
  #maximized = false

  constructor(options: BrowserWindowConstructorOptions, surroundings: Surroundings) {
    super()
    const { x = 0, y = 0, width = 800, height = 600, show = true } = options
    this.#bounds = { x, y, width, height }
    this.#visible = show
    this.webContents = new ChromiumPage({ width, height }, options.webPreferences?.preload, surroundings)
    print('window.new', this.#bounds)
  }

  async loadURL(url: string): Promise<void> {
    await this.webContents.load(url)
    // Comes only after the page has loaded; a load that fails rejects and emits nothing.
    this.emit('ready-to-show')
  }

  showInactive(): void {
    this.#visible = true
  }

  show(): void {
    this.#visible = true
    this.#focused = true
  }

  focus(): void {
    print('window.focus')
    this.#focused = true
  }

  maximize(): void {
    this.#maximized = true
    this.emit('maximize')
  }

  close(): void {
    // Listeners of `close` still find the page alive; those of `closed` run after it was told to
    // go.
    this.emit('close')
    this.destroy()
  }

  destroy(): void {
    if (this.isDestroyed()) return
    this.webContents.destroy()
    this.emit('closed')
  }

  isDestroyed = () => this.webContents.isDestroyed()
  isVisible = () => this.#visible
  isFocused = () => this.#focused
  isMaximized = () => this.#maximized
  isMinimized = () => false
  isFullScreen = () => false
  /**
   * Hands out the window's own object. It must stay above the next two fields, which copy this
   * function as the instance is set up.
   */
  getBounds = () => this.#bounds
  getNormalBounds = this.getBounds
  getContentBounds = this.getBounds
}
