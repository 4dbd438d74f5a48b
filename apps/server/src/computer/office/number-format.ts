/** Shows a numeric cell as the spreadsheet would: as a date, a percentage, an amount. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Entries } from './archive.ts'
import { type DateSystem, renderDate } from './date-format.ts'
import { formatSections, formatTokens, isDateOrTime, sectionCondition, type Token } from './format-code.ts'
import { xmlOf } from './parts.ts'
import { decodeEntities, elements, firstElement } from './xml.ts'

/** `undefined` when the value is best shown as it is stored. */
type Render = (value: number, raw: string) => string | undefined

/**
 * A longer code isn't taken apart, and its values show as they are stored.
 */
const MAX_CODE_LENGTH = 1024
/**
 * Further places in a pattern are dropped, since `Intl.NumberFormat` throws for more digits than
 * it allows.
 */
const MAX_DECIMALS = 20
/**
 * As many decimal digits as a double is sure to keep.
 */
const SIGNIFICANT_DIGITS = 15

/** The codes, by id. The short dates, which differ from country to country, are all written year first. */
const BUILTIN_NUMBER_FORMATS: Record<number, string> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  ...Object.fromEntries([14, 27, 28, 29, 30, 31, 36, 50, 51, 52, 53, 54, 57, 58].map((id) => [id, 'yyyy-mm-dd'])),
  15: 'd-mmm-yy',
  16: 'd-mmm',
  17: 'mmm-yy',
  18: 'h:mm AM/PM',
  19: 'h:mm:ss AM/PM',
  20: 'h:mm',
  21: 'h:mm:ss',
  22: 'yyyy-mm-dd h:mm',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  34: '上午/下午h"时"mm"分"',
  35: '上午/下午h"时"mm"分"ss"秒"',
  37: '#,##0 ;(#,##0)',
  38: '#,##0 ;[Red](#,##0)',
  39: '#,##0.00;(#,##0.00)',
  40: '#,##0.00;[Red](#,##0.00)',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  47: 'mm:ss.0',
  48: '##0.0E+0',
  55: '上午/下午h"时"mm"分"',
  56: '上午/下午h"时"mm"分"ss"秒"',
}

/** The formatter takes a cell's style and its value as written. It reads each format once. */
export function numberFormatter(files: Entries, onRounded = () => {}): (style: number, written: string) => string {
  const styles = xmlOf(files, 'xl/styles.xml')
  // Looked up before the built-in codes, so a file's own code wins where both have the id.
  const custom = new Map<number, string>()
  for (const { attributes } of elements(styles, 'numFmt')) {
    custom.set(Number(attributes.get('numFmtId')), decodeEntities(attributes.get('formatCode') ?? ''))
  }
  // A cell's style is a position in this list. Only `cellXfs` is read, because `xf` elements
  // elsewhere in the styles would shift the positions.
  const cellStyles = elements(firstElement(styles, 'cellXfs')?.content ?? '', 'xf')
  const formatIds = Array.from(cellStyles, ({ attributes }) => Number(attributes.get('numFmtId') ?? 0))
  const date1904 = firstElement(xmlOf(files, 'xl/workbook.xml'), 'workbookPr')?.attributes.get('date1904')
  const system = date1904 === '1' || date1904 === 'true' ? 1904 : 1900

  // Kept by format id rather than by style, so that styles with the same format share one
  // renderer.
  const renderers = new Map<number, Render>()
  return (style, written) => {
    // An unknown style falls back to id 0, which has no built-in code. An id without a code gets a
    // renderer that leaves the value as stored.
    const id = formatIds[style] ?? 0
    const render =
      renderers.get(id) ?? codeRenderer(custom.get(id) ?? BUILTIN_NUMBER_FORMATS[id] ?? '', system, onRounded)
    renderers.set(id, render)
    const raw = withoutNoise(decodeEntities(written))
    const value = Number(raw)
    // What isn't a finite number is returned as text, without asking the renderer.
    return Number.isFinite(value) ? (render(value, raw) ?? raw) : raw
  }
}

/** 66.1 may be stored as 66.099999999999994, which no spreadsheet shows. */
function withoutNoise(raw: string): string {
  // Counts digits without the exponent: 66.09999999999999 has 16 and becomes 66.1. Whole numbers
  // have no dot and keep all their digits, as a long identifier must.
  const isLong = raw.includes('.') && raw.replace(/E.*|\D/gi, '').length > SIGNIFICANT_DIGITS
  return isLong ? String(Number(Number(raw).toPrecision(SIGNIFICANT_DIGITS))) : raw
}

/**
 * Prepares a renderer for each section once, and then only chooses among them by value.
 */
