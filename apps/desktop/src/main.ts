/**
 * The life of the desktop application, from loading to exit. The lines that begin with "DESKTOP" are read by scripts.
 */
import { mkdirSync } from 'node:fs'
import { redactConsole } from '@assistant/server/core/log/index'
import { messageOf } from '@assistant/server/core/util/text'
import { type BackendHandle, SERVER_HOST, startBackend } from './backend/host.ts'
import { createShutdown } from './backend/shutdown.ts'
import { type Bridge, createBridge } from './bridge/bridge.ts'
import { openChannels } from './bridge/channels.ts'
import { type CuRuntime, openCu } from './cu/index.ts'
import type { Framework } from './framework.ts'
import { type CheckoutFolders, readLaunch } from './launch.ts'
import { stackOf } from './log.ts'
import { setApplicationMenu } from './menus/app-menu.ts'
import { createTray } from './menus/tray.ts'
import { createMediaFetch } from './net/media-fetch.ts'
import { buildShell, type Shell } from './shell.ts'
import { setupUpdater } from './updater.ts'
import { ownPages } from './window/addresses.ts'
import { problemBannerScript } from './window/error-page.ts'
import { registerScheme, servePages } from './window/pages.ts'

/** To be called as the entry loads: the framework is ready only after that, and takes some of this only before. */
export function startShell(framework: Framework, checkout: CheckoutFolders): void {
  const { app } = framework
  const launch = readLaunch(framework, checkout)
  redactConsole()
  app.setAboutPanelOptions({ applicationVersion: launch.version })
  // The framework refuses a folder that doesn't exist.
  mkdirSync(launch.storageDir, { recursive: true, mode: 0o700 })
  app.setPath('userData', launch.storageDir)
  registerScheme(framework)
  // A page may open six connections to one host. With five agents at work it couldn't even stop them any more.
  app.commandLine.appendSwitch('ignore-connections-limit', SERVER_HOST)

  const backend = Promise.withResolvers<BackendHandle>()
  let backendStarted = false
  let cu: CuRuntime | undefined
  let selfTestFailed = false

  const shell = buildShell(framework, launch, { backend: backend.promise, browser: () => cu?.browser })
  const bridge = createBridge(framework.ipcMain, ownPages(launch))
  openChannels(bridge, shell)
  reportFatalErrors(shell)

  const shutDown = createShutdown({
    log: shell.shellLog.log,
    exit(stopCode) {
      const code = stopCode || Number(selfTestFailed)
      console.log(`DESKTOP EXIT ${code}`)
      shell.exit(code)
    },
  })
  app.on('before-quit', (event) => {
    if (!backendStarted) return
    event.preventDefault()
    void shutDown(shell.backend)
  })
  const quit = () => app.quit()
  listenForStopSignals(quit)

  async function start(): Promise<BackendHandle> {
    backendStarted = true
    cu = await openToolHost(shell)
    return startServer(shell, cu)
  }

  async function whenReady(): Promise<void> {
    await app.whenReady()
    listenForStopSignals(quit)
    await prepareDesktop(shell, bridge)
    backend.resolve(start())
    void reportStart(shell)
    await appear(shell)
    if (!launch.scenario) return

    const { runSmoke } = await import('./smoke/run.ts')
    selfTestFailed = await runSmoke(shell)
    app.quit()
  }

  if (launch.scenario || app.requestSingleInstanceLock()) {
    app.on('second-instance', () => void shell.mainWindow.show())
    app.on('window-all-closed', () => {
      if (process.platform !== 'darwin') app.quit()
    })
    whenReady().catch((error) => {
      console.error(`DESKTOP FATAL ${stackOf(error)}`)
      shell.exit(1)
    })
  } else {
    app.quit()
  }
}

/**
 * To be called again when the framework is ready: on its way there it puts its own handlers over ours, and under those
 * a second signal kills. Ctrl-C arrives several times: from the terminal, from npm and from Electron's starter.
 */
function listenForStopSignals(quit: () => void): void {
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) process.off(signal, quit).on(signal, quit)
}

