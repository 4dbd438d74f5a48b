/**
 * The program that the user starts: `npm run desktop`. No other module may import Electron for more than its types,
 * because under plain Node that import starts a download.
 */
import { join } from 'node:path'
import electron from 'electron'
import type { Framework, SystemPreferences } from './framework.ts'
import { startShell } from './main.ts'

const onMac = process.platform === 'darwin'

// Other systems have neither these calls nor what they are about.
const nothingToGrant: SystemPreferences = {
  isTrustedAccessibilityClient: () => true,
  getMediaAccessStatus: () => 'granted',
  askForMediaAccess: async () => true,
}
if (!onMac) electron.app.setActivationPolicy = () => {}

// All of Electron, since the product host is handed this object too.
const framework: Framework = {
  ...electron,
  resourcesPath: process.resourcesPath,
  systemPreferences: onMac ? electron.systemPreferences : nothingToGrant,
  updater: async () => (await import('electron-updater')).default.autoUpdater,
}

startShell(framework, {
  web: join(import.meta.dirname, '../web'),
  productHost: join(import.meta.dirname, '../vendor/cu-runtime'),
})
