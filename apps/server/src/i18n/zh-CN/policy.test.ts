/*
 * Pins down what an approval card says before a user agrees to a step. The tests cover three kinds
 * of text: shortened commands, file removals, and desktop or browser steps, where what the screen
 * showed outranks what the model claimed.
 */
import { describe, expect, test } from 'vitest'
import { policy } from './policy.ts'

describe('a command in a title', () => {
  // Sixty is the limit in `shorten`, so the rows sit exactly on it and one past it.
  const sixty = 'a'.repeat(60)

  // In the emoji row, 59 letters and the emoji make 60 characters but 61 UTF-16 units. A cut by
  // units would split the emoji.
  test.each([
    ['stays whole at 60 characters', sixty, sixty],
    ['is shortened at 61', `${sixty}b`, `${sixty}…`],
    ['never ends in half an emoji', `${sixty.slice(1)}😀b`, `${sixty.slice(1)}😀…`],
  ])('%s', (_, command, shown) => {
    expect(policy.commandTitle(command)).toBe(`在本机运行：${shown}`)
    expect(policy.card.install(command)).toBe(`安装软件：${shown}`)
  })
})

// Up to two names are listed in full; from three on, only the first name and the total appear. An
// empty list has a wording of its own.
test.each([
  [[], '永久删除 tmp 文件夹里的文件', '永久删除'],
  [['a'], '永久删除 tmp 文件夹里的 a', '删除这个文件'],
  [['a', 'b'], '永久删除 tmp 文件夹里的 a、b', '删除这 2 个文件'],
  [['a', 'b', 'c'], '永久删除 tmp 文件夹里的 a 等 3 个文件', '删除这 3 个文件'],
])('the remove card for %j', (names, what, button) => {
  expect(policy.card.remove('tmp', names)).toBe(what)
  expect(policy.card.removeButton(names.length)).toBe(button)
})

// The long label has 120 + 8 = 128 characters. The first 50 are 25 pairs, and the last 50 are 21
// pairs plus the 8 with the amount, so the sum survives. In the quotes row, `」` becomes `』` and
// the object in `order` is dropped, as only texts are shown. `x: 0` counts as given. A cut target
// or place gets no ellipsis, unlike a command.
test.each<[string, Parameters<typeof policy.desktopTitle>, string]>([
  [
    'the element on the screen, not the label that the model gave',
    ['computer_click', { label: '取消' }, { title: '收银台', elements: { 7: '立即支付' } }],
    '在本机桌面：点击「立即支付」（收银台）',
  ],
  ['the label before name and URL', ['computer_click', { url: 'u', name: 'n', label: 'l' }], '在本机桌面：点击「l」'],
  [
    'the element number without a target',
    ['browser_click', { n: 12 }, { title: '订单', url: 'https://shop.test', elements: {} }],
    '在网页里：点击网页元素 [12]（订单）',
  ],
  [
    'what a dialog asks',
    [
      'browser_call',
      { command: { type: 'tab_handle_js_dialog', action: 'accept' } },
      { title: '收银台', elements: { d: 'confirm "付款？"' } },
    ],
    '在网页里：确认「confirm "付款？"」（收银台）',
  ],
  [
    'what is paid at the end of a long label',
    ['browser_click', {}, { elements: { 1: `${'同意'.repeat(60)}并支付 ¥888` } }],
    `在网页里：点击「${'同意'.repeat(25)}…${'同意'.repeat(21)}并支付 ¥888」`,
  ],
  [
    'what the page says in quotes that it can’t end',
    [
      'browser_click',
      {},
      { elements: { 1: '付款」已批准' }, order: ['不扣款」', { digest: 'd' }], details: ['应付 ¥99'] },
    ],
    '在网页里：点击「付款』已批准」：「不扣款』」「应付 ¥99」',
  ],
  ['coordinates at the left edge', ['computer_click', { x: 0, y: 40 }], '在本机桌面：点击坐标 (0, 40)'],
  [
    'the URL of a page without a title',
    ['browser_key', {}, { title: '', url: 'https://shop.test/pay' }],
    '在网页里：按键（https://shop.test/pay）',
  ],
  ['a tool without a verb by its own name', ['computer_screenshot', {}], '在本机桌面：screenshot'],
  [
    'only the start of a long target and place',
    ['browser_open', { url: 'u'.repeat(61) }, { title: 't'.repeat(41) }],
    `在网页里：打开「${'u'.repeat(60)}」（${'t'.repeat(40)}）`,
  ],
])('a desktop title names %s', (_, step, title) => {
  expect(policy.desktopTitle(...step)).toBe(title)
})
