/** The state of the connection, for the window and for `browser_status`, with a label that says what to do next. */
import type { ExtensionInfo, NativeBridge } from '@assistant/browser-cu'
import { messageOf } from '@assistant/server/core/util/text'
import { EXTENSION_PAGE, PROTOCOL, VERSION } from './channel.ts'
import type { ExtensionConnection } from './connection.ts'
import type { Installer } from './installer.ts'
import type { Registration } from './registration.ts'
import type { ChromeInspection, ChromeSetup, InstallationState } from './setup.ts'

export interface BrowserStatus {
  /** The extension's folder. */
  path: string
  /**
   * 'outdated' is any extension that has reported itself through the bridge but is neither
   * connected nor unresponsive, so a different protocol counts as well as an older version.
   */
  state: 'connected' | 'outdated' | 'disconnected'
  version?: string
  expectedVersion: string
  protocol?: number
  waitingRuns: { agentId: string; run: string; since: number }[]
  /** The extension is being reloaded. */
  repairing: boolean
  diagnostic?: string
  /**
   * Undefined when not connected and neither the setup checks nor the damage check gave a cause,
   * as with an outdated extension whose registration is intact. Only `label` tells what is wrong
   * then.
   */
  reason?: string
  label: string
  page: string
  steps: string[]
}

interface Presentation {
  reason: string
  label: string
}

interface Sources {
  bridge: Pick<NativeBridge, 'info'>
  registration: Registration
  connection: ExtensionConnection
  installer: Installer
  setup?: ChromeSetup
  waitingRuns(): BrowserStatus['waitingRuns']
}

const STEPS = [
  '点“连接浏览器”，墨萤会自动安装扩展并检查连接',
  '自动安装需要辅助功能权限；系统权限和安全提示由你确认',
  '已安装过：在扩展页启用或重新加载；Chrome 要求确认时由你确认',
  '连接恢复后继续原请求；也可以随时停止任务',
]

/**
 * A state without an entry here shows no progress: connectionPresentation goes on to its later
 * checks.
 */
const INSTALLING: Partial<Record<InstallationState['state'], Presentation>> = {
  preparing: { reason: 'installing', label: '正在安装浏览器扩展…' },
  awaiting_confirmation: { reason: 'confirmation', label: '扩展目录已选好，请在 Chrome 点一次“选择”' },
  manual_required: { reason: 'manual', label: '请在 Chrome 开启“开发者模式”，点“加载未打包的扩展程序”' },
  awaiting_connection: { reason: 'connecting', label: '正在确认浏览器扩展连接…' },
}

const DAMAGE = {
  changed: { reason: 'host_changed', label: '浏览器连接被另一份墨萤接管，请关闭旧版后点“连接浏览器”' },
  unreadable: { reason: 'host_error', label: '浏览器连接文件丢失或不可读，请点“连接浏览器”修复' },
}

export async function browserStatus(sources: Sources): Promise<BrowserStatus> {
  const { bridge, registration, connection } = sources
  // A registration under way is waited for, so that the checks below see its outcome. Its failure
  // doesn't reject the status but becomes the `diagnostic`.
  await registration.running?.catch((error) => {
    connection.lastError = messageOf(error)
  })
  await connection.checkHealth()
  const presentation = connection.connected ? undefined : await whyNotConnected(sources)

  // Read after all the awaits. If the connection came up while whyNotConnected was at work,
  // `connected` wins in state, reason and label, and the presentation is dropped.
  const { info } = bridge
  const { connected, unresponsive } = connection
  return {
    path: registration.extensionPath,
    state: connected ? 'connected' : info && !unresponsive ? 'outdated' : 'disconnected',
    version: info?.version,
    expectedVersion: VERSION,
    protocol: info?.protocol,
    waitingRuns: sources.waitingRuns(),
    repairing: connection.reloading,
    diagnostic: connection.lastError,
    reason: connected ? 'connected' : presentation?.reason,
    label: handshakeLabel(connection, info) ?? presentation?.label ?? '浏览器未连接',
    page: EXTENSION_PAGE,
    steps: STEPS,
  }
}

/**
 * What the connection itself shows comes before any presentation label. With no `info` it returns
 * undefined, and the caller falls back to the presentation. The same protocol without a connection
 * is labelled as an old version, another protocol as incompatible.
 */
function handshakeLabel({ connected, unresponsive }: ExtensionConnection, info: ExtensionInfo | undefined) {
  if (connected) return `已连上 ${VERSION}`
  if (unresponsive) return '浏览器连接无响应，任务已暂停'
  if (!info) return undefined
  return info.protocol === PROTOCOL ? `Chrome 里是旧版 ${info.version}，要重新加载一次` : '扩展协议不兼容，需要更新'
}

/**
 * Chrome is inspected only while the extension hasn't reported itself; the damage check runs in
 * either case.
 */
async function whyNotConnected({ bridge, registration, connection, installer, setup }: Sources) {
  let presentation: Presentation | undefined
  if (setup && !bridge.info) {
    try {
      // Awaited before `installer.installing` is read below. The inspection also finishes before
      // the runtime values are collected, so they are the latest.
      await installer.dropAbandoned()
      presentation = connectionPresentation(await setup.inspect(), {
        registrationError: registration.error,
        installing: installer.installing,
        unresponsive: connection.unresponsive,
      })
    } catch (error) {
      connection.lastError = messageOf(error)
      presentation = { reason: 'helper_error', label: '浏览器安装助手未准备好' }
    }
  }
  // Damage replaces whatever was found above, even 'helper_error'. It is outside the try, so a
  // rejection here rejects the whole status.
  const damage = await registration.damage()
  return damage ? DAMAGE[damage] : presentation
}

/**
 * The first match wins, so the order matters: a stopped Chrome, for example, is reported before a
 * missing extension, and progress of an installation before both the missing and the disabled
 * extension.
 */
function connectionPresentation(
  chrome: ChromeInspection,
  runtime: { registrationError?: string; installing?: InstallationState; unresponsive: boolean },
): Presentation {
  if (runtime.registrationError) return { reason: 'host_error', label: '浏览器连接组件未准备好' }
  if (!chrome.chromeInstalled) return { reason: 'chrome_missing', label: '未找到 Google Chrome' }
  if (!chrome.running) return { reason: 'chrome_stopped', label: 'Chrome 尚未启动' }
  const installing = runtime.installing && INSTALLING[runtime.installing.state]
  if (installing) return installing
  if (!chrome.installed) return { reason: 'extension_missing', label: '尚未检测到墨萤浏览器扩展' }
  if (chrome.disabled) return { reason: 'extension_disabled', label: '墨萤浏览器扩展已停用，请在 Chrome 启用' }
  if (runtime.unresponsive) return { reason: 'unresponsive', label: '浏览器连接无响应' }
  return { reason: 'connecting', label: '扩展已安装，正在连接墨萤' }
}
