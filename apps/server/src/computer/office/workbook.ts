/** A workbook as text: each sheet under a heading, each row a line of cells parted by tabs. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Entries } from './archive.ts'
import { numberFormatter } from './number-format.ts'
import { numberedParts, partRelationships, relationshipId, xmlOf } from './parts.ts'
import { struck, struckStyles, withMarkedStrikes, withoutSeams } from './struck.ts'
import { decodeEntities, elements, firstElement, type XmlElement } from './xml.ts'

/** Worked out once for a shared string, however many cells name it. */
interface Cell {
  text: string
  blank: boolean
}

/** Takes a sentence that a model must know of the text. The same one may come often. */
export type Note = (sentence: string) => void

const LAST_COLUMN = 16_383
const EMPTY = cellOf('')
/** A model miscounts tabs that follow one another, and takes a number for the next column's. */
export const EMPTY_SIGN = '–'
/** Beside three guests who share a table, its number is one cell. */
const MERGED_SIGN = '↑'
/** So is, under the months, a wage that was paid for two of them. */
const MERGED_LEFT_SIGN = '←'
/** A user who sends a table on doesn't mean what they have hidden in it, such as another client's rows. */
const HIDDEN = /<(row|col) [^<>]*\bhidden="(1|true)"/
const texts = zhCN.computerHost.office

/** A row that is longer than `limit` is left unfinished. Fails for a cell beyond the last column. */
export function* workbookLines(files: Entries, limit: number, note: Note): Generator<string> {
  const read = cellReader(files, note)
  for (const [index, { title, part, hidden }] of sheetsOf(files).entries()) {
    const sheet = xmlOf(files, part)
    if (hidden || HIDDEN.test(sheet)) note(texts.hidden)
    if (index > 0) yield ''
    yield texts.sheet(title || String(index + 1))
    const markMerged = mergedMarker(sheet)
    let empty = true
    let number = 0
    for (const row of elements(sheet, 'row')) {
      number = Number(row.attributes.get('r') ?? number + 1)
      const cells = rowCells(row, read, limit)
      if (!cells) continue
      empty = false
      if (markMerged(number, cells)) note(texts.mergedSigns(MERGED_SIGN, MERGED_LEFT_SIGN))
      const first = cells.findIndex(Boolean)
      if (cells.includes(undefined, first)) note(texts.emptySign(EMPTY_SIGN))
      yield Array.from(cells, (text, place) => text ?? (place > first ? EMPTY_SIGN : '')).join('\t')
    }
    if (empty) yield texts.emptySheet
  }
}

function sheetsOf(files: Entries): { title: string; part: string; hidden: boolean }[] {
  const main = 'xl/workbook.xml'
  const related = partRelationships(files, main)
  const listed = Array.from(elements(xmlOf(files, main), 'sheet'), (sheet) => ({
    title: decodeEntities(sheet.attributes.get('name') ?? ''),
    part: related.get(relationshipId(sheet))?.target ?? '',
    hidden: /hidden/i.test(sheet.attributes.get('state') ?? ''),
  }))
  if (listed.length > 0) return listed
  return numberedParts(files, /^xl\/worksheets\/sheet(\d+)\.xml$/).map((part) => ({ title: '', part, hidden: false }))
}

/** The cells by column; `undefined` for a blank row. Their length is counted: all may name the same long string. */
function rowCells(
  row: XmlElement,
  read: (cell: XmlElement) => Cell,
  limit: number,
): (string | undefined)[] | undefined {
  const cells: (string | undefined)[] = []
  let column = -1
  let length = 0
  let filled = false
  for (const cell of elements(row.content, 'c')) {
    const letters = /^([A-Z]+)\d+$/.exec(cell.attributes.get('r') ?? '')?.[1]
    column = letters ? columnIndex(letters) : column + 1
    if (column > LAST_COLUMN) throw new Error(`cell ${letters ? `${letters} ` : ''}is past Excel's last column`)
    const { text, blank } = read(cell)
    if (text && length <= limit) cells[column] = text
    length += text.length
    filled ||= !blank
    if (filled && length > limit) break
  }
  return filled ? cells : undefined
}

