/*
 * Checks, by tables of labels, addresses and calls, when a step needs the user's approval. Rows
 * with nothing but words go to `decideBrowserAction`. The others go to `decideDesktopAction`,
 * where the tool's name chooses between the rules for pages and those for the screen, and the
 * `Sight` supplies what was visible at that moment. `decision` turns a row's verdict into the
 * complete object to compare with. No test changes anything that another reads, so their order is
 * free.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { decideBrowserAction, decideDesktopAction, type Sight } from './steps.ts'

/**
 * Apart from 'allow', these are also keys of `zhCN.policy`, where `decision` looks up the reason.
 * A new verdict needs a text of the same name there.
 */
type Verdict = 'allow' | 'payment' | 'security'

/**
 * The reason is compared too: a step that is stopped as a payment fails a row that expects
 * 'security', though both ask for confirmation.
 */
const decision = (verdict: Verdict) =>
  verdict === 'allow' ? { decision: 'allow' } : { decision: 'confirm', reason: zhCN.policy[verdict] }

test.each<[Verdict, string[]]>([
  ['payment', ['订阅', 'create order', 'Place your  order', ' Check out ', 'Pay $5', 'unsubscribe', 'www.paypal.com']],
  [
    'payment',
    ['支 付', '立 即\u200b支 付', '立即購買', '結帳', '送出訂單', '訂閱', '續費', '轉帳', '转帐', '创建订单', '买单'],
  ],
  [
    'payment',
    ['为您推荐 立即买单', '确认还款', '同意並開通', 'Buy it now', 'Confirm order', 'Send $50', 'pay 12,00 €'],
  ],
  [
    'payment',
    [
      '同意《会员服务协议》和《自动续费协议》并立即支付',
      '待付款 去付款',
      '3 人拼单购买',
      '已选 2 件 立即购买',
      '立即支付 过期取消',
    ],
  ],
  [
    'payment',
    ['立即订购', '确认打赏', '立即訂購', 'Order now', 'Donate now', 'Confirm bid', 'https://paypal.me/somebody'],
  ],
  ['allow', ['耳机 ¥99 1.7万人付款', '200+ 人 购买', '待付款', '未支付', '付款成功', '您购买的商品已发货', '我購買過']],
  ['payment', ['https://a.cn/pay?x=1', 'https://a.cn/checkout', 'https://a.cn/gp/buy/1']],
  ['security', ['系统设置 > 防火墙', 'Privacy&Security', 'x-apple.systempreferences:com.apple.preference.security']],
  [
    'allow',
    [
      '订阅号',
      'list orders',
      'check out this',
      'Track your order now',
      'repay now',
      'a.cn/checkout/history',
      'a.cn/payroll',
    ],
  ],
  ['security', ['系統設定 > 防火牆', '隱私權與安全性']],
  ['allow', ['System Settings\nPrivacy', '訂閱號', '谁来为高价买单', '想买单词书', 'pay history', 'pay in 3 days']],
])('%s: %j', (verdict, texts) => {
  // The tool's name is ignored here, so 'any' will do. A soft expectation lets the loop go on, and
  // its message tells which text of the row failed.
  for (const text of texts) expect.soft(decideBrowserAction('any', text), text).toEqual(decision(verdict))
})

/** The one or the other, by what a button or a link is called. */
test.each([
  [
    'allow',
    '付款凭证 支付失败 下单时间 如何付款 怎样给手机充值 支付状态 退定金 领取20元券 查看¥99套餐 取消订单¥99 买入价 还款计划',
  ],
  [
    'payment',
    '确认办理 确认投保 确认定投 付尾款 付定金 发送红包 确认扣款 确认预订 立即开通 待支付¥88 ¥19.9发起拼单 付押金 我要买单 支付管理费¥120 缴费86.40元 买入100股 提前还款',
  ],
  [
    'allow',
    '支付宝登录 绑定支付宝 购买记录 查看付款明细 付款申请单.xlsx 支付方式 充值记录 购买须知 结算规则 支付设置 转账记录(3) 购买指南 转账限额 续费提醒 提交报销¥120 申请发票¥99 转账截图.png',
  ],
  [
    'payment',
    '支付宝付 支付宝付款 支付宝¥99 支付申请费 同意《会员服务协议》并立即支付 确认支付方式 提交付款申请单 付款 充值50元 授权支付宝扣款 开通支付宝免密 支付宝还款 支付宝98.00',
  ],
] as const)('%s: a click on any of %s', (verdict, names) => {
  // The names are parted at blanks, so a name that contains one can't stand in this table. It
  // would be tested as two.
  for (const name of names.split(' ')) {
    // The two tools take different paths, through `decideOnPage` and `decideOnScreen`, which must
    // agree on a plain button.
    for (const tool of ['browser_click', 'computer_click']) {
      // Mentions are cut out before either path looks at the label. "支付方式" shrinks to "方式" and is
      // allowed, but "确认支付方式" stays whole because of "确认", and pays. A price can decide as well:
      // "待支付" alone is only a status, yet "待支付¥88" passes as a priced name.
      expect.soft(decideDesktopAction(tool, {}, { aimed: [`button "${name}"`] }), name).toEqual(decision(verdict))
    }
  }
})

