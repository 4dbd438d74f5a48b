/*
 * Tests which changes of a shown time count as mere passing of time. A pair may differ if putting
 * the earlier times back into the later text restores the earlier text exactly.
 */
import { expect, test } from 'vitest'
import { withEarlierTimes } from './countdown.ts'

// Ten seconds allow 14:59 to fall to 14:49. Minutes round up to one whole step, so 15 may become
// 14 but not 13. A player gets triple speed, 30 seconds: 00:32 fits, 01:12 doesn't.
test.each([
  ['支付 14:59', '支付 14:49', true],
  ['支付 14:59', '支付 14:48', false],
  ['支付 14:59', '支付 15:00', false],
  ['剩 1 小时 0 分 5 秒', '剩 59 分 55 秒', true],
  ['1 : 00 : 05', '59 : 55', true],
  ['同意 (5s)', '同意 (0s)', true],
  ['剩 15 分钟', '剩 14 分钟', true],
  ['剩 15 分钟', '剩 13 分钟', false],
  ['立即支付 剩余14分', '立即支付 剩余13分', true],
  ['立即支付 剩余14分', '立即支付 剩余12分', false],
  ['还剩23小时59分', '还剩23小时58分', true],
  ['剩余时间：2 小时', '剩余时间：1 小时', true],
  ['租用 3小时', '租用 2小时', false],
  ['得 5分', '得 4分', false],
  ['甲 59 秒前', '甲 1 分钟前', true],
  ['现在 14:59:59', '现在 15:00:09', true],
  ['00:12 / 18:22', '00:32 / 18:22', true],
  ['00:12\n/\n18:22', '01:12\n/\n18:22', false],
  ['出发 09:30 到达 10:15', '出发 09:30 到达 10:10', true],
  ['耳机 99 元', '耳机 98 元', false],
  ['4.5 秒', '4.4 秒', false],
])('may "%s" be "%s" 10 s later? %s', (then, now, may) => {
  expect(withEarlierTimes(now, then, 10_000) === then).toBe(may)
})

// The 5000 lines hold just 60 different ages.
test('a page with thousands of comments is compared in time', () => {
  const ages = Array.from({ length: 5000 }, (_, n) => `${n % 60} 分钟前`).join('\n')
  const start = process.cpuUsage()
  expect(withEarlierTimes(ages, ages, 0)).toBe(ages)
  // CPU time comes in microseconds, so the limit is five seconds of it.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(5000)
})
