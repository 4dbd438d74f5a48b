/** Downloads new versions of a packaged release in the background. The page decides when one is installed. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import type { App, Framework, Updater } from './framework.ts'
import type { Log } from './log.ts'

const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000

type UpdateFacility = Pick<Framework, 'resourcesPath' | 'updater'> & { app: Pick<App, 'isPackaged'> }

interface UpdaterOptions {
  buildChannel?: string
  log: Log
  onDownloaded(version: string): void
}

/** What the page may ask. Each member is a channel of the bridge. */
interface Updates {
  downloadedUpdate(): string | undefined
  /** Fails when the check does. */
  checkUpdates(): Promise<{ message: string; version?: string }>
  installUpdate(): void
}

const NO_FEED: Updates = {
  downloadedUpdate: () => undefined,
  checkUpdates: async () => ({ message: '这是本地测试版，自动更新由正式发布版提供。' }),
  installUpdate() {},
}

export async function setupUpdater(
  { app, resourcesPath, updater }: UpdateFacility,
  options: UpdaterOptions,
): Promise<Updates> {
  if (!app.isPackaged || options.buildChannel === 'local') return NO_FEED
  if (existsSync(join(resourcesPath, 'app-update.yml'))) return followFeed(await updater(), options)
  options.log('本地包,不查更新')
  return NO_FEED
}

function followFeed(updater: Updater, { log, onDownloaded }: UpdaterOptions): Updates {
  let downloaded: string | undefined
  const askedByPage = new SingleFlight<boolean>()

  updater.autoDownload = true
  updater.autoInstallOnAppQuit = false
  updater.logger = null
  updater.on('error', ({ message }) => log(`更新失败:${message.replace(/[\r\n]+/g, ' ')}`))
  updater.on('update-downloaded', ({ version }) => {
    downloaded = version
    onDownloaded(version)
  })

  // Every failure also reaches the error event above. Left unhandled here, it would raise the problem banner.
  async function findsUpdate(): Promise<boolean> {
    const result = await updater.checkForUpdates()
    result?.downloadPromise?.catch(() => {})
    return result?.isUpdateAvailable ?? false
  }
  const checkQuietly = () => void findsUpdate().catch(() => {})
  checkQuietly()
  setInterval(checkQuietly, CHECK_INTERVAL_MS)

  return {
    downloadedUpdate: () => downloaded,
    async checkUpdates() {
      if (downloaded) return { message: `新版本 ${downloaded} 已下载。`, version: downloaded }
      return { message: (await askedByPage.run(findsUpdate)) ? '发现新版本，正在后台下载。' : '当前已是最新版本。' }
    },
    installUpdate() {
      if (downloaded) updater.quitAndInstall()
    },
  }
}