/** The process goes on: it holds the user's running work. */
function reportFatalErrors({ shellLog, mainWindow }: Shell): void {
  const reporter = (kind: string) => (error: unknown) => {
    shellLog.log(`${kind}:${stackOf(error)}`)
    console.error(`DESKTOP ${kind} ${messageOf(error)}`)
    mainWindow.current?.webContents.executeJavaScript(problemBannerScript({ logPath: shellLog.path })).catch(() => {})
  }
  // Output that nobody reads any more fails at every write, and the report of that failure would be the next write.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  process.on('uncaughtException', reporter('uncaughtException'))
  process.on('unhandledRejection', reporter('unhandledRejection'))
}

/** All that a window needs besides the server. It comes first, since a start that fails opens a window at once. */
async function prepareDesktop(shell: Shell, bridge: Bridge): Promise<void> {
  const { framework, launch, shellLog, mainWindow, backend } = shell
  shellLog.log(`启动 pid ${process.pid}`)
  setApplicationMenu(framework)
  const updates = await setupUpdater(framework, {
    buildChannel: launch.manifest.orvanelBuildChannel,
    log: shellLog.log,
    onDownloaded: (version) => mainWindow.current?.webContents.send('orvanel:update-downloaded', version),
  })
  bridge.answer({ ...updates })
  await servePages(framework, { webRoot: launch.webRoot, backend, shellLog })
}

async function openToolHost({ framework, launch, shellLog, mainWindow }: Shell): Promise<CuRuntime> {
  const cu = await openCu(framework, {
    dataDir: launch.dataDir,
    root: launch.productHostRoot,
    chromeRoot: launch.chromeRoot,
    bundleId: launch.manifest.orvanelBundleId,
    hostName: launch.manifest.orvanelDisplayName,
    showApp: () => mainWindow.current?.showInactive(),
    isAppFocused: () => mainWindow.current?.isFocused() ?? false,
    showMainWindow: (target) => mainWindow.show(target),
    log: shellLog.log,
  })
  void cu.browser.start()
  console.log('DESKTOP CU on')
  return cu
}

function startServer({ framework, launch, notify, voice }: Shell, cu: CuRuntime): Promise<BackendHandle> {
  process.env.ORVANEL_APP_VERSION = launch.version
  return startBackend({
    dataDir: launch.dataDir,
    reportUploadPassword: launch.manifest.reportUploadPassword,
    safeStorage: launch.scenario === 'keychain-off' ? {} : framework.safeStorage,
    failProbe: launch.scenario === 'backend-fail',
    mediaFetch: createMediaFetch(framework.net),
    cu,
    notify,
    voice,
  })
}

async function reportStart({ backend, shellLog: { log } }: Shell): Promise<void> {
  try {
    const { url, keychain, keychainReason } = await backend
    log(`后端已启动 ${url}`)
    log(keychain ? '密钥存系统钥匙串' : `钥匙串不可用(${keychainReason}),密钥加密存数据库`)
    console.log(`DESKTOP KEYCHAIN ${keychain ? 'on' : 'off'}`)
    console.log(`DESKTOP BACKEND ${url}`)
  } catch (error) {
    log(`后端起不来:${stackOf(error)}`)
    console.error(`DESKTOP BACKEND FAILED ${messageOf(error)}`)
  }
}

/**
 * The window and the tray, once the server is up or has failed. A start at login stays in the menu bar. Settles when the
 * page has loaded, which may take its time.
 */
async function appear({ framework, launch, mainWindow, backend }: Shell): Promise<void> {
  const { app } = framework
  const showMainWindow = () => void mainWindow.show()
  await Promise.allSettled([backend])
  const opened =
    launch.scenario || !app.getLoginItemSettings().wasOpenedAtLogin ? mainWindow.open(launch.firstUrl) : undefined
  app.on('activate', showMainWindow)
  if (!launch.scenario) createTray(framework, { backend, showMainWindow })
  await opened
  console.log(`DESKTOP MAINPID ${process.pid}`)
  console.log(`DESKTOP userData ${launch.storageDir}`)
}
