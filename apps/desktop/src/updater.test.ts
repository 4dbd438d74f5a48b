import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../server/test/config.ts'
import { desktopStandIns } from '../test/chromium/stand-ins.ts'
import type { Updater } from './framework.ts'
import { setupUpdater } from './updater.ts'

async function start({ isPackaged = true, buildChannel = 'release', feed = true } = {}) {
  // Only the interval is faked, and before the setup that registers it. Promises still settle in
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const resourcesPath = temporaryFolder()
  // Only the file's existence is looked at, so it can be empty.
  if (feed) writeFileSync(join(resourcesPath, 'app-update.yml'), '')
  const check = vi.fn<Updater['checkForUpdates']>(async () => ({ isUpdateAvailable: false }))
  const updater = Object.assign(await desktopStandIns.updater(), { checkForUpdates: check, quitAndInstall: vi.fn() })
  const told = { log: vi.fn(), onDownloaded: vi.fn() }
  const updates = await setupUpdater(
    { app: { isPackaged }, resourcesPath, updater: async () => updater },
    { buildChannel, ...told },
  )
  return { updates, updater, check, ...told }
}

test.for([{ isPackaged: false }, { buildChannel: 'local' }, { feed: false }])('never checks with %o', async (build) => {
  const { updates, check } = await start(build)
  expect(await updates.checkUpdates()).toEqual({ message: '这是本地测试版，自动更新由正式发布版提供。' })
  expect(check).not.toHaveBeenCalled()
})

test('checks at the start and every six hours, and only logs what fails', async () => {
  const { updater, check, log } = await start()
  // The check at the start has already used the succeeding mock, so this failure meets the one
  // from the timer. Advancing by 21,600,000 ms fires the interval exactly once, which makes two
  // calls.
  check.mockRejectedValue(new Error('offline'))
  vi.advanceTimersByTime(6 * 3_600_000)
  // The run of three line-break characters must come out as one space in the log.
  updater.emit('error', new Error('no\r\n\nfeed'))

  expect(check).toHaveBeenCalledTimes(2)
  expect(log).toHaveBeenCalledWith('更新失败:no feed')
  expect(updater).toMatchObject({ autoDownload: true, autoInstallOnAppQuit: false })
})

test('the page finds an update, and installs it once it is downloaded', async () => {
  const { updates, updater, check, onDownloaded } = await start()
  expect(await updates.checkUpdates()).toEqual({ message: '当前已是最新版本。' })
  check.mockRejectedValueOnce(new Error('offline'))
  await expect(updates.checkUpdates()).rejects.toThrow('offline')

  // Left unhandled, the failed download would fail this run.
  check.mockClear().mockImplementation(async () => ({ isUpdateAvailable: true, downloadPromise: Promise.reject() }))
  const found = { message: '发现新版本，正在后台下载。' }
  // Both calls are made before either settles, so they share one check. `mockClear` has dropped
  // the earlier calls, and the count of one further down covers this pair and the later question,
  // which is answered from the downloaded version.
  expect(await Promise.all([updates.checkUpdates(), updates.checkUpdates()])).toEqual([found, found])
  updates.installUpdate()
  expect(updater.quitAndInstall).not.toHaveBeenCalled()

  updater.emit('update-downloaded', { version: '2.0.0' })
  expect(onDownloaded).toHaveBeenCalledWith('2.0.0')
  expect(await updates.checkUpdates()).toEqual({ message: '新版本 2.0.0 已下载。', version: '2.0.0' })
  expect(check).toHaveBeenCalledOnce()
  updates.installUpdate()
  expect(updater.quitAndInstall).toHaveBeenCalledOnce()
})
