/**
 * The slice of Electron that the shell uses. `electron.ts` hands in the real thing, which must fit without a cast; the
 * tests hand in one over Chromium. A member is spelt out only where Electron's own would drag a whole class along.
 */
import type * as Electron from 'electron'
import type { AppUpdater, UpdateCheckResult } from 'electron-updater'

export interface Framework {
  app: App
  /** Holds the pages, the outside programs and the update feed of a packaged application. */
  resourcesPath: string
  BrowserWindow: typeof ShellWindow
  ipcMain: IpcMain
  protocol: Pick<Electron.Protocol, 'registerSchemesAsPrivileged' | 'handle'>
  session: { readonly defaultSession: Session }
  screen: Screen
  net: Net
  Menu: { buildFromTemplate(items: MenuItem[]): Menu; setApplicationMenu(menu: Menu | null): void }
  Tray: typeof Tray
  Notification: new (options: Electron.NotificationConstructorOptions) => NativeNotification
  nativeImage: NativeImages
  clipboard: { write(items: ClipboardItem[]): Promise<void> }
  ClipboardItem: new (content: Record<string, Blob>) => ClipboardItem
  dialog: Dialogs
  shell: SystemShell
  safeStorage: SecureStorage
  systemPreferences: SystemPreferences
  desktopCapturer: { getSources(options: Electron.SourcesOptions): Promise<unknown[]> }
  /** A function: the updater is slow to load, and making it fails in an application that was never packaged. */
  updater(): Promise<Updater>
}

// The application.

export interface App
  extends Pick<
    Electron.App,
    | 'isPackaged'
    | 'getName'
    | 'getVersion'
    | 'getAppPath'
    | 'getPath'
    | 'setPath'
    | 'setAboutPanelOptions'
    | 'setActivationPolicy'
    | 'setLoginItemSettings'
    | 'requestSingleInstanceLock'
    | 'whenReady'
    | 'relaunch'
    | 'quit'
    | 'exit'
  > {
  readonly commandLine: Pick<Electron.CommandLine, 'appendSwitch'>
  getLoginItemSettings(): Pick<Electron.LoginItemSettings, 'openAtLogin' | 'wasOpenedAtLogin'>
  on(event: 'before-quit', listener: (event: Preventable) => void): unknown
  on(event: 'activate', listener: () => void): unknown
  on(event: 'second-instance', listener: () => void): unknown
  on(event: 'window-all-closed', listener: () => void): unknown
}

type Preventable = Pick<Electron.Event, 'preventDefault'>

// Windows and their pages.

/** What a menu or a dialog needs of the window that it belongs to. */
export type ParentWindow = Pick<Electron.BaseWindow, 'isDestroyed'>

export interface ShellWindow
  extends Pick<
    Electron.BrowserWindow,
    | 'loadURL'
    | 'show'
    | 'showInactive'
    | 'focus'
    | 'restore'
    | 'maximize'
    | 'close'
    | 'destroy'
    | 'isDestroyed'
    | 'isVisible'
    | 'isFocused'
    | 'isMinimized'
    | 'isMaximized'
    | 'isFullScreen'
    | 'getBounds'
    | 'getNormalBounds'
    | 'getContentBounds'
    | 'setAlwaysOnTop'
    | 'setVisibleOnAllWorkspaces'
  > {
  readonly webContents: WebContents
  once(event: 'ready-to-show', listener: () => void): unknown
  on(event: 'resize', listener: () => void): unknown
  on(event: 'move', listener: () => void): unknown
  on(event: 'maximize', listener: () => void): unknown
  on(event: 'unmaximize', listener: () => void): unknown
  on(event: 'close', listener: () => void): unknown
  on(event: 'closed', listener: () => void): unknown
}

declare const ShellWindow: new (options: Electron.BrowserWindowConstructorOptions) => ShellWindow

export interface WebContents
  extends Pick<
    Electron.WebContents,
    'getURL' | 'send' | 'isDestroyed' | 'executeJavaScript' | 'sendInputEvent' | 'copyImageAt' | 'setWindowOpenHandler'
  > {
  /** The channels of this page alone. */
  readonly ipc: Pick<IpcMain, 'on'>
  readonly session: Session
  capturePage(): Promise<Image>
  startDrag(item: { file: string; icon: Image | string }): void
  on(event: 'will-navigate', listener: (navigation: Navigation) => void): unknown
  on(event: 'will-redirect', listener: (navigation: Navigation) => void): unknown
  on(event: 'context-menu', listener: (event: unknown, click: Electron.ContextMenuParams) => void): unknown
}

