/** Windows without a browser behind them, for tests of what the shell does with a window. */
import type { BrowserWindowConstructorOptions } from 'electron'
import { vi } from 'vitest'
import { Channels } from './chromium/page.ts'
import { desktopStandIns } from './chromium/stand-ins.ts'
import { ChromiumWindow } from './chromium/window.ts'

class BlankWindow extends ChromiumWindow {
  url = ''
  readonly sent = vi.spyOn(this.webContents, 'send')

  constructor(options: BrowserWindowConstructorOptions) {
    super(options, { ipcMain: new Channels(), browser: () => new Promise(() => {}) })
  }

  loading?: Promise<void>

  override async loadURL(url: string): Promise<void> {
    this.url = url
    await this.loading
    this.emit('ready-to-show')
  }
}

/** A page loads once `loading` has settled. */
export function blankWindows(loading?: Promise<void>) {
  const windows: BlankWindow[] = []
  class BrowserWindow extends BlankWindow {
    constructor(options: BrowserWindowConstructorOptions) {
      super(options)
      this.loading = loading
      windows.push(this)
    }
  }
  return { framework: { ...desktopStandIns, BrowserWindow }, windows }
}
