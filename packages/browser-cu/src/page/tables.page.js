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

  /** @typedef {{before: string, after: string}} Signs For the further places on both sides of a cell that are taken. */
  /** @type {WeakMap<Element, Signs>} */
  const signs = new WeakMap()
  /**
   * Component libraries scroll a table under its headings, which then are a table of their own. This is what it says
   * of the next one: the columns that `hiddenColumns` found.
   * @type {Set<number> | undefined}
   */
  let headsNext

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

  /** Whether more than text is to be seen there, such as a picture, a field, an icon of a font or a coloured box. @param {Element} element */
  function isDrawn(element) {
    if (!isShown(element)) return false
    if (element.matches('img, svg, canvas, video, input, select, textarea, button, iframe')) return true
    const { backgroundImage, backgroundColor } = getComputedStyle(element)
    const isColoured = !/^rgba\(.*, 0\)$|^rgb\(255, 255, 255\)$/.test(backgroundColor)
    return backgroundImage !== 'none' || isColoured || hasDrawing(element)
  }

  /** @param {Element} element */
  function hasDrawing(element) {
    const contents = ['::before', '::after'].map((part) => getComputedStyle(element, part).content)
    return contents.some((content) => !/^(none|normal|"\s*")$/.test(content)) || [...element.children].some(isDrawn)
  }

  return {
    /** To be called before the table's cells are visited. @param {HTMLTableElement} table */
    enter(table) {
      const placed = placeCells([...table.rows].filter(isShown))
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
    /** What stands in place of the text that a cell lacks. @param {Element} cell */
    signIn: (cell) => (hasDrawing(cell) ? DRAWN : EMPTY),
  }
}
