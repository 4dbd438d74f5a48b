/*
 * Checks how a page is cut into lines, which differences between two pages count as changes, and
 * how these are told. One table lists pairs with the exact diff expected, the other pairs that
 * resemble passing time or reader counts but must still count as changed.
 */
import { expect, test } from 'vitest'
import { countPageDiff, describePageDiff, diffPage, pageLines } from './page-diff.ts'

test('a page has each line once, and only so many', () => {
  // Only \n ends a line: a lone \r becomes a space, so "c\rd" is one line.
  expect(pageLines(' a  b\r\n\na\tb\nc\rd\na b')).toEqual(['a b', 'c d'])
  expect(pageLines(Array.from({ length: 3000 }, (_, line) => `${line} ${'x'.repeat(400)}`).join('\n'))).toSatisfy(
    (lines: string[]) => lines.length === 2000 && lines.every(({ length }) => length === 300),
  )
})

// An empty object expects no change. Exact matches pair off first, so "room 1" is removed when
// "room 2" stays, not updated to it. Each old line serves once: "room 2" takes "room 1", which
// leaves "room 3" as added.
test.each([
  [['posted 3 minutes ago', 'vor 2 Stunden'], ['vor einer Stunde', 'posted an hour ago'], {}],
  [['张三 3分钟前', '刚刚', '两个小时前 发布', '3 個月前'], ['张三 12分钟前', '1小时前', '三天之前 发布', '剛剛'], {}],
  [
    ['张三 3小时前·阅读 1,234 评论 5', '（2天前）', '今天 14:30', '播放量：3.5万', '浏览次数：98次'],
    ['张三 5小时前·阅读 1,301 评论 5', '（3天前）', '昨天 14:30', '播放量：10万+', '浏览次数：101次'],
    {},
  ],
  [
    ['已有 1,284 人浏览', '3 分钟前有人下单', '1.2万次播放'],
    ['已有 1,302 人浏览', '12 分钟前有人下单', '1.3万次播放'],
    {},
  ],
  [
    ['今天是2026年12月28日 星期一', '现在是：2026-12-28 09:30:05', '当前时间：星期一 9时30分'],
    ['今天是2026年12月29日 星期二', '现在是：2026-12-29 10:00:41', '当前时间：星期二 10时00分'],
    {},
  ],
  [['Price $1,200.50', '2 tables'], ['Price $999', '1 Table'], { updated: ['Price $999', '1 Table'] }],
  [['room 1', 'gone'], ['room 2', 'room 3'], { updated: ['room 2'], added: ['room 3'], removed: ['gone'] }],
  [['room 1', 'room 2'], ['room 2'], { removed: ['room 1'] }],
])('from %j to %j', (before, after, diff) => {
  expect(diffPage(before, after)).toEqual({ added: [], updated: [], removed: [], ...diff })
})

// In "今天 14:30 截止" only the day word is masked, so the clock time still differs.
test.each([
  ['请于12月10日前提交', '请于12月15日前提交'],
  ['5月前', '3月前'],
  ['2028年前建成', '2031年前建成'],
  ['一九九八年前', '一九九九年前'],
  ['请提前30分钟前来取号', '请提前60分钟前来取号'],
  ['考试7天前打印准考证', '考试5天前打印准考证'],
  ['今天 14:30 截止', '今天 15:30 截止'],
  ['播放 24集', '播放 25集'],
  ['阅读 12 期课程', '阅读 13 期课程'],
  ['点击率 3%', '点击率 5%'],
  ['限 30 人报名', '限 50 人报名'],
  ['今天是12月28日，12月30日截止', '今天是12月28日，12月31日截止'],
  ['报名截止 2026年12月28日', '报名截止 2026年12月30日'],
])('%s is not the same as %s', (before, after) => {
  expect(countPageDiff(diffPage([before], [after]))).not.toBe('')
})

test('a diff is told briefly, and an empty one not at all', () => {
  // Ten additions exceed the eight shown, which leaves "2 more"; the count below still takes in
  // all ten.
  const diff = { added: [...'abcdefghij'], updated: [], removed: ['x'.repeat(200)] }
  expect(describePageDiff(diff)).toBe(
    `新增：\n${[...'abcdefgh'].map((line) => `• ${line}\n`).join('')}还有 2 行\n删除：\n• ${'x'.repeat(160)}`,
  )
  expect(countPageDiff(diff)).toBe('11 行有变化（新增 10，删除 1）')
  const none = diffPage(['a'], ['a'])
  expect([describePageDiff(none), countPageDiff(none)]).toEqual(['', ''])
})
