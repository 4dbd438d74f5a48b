/** A second `Framework`, for machines without Electron. Its windows are real pages of Chromium. */
import { execSync } from 'node:child_process'
import { type BrowserContext, chromium } from 'playwright-core'
import type { Framework } from '../../src/framework.ts'
import { ChromiumApp } from './app.ts'
import { net } from './net.ts'
import { Channels, type Surroundings } from './page.ts'
import { type SchemeHandler, startProxy } from './proxy.ts'
import { desktopStandIns, secureStorage, session } from './stand-ins.ts'
import { ChromiumWindow } from './window.ts'

/**
 * The app and the windows share one browser, one set of channels and one scheme handler, all held
 * in this closure. `windows` has the windows that have not been closed yet.
 */
export function chromiumFramework(): { framework: Framework; windows: ReadonlySet<ChromiumWindow> } {
  // Answers with a network error until the shell registers its own handler.
  let schemeHandler: SchemeHandler = () => Response.error()
  let browser: Promise<BrowserContext> | undefined
  const windows = new Set<ChromiumWindow>()

  const surroundings: Surroundings = {
    ipcMain: new Channels(),
    browser() {
      // Keeps the promise, not the browser, so callers that come during the launch share it; a
      // failed launch is kept as well. The arrow function reads `schemeHandler` at each request,
      // so a handler registered after the launch still takes effect.
      browser ??= launchBrowser((request) => schemeHandler(request))
      return browser
    },
  }
  // Being ready therefore means that the browser has started.
  const app = new ChromiumApp(surroundings.browser)

  class BrowserWindow extends ChromiumWindow {
    constructor(options: ConstructorParameters<Framework['BrowserWindow']>[0]) {
      super(options, surroundings)
      windows.add(this)
      this.on('closed', () => {
        // Removed before the count, or the last window would never bring it to zero.
        windows.delete(this)
        if (windows.size === 0) app.emit('window-all-closed')
      })
    }
  }

  const framework: Framework = {
    ...desktopStandIns,
    app,
    resourcesPath: app.getAppPath(),
    BrowserWindow,
    ipcMain: surroundings.ipcMain,
    protocol: {
      registerSchemesAsPrivileged() {},
      handle(_scheme, handler) {
        // The scheme's name plays no part: there is one handler, and a later call replaces it.
        schemeHandler = handler
      },
    },
    session: { defaultSession: session },
    safeStorage: secureStorage(() => app.getPath('userData')),
    net,
  }
  return { framework, windows }
}

/** The library kills it when this process exits. The signals are the shell's to handle. */
async function launchBrowser(schemeHandler: SchemeHandler): Promise<BrowserContext> {
  // The proxy has to listen before the launch, as its port goes into the arguments. Chromium would
  // by default go around a proxy for loopback addresses; `<-loopback>` takes that exception away.
  const browser = await chromium.launch({
    executablePath: execSync('command -v chromium', { encoding: 'utf8' }).trim(),
    args: [`--proxy-server=127.0.0.1:${await startProxy(schemeHandler)}`, '--proxy-bypass-list=<-loopback>'],
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  })
  // A fresh context has its own cookies and storage, and nothing of them is kept for the next run.
  return browser.newContext()
}
