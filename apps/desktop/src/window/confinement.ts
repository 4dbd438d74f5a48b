/** What a page in the shell's windows may do: where it may go, and what it may ask of the machine. */
import type { WebPreferences } from 'electron'
import type { Navigation, ShellWindow, WebContents } from '../framework.ts'
import { type IsOwnPage, isWebUrl } from './addresses.ts'

/** The page reaches nothing of the shell but what this bridge script gives it. */
export function sandboxedWith(bridgeScript: string): WebPreferences {
  return { preload: bridgeScript, sandbox: true, contextIsolation: true, nodeIntegration: false }
}

export type GuardNavigation = (window: Pick<ShellWindow, 'webContents'>) => void

/** The window stays on the shell's own pages and opens no other window. Web addresses go to `openInBrowser`. */
export function navigationGuard(isOwnPage: IsOwnPage, openInBrowser: (url: string) => void): GuardNavigation {
  function leave(url: string) {
    if (isWebUrl(url)) openInBrowser(url)
  }

  function navigate(navigation: Navigation) {
    // An embedded player's redirects are its own business.
    if (!navigation.isMainFrame || isOwnPage(navigation.url)) return
    navigation.preventDefault()
    leave(navigation.url)
  }

  return ({ webContents }) => {
    webContents.setWindowOpenHandler(({ url }) => {
      leave(url)
      return { action: 'deny' }
    })
    webContents.on('will-navigate', navigate)
    webContents.on('will-redirect', navigate)
  }
}

/**
 * Copying, full screen and the microphone. Never the camera or the screen. Chromium also counts a request to the
 * loopback address as a permission: the shell's own pages reach their server there, and no embedded player may.
 */
export function limitPermissions(session: Omit<WebContents['session'], 'webRequest'>, isOwnPage: IsOwnPage): void {
  const allowed = (permission: string, asker: string) =>
    permission === 'clipboard-sanitized-write' || (permission === 'loopback-network' && isOwnPage(asker))

  session.setPermissionRequestHandler((_page, permission, answer, details) => {
    const media = ('mediaTypes' in details && details.mediaTypes) || []
    const microphone = permission === 'media' && media.length > 0 && media.every((type) => type === 'audio')
    answer(microphone || permission === 'fullscreen' || allowed(permission, details.requestingUrl))
  })
  session.setPermissionCheckHandler(
    (_page, permission, origin, { mediaType }) =>
      (permission === 'media' && mediaType === 'audio') || allowed(permission, origin),
  )
}
