/** The card that floats under the pointer, from which the user drags the application into a list of System Settings. */
import { join, resolve } from 'node:path'
import type { Framework, Image, Point, Rectangle, ShellWindow } from '../framework.ts'
import { sandboxedWith } from '../window/confinement.ts'
import { pushInto } from '../window/window-state.ts'
import { permissionCardPage } from './card-page.ts'
import { type Permission, readPermissions } from './permissions.ts'

const CARD = { width: 530, height: 109 }
const GRANT_POLL_MS = 1500
const GRANT_CLOSE_DELAY_MS = 1200
const ICON = join(import.meta.dirname, '../../icons/permission-icon.png')
const CARD_BRIDGE = join(import.meta.dirname, 'card-bridge.cjs')

/** It never takes the focus: System Settings must stay in front. */
const PANEL = {
  type: 'panel',
  show: false,
  focusable: false,
  skipTaskbar: true,
  frame: false,
  transparent: true,
  hasShadow: true,
  roundedCorners: true,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
} as const

/** Makes the operation that shows a card in place of the last one and answers how to close it. */
export function cardOpener(
  framework: Pick<Framework, 'BrowserWindow' | 'nativeImage' | 'screen' | 'systemPreferences'>,
): (permission: Permission) => Promise<() => void> {
  const { BrowserWindow, nativeImage, screen, systemPreferences } = framework
  let last: ShellWindow | undefined

  function closeOnGrant(card: ShellWindow, permission: Permission, close: () => void) {
    let closing: NodeJS.Timeout | undefined
    const polling = setInterval(() => {
      if (!readPermissions(systemPreferences)[permission]) return
      clearInterval(polling)
      card.webContents.send('orvanel:permission-granted')
      closing = setTimeout(close, GRANT_CLOSE_DELAY_MS)
    }, GRANT_POLL_MS)
    card.on('closed', () => {
      clearInterval(polling)
      clearTimeout(closing)
    })
  }

  function startDrag(card: ShellWindow, picture: unknown, icon: Image) {
    const drawn = nativeImage.createFromDataURL(String(picture))
    const appBundle = resolve(process.execPath, '../../..')
    card.webContents.startDrag({ file: appBundle, icon: drawn.isEmpty() ? icon : drawn })
  }

  return async (permission) => {
    if (last && !last.isDestroyed()) last.destroy()
    const icon = nativeImage.createFromPath(ICON)
    const pointer = screen.getCursorScreenPoint()
    const bounds = cardBounds(pointer, screen.getDisplayNearestPoint(pointer).workArea)
    const card = new BrowserWindow({ ...bounds, ...PANEL, webPreferences: sandboxedWith(CARD_BRIDGE) })
    last = card
    const close = () => {
      if (!card.isDestroyed()) card.close()
    }

    card.setAlwaysOnTop(true, 'floating')
    // A panel needs no change of the process type, which hides the application's windows and its Dock icon.
    card.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
    closeOnGrant(card, permission, close)
    card.webContents.ipc.on('orvanel:drag-app', (_event, picture) => startDrag(card, picture, icon))
    card.webContents.ipc.on('orvanel:close-card', close)
    try {
      const page = permissionCardPage(permission, icon.toDataURL())
      await card.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
      card.showInactive()
    } catch (error) {
      close()
      throw error
    }
    return close
  }
}

function cardBounds(pointer: Point, workArea: Rectangle): Rectangle {
  return pushInto(workArea, { x: pointer.x - CARD.width / 2, y: pointer.y + 24, ...CARD })
}
