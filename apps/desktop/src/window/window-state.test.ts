/*
 * Checks how a saved state becomes a placement, and how events of a window become writes. The
 * table tests put a state file into a temporary folder and resolve it against two screens that lie
 * side by side. The last test hands the store its own write function instead, so it can hold a
 * write back and let it fail.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { blankWindows } from '../../test/blank-windows.ts'
import { WindowStateStore } from './window-state.ts'

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const SCREENS = [box(0, 0, 1440, 900), box(1440, 0, 1440, 900)]
const LIMITS = { minWidth: 512, minHeight: 520 }
const DEFAULT = { width: 1040, height: 760 }

/**
 * An object is laid over a valid, maximised state, so a case names just what differs. A string
 * goes into the file as it is, which allows broken JSON.
 */
function placementOf(state: object | string) {
  const path = join(temporaryFolder(), 'window-state.json')
  writeFileSync(path, typeof state === 'string' ? state : JSON.stringify({ version: 1, isMaximized: true, ...state }))
  return new WindowStateStore(path).resolve(SCREENS)
}

// From x = -700 a width of 800 leaves 100 on the screen, the least that counts; from -701 it
// leaves 99, and the default size applies. The corner window grows to 512 by 520 and is pushed to
// 2880 - 512 = 2368 and 900 - 520 = 380. With 400 on either screen, the first one wins.
test.for([
  ['too large', box(-1600, 0, 3000, 2000), box(0, 0, 1440, 900)],
  ['too small, in a corner', box(2600, 700, 400, 300), box(2368, 380, 512, 520)],
  ['evenly on two screens', box(1040, 50, 800, 600), box(640, 50, 800, 600)],
  ['just on a screen', box(-700, 0, 800, 600), box(0, 0, 800, 600)],
  ['just off it', box(-701, 0, 800, 600), DEFAULT],
] as const)('a window that was %s', ([, normalBounds, expected]) => {
  const { windowOptions, maximize } = placementOf({ normalBounds })
  expect([windowOptions, maximize]).toEqual([{ ...expected, ...LIMITS }, true])
})

test.for(['{', { version: 2, normalBounds: box(0, 0, 800, 600) }, { normalBounds: box(0.5, 0, 800, 600) }])(
  'the state %j is reported and ignored',
  (state) => {
    using reports = vi.spyOn(console, 'error')
    expect(placementOf(state)).toEqual({ windowOptions: { ...DEFAULT, ...LIMITS }, maximize: false })
    expect(reports).toHaveBeenCalledWith(expect.stringContaining('window-state parse failed'))
  },
)

test('remembers the normal bounds of a maximised window, and writes only the last of many states', async () => {
  const slow = Promise.withResolvers<void>()
  // The first write stays pending until `slow` settles, so the states noted meanwhile replace one
  // another.
  const write = vi.fn((_path: string, _text: string) => Promise.resolve()).mockReturnValueOnce(slow.promise)
  const store = new WindowStateStore('/nowhere', write)
  const window = new (blankWindows().framework.BrowserWindow)(box(10, 20, 800, 600))
  store.attach(window, store.resolve(SCREENS))

  for (let moves = 0; moves < 10; moves++) window.emit('move')
  // These bounds fill the screen. Taken for the normal ones, they would show up in `last`.
  window.getContentBounds = () => box(0, 0, 1440, 900)
  window.maximize()
  // A failed write must not end the loop: the second call is the state that was waiting.
  slow.reject(new Error('disk full'))

  await expect.poll(() => write).toHaveBeenCalledTimes(2)
  const last = { version: 1, normalBounds: box(10, 20, 800, 600), isMaximized: true }
  expect(JSON.parse(write.mock.lastCall?.[1] ?? '')).toEqual(last)
})
