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
  /** Component libraries scroll a table under its headings, which then are a table of their own. */
  let headsNext = false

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

  /** @param {number} places */
  const spanned = (places) => Array(Math.max(0, places)).fill(SPANNED).join(' ')

  /** Such as a picture, a field, an icon of a font or a coloured box. @param {Element} element */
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
    /** Before its cells. @param {HTMLTableElement} table */
    enter(table) {
      const placed = placeCells([...table.rows].filter(isShown))
      const headings = placed.filter(({ cell }) => cell.localName === 'th').length
      const isHeaded = headings > 0 || headsNext
      headsNext = headings > 0 && headings === placed.length
      if (!isHeaded) return
      // A cell may claim to span more columns than there are.
      const lastColumn = placed.reduce((last, { column }) => Math.max(last, column), 0)
      for (const { cell, column, before, after } of placed)
        signs.set(cell, { before: spanned(before), after: spanned(Math.min(after, lastColumn - column)) })
    },
    /** Nothing for a table without headings: that may be there for the layout alone. @param {Element} cell */
    signsAround: (cell) => signs.get(cell),
    /** In place of the text that a cell lacks. @param {Element} cell */
    signIn: (cell) => (hasDrawing(cell) ? DRAWN : EMPTY),
  }
}
