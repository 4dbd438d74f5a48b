/** Cells of a spreadsheet that say something by their colour alone: a shift in a roster, a name that is marked. */
import type { Entries } from './archive.ts'
import { numberedParts, xmlOf } from './parts.ts'
import { cellStyles } from './struck.ts'
import { elements } from './xml.ts'

/** Enough to tell, and no second reading of a huge sheet. */
const ROWS = 2000

export function hasTellingFills(files: Entries): boolean {
  const filled = cellStyles(xmlOf(files, 'xl/styles.xml'), 'fill', isColoured)
  const sheets = filled.size > 0 ? numberedParts(files, /^xl\/worksheets\/sheet(\d+)\.xml$/) : []
  return sheets.some((sheet) => isMarked(xmlOf(files, sheet), filled))
}

/** Headings, stripes and columns are filled throughout, and tell nothing. */
function isMarked(sheet: string, filled: ReadonlySet<number>): boolean {
  const columns = new Map<string, number>()
  const rows: string[][] = []
  for (const row of elements(sheet, 'row')) {
    if (rows.length === ROWS) break
    const marked: string[] = []
    for (const { attributes } of elements(row.content, 'c')) {
      const column = attributes.get('r')?.replace(/\d+$/, '') ?? ''
      const isFilled = filled.has(Number(attributes.get('s') ?? 0))
      columns.set(column, (columns.get(column) ?? 0) + Number(isFilled))
      if (isFilled) marked.push(column)
    }
    rows.push(marked)
  }
  // A title and headings may stand above a column that is filled.
  const wholeColumn = rows.length - 2
  return rows.some(
    (marked) => marked.length < columns.size && marked.some((column) => (columns.get(column) ?? 0) < wholeColumn),
  )
}

/** Theme colour 0 is the sheet's own white. */
const isColoured = (fill: string): boolean =>
  /patternType="solid"/.test(fill) && !/<fgColor [^>]*(rgb="\w\wFFFFFF"|theme="0")/i.test(fill)
