/*
 * Checks which amounts in a text count as prices and which as totals to pay, and that neither
 * search slows down badly on long repetitive input.
 */
import { expect, test } from 'vitest'
import { pricesIn, totalsIn } from './prices.ts'

// Tallies are blanked before the search, so "已筹 ¥12,345 捐 ¥50" leaves just "¥50".
test.each([
  ['转账 1.2万元', ['1.2万元']],
  ['¥1.2 万', ['¥1.2 万']],
  ['¥99 1.2万人付款', ['¥99']],
  ['人民币 300，88港币', ['人民币 300', '88港币']],
  ['12块5 5 块钱 9块9包邮', ['12块5', '5 块', '9块9']],
  ['¥ 328 .50 券后,99元', ['¥ 328 .50', '99元']],
  ['USD 12.00 12 eur', ['USD 12.00', '12 eur']],
  ['3块牛排 5 europe 评分 4.85', []],
  ['129,99 € 3 Stück, 300 ¥', ['129,99 €', '300 ¥']],
  ['评分 4.8 ¥328', ['¥328']],
  ['已筹 ¥12,345 捐 ¥50', ['¥50']],
  ['Goal: $50,000 Raised: $12,345 US$12,345 raised', ['$50,000']],
  ['可用余额：¥1,000.00 成交额 ¥1.2万 成交价 ¥328 余额支付 ¥50', ['¥328', '¥50']],
])('%s: %j', (text, prices) => {
  expect(pricesIn(text)).toEqual(prices)
})

// The "2" of "（2 件）" is skipped as a count of items, so the sum after it is found.
test.each([
  ['合计（2 件）：¥328.00 运费 ¥10', ['328.00']],
  ['应付 300，实付款 288 元', ['300', '288']],
  ['Order total (2 items) $1,030.00', ['1,030.00']],
  ['总计 1,234 条评价 共计 3 晚 可用金额 99 Total raised $9', []],
])('%s is to be paid: %j', (text, totals) => {
  expect(totalsIn(text)).toEqual(totals)
})

// A million characters of near-matches expose runaway backtracking. `cpuUsage` gives microseconds,
// so the limit is five seconds of CPU time.
test.each(['1', '1,', '1 ', '1万 ', '¥1 ', '1块', '合计1'])('takes no longer than the text is long: %s…', (piece) => {
  const start = process.cpuUsage()
  const text = piece.repeat(1e6 / piece.length)
  pricesIn(text)
  totalsIn(text)
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000)
})
