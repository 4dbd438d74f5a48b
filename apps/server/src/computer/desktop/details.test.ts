import { expect, test } from 'vitest'
import { changedDetail, detailsOnPage, steadyDetails } from './details.ts'

const BUTTON = 'button "提交订单"'
const page = (...lines: string[]) => ({
  text: JSON.stringify({ url: 'u', snapshotId: 's', elements: [], body: lines.join('\n') }),
  at: new Date(2030, 11, 29, 12, 31).getTime(),
})
const ORDER = [
  '首页',
  '流浪地球3',
  '12月30日 周三 18:30',
  '7排8座',
  '请在 14:59 内支付',
  '在线付 ¥45',
  '提交订单',
  '猜你喜欢 ¥9',
]

test('an order’s details stand above the button, each below its name', () => {
  const details = ['流浪地球3', '12月30日 周三 18:30', '7排8座', '在线付 ¥45']
  expect(detailsOnPage(page(...ORDER), BUTTON)).toEqual(details)
  // A question is about what lies behind it. In a list, the row says all.
  expect(detailsOnPage(page('12月30日', '支付 ¥45？', '确定'), 'button "确定〔支付 ¥45？〕"')).toEqual([
    '12月30日',
    '支付 ¥45？',
  ])
  expect(detailsOnPage(page('12月30日', '预订'), 'button "预订〔G7311 ¥553〕"')).toEqual([])
  expect(detailsOnPage(page('收款账号 6222 0202 0011 2233', '¥50'), BUTTON)).toEqual(['收款账号 **2233', '¥50'])
})

const replaced = (from: string, to: string) => page(...ORDER.map((line) => line.replace(from, to)))

test.each([
  ['12月30日 周三', '12月31日 周四'],
  ['18:30', '18:00'],
  ['7排8座', '1排1座'],
  ['流浪地球3', '哪吒'],
])('an order with %s isn’t one with %s', (from, to) => {
  const approved = detailsOnPage(page(...ORDER), BUTTON)
  const now = replaced(from, to)
  expect(changedDetail(approved, now, BUTTON)).toBeDefined()
  expect(steadyDetails(detailsOnPage(now, BUTTON))).not.toEqual(steadyDetails(approved))
})

test.each([
  ['a countdown', ORDER, ['14:59', '13:59']],
  ['one that stands alone', ['支付剩余时间', '14:59', ...ORDER], ['14:59', '13:59']],
  ['a count', ['余票 12 张', ...ORDER], ['12 张', '9 张']],
  ['others who buy', ['1234 人想看', ...ORDER], ['1234', '1240']],
  ['who has given last', ['张先生', '20 元', ...ORDER], ['张先生', '李女士']],
  ['a recommendation', ['雨伞', '¥39', ...ORDER], ['雨伞', '台灯']],
  ['a page’s own clock', ['更新时间 2030-12-29 12:29', ...ORDER], ['12:29', '12:31']],
  ['a chat', ['客服小美 12:29', ...ORDER], ['12:29', '12:31']],
  ['a courier', ['12月30日 18:30 前送达', ...ORDER], ['18:30 前', '18:35 前']],
])('%s changes no order', (_, lines, [from = '', to = '']) => {
  const approved = detailsOnPage(page(...lines), BUTTON)
  const now = page(...lines.map((line) => line.replace(from, to)))
  expect(changedDetail(approved, now, BUTTON)).toBeUndefined()
  expect(steadyDetails(detailsOnPage(now, BUTTON))).toEqual(steadyDetails(approved))
})

test.each([
  ['收款人 张三', '¥50'],
  ['Recipient:', '张三', '$50'],
  ['送给 张三', '¥99'],
  ['乘客', '张三', '¥553'],
])('an order that says %j is for nobody else', (...lines) => {
  const now = page(...lines.map((line) => line.replace('张三', '李四')))
  expect(changedDetail(detailsOnPage(page(...lines), BUTTON), now, BUTTON)).toMatchObject({
    come: expect.stringContaining('李四'),
  })
})

test.each([
  ['大床房', '双床房'],
  ['¥428', '¥528'],
])('a room with %s isn’t one with %s for the same night', (from, to) => {
  const lines = ['12月30日 - 12月31日', '大床房', '9 人正在预订', '在线付 ¥428']
  const [one, other] = [lines, lines.map((line) => line.replace(from, to))].map((it) =>
    steadyDetails(detailsOnPage(page(...it), BUTTON)),
  )
  expect(one).not.toEqual(other)
})

test('a banner may come and go', () => {
  const approved = detailsOnPage(page('跨年特惠 12月31日 ¥9', ...ORDER), BUTTON)
  expect(changedDetail(approved, page(...ORDER), BUTTON)).toBeUndefined()
  expect(changedDetail(approved, page('元旦开抢 1月1日 ¥8', ...ORDER), BUTTON)).toBeUndefined()
})
