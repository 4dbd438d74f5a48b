// All that a page of the main window gets of the shell: `window.orvanelDesktop` and three window events.
// It runs sandboxed, where nothing but `electron` can be required.
const { contextBridge, ipcRenderer, webUtils } = require('electron')

const REQUESTS = [
  'session',
  'captureWindow',
  'copyImage',
  'linkPreview',
  'loginAtStartup',
  'permissions',
  'openPermission',
  'restart',
  'chooseFolder',
  'openMcpConfig',
  'openFile',
  'saveFile',
  'showItemInFolder',
  'voiceModel',
  'downloadVoiceModel',
  'transcribe',
  'browserExtensionStatus',
  'prepareBrowserExtension',
  'browserTaskPreview',
  'showBrowserTask',
  'revealBrowserExtension',
  'openBrowserExtensionPage',
  'downloadedUpdate',
  'checkUpdates',
  'installUpdate',
]

/** What Electron puts before a handler's failure. The page shows the message to the user. */
const FAILURE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error(?: \[\w+\])?: )?/

/** @type {(name: string) => (...args: unknown[]) => Promise<unknown>} */
const request =
  (name) =>
  (...args) =>
    ipcRenderer.invoke(`orvanel:${name}`, ...args).catch((error) => {
      throw new Error(error.message.replace(FAILURE_PREFIX, ''))
    })

contextBridge.exposeInMainWorld('orvanelDesktop', {
  ...Object.fromEntries(REQUESTS.map((name) => [name, request(name)])),
  /** @type {(level: string, text: string) => void} */
  log: (level, text) => ipcRenderer.send('orvanel:console', level, text),
  /** @param {File} file */
  pathForFile(file) {
    try {
      return webUtils.getPathForFile(file)
    } catch {
      return ''
    }
  },
})

/** @type {(name: string, detailOf: (...args: unknown[]) => unknown) => void} */
const passOn = (name, detailOf) => {
  ipcRenderer.on(name, (_event, ...args) => window.dispatchEvent(new CustomEvent(name, { detail: detailOf(...args) })))
}

passOn('orvanel:focus-thread', (target) => JSON.stringify(target))
passOn('orvanel:update-downloaded', (version) => version)
passOn('orvanel:voice-progress', (done, total) => ({ done, total }))
