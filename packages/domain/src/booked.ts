/** Finds in a text what one books, and whether a page's lines still speak of the same order. */
import { pricesIn, withoutTallies } from './prices.ts'

interface PageText {
  /** Line by line. */
  details?: readonly string[]
  url?: string
  /** The same as long as nobody has clicked or typed there. */
  touches?: string
}

/**
 * Whether the page speaks of another order than it did then, and by which line. As long as nobody has touched it, it only
 * rewords its notices, and just the lines count that say what is booked.
 */
export function changedText(then: PageText, now: PageText): ReturnType<typeof replacedLine> {
  // With another address a page may show something else without a click in it.
  const isUntouched = then.touches !== undefined && then.touches === now.touches && then.url === now.url
  const linesOf = ({ details = [] }: PageText) => (isUntouched ? details.filter(booksSomething) : details)
  return replacedLine(linesOf(then), linesOf(now))
}

/**
 * The first of an order's lines in whose place another one stands now. Lines may come and go, as banners do, and figures
 * may tick, but for what one books or pays.
 */
export function replacedLine(
  then: readonly string[],
  now: readonly string[],
): { gone: string; come: string } | undefined {
  const [earlier, later] = [then.map(steady), now.map(steady)]
  const known = new Set(earlier)
  const isThere = (line: string) => later.includes(line)
  for (const [i, gone] of then.entries()) {
    if (isThere(earlier[i] ?? '')) continue
    // Its place ends at the next line that is still there, and begins behind the last one before it, if any is.
    const next = earlier.findIndex((line, at) => at > i && isThere(line))
    const end = next < 0 ? later.length : later.lastIndexOf(earlier[next] ?? '')
    const before = earlier.slice(0, i).findLast(isThere)
    const length = (next < 0 ? earlier.length : next) - i
    const start = before === undefined ? end - length : later.lastIndexOf(before, end) + 1
    const come = now.find((_, at) => at >= start && at < end && !known.has(later[at] ?? ''))
    if (come) return { gone, come }
  }
  const pair = exchanged(earlier, later)
  return pair && { gone: then[earlier.indexOf(pair[0])] ?? '', come: now[later.indexOf(pair[1])] ?? '' }
}

/** Two lines that have changed places: from there to here is another ride. A list that scrolls on has none. */
function exchanged(earlier: string[], later: string[]): [was: string, is: string] | undefined {
  const isSingle = (line: string) => [earlier, later].every((lines) => lines.filter((it) => it === line).length === 1)
  const [then, now] = [earlier.filter(isSingle), later.filter(isSingle)]
  const pairs = then.map((line, at): [string, string] => [line, now[at] ?? ''])
  return pairs.find(([was, is]) => was !== is && now[then.indexOf(is)] === was)
}

/** The lines that said the same before. Who has bought last, or how much time is left, belongs to no order. */
export function settledLines(now: readonly string[], before: readonly string[]): string[] {
  const known = new Set(before.map(steady))
  return now.filter((line) => known.has(steady(line)))
}

/** Those of a train or a model are its name: "G7311". A quote's sign or arrow turns with it: "+0.42%". */
const FIGURE = /(?:[-+−▲▼↑↓]\s?)?(?<![a-z\d])\d+(?:[.,:]\d+)*/gi

function steady(line: string): string {
  const text = withoutTallies(line).replace(/(?<=\d),(?=\d{3}(?!\d))|(?<=\d)\.00(?!\d)/g, '')
  const terms = [...pricesIn(text), ...bookedIn(text).flat()]
  const words = terms.reduce((rest, term) => rest.replace(term, ''), text).replace(FIGURE, '')
  return [words, ...terms].join().replace(/\s+/g, '')
}

const booksSomething = (line: string) => bookedIn(line).some((terms) => terms.length > 0)

