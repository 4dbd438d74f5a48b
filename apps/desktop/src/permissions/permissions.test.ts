import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { blankWindows } from '../../test/blank-windows.ts'
import { desktopStandIns } from '../../test/chromium/stand-ins.ts'
import { cardOpener } from './card.ts'
import { relaunchArguments } from './deep-links.ts'
import {
  canReadFullDisk,
  createPermissionRequester,
  type SettingsOpenerOptions,
  settingsOpener,
} from './permissions.ts'

/**
 * `seen` logs effects as they happen, a pane's address cut to what follows its question mark. The
 * screen request is rejected by default, which the opener must survive.
 */
function opener(changes: Partial<SettingsOpenerOptions> = {}) {
  const seen: string[] = []
  const open = settingsOpener({
    isGranted: () => false,
    requestScreen: () => Promise.reject(new Error('denied')),
    openExternal: async (url) => void seen.push(url.replace(/.*\?/, '')),
    async openCard(permission) {
      seen.push(`card ${permission}`)
      return () => void seen.push(`close ${permission}`)
    },
    ...changes,
  })
  return { open, seen }
}

test.for([
  ['screen', ['card fullDisk', 'Privacy_AllFiles']],
  ['accessibility', ['card accessibility', 'card fullDisk', 'close accessibility', 'Privacy_AllFiles']],
] as const)('a request for %s gives way to a later one, but not to a bad one', async ([first, expected]) => {
  const { open, seen } = opener()
  // `screen` is still waiting for `requestScreen` when the second request raises the counter to 2,
  // so it never opens a card. `accessibility` has no such wait: its card is already opening and
  // must be closed again. `toString` is refused before the counter moves, so it cancels nobody; as
  // an inherited property, it also shows that only own keys count as names.
  await Promise.all([open(first), open('fullDisk'), expect(open('toString')).rejects.toThrow('不支持的权限:toString')])
  expect(seen).toEqual(expected)
})

test.for<[string, Partial<SettingsOpenerOptions>, string[]]>([
  ['it is granted', { isGranted: () => true }, []],
  ['the card fails', { openCard: () => Promise.reject(new Error('no card')) }, ['Privacy_ScreenCapture']],
  ['the pane fails', { openExternal: () => Promise.reject('no pane') }, ['card screen', 'close screen', 'no pane']],
])('when %s', async ([, changes, expected]) => {
  const { open, seen } = opener(changes)
  // A pane's failure reaches the caller, after the card is closed. A card's failure doesn't, and
  // the pane still opens.
  await open('screen').catch((reason) => seen.push(reason))
  expect(seen).toEqual(expected)
})

test('the card stays on the screen, replaces the last one, and closes after the grant', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { framework, windows } = blankWindows()
  let trusted = false
  const systemPreferences = { ...framework.systemPreferences, isTrustedAccessibilityClient: () => trusted }
  const openCard = cardOpener({ ...framework, systemPreferences })
  await openCard('screen')
  await openCard('accessibility')
  const [replaced, card] = windows
  expect(replaced?.isDestroyed()).toBe(true)
  expect(card?.getBounds()).toEqual({ x: 1440 - 530, y: 324, width: 530, height: 109 })

  // The polls at 1500 and 3000 ms find no grant. The one at 4500 does, and the card stays another
  // 1200 ms to show it.
  vi.advanceTimersByTime(3000)
  expect(card?.sent).not.toHaveBeenCalled()
  trusted = true
  vi.advanceTimersByTime(1500)
  expect(card?.sent).toHaveBeenCalledExactlyOnceWith('orvanel:permission-granted')
  expect(card?.isDestroyed()).toBe(false)
  vi.advanceTimersByTime(1200)
  expect(card?.isDestroyed()).toBe(true)
  expect(replaced?.sent).not.toHaveBeenCalled()
})

test.for([
  ['darwin', false],
  ['linux', true],
] as const)('on %s, a screen that the system denies counts as granted: %s', async ([platform, screenRecording]) => {
  const systemPreferences = { ...desktopStandIns.systemPreferences, getMediaAccessStatus: () => 'denied' as const }
  const request = createPermissionRequester({ framework: { systemPreferences }, platform })
  expect(await request()).toEqual({ accessibility: true, screenRecording })
})

test('the first privacy database that exists decides on full disk access', () => {
  const readable = join(temporaryFolder(), 'TCC.db')
  writeFileSync(readable, '')
  // On POSIX systems, opening a path below a regular file fails with a code other than ENOENT, so
  // the search ends there although a readable file follows.
  const [missing, refused] = [`${readable}.missing`, join(readable, 'below')]
  expect(canReadFullDisk([missing, readable])).toBe(true)
  expect(canReadFullDisk([refused, readable])).toBe(false)
  expect(canReadFullDisk([missing, missing])).toBe(false)
})

test('a relaunch carries one deep link', () => {
  const args = ['app', 'orvanel://app/permissions/computer']
  expect(relaunchArguments('files', args)).toEqual(['app', 'orvanel://app/permissions/files'])
  // `screen` names a permission but no page: only `computer` and `files` have links.
  expect(() => relaunchArguments('screen', args)).toThrow('无效的权限页')
})
