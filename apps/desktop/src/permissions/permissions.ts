/** The three privacy permissions of macOS: which of them the application holds, and the way to grant one. */
import { closeSync, openSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { hasCode } from '@assistant/server/core/util/error-code'
import type { Framework, SystemPreferences, SystemShell } from '../framework.ts'

export const PERMISSIONS = {
  accessibility: { pane: 'Privacy_Accessibility', label: '辅助功能' },
  screen: { pane: 'Privacy_ScreenCapture', label: '屏幕录制' },
  fullDisk: { pane: 'Privacy_AllFiles', label: '完全磁盘访问权限' },
} as const

export type Permission = keyof typeof PERMISSIONS

const PRIVACY_DATABASE = '/Library/Application Support/com.apple.TCC/TCC.db'

/** Never makes the system ask the user. */
export function readPermissions(preferences: SystemPreferences): Record<Permission, boolean> {
  const { accessibility, screenRecording } = readComputerPermissions(preferences)
  return { accessibility, screen: screenRecording, fullDisk: process.platform !== 'darwin' || canReadFullDisk() }
}

/** The two that working on the screen needs. */
export function readComputerPermissions(preferences: SystemPreferences) {
  return {
    accessibility: preferences.isTrustedAccessibilityClient(false),
    screenRecording: preferences.getMediaAccessStatus('screen') === 'granted',
  }
}

/** Makes the query for those two that can be asked on any system: only macOS has them to withhold. */
export function createPermissionRequester({
  framework,
  platform = process.platform,
}: {
  framework: Pick<Framework, 'systemPreferences'>
  platform?: NodeJS.Platform
}) {
  return async () =>
    platform === 'darwin'
      ? readComputerPermissions(framework.systemPreferences)
      : { accessibility: true, screenRecording: true }
}

/** There is no query for it, but only full disk access opens a privacy database. The first that exists decides. */
export function canReadFullDisk(databases = [join(homedir(), PRIVACY_DATABASE), PRIVACY_DATABASE]): boolean {
  for (const path of databases) {
    try {
      closeSync(openSync(path, 'r'))
      return true
    } catch (error) {
      if (!hasCode(error, 'ENOENT')) return false
    }
  }
  return false
}

export interface SettingsOpenerOptions extends Pick<SystemShell, 'openExternal'> {
  isGranted(permission: Permission): boolean
  /** Asks for the screen's picture. Only an application that has done so stands in that pane's list. */
  requestScreen(): Promise<unknown>
  /** Answers how to close the card. */
  openCard(permission: Permission): Promise<() => void>
}

/**
 * Makes the operation that opens a permission's pane of System Settings, with the card beside it. Of requests that
 * overlap, only the latest acts. One fails for an unknown name, or when the pane doesn't open.
 */
export function settingsOpener(options: SettingsOpenerOptions): (name: unknown) => Promise<void> {
  let latest = 0

  return async (name) => {
    if (!isPermission(name)) throw new Error(`不支持的权限:${String(name)}`)
    const request = ++latest
    if (name === 'screen') await options.requestScreen().catch(() => {})
    if (request !== latest || options.isGranted(name)) return

    const closeCard = await options.openCard(name).catch((error) => console.error('拖拽授权卡片没能打开:', error))
    if (request !== latest) return closeCard?.()
    try {
      const pane = `x-apple.systempreferences:com.apple.preference.security?${PERMISSIONS[name].pane}`
      await options.openExternal(pane, { activate: true })
    } catch (error) {
      closeCard?.()
      throw error
    }
  }
}

function isPermission(value: unknown): value is Permission {
  return typeof value === 'string' && Object.hasOwn(PERMISSIONS, value)
}
