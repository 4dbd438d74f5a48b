/*
 * Paints badges in a real Chromium page and checks single pixels of the resulting JPEG. A fake
 * window class hands the labeler's code to that page and counts how many windows are made.
 */
import { expect, test } from 'vitest'
import { launchChromium } from '../../../server/test/chromium.ts'
import { lacks } from '../../../server/test/programs.ts'
import { labelBoxes, windowLabeler } from './label.ts'

test.skipIf(lacks('chromium'))('paints the badges of what is in view, at the picture’s density', async () => {
  const browser = await launchChromium()
  const page = await browser.newPage({ viewport: { width: 100, height: 100 }, deviceScaleFactor: 2 })
  let windows = 0
  class BrowserWindow {
    readonly number = ++windows
    readonly webContents = { executeJavaScript: (code: string) => page.evaluate(code) }
    loadURL = async () => {}
    isDestroyed = () => false
    destroy() {}
  }
  const labeler = windowLabeler({ BrowserWindow })
  const boxes = labelBoxes([
    { n: 1, x: 50, y: 50, w: 20, h: 20, inView: true },
    { n: 2, x: -9, y: 3, w: 20, h: 20, inView: true },
    { n: 3, x: 10, y: 80, w: 20, h: 10, inView: false },
  ])
  const paint = async () => labeler.label((await page.screenshot()).toString('base64'), 'image/png', boxes, 100)
  expect(windows).toBe(0)
  await paint()
  const painted = await paint()
  const isPink = (x: number, y: number) =>
    page.evaluate(`(async () => {
      const pen = new OffscreenCanvas(200, 200).getContext('2d')
      pen.drawImage(await createImageBitmap(await (await fetch('data:image/jpeg;base64,${painted}')).blob()), 0, 0)
      return pen.getImageData(${x}, ${y}, 1, 1).data[1] < 130
    })()`)
  // Pixels are twice the CSS position. Badge 1 starts at (50, 38), 12 above its box, so (51.5,
  // 44.5) is pink left of the digit. Badge 2 is clamped to (0, 0). Box 3 is out of view and gets
  // none.
  expect([await isPink(103, 89), await isPink(3, 13), await isPink(23, 149)]).toEqual([true, true, false])
  expect(windows).toBe(1)
  // `isDestroyed` is always false here, so the second window comes from `close` forgetting the
  // first.
  labeler.close()
  await paint()
  expect(windows).toBe(2)
})
