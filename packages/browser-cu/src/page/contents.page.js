/**
 * Goes through what a document shows, in order: its controls, and its text in pieces, of which those far from the view may
 * be left out.
 * @param {object} tools
 * @param {(element: Element) => Iterable<Node>} tools.childrenOf
 * @param {(element: Element, style: CSSStyleDeclaration) => boolean} tools.isLaidOut
 * @param {(style: CSSStyleDeclaration) => boolean} tools.isSetApart
 * @param {(element: Element) => string} tools.roleOf
 * @param {typeof import('./lists.page.js').default} tools.createLists
 * @param {typeof import('./tables.page.js').default} tools.createTables
 */
export default function createContents({ childrenOf, isLaidOut, isSetApart, roleOf, createLists, createTables }) {
  const TEXT_PIECE = 500
  /** A cell with no more characters stands on one line with its row. */
  const CELL_LIMIT = 100

  /** Lists that didn't seem to be drawn to their end. Some have a number only to be scrolled. @type {WeakSet<Element>} */
  const cutLists = new WeakSet()

  /** How many pixels lie between this and the viewport. What was scrolled past counts as farther. @type {(top: number, bottom: number) => number} */
  const distance = (top, bottom) => Math.max(0, top - innerHeight, -bottom * 4)

  /** An old price or time would be taken for what holds. @param {{text: string}[]} pieces */
  function markStruck(pieces) {
    const words = pieces.filter(({ text }) => text.trim())
    const [first, last] = [words[0], words.at(-1)]
    if (!first || !last) return
    first.text = first.text.replace(/^\s*/, '$&（已划掉：')
    last.text = last.text.replace(/\s*$/, '）$&')
  }

  /** What parts an element's text from that beside it. @type {(element: Element, style: CSSStyleDeclaration) => string} */
  function gapAround(element, style) {
    if (element.localName === 'br' || !/^(inline|contents|table-cell)/.test(style.display)) return '\n'
    return style.display === 'table-cell' || isSetApart(style) ? ' ' : ''
  }

  function gather() {
    /** @type {{node: Element, distance: number}[]} */
    const controls = []
    /** @type {{text: string, top: number, distance: number, list?: {id?: number, next: number}}[]} */
    const texts = []
    /** What says that a list is cut, by that list. @type {Map<Element, {id?: number, next: number}>} */
    const cuts = new Map()
    const range = document.createRange()
    const lists = createLists({ wasCut: (element) => cutLists.has(element) })
    const tables = createTables({ isShown: (element) => isLaidOut(element, getComputedStyle(element)) })

    /** Where the last text stands. */
    const here = () => {
      const { top = 0, distance = 0 } = texts.at(-1) ?? {}
      return { top, distance }
    }

    /** @param {Text} node */
    const visitText = (node) => {
      const text = node.data.replace(/\s+/g, ' ')
      if (!text.trim()) return void texts.push({ text, ...here() })
      range.selectNode(node)
      const { top, height } = range.getBoundingClientRect()
      if (height === 0) return
      lists.drawText(top + height)
      /** @param {number} offset */
      const heightOf = (offset) => top + height * Math.min(1, offset / text.length)
      for (let at = 0; at < text.length; at += TEXT_PIECE) {
        texts.push({
          text: text.slice(at, at + TEXT_PIECE),
          top: heightOf(at),
          distance: distance(heightOf(at), heightOf(at + TEXT_PIECE)),
        })
      }
    }

    /** @type {(cell: Element, signs: {before: string, after: string}, visitChildren: () => void) => void} */
    const visitCell = (cell, { before, after }, visitChildren) => {
      const { top, bottom } = cell.getBoundingClientRect()
      /** @param {string} sign */
      const add = (sign) => texts.push({ text: ` ${sign} `, top, distance: distance(top, bottom) })
      const start = add(before)
      visitChildren()
      const length = texts.slice(start).reduce((sum, { text }) => sum + text.trim().length, 0)
      // A row without height only sets the columns' widths.
      if (length === 0 && bottom > top) add(tables.signIn(cell))
      if (length <= CELL_LIMIT) {
        for (const piece of texts.slice(start - 1)) piece.text = piece.text.replaceAll('\n', ' ')
      }
      add(after)
    }

    /** @type {(element: Element, visible: boolean) => void} */
    const visitElement = (element, visible) => {
      const style = getComputedStyle(element)
      if (!isLaidOut(element, style)) return
      const shown = style.visibility === 'visible'
      const box = shown && roleOf(element) ? element.getBoundingClientRect() : undefined
      const control = { node: element, distance: box ? distance(box.top, box.bottom) : 0 }
      const isControl = !!box && box.width > 0 && box.height > 0
      if (isControl) controls.push(control)
      const gap = gapAround(element, style)
      const separate = () => {
        const last = texts.at(-1)
        if (last && !last.text.endsWith(gap)) last.text += gap
      }
      const visitChildren = () => {
        const start = texts.length
        for (const child of childrenOf(element)) visit(child, shown)
        if (style.textDecorationLine.includes('line-through')) markStruck(texts.slice(start))
      }
      if (element instanceof HTMLTableElement) tables.enter(element)
      const signs = visible ? tables.signsAround(element) : undefined
      separate()
      const isList = shown && lists.enter(element, style)
      if (signs) visitCell(element, signs, visitChildren)
      else visitChildren()
      const next = isList ? lists.leave() : undefined
      if (next !== undefined) {
        const list = { next }
        texts.push({ text: '', ...here(), list })
        cuts.set(element, list)
        // Before all others: without its number, the rest can't be reached.
        control.distance = -1
        if (!isControl) controls.push(control)
        cutLists.add(element)
      }
      separate()
    }

    /** @type {(node: Node, visible: boolean) => void} */
    const visit = (node, visible) => {
      if (node instanceof Text && visible) visitText(node)
      if (node instanceof Element) visitElement(node, visible)
    }
    visit(document.body ?? document.documentElement, true)
    return { controls, texts, cuts }
  }

  return {
    gather,
    /** Whether it didn't seem to be drawn to its end, in this or an earlier reading. @param {Element} element */
    isCutList: (element) => cutLists.has(element),
  }
}