/** For when, which seats, how many, from which card, and for whose phone or account. */
export function bookedIn(text: string): string[][] {
  const terms = [DATE_OR_SEAT, NUMERIC_DATE, ENGLISH_DATE, PIECES, CARD, PHONE_OR_ACCOUNT].map(
    (term) => text.match(term) ?? [],
  )
  return [...terms, timesOfDay(text)]
}

const DATE_OR_SEAT = /(?<![余剩售]\s?)(?<!\d)\d+\s?[年月日号排座]/g
const NUMERIC_DATE =
  /(?<!\d)(?:\d{4}([-/.])\d\d?\1\d\d?|\d\d?\/\d\d?\/\d{4}|\d\d?[-/.]\d\d?(?=\s?[（(]?(?:周|星期|\d\d?[:：]\d\d)))(?!\d)/g
const ENGLISH_DATE =
  /\b(?:\d\d?\s)?(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec)[a-z]{0,6}\.?(?:\s\d\d?\b)?/gi
/** What is in stock or sold goes on by itself. */
const PIECES =
  /(?<![\d.,])(?<!(?:现货|库存|[余剩售抢拼仅有]票?|最后|销量?)[\s:：]{0,2})(?:\d+\s?(?:[件份张间晚夜盒瓶箱套台只双斤]|(?:nights?|tickets?|rooms?|pcs)\b)|[×✕]\s?\d+)(?!\s?left\b)/gi
const CARD = /(?:尾号\D{0,3}|[*•·●＊]{2}\s?|[行卡]\s?[（(]|\bending\s(?:in\s)?)\d{3,4}(?!\d)/gi
/** "138 0013 8000". A count as long has commas, or is told as 1.2万. */
const PHONE_OR_ACCOUNT = /(?<![\d.,¥￥$€£] ?)(?=(?:\d[ -]?){7})(?:\d{7,}|\d{3,4}(?:[ -]\d{3,4}){1,3})(?!\d|[.,]\d)/g
const CLOCK = /(?<!\d|\d\s?[:：.]\s?)\d{1,3}\s?[:：]\s?\d\d(?!\d|\s?[:：]\s?\d)/g

/** Clocks with seconds are countdowns. */
export function timesOfDay(text: string): string[] {
  return [...text.matchAll(CLOCK)].flatMap(({ 0: clock, index }) => {
    const end = index + clock.length
    return runs(text.slice(Math.max(0, index - 40), index), text.slice(end, end + 20)) ? [] : clock
  })
}

/** Whether minutes and seconds stand between these texts. A word of payment or of running out tells, as in "支付 ¥88 (14:59)". */
function runs(before: string, after: string): boolean {
  if (RUNS_OUT_BEHIND.test(after)) return true
  if (RUNS_OUT.test(before)) return !/^\s?(?:[场班开]|出发|起飞|[-–—~至]\s?\d)/.test(after)
  // "支付 ¥50（18:30 场）" is for a show.
  return PAYS.test(before) && !/^\s?(?:(?!取消|支付|付款|去|立即|确认)\p{L}|[-–—~]\s?\d)/u.test(after)
}

const RUNS_OUT_BEHIND = /^[\s)）]*(?:内|后\s?(?:自动|将|未|订单|[关取失过释结到])|\/\s?\d|(?:left|remaining)\b)/i
const RUNS_OUT =
  /(?:[剩余]|还有|倒计时|距[^\s\d]{0,8}|限时|有效期?|left|remaining|within|(?:expires?|ends?|closes?) in|预计|更新于?|\d\s?\/)(?:支付|付款)?(?:时间|时长|时限)?[\s:：(（]*$/i
const PAYS =
  /(?:支付|付款|[付缴]费?|下单|(?:提交|确认)订单|结算|购买|抢购|充值|续费|开通|捐[款赠]|\bbuy(?:\snow)?|\bplace (?:your )?order|\bpay(?:\snow)?|check\s?out)(?:[\s¥￥$€£]*\d[\d,.]*\s?元?)?[\s:：(（]*$/i