export type Navigation = Preventable & Pick<Electron.WebContentsWillNavigateEventParams, 'url' | 'isMainFrame'>

export interface IpcMain {
  handle(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => unknown): void
  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): unknown
}

export interface IpcEvent {
  sender: WebContents
  /** Null once the frame has navigated away or is gone. */
  readonly senderFrame: Pick<Electron.WebFrameMain, 'url'> | null
}

interface Session extends Pick<Electron.Session, 'setPermissionRequestHandler' | 'setPermissionCheckHandler'> {
  readonly webRequest: Pick<Electron.WebRequest, 'onBeforeSendHeaders'>
}

type Display = Pick<Electron.Display, 'workArea'>

interface Screen extends Pick<Electron.Screen, 'getCursorScreenPoint'> {
  getAllDisplays(): Display[]
  getDisplayNearestPoint(point: Electron.Point): Display
}

export type Rectangle = Electron.Rectangle
export type Point = Electron.Point

// The desktop around the windows.

export type MenuItem = Electron.MenuItemConstructorOptions

interface Menu {
  popup(options?: { window?: ParentWindow }): void
}

export declare class Tray {
  constructor(image: Image | string)
  setToolTip(text: string): void
  popUpContextMenu(menu?: Menu): void
  on(event: 'click', listener: () => void): unknown
  on(event: 'right-click', listener: () => void): unknown
}

export interface NativeNotification extends Pick<Electron.Notification, 'show'> {
  on(event: 'click', listener: () => void): unknown
  on(event: 'close', listener: () => void): unknown
  on(event: 'failed', listener: (event: unknown, reason: string) => void): unknown
  emit(event: 'click'): unknown
}

export interface Image extends Pick<Electron.NativeImage, 'isEmpty' | 'toPNG' | 'toDataURL' | 'setTemplateImage'> {
  resize(size: Electron.ResizeOptions): Image
}

/** What can't be decoded becomes an empty image. */
interface NativeImages {
  createFromPath(path: string): Image
  createFromBuffer(bytes: Buffer): Image
  createFromDataURL(url: string): Image
}

type ClipboardItem = Pick<Electron.ClipboardItem, 'types'>

export interface Dialogs {
  showOpenDialog(window: ParentWindow, options: Electron.OpenDialogOptions): Promise<Electron.OpenDialogReturnValue>
}

export type SystemShell = Pick<Electron.Shell, 'openExternal' | 'openPath' | 'showItemInFolder'>

/** Only Linux has backends to choose from. */
export type SecureStorage = Partial<
  Pick<Electron.SafeStorage, 'encryptStringAsync' | 'decryptStringAsync' | 'getSelectedStorageBackend'>
>

export type SystemPreferences = Pick<
  Electron.SystemPreferences,
  'isTrustedAccessibilityClient' | 'getMediaAccessStatus' | 'askForMediaAccess'
>

// The network.

export interface Net {
  /** The `url` of its answers is not the one that was read. It also reads `file:`. */
  fetch(input: string | Request, init?: RequestInit): Promise<Response>
  request(options: Electron.ClientRequestConstructorOptions): NetRequest
}

export interface NetRequest extends Pick<Electron.ClientRequest, 'setHeader' | 'write' | 'abort'> {
  end(): unknown
  on(event: 'response', listener: (response: NetResponse) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
  on(
    event: 'redirect',
    listener: (status: number, method: string, target: string, headers: Record<string, string[]>) => void,
  ): unknown
}

/** The answer is also a readable stream of its body, which Electron's types leave out. */
export type NetResponse = Pick<Electron.IncomingMessage, 'statusCode' | 'statusMessage' | 'headers'>

export interface Updater
  extends Pick<AppUpdater, 'autoDownload' | 'autoInstallOnAppQuit' | 'logger' | 'quitAndInstall'> {
  checkForUpdates(): Promise<Pick<UpdateCheckResult, 'isUpdateAvailable' | 'downloadPromise'> | null>
  on(event: 'error', listener: (error: Error) => void): unknown
  on(event: 'update-downloaded', listener: (update: { version: string }) => void): unknown
}
