/**
 * What a table's text needs for its columns to be countable: signs for empty cells, and for the further places of those
 * that span several. For one reading of a document, with its tables in order.
 * @param {object} tools
 * @param {(element: Element) => boolean} tools.isShown
 */
export default function createTables({ isShown }) {
  const EMPTY = '–'
  const DRAWN = '▪'
  const SPANNED = '〃'
  /** A cell with more text says itself what it is about. */
  const BARE_CHARS = 20
  /** Fewer cells of a colour are today's, or the one that is chosen. */
  const CODED_CELLS = 3

  /** @typedef {{before: string, after: string}} Signs For the further places on both sides of a cell that are taken. */
  /** @type {WeakMap<Element, Signs>} */
  const signs = new WeakMap()
  /**
   * Component libraries scroll a table under its headings, which then are a table of their own. This is what it says
   * of the next one: the columns that `hiddenColumns` found.
   * @type {Set<number> | undefined}
   */
  let headsNext
  let hasColourCode = false

  /** Follows the spans through the rows. Those of a group end with it. @param {HTMLTableRowElement[]} rows */
  function placeCells(rows) {
    const placed = []
    /** For how many rows each column is taken. @type {number[]} */
    let taken = []
    for (const [at, row] of rows.entries()) {
      if (rows[at - 1]?.parentNode !== row.parentNode) taken = []
      let column = 0
      const skipTaken = () => {
        const from = column
        while (taken[column]) column++
        return column - from
      }
      let last
      for (const cell of [...row.cells].filter(isShown)) {
        last = { before: skipTaken(), cell, column, after: cell.colSpan - 1 }
        placed.push(last)
        for (const end = column + cell.colSpan; column < end; column++) taken[column] = cell.rowSpan || Infinity
      }
      if (last) last.after += skipTaken()
      taken = taken.map((rowsLeft) => Math.max(0, rowsLeft - 1))
    }
    return placed
  }

  /** Whatever the cell holds takes up its place unseen. @param {Element} cell */
  function isHidden(cell) {
    if (getComputedStyle(cell).visibility !== 'visible') return true
    const contents = [...cell.childNodes].filter((node) => node instanceof Element || node.textContent?.trim())
    const areHidden = contents.every(
      (node) => node instanceof Element && getComputedStyle(node).visibility !== 'visible',
    )
    return contents.length > 0 && areHidden
  }

  /**
   * A second table, laid over the first, shows those columns that mustn't scroll. Each of the two holds all cells, and
   * hides what the other shows: to call that empty would be untrue.
   * @param {ReturnType<typeof placeCells>} placed
   */
  function hiddenColumns(placed) {
    const hidden = new Set(
      placed.filter(({ cell }) => cell.localName === 'th' && isHidden(cell)).map((it) => it.column),
    )
    for (const { cell, column } of placed) if (hidden.has(column) && !isHidden(cell)) hidden.delete(column)
    return hidden
  }

  /** @param {number} places */
  const spanned = (places) => Array(Math.max(0, places)).fill(SPANNED).join(' ')

  /** @param {CSSStyleDeclaration} style */
  const isColoured = ({ backgroundColor }) => !/^rgba\(.*, 0\)$|^rgb\(255, 255, 255\)$/.test(backgroundColor)

  /** Such as a picture, a field, an icon of a font or a coloured box. @param {Element} element */
  function isDrawn(element) {
    if (!isShown(element)) return false
    if (element.matches('img, svg, canvas, video, input, select, textarea, button, iframe')) return true
    const style = getComputedStyle(element)
    return style.backgroundImage !== 'none' || isColoured(style) || hasDrawing(element)
  }

  /**
   * As in a calendar of free and booked days. Stripes don't count, nor do columns of a colour.
   * @param {ReturnType<typeof placeCells>} placed
   */
  function isColourCoded(placed) {
    const bare = placed.filter(({ cell }) => {
      const { length } = cell.textContent?.trim() ?? ''
      return cell.localName === 'td' && length <= BARE_CHARS
    })
    // Apart, as a month's empty places lack the colour of its days.
    const isEmpty = (/** @type {(typeof placed)[number]} */ { cell }) => !cell.textContent?.trim()
    return differInColour(bare.filter(isEmpty)) || differInColour(bare.filter((it) => !isEmpty(it)))
  }

  /** @param {ReturnType<typeof placeCells>} bare */
  function differInColour(bare) {
    const cells = bare.map(({ cell, column }) => {
      const colours = [cell, ...cell.querySelectorAll('*')].map((it) => getComputedStyle(it)).filter(isColoured)
      return { row: cell.parentNode, column, colour: colours[0]?.backgroundColor }
    })
    /** @type {Map<string | undefined, number>} */
    const counts = new Map()
    for (const { colour } of cells) counts.set(colour, (counts.get(colour) ?? 0) + 1)
    const coded = cells.filter(({ colour }) => (counts.get(colour) ?? 0) >= CODED_CELLS)
    /** @param {'row' | 'column'} line */
    const varyIn = (line) => {
      const colours = new Map(coded.map((it) => [it[line], it.colour]))
      return coded.some((it) => colours.get(it[line]) !== it.colour)
    }
    return varyIn('row') && varyIn('column')
  }

  /** @param {Element} element */
  function hasDrawing(element) {
    const contents = ['::before', '::after'].map((part) => getComputedStyle(element, part).content)
    return contents.some((content) => !/^(none|normal|"\s*")$/.test(content)) || [...element.children].some(isDrawn)
  }

  return {
    /** Before its cells. @param {HTMLTableElement} table */
    enter(table) {
      const placed = placeCells([...table.rows].filter(isShown))
      hasColourCode ||= isColourCoded(placed)
      const headings = placed.filter(({ cell }) => cell.localName === 'th').length
      const hidden = headings > 0 ? hiddenColumns(placed) : headsNext
      headsNext = headings > 0 && headings === placed.length ? hidden : undefined
      if (!hidden) return
      // A cell may claim to span more columns than there are.
      const lastColumn = placed.reduce((last, { column }) => Math.max(last, column), 0)
      for (const { cell, column, before, after } of placed) {
        if (hidden.has(column) && isHidden(cell)) continue
        signs.set(cell, { before: spanned(before), after: spanned(Math.min(after, lastColumn - column)) })
      }
    },
    /** Nothing for a table without headings: that may be there for the layout alone. @param {Element} cell */
    signsAround: (cell) => signs.get(cell),
    /** Whether a table entered so far says something by its colours alone. */
    hasColourCode: () => hasColourCode,
    /** In place of the text that a cell lacks. @param {Element} cell */
    signIn: (cell) => (hasDrawing(cell) ? DRAWN : EMPTY),
  }
}