test.each([
  ['payment', 'https://kyfw.12306.cn/otn/payOrder/init'],
  ['payment', 'https://ebank.test/transfer?to=1'],
  ['payment', 'https://wx.tenpay.com/cgi-bin/x'],
  ['payment', 'https://github.com/settings/billing'],
  ['payment', 'https://shop.test/checkouts/cn/1'],
  ['allow', 'https://docs.stripe.com/payments'],
  ['allow', 'https://opendocs.alipay.com/payment/1'],
] as const)('%s: Enter on %s', (verdict, url) => {
  expect(decideDesktopAction('browser_key', { key: 'Enter' }, { window: { url } })).toEqual(decision(verdict))
})

test('a folder of a service may be called as a page on which one pays', () => {
  expect(decideBrowserAction('any', 'read file {"path":"/data/transfer/a.txt"}')).toEqual(decision('allow'))
})

// The same words weigh differently by role. A radio, a tab or a text box is dropped before the
// wording is looked at, a switch isn't. A link is dropped as a headline if it has more than nine
// words, no price and no committing word. Each Chinese character is a word, and so is the role
// itself: `link "央行发布移动支付新规"` has 11. "付款 剩余 23:59:59 后订单自动关闭" is longer still, but its countdown
// marks it as a button.
test.each([
  ['button', '免费试用 7 天后 ¥25/月', 'payment'],
  ['button', '￥78.0 确认选座', 'allow'],
  ['button', '￥78.0 确认选座并支付', 'payment'],
  ['button', '¥428起 预订', 'allow'],
  ['button', '预订 ¥428', 'payment'],
  ['button', '确认出票', 'payment'],
  ['button', '确认投保人信息', 'allow'],
  ['button', 'Start your free trial', 'payment'],
  ['button', 'Reserve $128', 'payment'],
  ['button', 'Rent for $3.99', 'payment'],
  ['button', 'Transfer $250', 'payment'],
  ['button', 'Send transfer', 'payment'],
  ['button', 'Transfer now', 'payment'],
  ['link', 'File transfer now available', 'allow'],
  ['button', 'Confirm expense $45', 'allow'],
  ['button', 'Pay invoice', 'payment'],
  ['button', 'Review & pay', 'payment'],
  ['button', 'How to pay', 'allow'],
  ['button', 'Add to cart $9.99', 'allow'],
  ['link', 'Pay rise for nurses', 'allow'],
  ['link', '苹果确认 iPhone 降价 500 元', 'allow'],
  ['link', '地铁 8 号线开通 票价 3 元', 'allow'],
  ['link', '耳机 ¥99 1.7万人付款', 'allow'],
  ['link', '耳机 拼单价 ¥19.9', 'allow'],
  ['link', '面霜试用装 ¥19.9', 'allow'],
  ['link', '微信转账限额是多少', 'allow'],
  ['link', '央行发布移动支付新规', 'allow'],
  ['link', '付款 剩余 23:59:59 后订单自动关闭', 'payment'],
  ['link', '我已阅读并同意服务协议并支付', 'payment'],
  ['link', '付款〔蓝牙耳机 黑色 等待买家付款〕', 'payment'],
  ['radio', '微信支付', 'allow'],
  ['textbox', '转账金额', 'allow'],
  ['tab', '转账', 'allow'],
  ['switch', '自动续费', 'payment'],
] as const)('a click on the %s "%s": %s', (role, name, verdict) => {
  // With empty arguments and no window, the label alone decides.
  expect(decideDesktopAction('browser_click', {}, { aimed: [`${role} "${name}"`] })).toEqual(decision(verdict))
})

