/**
 * What a model sees of a page, and the way back from a number to its element.
 *
 * The safety policy judges a click by the label that its number had in the last page. So a number means one element of
 * one document with one role and name, in one row, and is never given out again, not even in another session: a model
 * also sees the numbers of earlier turns.
 */
import { randomInt, randomUUID } from 'node:crypto'
import { withEarlierTimes } from '@assistant/domain/countdown'
import { createPrices } from '@assistant/domain/prices'
import { isYes } from '@assistant/domain/yes'
import type { ElementHandle, Frame, JSHandle, Page } from 'playwright-core'
import { pageFunction } from '../page-function.ts'
import { createSameThing } from './same-thing.ts'

interface Described {
  role: string
  name: string
  type?: string
  value?: string
  checked?: boolean
  disabled?: boolean
  readonly?: boolean
  options?: string[]
}

interface Point {
  x: number
  y: number
}

/** Lives in a frame's document (reader.page.js). Elements are opaque on this side. */
interface Reader {
  /** A `Reading` as JSON. */
  read(): string
  /** The element of that id in the last reading, unless it is gone or is no longer what was listed. */
  find(id: number): unknown
  /** The part of a check box's or radio button's label that is drawn over it, if any. */
  decorationOf(element: unknown): unknown
  /** Where to click within the element, when its middle belongs to a control inside it that is for something else. */
  placeOn(element: unknown): Point | undefined
  /** `other` names what a click at that place, or else at the middle, would work, when that isn't what was listed. */
  aim(element: unknown, place: Point | undefined, isApproved: boolean): { other?: string; newTab: boolean }
  /** Names what lies over the element at that place. "" for what has no words. */
  coverOf(element: unknown, place: Point | undefined): string
  elementAt(x: number, y: number): unknown
  inspect(element: unknown): Described & { tag: string }
  /** Whether the field takes text. What a row says may follow what is filled in there, without becoming another row. */
  startFilling(element: unknown): boolean
  /** Gives the focus to a field. */
  focus(element: unknown): void
  /** Names the other field that has the focus, though this one was given it. */
  focusedInstead(element: unknown): string | undefined
  /** In the field that has the focus. */
  placeCaret(element: unknown, place: 'start' | 'end'): Promise<void> | undefined
  isEditable(element: unknown): boolean
  /** At the caret. */
  beginParagraph(): void
  /** Resolves once a page that lists what matches the text has asked for that. */
  lookedUp(element: unknown): Promise<unknown> | undefined
  holds(element: unknown, value: string): boolean
  /** How often the field says that. */
  timesIn(element: unknown, text: string): number
  /** `undefined` when the element is no `select`. */
  unavailableOptions(element: unknown, wanted: string[]): { missing: string[]; disabled: string[] } | undefined
  frameOrigin(frame: unknown): Point & { scale: number }
  viewport(): { width: number; height: number }
}

/** `distance`: how far from being in view. `top`: how far below the view's upper edge. Both in pixels. */
interface Reading {
  url: string
  title: string
  elements: { id: number; distance: number; element: Described }[]
  texts: PageText[]
  /** Fields for which the browser has held back their form since the last reading, each with the reason that the user sees. */
  unfilled: string[]
  isPdf: boolean
  /** How often somebody has clicked or typed there since the document was opened. */
  touches: { since: number; count: number }
}

interface PageText {
  text: string
  top: number
  distance: number
  /** Stands at the end of a list that draws only what is in view. `next`: how far to scroll it for what comes next. */
  list?: { id: number; next: number }
}

interface FrameDocument {
  key: string
  reader: JSHandle<Reader>
  /** The session's numbers by the reader's ids. */
  numbers: Map<number, number>
}

export interface Target {
  element: ElementHandle
  reader: JSHandle<Reader>
  /** As it was listed. It goes into the step's answer: once that page is cut or summarised, a number says nothing. */
  name: string
}

