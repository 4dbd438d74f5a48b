/**
 * What a page says of an order beside its form: for which day and time it is, which seats, or who gets the money. Pages
 * of tickets, hotels and banks hold that as mere text, above a button that is the same for every order.
 */
import { allStillIn, pricesIn } from '@assistant/domain/prices'
import { isYes } from '@assistant/domain/yes'
import { parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { withoutRow } from '../policy/steps.ts'
import { bookedIn, timesOfDay } from './approved-label.ts'
import { type PageSnapshot, pageMembers } from './snapshots.ts'

type Page = Pick<PageSnapshot, 'text' | 'at'>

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
  const booked = lines.map((line, i) => isBooked(line, lines[i - 1]) && !movesOn(line, new Date(page.at)))
  // A hotel's room often stands below its nights.
  const isNamed = (line: string, i: number) => booked[i + 1] || (booked[i - 1] && !/\d/.test(line))
  const isName = (line: string, i: number) =>
    isNamed(line, i) && line.length <= MAX_NAME && termsOf(line).length === 0 && !isPrice(line)
  const isDetail = (line: string, i: number) => line !== name && (booked[i] || isName(line, i) || isPrice(line))
  const button = lines.lastIndexOf(name)
  const above = lines.filter((line, i) => (button < 0 || i < button) && isDetail(line, i))
  return above.length > 0
    ? above.slice(-MAX_DETAILS)
    : lines.filter((line, i) => i > button && isDetail(line, i)).slice(0, MAX_DETAILS)
}

/**
 * Tells two orders apart. Of prices, only the one next to the button does: "在线付 ¥428" for one room, ¥528 for another.
 * Where the order says its sum (`hasSum`), that may be what others give, or a rate.
 */
export function steadyDetails(details: readonly string[], hasSum = false): string[] {
  const price = hasSum ? '' : (details.findLast(isPrice) ?? '')
  return [...details.filter((line) => !isPrice(line)).map(steady), ...pricesIn(price)]
}

/**
 * A line that says the same as when it was approved, but for another day, time or seat; or another name in the place of
 * one. A banner that has gone is no change.
 */
export function changedDetail(
  approved: readonly string[],
  page: Page,
  label: string,
): { gone: string; come: string } | undefined {
  const present = new Set(linesOf(page).map(steady))
  const known = new Set(approved.map(steady))
  const now = detailsOnPage(page, label)
  for (const [i, gone] of approved.entries()) {
    if (isPrice(gone) || present.has(steady(gone))) continue
    const below = steady(approved[i + 1] ?? '')
    const isInstead = (line: string, at: number) =>
      termsOf(gone).length > 0 ? frameOf(line) === frameOf(gone) : steady(now[at + 1] ?? '') === below
    const come = now.find((line, at) => !known.has(steady(line)) && isInstead(line, at))
    if (come) return { gone, come }
  }
  return undefined
}

/** Whether there are prices, and all still stand there. */
export function costsTheSame(approved: readonly string[], now: readonly string[]): boolean {
  const prices = approved.flatMap(pricesIn)
  return prices.length > 0 && allStillIn(prices, now.flatMap(pricesIn))
}

/** Days, seats, cards and times. */
function termsOf(line: string): string[] {
  const [seats = [], dates = [], english = [], , cards = [], times = []] = bookedIn(line)
  return [...seats, ...dates, ...english, ...cards, ...times]
}

const isPrice = (line: string) => pricesIn(line).length > 0 && termsOf(line).length === 0

/** The rest of a line that books something may tick. */
const steady = (line: string) => termsOf(line).join() || withoutFigures(line)

const DAY = /\d\s?[月日]|\d[-/]\d|[今明后][天日晚]|(?:周|星期)[一二三四五六日天]|\b(?:today|tonight|tomorrow)\b/i

const PAYEE = /收[款货件]人|收款[方账户]|乘客|乘[机车]人|入住人|转账?给|送给|户名|\b(?:payee|recipient|beneficiary)\b/i

/** Also below the line that names it. A time without its day is rather of a chat, or of when the page was saved. */
function isBooked(line: string, above = ''): boolean {
  const times = timesOfDay(line).length
  if (termsOf(line).length > times || PAYEE.test(line)) return true
  return times > 0 ? DAY.test(line) || DAY.test(above) : PAYEE.test(above) && above.replace(PAYEE, '').length <= 2
}

const DELIVERY = /预计|送达|\b(?:deliver|arriv|get it)/i

/** "更新于 12-29 12:31" goes on by itself, while what one books is still to come. So does the day of a delivery. */
function movesOn(line: string, now: Date): boolean {
  if (DELIVERY.test(line)) return true
  const [, hour, minute, half] = /(\d\d?)\s?[:：]\s?(\d\d)(?:[:：]\d\d)?\s?([ap]m)?/i.exec(line) ?? []
  if (!hour) return false
  const hours = half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour)
  const [day, month] = [now.getDate(), now.toLocaleString('en', { month: 'short' })]
  const today = `今[天日]|today|${month}[a-z.]* ${day}(?!\\d)|(?<!\\d)${day} ${month}|(?<!\\d)0?${now.getMonth() + 1}\\s?[-/.月]\\s?0?${day}(?!\\d)`
  return new RegExp(today, 'i').test(line) && hours * 60 + Number(minute) <= now.getHours() * 60 + now.getMinutes()
}

const LONG_NUMBER = /\d(?:[ -]?\d){12,}/g
/** Those of a train or a model are its name: "G7311". */
const FIGURE = /(?<![a-z\d])\d+/gi
const WEEKDAY = /(?<=周|星期)[一二三四五六日天]|\b(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*/gi

/** Of the numbers of cards and accounts only the end, since the user's card shows these lines. */
const linesOf = ({ text }: Pick<Page, 'text'>) =>
  String(pageMembers(parseJson(text)).body ?? '')
    .split('\n')
    .flatMap((line) => head(line.trim(), MAX_TEXT).replace(LONG_NUMBER, endOfNumber) || [])

const endOfNumber = (number: string) => `**${number.replace(/\D/g, '').slice(-4)}`

const withoutFigures = (line: string) => line.replace(FIGURE, '')

const frameOf = (line: string) => line.replace(/\d+|\s+/g, '').replace(WEEKDAY, '')
