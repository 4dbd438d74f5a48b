/** Paints the numbers of a page's listing onto its screenshot, in a hidden window that is made at first use. */
import { pageFunction } from '@assistant/browser-cu'

/** Where a numbered element lies, in CSS pixels of the viewport. */
export interface Box {
  n: number
  x: number
  y: number
  w: number
  h: number
}

export interface Labeler {
  /** Takes and answers Base64; the answer is a JPEG. `width` is the page's, in CSS pixels. */
  label(data: string, mediaType: string, boxes: Box[], width: number): Promise<string>
  close(): void
}

export interface LabelerFramework {
  BrowserWindow: new (options: typeof HIDDEN) => HiddenWindow
}

interface HiddenWindow {
  loadURL(url: string): Promise<void>
  isDestroyed(): boolean
  destroy(): void
  webContents: { executeJavaScript(code: string): Promise<unknown> }
}

const HIDDEN = {
  show: false,
  skipTaskbar: true,
  webPreferences: { offscreen: true, sandbox: true, contextIsolation: true },
}
const PAINT = pageFunction(new URL('label.page.js', import.meta.url))

export function labelBoxes(items: (Box & { inView: boolean })[]): Box[] {
  return items.filter(({ inView }) => inView).map(({ n, x, y, w, h }) => ({ n, x, y, w, h }))
}

/** The expression that paints, for the hidden page. */
export function drawLabels(data: string, mediaType: string, boxes: Box[], width: number): string {
  return `(${PAINT})(...${JSON.stringify([data, mediaType, boxes, width])})`
}

export function windowLabeler(framework: LabelerFramework): Labeler {
  let hidden: { window: HiddenWindow; loaded: Promise<void> } | undefined
  return {
    async label(data, mediaType, boxes, width) {
      if (!hidden || hidden.window.isDestroyed()) {
        const window = new framework.BrowserWindow(HIDDEN)
        hidden = { window, loaded: window.loadURL('about:blank') }
      }
      const { window, loaded } = hidden
      await loaded
      return String(await window.webContents.executeJavaScript(drawLabels(data, mediaType, boxes, width)))
    },
    close() {
      if (hidden && !hidden.window.isDestroyed()) hidden.window.destroy()
      hidden = undefined
    },
  }
}
