/** The desktop that a headless machine doesn't have. What would be seen on it is printed, one line for each call. */
import { randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { decryptSecret, encryptSecret, KEY_BYTES } from '@assistant/integrations/vault'
import { readOrCreate } from '@assistant/server/core/util/private-file'
import type { Framework, Image, MenuItem, SecureStorage, WebContents } from '../../src/framework.ts'

/**
 * The shell tests pick these lines out of standard output by the prefix and compare the JSON text,
 * so both are part of what they check. JSON escapes line breaks, which keeps a call on one line.
 */
export function print(call: string, ...args: unknown[]): void {
  console.log(`LAYER ${call}`, ...args.map((argument) => JSON.stringify(argument)))
}

export const printing =
  (call: string) =>
  (...args: unknown[]) =>
    print(call, ...args)

/**
 * The arguments are printed when the call is made, and the promise then gives the same `answer`
 * object to each caller, so a change made to it would show in later answers.
 */
const answering =
  <T>(call: string, answer: T) =>
  async (...args: unknown[]) => {
    print(call, ...args)
    return answer
  }

/** Decodes nothing: whatever begins like a PNG file is an image. */
export function imageOf(bytes: Buffer): Image {
  const image: Image = {
    // Bytes 1 to 3 of a PNG file spell its name after a first byte that isn't text. A buffer of
    // just 1, 2 yields one character here and so counts as empty.
    isEmpty: () => bytes.toString('latin1', 1, 4) !== 'PNG',
    toPNG: () => bytes,
    toDataURL: () => `data:image/png;base64,${bytes.toString('base64')}`,
    resize: () => image,
    setTemplateImage() {},
  }
  return image
}

/** Headless Chromium refuses every permission by itself, and no embedded player can be reached from here. */
export const session: WebContents['session'] = {
  setPermissionRequestHandler() {},
  setPermissionCheckHandler() {},
  webRequest: { onBeforeSendHeaders: (filter: unknown) => print('webRequest.onBeforeSendHeaders', filter) },
}

/** A real cipher, whose key lies in the user-data folder for want of a system that would keep it. */
export function secureStorage(userData: () => string): SecureStorage {
  // The folder is asked for at each use, so a text can be decrypted only while `userData()` leads
  // to the key that encrypted it.
  const key = () =>
    readOrCreate(join(userData(), 'secure-storage-key'), () => randomBytes(KEY_BYTES).toString('base64'))
  return {
    encryptStringAsync: async (text) => Buffer.from(encryptSecret(text, await key())),
    // `String()` restores the encrypted text from a Buffer; a plain Uint8Array would turn into
    // numbers with commas.
    decryptStringAsync: async (bytes) => ({
      result: decryptSecret(String(bytes), await key()),
      shouldReEncrypt: false,
    }),
  }
}

const display = { workArea: { x: 0, y: 0, width: 1440, height: 900 } }

export const desktopStandIns = {
  screen: {
    getAllDisplays: () => [display],
    getDisplayNearestPoint: () => display,
    // Inside the work area, 40 pixels from its right edge.
    getCursorScreenPoint: () => ({ x: 1400, y: 300 }),
  },
  Menu: {
    buildFromTemplate(items: MenuItem[]) {
      const labels = items.map(({ label }) => label)
      // The labels are taken when the menu is built, so later changes to the items don't show. An
      // item without a label prints as null.
      return { labels, popup: () => print('menu.popup', labels) }
    },
    setApplicationMenu: printing('Menu.setApplicationMenu'),
  },
  Tray: class extends EventEmitter {
    setToolTip = printing('tray.setToolTip')
    popUpContextMenu = printing('tray.popUpContextMenu')

    constructor(_icon: unknown) {
      super()
    }
  },
  Notification: class extends EventEmitter {
    show: () => void

    constructor(options: object) {
      super()
      this.show = () => print('notification.show', options)
    }
  },
  nativeImage: {
    createFromBuffer: imageOf,
    createFromPath: (path) => imageOf(readFileSync(path)),
    // What follows the first comma is decoded as base64. Without a comma `indexOf` gives -1, and
    // the whole text is decoded.
    createFromDataURL: (url) => imageOf(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')),
  },
  clipboard: { write: answering('clipboard.write', undefined) },
  ClipboardItem: class {
    readonly types: string[]

    constructor(content: object) {
      // Only the types are kept, so a copied picture prints as `[{"types":["image/png"]}]` and not
      // as its bytes.
      this.types = Object.keys(content)
    }
  },
  dialog: {
    // Answers as if the user had cancelled. The parent window is left out of the printed line.
    showOpenDialog: (_parent, options) =>
      answering('dialog.showOpenDialog', { canceled: true, filePaths: [] })(options),
  },
  shell: {
    openExternal: answering('shell.openExternal', undefined),
    openPath: answering('shell.openPath', ''),
    showItemInFolder: printing('shell.showItemInFolder'),
  },
  systemPreferences: {
    isTrustedAccessibilityClient: () => true,
    getMediaAccessStatus: () => 'granted' as const,
    askForMediaAccess: answering('systemPreferences.askForMediaAccess', true),
  },
  desktopCapturer: { getSources: answering('desktopCapturer.getSources', []) },
  // Each call makes a new emitter with its own settings, and nothing here emits an update event on
  // it.
  updater: async () =>
    Object.assign(new EventEmitter(), {
      autoDownload: false,
      autoInstallOnAppQuit: true,
      logger: null,
      checkForUpdates: answering('updater.checkForUpdates', null),
      quitAndInstall: printing('updater.quitAndInstall'),
    }),
} satisfies Partial<Framework>
