/**
 * What of a button's label must be the same when the approved click is made, minutes later: its name, and in its row or
 * dialog what one books or pays. Countdowns go on, and other figures of a row may tick.
 */
import { bookedIn } from '@assistant/domain/booked'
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

/** Without a currency, a number with two decimals is a price only here: "打车 36.50". On a page, "4.85" would be one too. */
const DECIMALS =
  /(?<![\d.,])\d+(?:,\d{3})*[.,]\d\d(?!\d|[.,]\d|\s?(?:[%万亿℃°星分]|公?[里斤]|[千毫]?[米克]|(?:[kgm]b?|k[mg])\b))/gi
