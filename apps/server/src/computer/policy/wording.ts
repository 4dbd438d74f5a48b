/** The words and addresses by which a payment or a security setting is known. */

const anyOf = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join('|'), 'i')

const PAYMENT_TEXT = anyOf(
  /支付|付款|转账|汇款|购买|下单|结账|结算|提交订单|确认订单|立即付|充值|续费|订阅(?!号)/,
  /\bpayment\b/,
  /\bpay\s+(now|with|[$¥€])/,
  /\bproceed\s+to\s+check\s?out\b/,
  /(create|place|submit)\s+(your\s+)?order/,
  /buy\s+now|(confirm|complete)\s+purchase|send\s+money|transfer\s+(money|funds)|top\s+up/,
  /subscribe\b/,
  /^\s*(pay|check\s?out|purchase|transfer)\s*$/,
)

const PAYMENT_ADDRESS = anyOf(
  /\/(checkout|pay|payments?|billing|cashier)(?!\/(history|list|faq|help|settings|records?)\b)([/?#.]|$)/,
  /\/cart\/confirm|confirm_order|\/gp\/buy\//,
  /\b(paypal\.com|alipay\.com|pay\.weixin\.qq\.com|buy\.taobao\.com|buy\.tmall\.com|trade\.jd\.com)\b/,
)

const SECURITY_PANE = anyOf(
  /(系统设置|系统偏好设置|System\s+(Settings|Preferences)).*(隐私|安全|Privacy|Security|FileVault|防火墙|Firewall)/,
  /隐私与安全性|安全性与隐私|完全磁盘访问|Full\s+Disk\s+Access/,
  /Privacy\s*(&|and)\s*Security|Security\s*(&|and)\s*Privacy/,
  /x-apple\.systempreferences:com\.apple\.(preference\.security|settings\.PrivacySecurity)/,
)

const NAVIGATION = anyOf(
  /^https?:\/\//,
  /(^|["(])(去|前往|进入|查看)(结算|结账|订单|支付)(页面|页|中心|详情|记录)?["')]*$/,
  /proceed\s+to\s+checkout/,
)

export const isPaymentText = (text: string) => PAYMENT_TEXT.test(text)
export const isPaymentAddress = (text: string) => PAYMENT_ADDRESS.test(text)
export const isSecurityPane = (text: string) => SECURITY_PANE.test(text)
/** A link or a label that only leads to the page on which one pays. */
export const isNavigation = (text: string) => NAVIGATION.test(text)
