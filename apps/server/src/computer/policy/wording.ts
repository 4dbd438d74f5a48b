/** The words and addresses by which a payment or a security setting is known. Chinese ones are in simplified characters. */
import { pricesIn, totalsIn } from '@assistant/domain/prices'

const anyOf = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join('|'), 'i')

const PAYMENT_TEXT = anyOf(
  // "1.7万人付款" below a product, the tab "待付款" and the mail "付款成功" pay nothing.
  /(?<!([待已未原]|[\d万+]\s*人)\s*)(支付|付款|购买|下单)(?!\s*(成功|失败)|[的过])/,
  /转账|汇款|结账|结算|(?<!为[^\s，。]{0,20})买单(?![词车反程])|(提交|确认|创建|送出)订单|[充储]值|续费|(?<!不会?)扣[款费]|发送?红包|塞钱|订阅(?!号)/,
  /(立即|马上|确认|一键|同意并)([付缴捐]|买(?!家)|还款|开通|打赏|抢购|订购|[申认]购|出价)/,
  /(确认|提交)(预[订定]|[购出]票|办理|投保|定投|转出)(?!人)|(?<![待已未应])付([定订押]金|[尾全]款)/,
  /\bpayment\b|\bpay\s+(now|with|[$¥€]|(?!(in|by|on|for)\b)\S{0,4}\s?\d)/,
  /\bproceed\s+to\s+check\s?out\b/,
  /\b(create|place|submit|confirm|complete)\s+((my|your)\s+)?(order|purchase|booking|reservation|transfer|trade|swap|bid)s?\b/,
  /\b(buy|purchase|(?<!your\s)order|donate|bid)\s+(it\s+)?now\b/,
  /\b(send|transfer|donate|buy|rent)\s+(for\s+)?(money|funds|[$¥€£]\s?\d)|top\s+up\b|subscribe\b|\bstart\s+([\w-]+\s+){0,3}trial\b/,
  /^\s*(pay|buy|check\s?out|purchase|(send\s+)?transfer(\s+now)?|donate|提前还款)\s*$|^\s*(买入|卖出)[\s\d股]*$/,
)

export const isPaymentText = (text: string) => matches(PAYMENT_TEXT, text)

/** "Confirm and pay" pays, and so does a button "Pay invoice". The headline "Pay rise for nurses" doesn't. */
const PAYMENT_NAME = /(\band|&)\s+pay\s*$|^\w*button "\s*pay(\s+\S+){0,2}\s*"$/i

/** Together with a price, this pays: "拼单 ¥19.9", "待支付 ¥88". "苹果确认降价 500 元" is a headline. */
const PRICED_NAME = anyOf(
  /(?<![\u4e00-\u9fff])(确认|提交|同意|开通|订购|出价|捐|解锁|缴)|立即|预[订定]|拼单(?!价)|试用(?!装)|续订|[打赞]赏|[待未]支?付/,
  /^(confirm|submit|agree|book|reserve|upgrade|join|buy|rent|renew|bid|tip|donate|unlock)\b/,
)
const MAX_PRICED_NAME = 40
/** "¥428起 预订" and "¥45 确认选座" lead to the page on which one pays. */
const FREE_NAME = /领|查看|券|退款|取消|收款(?!人)|选座|报销|发票|记账|[\d元]\s*起|\b(from|expense)\b/i

export const isPaymentName = (name: string) => PAYMENT_NAME.test(name) || isPricedName(name)

function isPricedName(name: string): boolean {
  if (name.length > MAX_PRICED_NAME || pricesIn(name).length === 0) return false
  return matches(PRICED_NAME, name) && !matches(FREE_NAME, name)
}

const DEALS = '(?:支付|付款|购买|下单|转账|汇款|充值|结算|续费|订阅|扣[款费])'

const FACTS = String.raw`(?:记录|明细|方式|须知|指南|说明|规则|设置|管理|限额|提醒|凭证|时间|日期|状态|\S{0,20}\.(?:xlsx?|docx?|pdf|png|jpe?g))`

/** Tells of payments, or how one pays: "购买记录", "转账截图.png". */
const PAYMENT_MENTION = new RegExp(
  String.raw`支付宝(?!\s?(?:付|还款|免密|[¥\d]))|(?<!确认|立即)${DEALS}(?=${FACTS}(?![费仪]|》?并))|(?<=(?:如何|怎么|怎样)[\u4e00-\u9fff]{0,4})${DEALS}`,
  'g',
)

/** What of a label can name a payment: nothing of "支付宝登录" or "购买记录". */
export const withoutMentions = (label: string) => label.replace(PAYMENT_MENTION, '')

/** What a question asks the user to give up, and the button behind it that doesn't: "是否离开？ 继续支付". */
const PAYMENT_CALLED_OFF = new RegExp(
  `(?:取消|放弃|关闭|退出|撤[销回])\\S{0,2}${DEALS}|(?<=[?？]\\s?)继续${DEALS}(?!\\S)`,
  'g',
)

