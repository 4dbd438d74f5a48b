/** The parts of the shell that live as long as the process, put together. Nothing here needs the framework ready. */
import { join } from 'node:path'
import type { BackendHandle } from './backend/host.ts'
import type { CuRuntime } from './cu/index.ts'
import type { Framework } from './framework.ts'
import type { Launch } from './launch.ts'
import { createShellLog, type ShellLog } from './log.ts'
import { createNotify, type Notify } from './notify.ts'
import { installPermissionProbe, type PermissionProbe } from './smoke/probe.ts'
import { type LocalVoice, localVoice } from './voice/engine.ts'
import { VoiceModel } from './voice/model.ts'
import { ownPages } from './window/addresses.ts'
import { type GuardNavigation, navigationGuard } from './window/confinement.ts'
import { MainWindow } from './window/main-window.ts'
import { WindowStateStore } from './window/window-state.ts'

/** What comes to be only after the framework is ready. */
interface Later {
  /** Everybody who needs the server waits for this. It fails when the start does, for good. */
  backend: Promise<BackendHandle>
  browser(): CuRuntime['browser'] | undefined
}

export interface Shell extends Later {
  framework: Framework
  launch: Launch
  shellLog: ShellLog
  windowState: WindowStateStore
  guardNavigation: GuardNavigation
  mainWindow: MainWindow
  notify: Notify
  voice: LocalVoice
  /** In the self-test it takes whatever would open something on the user's screen. */
  probe?: PermissionProbe
  /** Ends the process at once, without the shut-down. */
  exit(code: number): void
}

export function buildShell(framework: Framework, launch: Launch, later: Later): Shell {
  const { app, net, shell, Notification } = framework
  const { backend } = later
  const shellLog = createShellLog(join(launch.dataDir, 'logs', 'desktop.log'))
  const probe = launch.scenario ? installPermissionProbe(framework) : undefined

  const windowState = new WindowStateStore(join(launch.storageDir, 'window-state.json'))
  const openInBrowser = probe?.openInBrowser ?? ((url) => void shell.openExternal(url))
  const isOwnPage = ownPages(launch)
  const guardNavigation = navigationGuard(isOwnPage, openInBrowser)
  const mainWindow = new MainWindow(framework, {
    backend,
    appUrl: launch.appUrl,
    windowState,
    isOwnPage,
    guardNavigation,
    hidden: !!probe,
    // The closed page can't say any more that the user has left it.
    onClosed: () => void backend.then(({ notifier }) => notifier.forgetFocus()).catch(() => {}),
  })
  const notify = createNotify({
    Notification,
    onClick: (target) => void mainWindow.show(target),
    log: shellLog.log,
  })

  const voiceModel = new VoiceModel({
    folder: join(launch.storageDir, 'voice'),
    baseUrl: process.env.ORVANEL_VOICE_MODEL_URL,
    fetch: (url, init) => net.fetch(url, init),
  })
  const voice = localVoice(launch.speechServer, voiceModel)

  function exit(code: number) {
    voice.close()
    app.exit(code)
  }

  return { ...later, framework, launch, shellLog, windowState, guardNavigation, mainWindow, notify, voice, probe, exit }
}