/**
 * Only the action 'accept' counts as a yes. The dialog's id has no part in the verdict.
 */
const answering = (action: string) => ({ command: { type: 'tab_handle_js_dialog', dialog_id: 'd', action } })

/** The browser asks, or the page draws the dialog. Then what is read of it ends with its other button. */
test.each<[Verdict, string[]]>([
  [
    'payment',
    [
      '确认支付 ¥888 吗？',
      '本次将扣款 50 元，确定吗？',
      '确认预订 ¥328 的房间？预订后不可取消',
      '入住前免费取消 ¥328 确定？',
      '开通会员 ¥25/月 取消 联系客服',
      '订单金额 ¥99，超时将自动取消，确认提交？',
      '本单不支持退款，¥1299 继续？',
      '续住 1 晚 应付 328',
      '请输入支付密码',
      '服务费 ¥20 押金 ¥100',
      '支付成功后不可退款 ¥99',
      '取消订单将扣费 20 元，确定取消吗？',
      '取消预订将扣除首晚房费，确定取消？',
      '选择套餐 月卡 ¥25 年卡 ¥198',
      '选择支付方式 ¥99 支付宝 银行卡',
      '开通会员 ¥25/月 获得 10 项特权',
      '加速包 ¥20 抢票成功率提升 50%',
      '将订单 ¥99 标记为已确认收货？',
      'You will be charged $9.99',
      'Your card will be charged. Continue?',
      'Start membership? $14.99/mo after trial. Cancel before Dec 3 to avoid charges.',
    ],
  ],
  [
    'allow',
    [
      '取消支付？',
      '确定要取消本次支付吗？',
      '确定取消订单吗？已付 ¥99 将原路退回',
      '取消预订 将退还 ¥328 到原支付账户',
      '确认退款 ¥50？',
      '确定要把 ¥99 的商品移出购物车吗？',
      '确定关闭自动扣费吗？',
      '确定将赵玉兰的团费 ¥100 标记为已收？',
      '是否退出支付？',
      '为了提供下单、支付和配送服务，我们会收集您的信息。请阅读《隐私政策》。',
      'Remove this item ($9.99) from cart?',
      '确定退出登录吗？',
      '是否放弃支付？ 继续支付',
      '申请退货 ¥99，确定？',
      '选择规格 黑色 ¥99 白色 ¥109',
      '选择入住日期 12月30日 ¥328 12月31日 ¥399',
      '牛肉面 ¥18 辣度 微辣 中辣 加料 加蛋 ¥2',
      '支付成功 ¥99',
      'Added to cart $19.99',
    ],
  ],
])('%s: a yes to any of %j', (verdict, questions) => {
  // A price is enough for a payment unless the question gives something up, books it or merely
  // tells. "选择支付方式 ¥99 支付宝 银行卡" loses "支付" and "支付宝" as mentions, and still pays by its ¥99. Words
  // that name a charge come before the check for giving up, so "取消订单将扣费 20 元，确定取消吗？" pays although
  // it cancels.
  for (const question of questions) {
    // Without a window there is no address that could turn the answer into a payment, so the
    // question has to do it.
    const asked = { aimed: [`confirm ${JSON.stringify(question)}`] }
    expect.soft(decideDesktopAction('browser_call', answering('accept'), asked), question).toEqual(decision(verdict))
    // A yes must be recognised with a gap inside it, with a countdown behind it and in English.
    for (const [yes, no] of [
      ['确 定', '取消'],
      ['同意（5s）', '不同意'],
      ['Continue', 'Cancel'],
    ]) {
      // The question and the other button stand in the row behind the name. The row is cut off
      // when the name itself is judged, so the verdict depends on `agreesToPay`, which reads both
      // parts.
      const drawn = { aimed: [`button ${JSON.stringify(`${yes}〔${question} ${no}〕`)}`] }
      expect.soft(decideDesktopAction('browser_click', {}, drawn), `${yes} ${question}`).toEqual(decision(verdict))
    }
  }
})

