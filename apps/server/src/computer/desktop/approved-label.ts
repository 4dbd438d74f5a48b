/**
 * What of a button's label must be the same when the approved click is made, minutes later: its name, and in its row or
 * dialog what one books or pays. Countdowns go on, and other figures of a row may tick.
 */
import { withEarlierTimes } from '@assistant/domain/countdown'
import { allStillIn, pricesIn, totalsIn, withoutTallies } from '@assistant/domain/prices'
import { withoutRow } from '../policy/steps.ts'

/** `passedMs`: since the approved label was read. What has come into the row in addition doesn't count. */
export function isStillApproved(approved: string, now: string, passedMs: number): boolean {
  if (withoutRow(withEarlierTimes(now, approved, passedMs)) !== withoutRow(approved)) return false
  const present = termsOf(now)
  return termsOf(approved).every((terms, kind) => allStillIn(terms, present[kind] ?? []))
}

/** A row that has grown longer is quoted in another order, so each kind is compared for itself. */
export function termsOf(label: string): string[][] {
  const text = withoutTallies(label)
  return [[...new Set(pricesIn(text))], [...new Set(totalsIn(text))], text.match(DECIMALS) ?? [], ...bookedIn(text)]
}

/** For when, which seats, how many, and from which card. */
export function bookedIn(text: string): string[][] {
  const terms = [DATE_OR_SEAT, NUMERIC_DATE, ENGLISH_DATE, PIECES, CARD].map((term) => text.match(term) ?? [])
  return [...terms, timesOfDay(text)]
}

/** Without a currency, a number with two decimals is a price only here: "打车 36.50". On a page, "4.85" would be one too. */
const DECIMALS =
  /(?<![\d.,])\d+(?:,\d{3})*[.,]\d\d(?!\d|[.,]\d|\s?(?:[%万亿℃°星分]|公?[里斤]|[千毫]?[米克]|(?:[kgm]b?|k[mg])\b))/gi
const DATE_OR_SEAT = /(?<![余剩]\s?)(?<!\d)\d+\s?[年月日号排座](?![销榜均活位期码队名])/g
const NUMERIC_DATE =
  /(?<!\d)(?:\d{4}([-/.])\d\d?\1\d\d?|\d\d?\/\d\d?\/\d{4}|\d\d?[-/.]\d\d?(?=\s?[（(]?(?:周|星期|\d\d?[:：]\d\d)))(?!\d)/g
const ENGLISH_DATE =
  /\b(?:\d\d?\s)?(?:jan|feb|mar|apr|may|june?|july?|aug|sept?|oct|nov|dec)[a-z]{0,6}\.?(?:\s\d\d?\b|(?<=\d\s[a-z.]{3,10}))/gi
/** What is in stock or sold goes on by itself. */
const PIECES =
  /(?<![\d.,])(?<!(?:现货|库存|[余剩售抢拼仅有]票?|最后|销量?)[\s:：]{0,2})(?:\d+\s?(?:[件份张间晚夜盒瓶箱套台只双斤]|(?:nights?|tickets?|rooms?|pcs)\b)|[×✕]\s?\d+)(?!\s?(?:已|现货|库存|余|[可在]售|有货|left\b|sold\b|available\b))/gi
const CARD = /(?:尾号\D{0,3}|[*•·●＊]{2}\s?|[行卡]\s?[（(]|\bending\s(?:in\s)?)\d{3,4}(?!\d)/gi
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

const RUNS_OUT_BEHIND = /^[\s)）]*(?:内(?!场)|后\s?(?:自动|将|未|订单|[关取失过释结到])|\/\s?\d|(?:left|remaining)\b)/i
const RUNS_OUT =
  /(?:[剩余]|还有|倒计时|距[^\s\d]{0,8}|限时|有效期?|left|remaining|within|(?:expires?|ends?|closes?) in|预计|更新于?|\d\s?\/)(?:支付|付款)?(?:时间|时长|时限)?[\s:：(（]*$/i
const PAYS =
  /(?:支付|付款|[付缴]费?|下单|(?:提交|确认)订单|结算|购买|抢购|充值|续费|开通|捐[款赠]|\bbuy(?:\snow)?|\bplace (?:your )?order|\bpay(?:\snow)?|check\s?out)(?:[\s¥￥$€£]*\d[\d,.]*\s?元?)?[\s:：(（]*$/i
