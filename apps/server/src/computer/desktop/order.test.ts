/*
 * Pins down which parts of a page or window make up the order that a person approves, and when a
 * later order counts as changed. The helpers build bare elements and wrap them as the JSON text
 * that orderOnPage parses, so no browser is needed. The parts it returns are what changeOf later
 * compares, one after another and in their order.
 */
import { expect, test } from 'vitest'
import { changeOf, orderInWindow, orderOnPage } from './order.ts'

const field = (name: string, value: string, more = {}) => ({ role: 'textbox', name, type: 'text', value, ...more })
const box = (name: string, checked: boolean, more = {}) => ({ role: 'checkbox', name, checked, ...more })
const page = (elements: object[], body = '') => ({
  text: JSON.stringify({ page: { url: 'u', snapshotId: 's', elements, body } }),
})

test('an order is what was filled in and ticked, and the sums', () => {
  const elements = [
    field('收款人', '张三'),
    field('备注', ''),
    field('金额', '1,050.00'),
    { role: 'combobox', name: '付款账户（余额 9,120.50）', value: '尾号 0412' },
    box('发短信通知', true),
    box('加急', false),
    { role: 'button', name: '确认转账' },
  ]
  const body = '手续费 0.00 元\n应付总额：¥ 1,050.00\n可用余额 9,120.50'
  // The form comes before the sums, hence 1050 twice: once from the field, once from 应付总额. The
  // empty note, the unticked box, the button and the balance add nothing.
  expect(orderOnPage(page(elements, body))).toEqual(['张三', '1050', '尾号0412', '发短信通知', '1050'])
  // Among other orders, a button is known by its row.
  expect(orderOnPage(page([], body), 'button "付款〔耳机 ¥99〕"')).toEqual([])
})

test.each([
  ['应付金额\n请在 14:59 内支付\n¥328.00', ['328']],
  ['合计（共 2 件） （已划掉：¥399.00） ¥328.00', ['328']],
  ['Order total (2 items): $9.99', ['9.99']],
  ['捐款金额\n张先生 20 元', []],
  ['成交总额 ¥99,123 资产总额 ¥12,345.67 共计 3,456 条评价 Total views 12,345', []],
])('the sums in %j', (body, sums) => expect(orderOnPage(page([], body))).toEqual(sums))

// A clock whose seconds aren't 00 is taken as running, so 09:30:12 is dropped here, while 18:30:00
// stays in the next table. The serial number and the balance are dropped only because their fields
// are locked.
test.each([
  [{ role: 'textbox', name: '搜商品', type: 'search', value: '耳机' }],
  [field('搜索', '耳机')],
  [{ role: 'slider', name: '拖动滑块', value: '40' }],
  [box('记住我', true, { disabled: true })],
  [{ role: 'tab', name: '1 of 5', checked: true }],
  [field('当前时间', '2030-01-01 09:30:12')],
  [field('短信验证码', '123456')],
  [field('交易流水号', 'SN20300101093012', { readonly: true })],
  [field('账户余额', '9,120.50', { readonly: true })],
  [field('支付密码', '123456')],
  [field('口令卡', '••••••')],
])('%j belongs to no order', (element) => expect(orderOnPage(page([element]))).toEqual([]))

// 搜索收款人 stays because SEARCH exempts searches for people. In the last row the count 12 goes, and
// the terms ¥50, 7排 and 8座 move behind the words that are left.
test.each([
  [field('搜索收款人', '李四'), '李四'],
  [{ role: 'combobox', name: '收款人', type: 'search', value: '李四' }, '李四'],
  [{ role: 'combobox', name: '付款账户', value: '尾号 0412 余额 9,120.50' }, '尾号0412'],
  [{ role: 'tab', name: '周三 12月30日', checked: true }, '周三12月30日'],
  [field('出发时间', '2030-01-01 18:30:00'), '2030-01-0118:30:00'],
  [field('缴费流水号', '2030010109'), '2030010109'],
  [field('收款人', 'John  Smith', { readonly: true }), 'John Smith'],
  [box('18:30 场', true), '18:30场'],
  [box('余额支付（可用 ¥1,234.56）', true), '余额支付（）'],
  [box('满 100 减 5 仅剩 02:13:45', true), '满100减5仅剩'],
  [box('二等座 ¥553 余 23 张', true), '二等座¥553余张'],
  [box('10GB 流量包 ¥20', true), '10GB流量包¥20'],
  [box('选择〔7排8座 ¥50 还剩 12 张〕', true), '选择〔还剩张，¥50，7排，8座〕'],
])('%j does', (element, part) => expect(orderOnPage(page([element]))).toEqual([part]))

test('cards’ numbers and codes are told apart, but neither kept nor shown', () => {
  // Nothing in the label 收款账号 marks it as secret. Its 16 digits alone make partOf hash it.
  const orderOf = (number: string, code: string) =>
    orderOnPage(page([field('Card number', number), field('CVV', code), field('收款账号', number)]))
  const order = orderOf('4111 1111 1111 1111', '123')
  expect(JSON.stringify(order)).not.toMatch(/4111 ?1111|"123"/)
  // Blanks between digits are dropped before hashing, and the key stays the same within one
  // process, so both spellings give one digest.
  expect(orderOf('4111111111111111', '123')).toEqual(order)
  for (const other of [orderOf('4111111111111112', '123'), orderOf('4111111111111111', '124')]) {
    expect(changeOf(order, other)).toBeDefined()
  }
})

// Each part is searched for behind the one before it. In the last row 张三 is found at 1, so 50 is
// looked for from 2 on and counts as gone, though nothing new has come.
test.each([
  ['a banner with a box, and a bank that was looked up', ['订阅', '张三', '招商银行', '50'], undefined],
  ['another receiver', ['李四', '50'], { gone: '张三', come: ['李四'] }],
  ['another sum', ['张三', '500'], { gone: '50', come: ['500'] }],
  ['the other way round', ['50', '张三'], { gone: '50', come: [] }],
])('since 50 to 张三 was approved, there came %s', (_, now, change) => {
  expect(changeOf(['张三', '50'], now)).toEqual(change)
})

test('a page with thousands of fields still has an order that can be stored', () => {
  // Each value is longer than 100 characters and is kept as a digest, so both the size and the
  // number of parts are bounded.
  const fields = Array.from({ length: 3000 }, (_, at) => field('备注', `${at}${'长'.repeat(600)}`))
  expect(orderOnPage(page(fields)).length).toBe(1000)
})

test('in a window, text fields and ticked boxes tell two steps apart', () => {
  const labels = [
    'AXWindow "转账"',
    'AXTextField "收款人" = "张三"',
    'AXTextField = "50.00"',
    'AXCheckBox "加急" = "1"',
    'AXCheckBox "通知" = "0"',
    'AXStaticText "09:30" = "09:30"',
    'AXButton "确认转账"',
  ]
  const elements = new Map(labels.map((label, at) => [`${at}`, label]))
  // Only labels that WINDOW_CONTROL matches count, which leaves out the title, the static text and
  // the button. A field without a name still gives its value.
  expect(orderInWindow({ elements })).toEqual(['张三', '50', '加急'])
})
