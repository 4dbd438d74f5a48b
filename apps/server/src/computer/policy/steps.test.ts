import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { decideBrowserAction, decideDesktopAction, type Sight } from './steps.ts'

type Verdict = 'allow' | 'payment' | 'security'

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
    ['为您推荐 立即买单', '确认还款', '同意並開通', 'Buy it now', 'Confirm order', 'Rent for $3.99', 'pay 12,00 €'],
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
  for (const text of texts) expect.soft(decideBrowserAction('any', text), text).toEqual(decision(verdict))
})

/** The one or the other, by what a button or a link is called. */
test.each([
  [
    'allow',
    '支付宝登录 绑定支付宝 购买记录 查看付款明细 付款申请单.xlsx 支付方式 充值记录 购买须知 结算规则 支付设置 转账记录(3)',
  ],
  [
    'payment',
    '用支付宝 支付宝付 支付宝付款 支付宝¥99 购买记录仪 支付申请费 同意《会员服务协议》并立即支付 确认支付方式 提交付款申请单 付款 充值50元 授权支付宝扣款 开通支付宝免密 支付宝还款 支付宝98.00',
  ],
] as const)('%s: a click on any of %s', (verdict, names) => {
  for (const name of names.split(' ')) {
    for (const tool of ['browser_click', 'computer_click']) {
      expect.soft(decideDesktopAction(tool, {}, { aimed: [`button "${name}"`] }), name).toEqual(decision(verdict))
    }
  }
})

test.each([
  ['payment', 'https://kyfw.12306.cn/otn/payOrder/init'],
  ['payment', 'https://ebank.test/transfer?to=1'],
  ['payment', 'https://wx.tenpay.com/cgi-bin/x'],
  ['payment', 'https://github.com/settings/billing'],
  ['allow', 'https://docs.stripe.com/payments'],
  ['allow', 'https://opendocs.alipay.com/payment/1'],
] as const)('%s: Enter on %s', (verdict, url) => {
  expect(decideDesktopAction('browser_key', { key: 'Enter' }, { window: { url } })).toEqual(decision(verdict))
})

test('a folder of a service may be called as a page on which one pays', () => {
  expect(decideBrowserAction('any', 'read file {"path":"/data/transfer/a.txt"}')).toEqual(decision('allow'))
})

const CHECKOUT = { window: { url: 'https://a.cn/checkout' } }
const AT_A_POINT = { byPoint: true, window: { text: '立即支付' } }
const answering = (action: string) => ({ command: { type: 'tab_handle_js_dialog', dialog_id: 'd', action } })
const SETTINGS_HELP = { title: '更改 Mac 上的“隐私与安全性”设置', url: 'https://support.test/' }
const script = (expression: string) => ({ command: { type: 'playwright_evaluate', tab_id: 1, expression } })

test.each<[string, unknown, Sight, Verdict]>([
  ['computer_click', {}, { aimed: ['立即支付'] }, 'payment'],
  ['computer_batch', { steps: [{ Label: ['a', '购买'] }] }, {}, 'payment'],
  ['computer_type', { text: '购买', label: 3 }, {}, 'allow'],
  ['computer_click', '购买', {}, 'allow'],
  ['computer_open', { app: 'System Settings', pane: 'Privacy' }, {}, 'security'],
  ['computer_key', {}, CHECKOUT, 'payment'],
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
  ['browser_click', {}, { aimed: ['link "Purchase history"', 'button "去结算"'] }, 'allow'],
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
  ['computer_key', { key: 'cmd+s' }, { window: { title: '12月付款明细.xlsx - Excel' } }, 'allow'],
  ['computer_type', {}, { window: { title: '12月付款明细.xlsx' } }, 'allow'],
  ['computer_key', {}, { window: { title: '合同.pdf - 付款' } }, 'payment'],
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
  ['browser_call', answering('accept'), { aimed: ['confirm "取消支付？"'] }, 'allow'],
  ['browser_call', answering('accept'), { aimed: ['confirm "确认支付 ¥888 吗？"'] }, 'payment'],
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
  expect(decideDesktopAction(tool, args, sight)).toEqual(decision(verdict))
})