function codeRenderer(code: string, system: DateSystem, onRounded: () => void): Render {
  if (!code || code.length > MAX_CODE_LENGTH) return () => undefined
  const written = formatSections(code)
  const conditions = written.map(sectionCondition)
  // A condition in either of the first two sections replaces the choice by sign for the whole
  // code.
  const conditional = Boolean(conditions[0] ?? conditions[1])

  const sections = written.map((section, index) => {
    const tokens = formatTokens(section)
    const hasOwnSign = tokens.some(({ kind, text }) => kind === 'text' && /[-(]/.test(text))
    // The section for negative numbers may tell a loss by its colour alone, which plain text doesn't have.
    const coloured = tokens.some(({ kind }) => kind === 'colour')
    // The second section normally states the sign in its own way, so none is added: `0.00;"亏"0.00`
    // shows -5 as 亏5.00. With a colour and no sign, as in `0.00;[Red]0.00`, it shows -5.00. Under
    // conditions a section can get values of either sign, and has a minus added unless it writes
    // one.
    const needsMinus = conditional ? !hasOwnSign : index !== 1 || (coloured && !hasOwnSign)
    return sectionRenderer(section, tokens, needsMinus ? '-' : '', system, onRounded)
  })

  return (value, raw) => {
    // The first section whose condition holds is used, and one without a condition takes whatever
    // reaches it. If none fits, the value shows as stored: 0 under `[>=1]0;[<>0]0.0`.
    if (conditional) return sections.find((_, index) => conditions[index]?.(value) ?? true)?.(value, raw)
    // A section that isn't there falls back to the first, which then also needs the minus.
    return (sections[value < 0 ? 1 : value === 0 ? 2 : 0] ?? sections[0])?.(value, raw)
  }
}

function sectionRenderer(
  section: string,
  tokens: Token[],
  minus: string,
  system: DateSystem,
  onRounded: () => void,
): Render {
  // A single date or time token makes the whole section a date. A value outside the calendar gives
  // `undefined`, and so shows as stored.
  if (tokens.some(isDateOrTime)) return (value) => renderDate(value, tokens, system)
  const ofKind = (wanted: Token['kind']) => tokens.filter(({ kind }) => kind === wanted).map(({ text }) => text)
  // Literal characters split the digits into runs: `0.00E+00` gives `0.00` and `00`, and a second
  // run can't be filled from one number.
  const [digits, moreDigits] = ofKind('digits')
  // Fractions and scientific notation.
  if (moreDigits) return (_, raw) => zhCN.computerHost.office.unrendered(raw, section)

  const percents = ofKind('percent').length
  const general = ofKind('general').length > 0
  const literal = ofKind('text').join('').trim()
  // A pattern without a "0" shows nothing for zero: `#,###` leaves an empty text.
  const hidesZero = !digits?.includes('0')
  const writeDigits = digits && digitsRenderer(digits, percents, onRounded)

  return (value, raw) => {
    // Puts the number in place of its token and keeps the other texts around it, with the minus
    // ahead of them all.
    const around = (place: Token['kind'], number: string) =>
      (value < 0 ? minus : '') + tokens.map(({ kind, text }) => (kind === place ? number : text)).join('')
    if (!percents && !general && (!digits || (value === 0 && hidesZero))) return literal
    // The stored minus is taken off because `around` adds the sign: -3 under `General\件` is -3件,
    // not --3件.
    if (general) return digits ? undefined : around('general', raw.replace(/^-/, ''))
    return writeDigits ? around('digits', writeDigits(Math.abs(value))) : undefined
  }
}

/** Writes a number by a pattern such as `#,##0.0#,`, where a comma at the end of either half divides by a thousand. */
function digitsRenderer(pattern: string, percents: number, onRounded: () => void): (value: number) => string {
  // For `#,##0,` the last comma scales and the inner one groups: 1234567 becomes 1234.567, then
  // 1235, then 1,235.
  const [integers = '', decimals = ''] = pattern.split('.')
  const places = decimals.replaceAll(',', '').slice(0, MAX_DECIMALS)
  const endingCommas = (half: string) => half.length - half.replace(/,+$/, '').length
  const thousands = endingCommas(integers) + endingCommas(decimals)
  const width = integers.replace(/[^0]/g, '').length
  const grouped = /[0#?],[0#?]/.test(integers)
  // Places up to the last "0" are always written, and those after it only when needed: `0.0#`
  // shows 2.5 as 2.5, and 2.25 in full.
  const rounding = new Intl.NumberFormat('en-US', {
    useGrouping: false,
    minimumFractionDigits: places.lastIndexOf('0') + 1,
    maximumFractionDigits: places.length,
  })

  return (value) => {
    // Rounded as decimal text: in binary, 1.005 lies just below the half.
    const scaled = ((value * 100 ** percents) / 1000 ** thousands).toPrecision(SIGNIFICANT_DIGITS) as `${number}`
    const rounded = rounding.format(scaled)
    // Compared as numbers, so added zeros don't count as rounding: 2.5 shown as 2.50 isn't
    // reported, but 28.5 shown as 29 is.
    if (Number(rounded) !== Number(scaled)) onRounded()
    const [whole = '', fraction] = rounded.split('.')
    // A lone 0 is removed before padding, so that the pattern decides: 0.5 is .5 under `#.##` and
    // 0.50 under `0.00`.
    const padded = (whole === '0' ? '' : whole).padStart(width, '0')
    return (grouped ? padded.replace(/\B(?=(\d{3})+$)/g, ',') : padded) + (fraction ? `.${fraction}` : '')
  }
}