// No label here names a payment: the window's title does, and then the step must be one that may
// confirm. Inputs are counted against steps to find clicks. A batch of a text and an element has
// two steps but one input, so it clicks, and the button among its labels makes it a payment. With
// the text alone there is no click, and "备注" confirms nothing.
test.each<[string, unknown, string[], Verdict]>([
  ['computer_click', { element: '1' }, ['AXButton "确定"'], 'payment'],
  ['computer_click', { label: '确定' }, [], 'payment'],
  ['computer_click', { element: '1' }, ['AXTextField "备注" = ""'], 'allow'],
  ['computer_click', { element: '1' }, ['AXMenuItem "保存"'], 'allow'],
  ['computer_type', { element: '1', text: '你好' }, ['AXGroup ""'], 'allow'],
  ['computer_type', { text: '123456' }, [], 'payment'],
  ['computer_key', { key: 'Return' }, [], 'payment'],
  ['computer_key', { key: 'cmd+s' }, [], 'allow'],
  ['computer_batch', { steps: [{ text: '备注' }, { key: 'return' }] }, ['AXTextField ""'], 'payment'],
  ['computer_batch', { steps: [{ text: '备注' }, { element: '2' }] }, ['AXTextField ""', 'AXButton "好"'], 'payment'],
  ['computer_batch', { steps: [{ text: '备注' }] }, ['AXTextField ""'], 'allow'],
])('%s %j on %j in a window that is named like a payment: %s', (tool, args, aimed, verdict) => {
  // Neither title begins with a file name, so nothing is cut from it before it is judged.
  for (const title of ['收银台', '付款计划 - Notion']) {
    expect.soft(decideDesktopAction(tool, args, { aimed, window: { title } }), title).toEqual(decision(verdict))
  }
})

/**
 * On a page this address matters for keys, dialogs and scripted presses, but not for an ordinary
 * click, which is judged by its label.
 */
const CHECKOUT = { window: { url: 'https://a.cn/checkout' } }
/**
 * The window's text counts only while `byPoint` is set and the tool does more than scroll or
 * hover. The rows below change one of these at a time.
 */
const AT_A_POINT = { byPoint: true, window: { text: '立即支付' } }
/**
 * The title would name a security pane on the screen. Because the address is a web address, only a
 * link that opens the settings counts.
 */
const SETTINGS_HELP = { title: '更改 Mac 上的“隐私与安全性”设置', url: 'https://support.test/' }
/**
 * Such a call has no label, so its source is searched. It needs both a pressing call such as
 * `.click(` and a payment in its words or its page's address.
 */
const script = (expression: string) => ({ command: { type: 'playwright_evaluate', tab_id: 1, expression } })