/**
 * Takes the rows in order, and marks those of their cells that are one with a text above or before. Tells whether a row
 * has any. A heading that has its row to itself needs no signs.
 */
function mergedMarker(sheet: string): (row: number, cells: (string | undefined)[]) => boolean {
  const ranges = Array.from(elements(sheet.slice(sheet.lastIndexOf('</sheetData>')), 'mergeCell'), ({ attributes }) => {
    const [, from = '', first, to = '', last] = /^([A-Z]+)(\d+):([A-Z]+)(\d+)$/.exec(attributes.get('ref') ?? '') ?? []
    return { column: columnIndex(from), lastColumn: columnIndex(to), first: Number(first), last: Number(last) }
  })
  const beginning = Map.groupBy(ranges, ({ first }) => first)
  const open = new Map<number, { last: number; lastColumn: number }>()
  let width = 0
  return (row, cells) => {
    let isMarked = false
    const mark = (column: number, sign: string) => {
      if (cells[column]) return
      cells[column] = sign
      isMarked = true
    }
    for (const [column, { last }] of open) {
      if (row > last) open.delete(column)
      else mark(column, MERGED_SIGN)
    }
    for (const range of beginning.get(row) ?? []) if (cells[range.column]?.trim()) open.set(range.column, range)

    width = Math.max(width, cells.length)
    const isHeading = cells.findIndex(Boolean) === cells.findLastIndex(Boolean)
    if (open.size === 0 || isHeading) return isMarked
    let lastMerged = -1
    for (let column = 0; column < width; column++) {
      lastMerged = open.get(column)?.lastColumn ?? lastMerged
      if (column <= lastMerged) mark(column, MERGED_LEFT_SIGN)
    }
    return isMarked
  }
}

function cellReader(files: Entries, note: Note): (cell: XmlElement) => Cell {
  const shared = Array.from(elements(withMarkedStrikes(xmlOf(files, 'xl/sharedStrings.xml'), ''), 'si'), richText)
  const crossedOut = struckStyles(xmlOf(files, 'xl/styles.xml'))
  const format = numberFormatter(files, () => note(texts.rounded))
  return (cell) => {
    const shown = contentOf(cell)
    return crossedOut.has(Number(cell.attributes.get('s') ?? 0)) ? cellOf(struck(shown.text)) : shown
  }

  function contentOf(cell: XmlElement): Cell {
    const type = cell.attributes.get('t') ?? 'n'
    const value = firstElement(cell.content, 'v')?.content
    if (type === 's') return (value && shared[Number(value)]) || EMPTY
    if (type === 'inlineStr') return richText(cell)
    if (value && type === 'n') return cellOf(format(Number(cell.attributes.get('s') ?? 0), value))
    if (value) return cellOf(decodeEntities(value))
    const formula = firstElement(cell.content, 'f')?.content
    return formula ? cellOf(`=${decodeEntities(formula)}`) : EMPTY
  }
}

/** Leaves out the phonetic runs ("rPh"), which say how a text is read aloud. */
function richText({ content }: XmlElement): Cell {
  const runs = Array.from(elements(content, 't', 'rPh'), (run) => (run.name === 't' ? run.content : ''))
  return cellOf(withoutSeams(decodeEntities(runs.join(''))))
}

function cellOf(text: string): Cell {
  return { text: text.replace(/[\t\n]/g, ' '), blank: !text.trim() }
}

/** "A" is 0, "AA" is 26. */
function columnIndex(letters: string): number {
  if (letters.length > 3) return Infinity
  return [...letters].reduce((index, letter) => index * 26 + letter.charCodeAt(0) - 64, 0) - 1
}
