/*
 * Checks which lines of a page count as an order's details, and when two readings of the page mean
 * two different orders. `page` builds a reading, `detailsOnPage` picks its lines, and
 * `replacedLine` compares them, naming the line that is gone and the one that has come, or giving
 * `undefined` when the order is the same.
 */
import { replacedLine } from '@assistant/domain/booked'
import { expect, test } from 'vitest'
import { detailsOnPage } from './details.ts'

const BUTTON = 'button "提交订单"'
/**
 * Clickable on every page built here, whether or not its text has them. The second is a banner
 * whose date would otherwise pass for a detail.
 */
const CLICKABLE = ['首页', '元旦 1月1日 开抢', '雨伞', '台灯', '收藏', '提交订单', '确定', '微辣', '特辣']
/**
 * Month 11 is December, so the page is read on 29 December at 12:31 local time. A line with 12:29
 * is two minutes old and dropped as a clock's, while 18:30 stays.
 */
const page = (...lines: string[]) => ({
  text: JSON.stringify({ url: 'u', snapshotId: 's', elements: [], body: lines.join('\n') }),
  elements: new Map(CLICKABLE.map((name, at) => [`${at}`, `link "${name}"`])),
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

test('an order’s details are the text around the button, without what can be clicked', () => {
  expect(detailsOnPage(page(...ORDER), BUTTON)).toEqual(ORDER.slice(1, 6))
  // The second line consists of button names only, so it is taken for the button's place. The
  // third merely contains the name, and lies below a price that has already been found.
  expect(detailsOnPage(page('¥45', '收藏 提交订单', '提交订单须知'), BUTTON)).not.toContain('提交订单须知')
  // In a column behind the form.
  const aside = ['12月30日 周三 18:30', '合计 ¥45']
  // No price stands above the button, so the lines below it count too, up to the last price. The
  // footer comes after that and is left out.
  expect(detailsOnPage(page('确认信息', '提交订单', ...aside, '页脚'), BUTTON)).toEqual(['确认信息', ...aside])
  // A question is about what lies behind it. In a list, the row says all.
  expect(detailsOnPage(page('12月30日', '支付 ¥45？', '确定'), 'button "确定〔支付 ¥45？〕"')).toEqual([
    '12月30日',
    '支付 ¥45？',
  ])
  expect(detailsOnPage(page('12月30日', '预订'), 'button "预订〔G7311 ¥553〕"')).toEqual([])
  expect(detailsOnPage(page('收款账号 6222 0202 0011 2233', '¥50'), BUTTON)).toEqual(['收款账号 **2233', '¥50'])
})

const changeIn = (then: string[], now: string[]) =>
  replacedLine(detailsOnPage(page(...then), BUTTON), detailsOnPage(page(...now), BUTTON))

// Each row has an order's lines, a text in them and what takes its place. In the row with 微辣, that
// name is on the page twice but clickable once, so it counts as chosen and stays a detail.
test.each([
  [ORDER, '12月30日 周三', '12月31日 周四'],
  [ORDER, '18:30', '18:00'],
  [ORDER, '7排8座', '1排1座'],
  [ORDER, '流浪地球3', '哪吒'],
  [ORDER, '¥45', '¥55'],
  [['7排8座 1排1座', '已选 7排8座 剩余 14:59'], '已选 7排8座', '已选 1排1座'],
  [['收款人 张三', '¥50'], '张三', '李四'],
  [['Recipient:', '张三', '$50'], '张三', '李四'],
  [['转账给', '张三', '¥50'], '张三', '李四'],
  // The chosen of several buttons.
  [['口味', '微辣', '微辣 特辣', '¥18'], '微辣', '特辣'],
  [['12月30日 - 12月31日', '大床房', '9 人正在预订'], '大床房', '双床房'],
  [['G7311 次', '二等座 05车 08F号'], 'G7311', 'G7313'],
  [['充值号码 13800138000', '¥50'], '13800138000', '13911223344'],
  [['Account 4410 2231', '$50'], '4410 2231', '4410 7755'],
])('of %j, an order with %s isn’t one with %s', (lines, from, to) => {
  const now = lines.map((line) => line.replace(from, to))
  expect(changeIn(lines, now)).toMatchObject({ come: expect.stringContaining(to) })
  // A new line on top moves all the others down, and the lost line must still be found.
  expect(changeIn(lines, ['元旦促销', ...now])).toMatchObject({ gone: expect.stringContaining(from) })
})

// Some of these lines never become details: a clickable name, a time within three minutes of the
// page's, a delivery, or what someone has just done. The others, such as the countdown, are left
// to the comparison.
test.each([
  ['a countdown', ORDER, ['14:59', '13:59']],
  ['a count', ['余票 12 张', ...ORDER], ['12 张', '9 张']],
  ['what has been sold', ['已售 41 座', ...ORDER], ['41', '45']],
  ['a quote', ['现价 1652.30 +0.42%', ...ORDER], ['1652.30 +0.42', '1649.88 -0.05']],
  ['others who buy', ['1234 人想看', ...ORDER], ['1234', '1240']],
  ['what others have given', ['已筹 ¥12,345.00', ...ORDER], ['12,345', '12,395']],
  ['how a sum is written', ORDER, ['¥45', '¥45.00']],
  ['who has given last', ['张先生 20 元 刚刚', ...ORDER], ['张先生', '李女士']],
  ['a recommendation', ['雨伞', ...ORDER], ['雨伞', '台灯']],
  ['a page’s own clock', ['更新时间 2030-12-29 12:29', ...ORDER], ['12:29', '12:31']],
  ['a chat', ['客服小美 12:29', ...ORDER], ['12:29', '12:31']],
  ['a courier', ['12月30日 18:30 前送达', ...ORDER], ['18:30 前', '18:35 前']],
])('%s changes no order', (_, lines, [from = '', to = '']) => {
  expect(
    changeIn(
      lines,
      lines.map((line) => line.replace(from, to)),
    ),
  ).toBeUndefined()
})

test('lines may come and go', () => {
  const banner = '系统将于今晚 23:30 维护'
  expect(changeIn([banner, ...ORDER], ORDER)).toBeUndefined()
  expect(changeIn(ORDER, [banner, ...ORDER])).toBeUndefined()
  // The first banner is clickable and thus no detail, so the second one only comes, and replaces
  // nothing.
  expect(changeIn(['元旦 1月1日 开抢', ...ORDER], ['年货节 1月5日', ...ORDER])).toBeUndefined()
})

// After a swap both names are still on the page, so only their order tells the way back. A first
// line that moves behind two others counts as scrolling.
test('the way back is another order, but no list that scrolls on', () => {
  const [here, there, price] = ['人民广场', '虹桥火车站', '¥58']
  expect(changeIn([here, there, price], [there, here, price])).toEqual({ gone: here, come: there })
  expect(changeIn([here, there, '外滩', price], [there, '外滩', here, price])).toBeUndefined()
})
