/**
 * What a page says of an order beside its form: for when it is, which train and seats, what each of it costs. Pages of
 * tickets and hotels hold all that as mere text, above a button that is the same for every order.
 */
import { withEarlierTimes } from '@assistant/domain/countdown'
import { isYes } from '@assistant/domain/yes'
import { parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { withoutRow } from '../policy/steps.ts'
import { bookedIn, termsOf } from './approved-label.ts'
import { type PageSnapshot, pageMembers } from './snapshots.ts'

type Page = Pick<PageSnapshot, 'text'>

/** Those farther away are rather of something else. */
const MAX_DETAILS = 16
const MAX_TEXT = 100
const MAX_NAME = 40

/**
 * The lines next to the button with that label, as they stand there, each below the one that names what it is for. A
 * button in a list has its row instead, but a question is about the page behind it.
 */
export function detailsOnPage(page: Page, label = ''): string[] {
  const name = String(parseJson(withoutRow(label).replace(/^\S* /, '')) ?? '')
  if (withoutRow(label) !== label && !isYes(name)) return []
  const lines = linesOf(page)
  const at = lines.lastIndexOf(name)
  const isDetail = (line: string, i: number, all: string[]) =>
    line !== name && (saysTerms(line) || (line.length <= MAX_NAME && saysTerms(all[i + 1])))
  const above = lines.slice(0, at < 0 ? undefined : at).filter(isDetail)
  return above.length > 0
    ? above.slice(-MAX_DETAILS)
    : lines
        .slice(at + 1)
        .filter(isDetail)
        .slice(0, MAX_DETAILS)
}

/** Tells two orders apart. Counts tick, and so may a clock that stands alone. */
export const steadyDetails = (details: readonly string[]) =>
  details.filter((line) => !LONE_CLOCK.test(line)).map((line) => [withoutFigures(line), ...termsOf(line).flat()].join())

/**
 * A line that says the same as when it was approved, but for another day, time, seat or number of pieces; or another
 * name in the place of one. A banner that has gone is no change, nor are prices: they belong to the order or the button.
 */
export function changedDetail(
  approved: readonly string[],
  page: Page,
  label: string,
  passedMs: number,
): { gone: string; come: string } | undefined {
  const present = new Set(linesOf(page).map(bookedBy))
  const known = new Set(approved.map(bookedBy))
  const now = detailsOnPage(page, label)
  for (const [i, gone] of approved.entries()) {
    if (present.has(bookedBy(gone))) continue
    const below = bookedBy(approved[i + 1] ?? '')
    const hasTicked = (line: string) => LONE_CLOCK.test(line) && withEarlierTimes(line, gone, passedMs) === gone
    const isInstead = (line: string, at: number) =>
      frameOf(line) === frameOf(gone) ? !hasTicked(line) : !saysTerms(gone) && bookedBy(now[at + 1] ?? '') === below
    const come = now.find((line, at) => !known.has(bookedBy(line)) && isInstead(line, at))
    if (come) return { gone, come }
  }
  return undefined
}

const saysTerms = (line = '') => termsOf(line).some((terms) => terms.length > 0)

const LONG_NUMBER = /\d(?:[ -]?\d){12,}/g
const LONE_CLOCK = /^\P{L}*\d\s?[:：]\s?\d\d\P{L}*$/u
/** Those of a train or a model are its name: "G7311". */
const FIGURE = /(?<![a-z\d])\d+/gi
const WEEKDAY = /(?<=周|星期)[一二三四五六日天]|\b(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*/gi

/** Of the numbers of cards and accounts only the end, since the user's card shows these lines. */
const linesOf = ({ text }: Page) =>
  String(pageMembers(parseJson(text)).body ?? '')
    .split('\n')
    .flatMap((line) => head(line.trim(), MAX_TEXT).replace(LONG_NUMBER, endOfNumber) || [])

const endOfNumber = (number: string) => `**${number.replace(/\D/g, '').slice(-4)}`

const withoutFigures = (line: string) => line.replace(FIGURE, '')

const bookedBy = (line: string) => [withoutFigures(line), ...bookedIn(line)].join()

const frameOf = (line: string) => line.replace(/\d+|\s+/g, '').replace(WEEKDAY, '')