const READER = pageFunction(new URL('reader.page.js', import.meta.url))
const CONTENTS = pageFunction(new URL('contents.page.js', import.meta.url))
const FIELDS = pageFunction(new URL('fields.page.js', import.meta.url))
const HITS = pageFunction(new URL('hits.page.js', import.meta.url))
const IDENTITIES = pageFunction(new URL('identities.page.js', import.meta.url))
const LISTS = pageFunction(new URL('lists.page.js', import.meta.url))
const NAMES = pageFunction(new URL('names.page.js', import.meta.url))
const ROWS = pageFunction(new URL('rows.page.js', import.meta.url))
const TABLES = pageFunction(new URL('tables.page.js', import.meta.url))
const SAME_THING = `(${createSameThing})(${withEarlierTimes})`
const MAKE_READER = `(${READER})({
  createContents: ${CONTENTS},
  createFields: ${FIELDS},
  createHits: ${HITS},
  createIdentities: ${IDENTITIES},
  createLists: ${LISTS},
  createNames: ${NAMES},
  createRows: ${ROWS},
  createTables: ${TABLES},
  sameThing: ${SAME_THING},
  prices: (${createPrices})(),
  isYes: ${isYes},
})`
const MAX_ELEMENTS = 300
const MAX_ELEMENT_CHARS = 40_000
const MAX_BODY_CHARS = 12_000
const MAX_FRAMES = 30
const MAX_UNFILLED = 10
/** A frame that is still loading, or hangs, must not keep the page from being read. */
const FRAME_LIMIT_MS = 3000
/** Smaller ones, in pixels, only count visitors. */
const LEAST_FRAME_SIZE = 20

