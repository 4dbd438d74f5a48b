/*
 * Checks the desktop texts that are put together from parts: what changed on a page since
 * approval, the note after reading a website, and the blank that opens the instructions.
 */
import { expect, test } from 'vitest'
import { desktop } from './desktop.ts'

// The first row has no old URL, so no move is told although the new one is /b.
test.each([
  [undefined, '', '/b', '，清单里没有这一条'],
  ['取消', '/a', '/a', '，现在是「取消」'],
  ['取消', '/a', '/b', '，现在是「取消」；网址从 /a 变成了 /b'],
])('a changed page tells what differs: element %j, URL %j to %j', (current, fromUrl, toUrl, difference) => {
  expect(desktop.pageChanged(3, '支付', current, fromUrl, toUrl)).toBe(
    `批准后重读了一次网页，元素 [3] 已经不是「支付」${difference}。没有点它。页面现在是：`,
  )
})

test.each([
  ['post', '帖子卡片'],
  ['video', '视频卡片'],
  [undefined, '不会自动显示卡片'],
] as const)('the note after reading a website of kind %s tells which card the user sees', (kind, card) => {
  expect(desktop.websiteRead(kind)).toContain(card)
  expect(desktop.websiteRead(kind)).toMatch(/。无需调用 present_file 发送相同网页的截图。$/)
})

test('the instructions bring their own separator from the text before them', () => {
  expect(desktop.instructions).toMatch(/^ \S/)
})
