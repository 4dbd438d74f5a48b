/** Reopens the window where the user left it, as far as the screens that are connected now allow. */
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { hasCode } from '@assistant/server/core/util/error-code'
import { replaceFile } from '@assistant/server/core/util/private-file'
import { z } from 'zod'
import type { Rectangle, ShellWindow } from '../framework.ts'

const DEFAULT_WINDOW_SIZE = { width: 1040, height: 760 }
const MIN_WINDOW_SIZE = { width: 512, height: 520 }
/** With less of it on a screen, the window was on one that is gone. */
const MIN_OVERLAP = { width: 100, height: 40 }

const stateSchema = z.object({
  version: z.literal(1),
  /** The page area while the window was neither maximised nor full screen. */
  normalBounds: z.object({ x: z.int(), y: z.int(), width: z.int().positive(), height: z.int().positive() }),
  isMaximized: z.boolean(),
})
type WindowState = z.output<typeof stateSchema>

interface Placement {
  windowOptions: Partial<Rectangle> & { minWidth: number; minHeight: number }
  maximize: boolean
  /** What to remember until the window has been seen in its normal state. */
  normalBounds?: Rectangle
}

type PlacedWindow = Pick<
  ShellWindow,
  'on' | 'isDestroyed' | 'isMaximized' | 'isFullScreen' | 'getBounds' | 'getNormalBounds' | 'getContentBounds'
>

/** Nothing here fails: a state that can't be read or written costs the placement and a line on the console. */
export class WindowStateStore {
  readonly path: string
  readonly #writeText: (path: string, text: string) => Promise<void>
  #writing = false
  #waiting?: string

  constructor(path: string, writeText = writeStateFile) {
    this.path = path
    this.#writeText = writeText
  }

  resolve(workAreas: Rectangle[]): Placement {
    const state = workAreas.length > 0 ? this.#load() : undefined
    const bounds = state && fitOnScreen(state.normalBounds, workAreas)
    const limits = { minWidth: MIN_WINDOW_SIZE.width, minHeight: MIN_WINDOW_SIZE.height }
    return {
      windowOptions: { ...(bounds ?? DEFAULT_WINDOW_SIZE), ...limits },
      maximize: state?.isMaximized ?? false,
      normalBounds: bounds ?? state?.normalBounds,
    }
  }

  attach(window: PlacedWindow, placement: Placement): void {
    let normalBounds = placement.normalBounds ?? window.getContentBounds()
    const moved = () => {
      if (window.isDestroyed()) return
      const isMaximized = window.isMaximized()
      // On its way to being maximised a window doesn't say so yet, but its bounds have left the normal ones.
      if (!isMaximized && !window.isFullScreen() && same(window.getBounds(), window.getNormalBounds())) {
        normalBounds = window.getContentBounds()
      }
      this.note({ version: 1, normalBounds, isMaximized })
    }
    window.on('resize', moved)
    window.on('move', moved)
    window.on('maximize', moved)
    window.on('unmaximize', moved)
    window.on('close', moved)
  }

  /** One write at a time. Of the states that come meanwhile, only the last is written. */
  note(state: WindowState): void {
    this.#waiting = JSON.stringify(state, null, 2)
    if (!this.#writing) void this.#writeWaiting()
  }

  async #writeWaiting(): Promise<void> {
    this.#writing = true
    while (this.#waiting !== undefined) {
      const text = this.#waiting
      this.#waiting = undefined
      await this.#writeText(this.path, text).catch((error) => report('write', error))
    }
    this.#writing = false
  }

  #load(): WindowState | undefined {
    let text: string
    try {
      text = readFileSync(this.path, 'utf8')
    } catch (error) {
      if (!hasCode(error, 'ENOENT')) report('read', error)
      return undefined
    }
    try {
      const { data } = stateSchema.safeParse(JSON.parse(text))
      if (!data) throw new Error('schema validation failed')
      return data
    } catch (error) {
      report('parse', error)
      return undefined
    }
  }
}

/** The bounds, pushed into the work area that holds most of them. */
function fitOnScreen(bounds: Rectangle, workAreas: Rectangle[]): Rectangle | undefined {
  const overlaps = workAreas.map((area) => ({
    area,
    width: Math.max(0, Math.min(bounds.x + bounds.width, area.x + area.width) - Math.max(bounds.x, area.x)),
    height: Math.max(0, Math.min(bounds.y + bounds.height, area.y + area.height) - Math.max(bounds.y, area.y)),
  }))
  const { area, ...overlap } = overlaps.reduce((best, next) =>
    next.width * next.height > best.width * best.height ? next : best,
  )
  if (overlap.width < MIN_OVERLAP.width || overlap.height < MIN_OVERLAP.height) return undefined
  if (area.width < MIN_WINDOW_SIZE.width || area.height < MIN_WINDOW_SIZE.height) return undefined

  const width = Math.min(Math.max(bounds.width, MIN_WINDOW_SIZE.width), area.width)
  const height = Math.min(Math.max(bounds.height, MIN_WINDOW_SIZE.height), area.height)
  return pushInto(area, { ...bounds, width, height })
}

/** Moves without resizing. What is too large sticks out at the left and at the top. */
export function pushInto(area: Rectangle, { x, y, width, height }: Rectangle): Rectangle {
  return {
    x: Math.round(Math.min(Math.max(x, area.x), area.x + area.width - width)),
    y: Math.round(Math.min(Math.max(y, area.y), area.y + area.height - height)),
    width,
    height,
  }
}

function same(a: Rectangle, b: Rectangle): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}

async function writeStateFile(path: string, text: string): Promise<void> {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  await replaceFile(path, text)
}

function report(step: 'read' | 'parse' | 'write', error: unknown): void {
  const kind = error instanceof Error ? ('code' in error ? error.code : error.name) : typeof error
  console.error(`orvanel window-state ${step} failed: ${kind}`)
}