export class Observer {
  readonly #documents = new WeakMap<Frame, FrameDocument>()
  /** The key of the document that each snapshot showed. */
  readonly #snapshots = new Map<string, string>()
  #last?: {
    page: Page
    url: string
    at: number
    listed: Map<number, { document: FrameDocument; id: number; element: Described }>
  }
  /** All sessions count on from it. It begins anywhere, so that a restart doesn't bring the old numbers back. */
  static #lastNumber = randomInt(10_000, 100_000)

  /** Reads the page, whose numbers replace those of the last one. An aborted step's reading replaces nothing. */
  async observe(page: Page, tabId: number, signal: AbortSignal) {
    // A page that moves on by itself takes the first reading with it.
    const main = await this.#read(page.mainFrame()).catch(() => this.#read(page.mainFrame()))
    const { height } = await main.document.reader.evaluate((reader) => reader.viewport())
    let shownFrames = 0
    const hasRoom = () => ++shownFrames <= MAX_FRAMES
    const frames = page.frames().filter((frame) => frame.parentFrame())
    const inner = await Promise.all(frames.map((frame) => this.#readInner(frame, height, hasRoom)))
    signal.throwIfAborted()

    const readings = [main, ...inner.filter((reading) => typeof reading === 'object')]
    const allElements = readings.flatMap(({ document, elements }) => elements.map((found) => ({ document, ...found })))
    const allTexts = readings.flatMap(({ texts }) => texts)
    const leastSize = MAX_ELEMENT_CHARS / MAX_ELEMENTS
    const shown = nearest(allElements, MAX_ELEMENT_CHARS, (it) =>
      Math.max(leastSize, JSON.stringify(it.element).length),
    )
    const texts = nearest(allTexts, MAX_BODY_CHARS, ({ text }) => text.length)

    const documentKey = main.document.key
    const snapshotId = randomUUID()
    const listed = new Map(shown.map((found) => [this.#numberOf(found.document, found.id), found]))
    this.#snapshots.set(snapshotId, documentKey)
    this.#last = { page, url: main.url, at: Date.now(), listed }
    const body = texts.map(({ text }) => text).join('')
    const since = Math.max(...readings.map(({ touches }) => touches.since))
    const count = readings.reduce((sum, { touches }) => sum + touches.count, 0)
    return {
      url: main.url,
      title: main.title,
      tabId,
      snapshotId,
      documentKey,
      body: body
        .replace(/ {2,}/g, ' ')
        .replace(/ ?\n\s*/g, '\n')
        .trim()
        .toWellFormed(),
      elements: [...listed].map(([index, { element }]) => ({ index, ...element })),
      axTargets: [],
      /** Stays the same as long as nobody clicks or types on the page. */
      touches: `${since} ${count}`,
      more: leftOut(texts, allTexts, {
        lacksElements: shown.length < allElements.length,
        missingFrames: inner.filter((reading) => reading === 'missing').length,
        unfilled: readings.flatMap(({ unfilled }) => unfilled),
        // The viewer's own bar takes some of the height.
        pdfStep: main.isPdf ? Math.floor(height * 0.7) : undefined,
      }),
    }
  }

  /** Fails unless the snapshot, however old, showed the document that the page has now. */
  async requireDocument(page: Page, snapshotId: string): Promise<void> {
    if (this.#snapshots.get(snapshotId) === (await this.#document(page.mainFrame())).key) return
    throw new Error('这个 snapshot_id 不是当前页面的，这一步没有执行。请先用 browser_read 重新读取。')
  }

  /** Fails unless the last page was this tab at the address that it has now. */
  async requireLastAddress(page: Page): Promise<void> {
    if (this.#last?.page === page && this.#last.url === (await page.evaluate('document.URL'))) return
    throw new Error('当前页面已经不是最近一次读到的那一页，这一步没有执行。请先用 browser_read 重新读取。')
  }

  /** Fails unless the last page listed that number and its element is still what was listed. */
  async numbered(page: Page, n: number): Promise<Target> {
    const found = this.#last?.page === page ? this.#last.listed.get(n) : undefined
    if (!found) throw new Error(`最近一次读到的页面里没有编号 ${n}，这一步没有执行。请先用 browser_read 重新读取。`)
    const { reader } = found.document
    const handle = await reader.evaluateHandle((it, id) => it.find(id), found.id).catch(() => undefined)
    const element = handle?.asElement()
    if (!element) throw new Error(`编号 ${n} 的元素已经变了或不在了，这一步没有执行。请先用 browser_read 重新读取。`)
    return { element, reader, name: found.element.name }
  }

  /** What a click at this point of the viewport would work, also inside frames. */
  async at(frame: Frame, point: Point): Promise<Described> {
    const { reader } = await this.#document(frame)
    const element = (await reader.evaluateHandle((it, { x, y }) => it.elementAt(x, y), point)).asElement()
    if (!element) throw new Error('这个坐标不在页面的可见范围里。')
    const inner = await element.contentFrame()
    if (!inner) return reader.evaluate((it, found) => it.inspect(found), element)
    const { x, y, scale } = await reader.evaluate((it, found) => it.frameOrigin(found), element)
    return this.at(inner, { x: (point.x - x) / scale, y: (point.y - y) / scale })
  }

  /** Whether what had that name since the last reading has it still. Countdowns and players may have gone on. */
  isStillNamed(name: string, now: string): boolean {
    return withEarlierTimes(now, name, Date.now() - (this.#last?.at ?? Date.now())) === name
  }

  async viewport(page: Page) {
    return (await this.#document(page.mainFrame())).reader.evaluate((reader) => reader.viewport())
  }

  async #document(frame: Frame): Promise<FrameDocument> {
    const known = this.#documents.get(frame)
    // A handle dies with its document.
    if (known && (await known.reader.evaluate(() => true).catch(() => false))) return known
    const reader = await frame.evaluateHandle<Reader>(MAKE_READER)
    const document = { key: randomUUID(), reader, numbers: new Map() }
    this.#documents.set(frame, document)
    return document
  }

  async #read(frame: Frame): Promise<Reading & { document: FrameDocument }> {
    const document = await this.#document(frame)
    const reading: Reading = JSON.parse(await document.reader.evaluate((reader) => reader.read()))
    for (const piece of reading.texts) {
      if (piece.list) piece.text = restOfList(this.#numberOf(document, piece.list.id), piece.list.next)
    }
    return { ...reading, document }
  }

  /** "missing": the user sees something there, but it is still loading, hangs, or there was no room for it. */
  #readInner(frame: Frame, viewportHeight: number, hasRoom: () => boolean) {
    let without: 'hidden' | 'missing' = 'hidden'
    const read = async () => {
      const owner = await frame.frameElement()
      const box = (await owner.isVisible()) && (await owner.boundingBox())
      if (!box) return undefined
      // Editors write their frame by script, and it never gets an address.
      const isLoaded = frame.url() !== '' || /^\s*javascript:/i.test((await owner.getAttribute('src')) ?? '')
      const isPixel = Math.max(box.width, box.height) < LEAST_FRAME_SIZE
      // Chrome loads a lazy one when it is scrolled to.
      if (!isPixel && (isLoaded || (await owner.getAttribute('loading')) !== 'lazy')) without = 'missing'
      if (!isLoaded || !hasRoom()) return undefined
      const reading = await this.#read(frame)
      const away = Math.max(0, box.y - viewportHeight, -(box.y + box.height))
      for (const item of [...reading.elements, ...reading.texts]) item.distance += away
      for (const text of reading.texts) text.top += box.y
      return reading
    }
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, FRAME_LIMIT_MS, undefined).unref())
    return Promise.race([read().catch(() => undefined), late]).then((reading) => reading ?? without)
  }

  #numberOf({ numbers }: FrameDocument, id: number): number {
    const number = numbers.get(id) ?? ++Observer.#lastNumber
    numbers.set(id, number)
    return number
  }
}

const restOfList = (n: number, distance: number) =>
  `\n（这个列表可能没完，滚动才会显示后面的：cu_browser_scroll，n ${n}，distance ${distance}）\n`

/** What the page's text and elements don't say, and what to do for the rest of them. */
function leftOut(
  shown: PageText[],
  all: PageText[],
  {
    lacksElements,
    missingFrames,
    unfilled,
    pdfStep,
  }: Pick<Reading, 'unfilled'> & { lacksElements: boolean; missingFrames: number; pdfStep?: number },
): string | undefined {
  const known = new Set(shown)
  const missing = all.filter((it) => !known.has(it) && it.text.trim())
  const next = Math.min(...missing.map(({ top }) => top).filter((top) => top > 0))
  const text = Number.isFinite(next)
    ? `The text goes on below: scroll down by distance ${Math.floor(next)} for the next part.`
    : 'The text ends here; what comes before it is above.'
  const notes = [
    missing.length > 0 && text,
    lacksElements && 'Only elements in or near the view are listed.',
    missingFrames > 0 &&
      `Parts of the page are missing here: ${missingFrames} frame(s) still loading or left out. Read again, or look with_image, before you say that something isn't there.`,
    pdfStep &&
      `This is a PDF, whose text is not given here: look with_image, scroll down by distance ${pdfStep}, and look again, to its last page.`,
    unfilled.length > 0 &&
      `The browser doesn't send the form before this is put right: ${unfilled.slice(0, MAX_UNFILLED).join(' ')}`,
  ]
  return notes.filter(Boolean).join(' ') || undefined
}

/** As many of the items as fit, those nearest to the view first, in their own order. */
function nearest<Item extends { distance: number }>(items: Item[], room: number, sizeOf: (item: Item) => number) {
  const chosen = new Set<Item>()
  let used = 0
  for (const item of items.toSorted((a, b) => a.distance - b.distance)) {
    used += sizeOf(item)
    if (used > room) break
    chosen.add(item)
  }
  return items.filter((item) => chosen.has(item))
}
