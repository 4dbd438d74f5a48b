import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { blankWindows } from '../../test/blank-windows.ts'
import { ownPages } from './addresses.ts'
import { limitPermissions, navigationGuard } from './confinement.ts'
import { contextMenuItems } from './context-menu.ts'
import { MainWindow } from './main-window.ts'
import { WindowStateStore } from './window-state.ts'

function shell({ development = false, loading }: { development?: boolean; loading?: Promise<void> } = {}) {
  const { framework, windows } = blankWindows(loading)
  const onClosed = vi.fn()
  const backend = Promise.withResolvers<void>()
  const openInBrowser = vi.fn()
  const isOwnPage = ownPages({ development })
  const mainWindow = new MainWindow(framework, {
    backend: backend.promise,
    appUrl: 'orvanel://app/',
    windowState: new WindowStateStore(join(temporaryFolder(), 'window-state.json'), async () => {}),
    isOwnPage,
    guardNavigation: navigationGuard(isOwnPage, openInBrowser),
    hidden: false,
    onClosed,
  })
  return { mainWindow, windows, backend, openInBrowser, onClosed }
}

test('calls that wait for the server share one window, and a closed one is made again', async () => {
  const { mainWindow, windows, backend, onClosed } = shell()
  const target = { threadId: 'thread', agentId: 'agent' }
  const calls = [mainWindow.open('orvanel://app/permissions/files'), mainWindow.show(), mainWindow.show(target)]
  backend.resolve()
  await Promise.all(calls)
  await mainWindow.show()
  expect(windows).toHaveLength(1)
  expect(windows[0]?.sent).toHaveBeenCalledExactlyOnceWith('orvanel:focus-thread', target)

  mainWindow.current?.close()
  expect(mainWindow.current).toBeUndefined()
  expect(onClosed).toHaveBeenCalledOnce()
  await mainWindow.show()
  expect(windows.map(({ url }) => url)).toEqual(['orvanel://app/permissions/files', 'orvanel://app/'])
})

test('a window comes forward while its page loads, and its target waits for that', async () => {
  const page = Promise.withResolvers<void>()
  const { mainWindow, windows, backend } = shell({ loading: page.promise })
  backend.resolve()
  await mainWindow.show()
  expect(windows[0]?.isFocused()).toBe(true)

  const focusing = mainWindow.show({ threadId: 'thread', agentId: 'agent' })
  await new Promise(setImmediate)
  expect(windows[0]?.sent).not.toHaveBeenCalled()
  page.resolve()
  await focusing
  expect(windows[0]?.sent).toHaveBeenCalledOnce()
})

test.for([
  { cause: 'the user closes the window', code: 'ERR_FAILED', close: true, fails: false },
  { cause: 'the page goes on to another address', code: 'ERR_ABORTED', close: false, fails: false },
  { cause: 'the page is missing', code: 'ERR_FILE_NOT_FOUND', close: false, fails: true },
])('loading ends because $cause', async ({ code, close, fails }) => {
  const page = Promise.withResolvers<void>()
  const { mainWindow, backend } = shell({ loading: page.promise })
  backend.resolve()
  const opening = mainWindow.open().then(
    () => 'open',
    () => 'failed',
  )
  await mainWindow.show()
  if (close) mainWindow.current?.close()
  page.reject(Object.assign(new Error(code), { code }))
  expect(await opening).toBe(fails ? 'failed' : 'open')
})

test.for([
  { url: 'orvanel://app/route', outcome: 'followed' },
  { url: 'orvanel://application/', outcome: 'dropped' },
  { url: 'file:///etc/passwd', outcome: 'dropped' },
  { url: 'HTTPS://example.test/', outcome: 'browser' },
  { url: 'http://localhost:8081/', outcome: 'browser' },
  { url: 'http://localhost:8081/', development: true, outcome: 'followed' },
  { url: 'http://localhost:8081@example.test/', development: true, outcome: 'browser' },
  { url: 'https://player.test/', isMainFrame: false, outcome: 'followed' },
])('a redirect to $url: $outcome', async ({ url, development, isMainFrame = true, outcome }) => {
  const { mainWindow, windows, backend, openInBrowser } = shell({ development })
  backend.resolve()
  await mainWindow.open()
  const preventDefault = vi.fn()
  windows[0]?.webContents.emit('will-redirect', { url, isMainFrame, preventDefault })

  expect(preventDefault).toHaveBeenCalledTimes(outcome === 'followed' ? 0 : 1)
  expect(openInBrowser.mock.calls).toEqual(outcome === 'browser' ? [[url]] : [])
})

test.for<[permission: string, mediaTypes: string[], granted: boolean, asker?: string]>([
  ['media', ['audio'], true],
  ['media', ['audio', 'video'], false],
  ['media', [], false],
  ['clipboard-sanitized-write', [], true],
  ['clipboard-read', [], false],
  ['loopback-network', [], true],
  ['loopback-network', [], false, 'https://player.test/'],
  ['local-network', [], false],
])('a page that asks for %s %j: %s', ([permission, mediaTypes, granted, asker = 'orvanel://app/']) => {
  const [setPermissionRequestHandler, setPermissionCheckHandler, answer] = [vi.fn(), vi.fn(), vi.fn()]
  limitPermissions({ setPermissionRequestHandler, setPermissionCheckHandler }, ownPages({ development: false }))
  setPermissionRequestHandler.mock.lastCall?.[0](null, permission, answer, { mediaTypes, requestingUrl: asker })

  expect(answer).toHaveBeenCalledExactlyOnceWith(granted)
  expect(setPermissionCheckHandler.mock.lastCall?.[0](null, permission, asker, { mediaType: mediaTypes.at(-1) })).toBe(
    granted,
  )
})

test.for([
  [{ selectionText: ' ' }, ''],
  [{ mediaType: 'image' }, ''],
  [{ selectionText: '字' }, '复制'],
  [{ mediaType: 'image', hasImageContents: true, selectionText: '字' }, '复制图片 - 复制'],
  [{ isEditable: true, editFlags: { canPaste: true } }, '(剪切) (复制) 粘贴 - (全选)'],
] as const)('a right click on %j offers "%s"', ([click, expected]) => {
  const blank = { x: 0, y: 0, hasImageContents: false, isEditable: false, selectionText: '', editFlags: {} }
  const items = contextMenuItems({ ...blank, mediaType: 'none', ...click }, { copyImageAt() {} })
  expect(items.map(({ label = '-', enabled = true }) => (enabled ? label : `(${label})`)).join(' ')).toBe(expected)
})