/** In a question, this means that a yes costs something. */
const CHARGE = /扣除|(will|['’]ll|may|to) be (charged|billed)\b/i

/** Whatever price it names, a yes to this gives something up. "支付后不可取消" doesn't, and a last "取消" is another button. */
const CALLING_OFF = anyOf(
  /(?<![不无可法动持时后能费前予])(取消(?=\S)|退[款货订票]|[删刪]除|移[出除]|放弃|撤[销回])/,
  /\b(cancel|delete|remove|refund)\b([^.?!]|\.\d){0,80}\?/,
)

/** These notices list all that a site does, payments too. */
const ABOUT_DATA = /隐私|privacy|cookie/i

/** Books what was paid elsewhere: "将团费 ¥100 标记为已收？". Who marks goods as received may release the money for them. */
const BOOKED = /[记设]为已(?!.{0,2}收[货貨])/

/** Goods or days to choose from, limits of a filter, or news of what has been done. */
const TOLD = anyOf(
  /规格|颜色|尺码|库存|[温糖甜辣]度|选择.{0,2}(日期|时间|房型|座位)|\d以[上下]|成功(?![后率])|已(领取|加入)|获得.{0,12}[券包]/,
  /\b((choose|select) (a |your )?(date|time|room|seat|size|colou?r)s?|successful|added to)\b/,
)

/** Names prices, but asks for none of them. */
const onlyTells = (text: string) => matches(TOLD, text) && !/[吗?？]/.test(text) && totalsIn(text).length === 0

/** Whether a yes to it pays: "取消支付？" pays nothing. */
export function isPaymentQuestion(question: string): boolean {
  const asked = question.replace(PAYMENT_CALLED_OFF, '')
  const hasPrice = pricesIn(asked).length > 0 || totalsIn(asked).length > 0
  if (isPaymentText(asked) || CHARGE.test(asked)) return hasPrice || !ABOUT_DATA.test(asked)
  return hasPrice && !CALLING_OFF.test(asked) && !matches(BOOKED, asked) && !onlyTells(asked)
}

const PAYMENT_ADDRESS = anyOf(
  /\/(checkouts?|pay|payments?|billing|cashier)(?!\/(history|list|faq|help|settings|records?)\b)([/?#.]|$)/,
  /\/cart\/confirm|confirm_order|\/gp\/buy\//,
  /\b(paypal\.(com|me)|buy\.stripe\.com|alipay\.com|pay\.weixin\.qq\.com|tenpay\.com|buy\.(taobao|tmall)\.com|trade\.jd\.com)\b/,
)

/** Elsewhere than in a web address, these may be folders. */
const PAYMENT_PAGE = /^https?:\/\/\S*\/(transfer|payOrder)([/?#.]|$)/i

const DOCUMENTATION = /\bhttps?:\/\/(\w*docs|help)\.[^\s"',]*/gi

export function isPaymentAddress(text: string): boolean {
  const visited = text.replace(DOCUMENTATION, '')
  return PAYMENT_ADDRESS.test(visited) || PAYMENT_PAGE.test(visited)
}

/** Of a window, or the address of its page. */
export const isPaymentPlace = (title: string) =>
  matches(PAYMENT_TEXT, title) || isPaymentAddress(title) || title.includes('收银台')

const NAVIGATION = anyOf(
  /^https?:\/\//,
  /(^|["(])(去|前往|进入|查看)(结算|结账|买单|订单|支付)(页面|页|中心|详情|记录)?[\s\d()（）"']*$/,
  /proceed\s+to\s+checkout/,
)

/** A link or a label that only leads to the page on which one pays. */
export const isNavigation = (text: string) => matches(NAVIGATION, text)

const SECURITY_LINK = /x-apple\.systempreferences:com\.apple\.(preference\.security|settings\.PrivacySecurity)/i

const SECURITY_PANE = anyOf(
  /(系统(偏好)?设[置定]|System\s+(Settings|Preferences)).{0,300}(隐私|安全|Privacy|Security|FileVault|防火墙|Firewall)/,
  /隐私权?与安全性|安全性与隐私|完全磁盘访问|Full\s+Disk\s+Access/,
  /Privacy\s*(&|and)\s*Security|Security\s*(&|and)\s*Privacy/,
  SECURITY_LINK,
)

export const isSecurityPane = (text: string) => matches(SECURITY_PANE, text)
/** Opens such a pane, also from a web page. */
export const isSecurityLink = (text: string) => SECURITY_LINK.test(text)

/** Each character of these words that is written otherwise in traditional Chinese, with its simplified form. */
const SIMPLIFIED = new Map(
  '轉转 賬账 帳账 帐账 匯汇 購购 買买 單单 結结 訂订 確确 認认 創创 預预 繳缴 還还 開开 搶抢 續续 費费 發发 紅红 閱阅 號号 為为 爲为 進进 頁页 詳详 記记 紀记 錄录 隱隐 權权 與与 統统 設设 牆墙 儲储 馬马 鍵键 錢钱 並并 領领 試试 過过'
    .split(' ')
    .map(([traditional = '', simplified = '']) => [traditional, simplified]),
)

/** Pages set the two characters of a button apart, or put something invisible between them. */
const GAP = /(?<=\p{Script=Han})[[\s\p{Default_Ignorable_Code_Point}]--\n]+(?=\p{Script=Han})/gv

/** The pattern may match the text as it is, or in simplified characters and without gaps. */
function matches(pattern: RegExp, text: string): boolean {
  const plain = text.replace(GAP, '').replace(/\p{Script=Han}/gu, (character) => SIMPLIFIED.get(character) ?? character)
  return pattern.test(text) || pattern.test(plain)
}
