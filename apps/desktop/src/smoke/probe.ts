/** In the self-test nothing opens on the user's screen. What would have is written down here. */
import type { OpenDialogOptions } from 'electron'
import type { Framework, ParentWindow } from '../framework.ts'

export const PICKED_FOLDER = '/tmp/orvanel-d7-pick'

export type PermissionProbe = ReturnType<typeof installPermissionProbe>

/** The probe also counts the framework's calls that can make the system ask the user, whoever makes them. */
export function installPermissionProbe(framework: Pick<Framework, 'desktopCapturer' | 'systemPreferences'>) {
  const { desktopCapturer, systemPreferences } = framework
  const counts = { capturer: 0, screenRequests: 0, prompts: 0, quiet: 0 }
  const opened: string[] = []
  const openedPaths: string[] = []
  const browsed: string[] = []
  const dialogOptions: OpenDialogOptions[] = []

  const getSources = desktopCapturer.getSources.bind(desktopCapturer)
  desktopCapturer.getSources = (options) => {
    counts.capturer++
    return getSources(options)
  }
  const isTrusted = systemPreferences.isTrustedAccessibilityClient.bind(systemPreferences)
  systemPreferences.isTrustedAccessibilityClient = (prompt) => {
    counts[prompt ? 'prompts' : 'quiet']++
    return isTrusted(prompt)
  }
  const askForMediaAccess = systemPreferences.askForMediaAccess.bind(systemPreferences)
  systemPreferences.askForMediaAccess = (type) => {
    counts.prompts++
    return askForMediaAccess(type)
  }

  return {
    counts,
    /** The panes of System Settings. */
    opened,
    openedPaths,
    /** What the navigation guard has sent to the user's browser. */
    browsed,
    dialogOptions,

    isGranted: () => false,
    requestScreen: async () => void counts.screenRequests++,
    openExternal: async (url: string) => void opened.push(url),
    openInBrowser: (url: string) => void browsed.push(url),
    async openPath(path: string) {
      openedPaths.push(path)
      return ''
    },
    /** The user picks a folder the first time, and cancels from then on. */
    async showOpenDialog(_parent: ParentWindow, options: OpenDialogOptions) {
      const first = dialogOptions.push(options) === 1
      return { canceled: !first, filePaths: first ? [PICKED_FOLDER] : [] }
    },
  }
}
