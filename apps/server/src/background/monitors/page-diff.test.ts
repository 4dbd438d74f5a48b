import { expect, test } from 'vitest'
import { countPageDiff, describePageDiff, diffPage, pageLines } from './page-diff.ts'

test('a page has each line once, and only so many', () => {
  expect(pageLines(' a  b\r\n\na\tb\nc\rd\na b')).toEqual(['a b', 'c d'])
  expect(pageLines(Array.from({ length: 3000 }, (_, line) => `${line} ${'x'.repeat(400)}`).join('\n'))).toSatisfy(
    (lines: string[]) => lines.length === 2000 && lines.every(({ length }) => length === 300),
  )
})

test.each([
  [['posted 3 minutes ago', 'vor 2 Stunden'], ['vor einer Stunde', 'posted an hour ago'], {}],
  [['张三 3分钟前', '刚刚', '两个小时前 发布', '3 個月前'], ['张三 12分钟前', '1小时前', '三天之前 发布', '剛剛'], {}],
  [['Price $1,200.50', '2 tables'], ['Price $999', '1 Table'], { updated: ['Price $999', '1 Table'] }],
  [['room 1', 'gone'], ['room 2', 'room 3'], { updated: ['room 2'], added: ['room 3'], removed: ['gone'] }],
  [['room 1', 'room 2'], ['room 2'], { removed: ['room 1'] }],
])('from %j to %j', (before, after, diff) => {
  expect(diffPage(before, after)).toEqual({ added: [], updated: [], removed: [], ...diff })
})

test('a diff is told briefly, and an empty one not at all', () => {
  const diff = { added: [...'abcdefghij'], updated: [], removed: ['x'.repeat(200)] }
  expect(describePageDiff(diff)).toBe(
    `新增：\n${[...'abcdefgh'].map((line) => `• ${line}\n`).join('')}还有 2 行\n删除：\n• ${'x'.repeat(160)}`,
  )
  expect(countPageDiff(diff)).toBe('11 行有变化（新增 10，删除 1）')
  const none = diffPage(['a'], ['a'])
  expect([describePageDiff(none), countPageDiff(none)]).toEqual(['', ''])
})