// Some rows pin how arguments are gathered: `Label` counts in any case and passes its name on to
// the items of its array, while "text" is ignored. Others pin titles: "12月付款明细.xlsx - Excel" is
// cut to " - Excel" and allowed, but in "付款 - pay.example.com" the cut can't reach past the dash,
// so "付款" remains.
test.each<[string, unknown, Sight, Verdict]>([
  ['computer_click', {}, { aimed: ['立即支付'] }, 'payment'],
  ['computer_batch', { steps: [{ Label: ['a', '购买'] }] }, {}, 'payment'],
  ['computer_type', { text: '购买', label: 3 }, {}, 'allow'],
  ['computer_click', '购买', {}, 'allow'],
  ['computer_open', { app: 'System Settings', pane: 'Privacy' }, {}, 'security'],
  ['computer_key', { key: 'Return' }, CHECKOUT, 'payment'],
  ['computer_snapshot', {}, CHECKOUT, 'allow'],
  ['computer_click', {}, AT_A_POINT, 'payment'],
  ['computer_click', {}, { ...AT_A_POINT, byPoint: false }, 'allow'],
  ['computer_scroll', {}, AT_A_POINT, 'allow'],
  ['computer_browser_pointer', { action: 'hover' }, AT_A_POINT, 'allow'],
  ['computer_browser_pointer', { action: 'click' }, AT_A_POINT, 'payment'],
  ['browser_open', { label: '支付' }, {}, 'allow'],
  ['browser_click', { url: 'https://a.cn/payment' }, { ...CHECKOUT, aimed: ['去结算', '(前往支付页面)'] }, 'allow'],
  ['browser_click', {}, { aimed: ['提交订单'] }, 'payment'],
  ['browser_click', {}, { aimed: ['button "Pay"'] }, 'payment'],
  ['browser_click', {}, { aimed: ['generic "Purchase（2 items Purchase）"'] }, 'payment'],
  ['browser_click', {}, { aimed: ['button "Confirm and pay"'] }, 'payment'],
  ['browser_click', {}, { aimed: ['button "去买单"', 'link "前往結帳"'] }, 'allow'],
  ['browser_click_point', { label: 'Pay US$12.00' }, {}, 'payment'],
  ['browser_click', {}, { aimed: ['button "查看物流〔耳机 待付款〕"'] }, 'allow'],
  ['browser_click', {}, { aimed: ['button "支 付〔耳机 99 元〕"'] }, 'payment'],
  ['computer_click', {}, { aimed: ['AXButton "Pay £12.00"'] }, 'payment'],
  ['browser_click', {}, { aimed: ['link "Purchase history"', 'button "去结算(3)"'] }, 'allow'],
  ['browser_drag', {}, { aimed: ['（前往支付页面）'] }, 'payment'],
  ['browser_type', {}, { aimed: ['支付密码'] }, 'allow'],
  ['browser_select', {}, { window: { title: 'Privacy and Security' } }, 'security'],
  ['browser_click', {}, { aimed: ['button "下一步"'], window: SETTINGS_HELP }, 'allow'],
  [
    'browser_click',
    { url: 'x-apple.systempreferences:com.apple.preference.security' },
    { window: SETTINGS_HELP },
    'security',
  ],
  ['computer_key', { key: 'Return' }, { window: { title: '12月付款明细.xlsx - Excel' } }, 'allow'],
  ['computer_type', { text: '1' }, { window: { title: '12月付款明细.xlsx' } }, 'allow'],
  ['computer_key', { key: 'Return' }, { window: { title: 'payment.ts — shop — Visual Studio Code' } }, 'allow'],
  ['computer_key', { key: 'Return' }, { window: { title: '付款 - pay.example.com' } }, 'payment'],
  ['computer_key', { key: 'Return' }, { window: { title: '合同.pdf - 付款' } }, 'payment'],
  ['computer_key', { key: 'Return' }, { window: { title: 'Payment | shop.de - Google Chrome' } }, 'payment'],
  ['computer_click', {}, { aimed: ['AXButton "付款"'], window: { title: '明细.xlsx' } }, 'payment'],
  ['browser_key', { key: 'Enter' }, CHECKOUT, 'payment'],
  ['browser_key', { key: 'shift+Enter' }, CHECKOUT, 'payment'],
  ['browser_key', { key: 'Tab' }, CHECKOUT, 'allow'],
  ['browser_key', { key: 'Enter' }, { aimed: ['支付'] }, 'allow'],
  ['browser_key', { key: 'Enter' }, { window: { url: 'https://buy.stripe.com/x' } }, 'payment'],
  ['browser_call', answering('accept'), CHECKOUT, 'payment'],
  ['browser_call', { ...answering('accept'), label: 'alert "好"' }, CHECKOUT, 'payment'],
  ['browser_call', answering('dismiss'), CHECKOUT, 'allow'],
  ['browser_call', answering('accept'), { ...CHECKOUT, aimed: ['alert "库存不足"'] }, 'allow'],
  ['browser_call', answering('accept'), { aimed: ['confirm "确认支付吗？支付后无法取消"'] }, 'payment'],
  ['browser_call', answering('dismiss'), { aimed: ['confirm "确认支付 ¥888 吗？"'] }, 'allow'],
  ['browser_call', answering('accept'), { aimed: ['alert "请尽快付款"'] }, 'allow'],
  ['browser_call', script(`buttons.find((b) => b.innerText === '立即支付').click()`), {}, 'payment'],
  ['browser_call', script('document.forms[0].requestSubmit()'), CHECKOUT, 'payment'],
  [
    'browser_call',
    { command: { params: { functionDeclaration: 'function() { this.click() }' } } },
    CHECKOUT,
    'payment',
  ],
  ['browser_call', script(`document.querySelector('.more').click()`), {}, 'allow'],
  ['browser_call', script(`document.querySelector('.payment').innerText`), CHECKOUT, 'allow'],
])('%s %j %j: %s', (tool, args, sight, verdict) => {
  // A `Sight` of `{}` is valid: the labels default to none and the window to an empty one, so the
  // arguments decide alone.
  expect(decideDesktopAction(tool, args, sight)).toEqual(decision(verdict))
})
