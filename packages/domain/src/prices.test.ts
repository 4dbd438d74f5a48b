import { expect, test } from 'vitest'
import { pricesIn } from './prices.ts'

test.each([
  ['转账 1.2万元', ['1.2万元']],
  ['¥1.2 万', ['¥1.2 万']],
  ['¥99 1.2万人付款', ['¥99']],
  ['人民币 300，88港币', ['人民币 300', '88港币']],
  ['12块5 5 块钱 9块9包邮', ['12块5', '5 块', '9块9']],
  ['¥ 328 .50 券后,99元', ['¥ 328 .50', '99元']],
  ['USD 12.00 12 eur', ['USD 12.00', '12 eur']],
  ['3块牛排 5 europe 评分 4.85', []],
])('%s: %j', (text, prices) => {
  expect(pricesIn(text)).toEqual(prices)
})

test.each(['1', '1,', '1 ', '1万 ', '¥1 ', '1块'])('takes no longer than the text is long: %s…', (piece) => {
  const start = process.cpuUsage()
  pricesIn(piece.repeat(1e6 / piece.length))
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000)
})
