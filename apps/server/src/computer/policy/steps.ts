/** Whether a step on the screen or in a browser needs the user's approval: it pays, orders or changes security settings. */
import { pricesIn } from '@assistant/domain/prices'
import { isYes } from '@assistant/domain/yes'
import { isRecord } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  isNavigation,
  isPaymentAddress,
  isPaymentName,
  isPaymentPlace,
  isPaymentQuestion,
  isPaymentText,
  isSecurityLink,
  isSecurityPane,
  withoutMentions,
} from './wording.ts'

/** No step is ever denied. */
type StepDecision = { decision: 'allow' } | { decision: 'confirm'; reason: string }

/** What the screen showed where a step aims. */
export interface Sight {
  /** The labels of the known elements that it aims at. */
  aimed?: readonly string[]
  /** The step aims at coordinates, or at an element that the last snapshot doesn't list. */
  byPoint?: boolean
  window?: { title?: string; text?: string; url?: string }
}

const ALLOW: StepDecision = { decision: 'allow' }
const PAYMENT: StepDecision = { decision: 'confirm', reason: zhCN.policy.payment }
const SECURITY: StepDecision = { decision: 'confirm', reason: zhCN.policy.security }

/** `tool` is the runtime's name for it, such as "computer_click" or "browser_key". */
export function decideDesktopAction(tool: string, args: unknown, sight: Sight): StepDecision {
  const texts = [...namingTexts(args), ...(sight.aimed ?? [])].map(withoutMentions)
  const step = { tool, args: isRecord(args) ? args : {}, texts }
  return tool.startsWith('browser_') ? decideOnPage(step, sight) : decideOnScreen(step, sight)
}

/** Judges a tool of which nothing is known but the words of the call. */
export function decideBrowserAction(_tool: string, text: string): StepDecision {
  return decideOnText(text)
}

interface Step {
  tool: string
  args: Record<string, unknown>
  texts: string[]
}

const LOOKING = /^browser_(open|back|read|tabs|status|screenshot|scroll|hover_point|inspect_point|close)$/
const FILLING = /^browser_(type|set_value|select)$/
const PRESSING = /^browser_(click|click_point|key)$/

/** On a page, a button's label ends with its row: `button "物流〔耳机 待付款〕"`. */
export const withoutRow = (label: string) => label.replace(/〔[^〔〕]*〕/g, '')

function decideOnPage({ tool, args, texts: labels }: Step, { aimed = [], window = {} }: Sight): StepDecision {
  if (LOOKING.test(tool)) return ALLOW
  const texts = labels.map(withoutRow)
  const { url = '', title = '' } = window
  const isInput = FILLING.test(tool) || PRESSING.test(tool)
  // Web pages write about settings, but only such a link opens them.
  if (isInput && [...texts, title].some(/^https?:/.test(url) ? isSecurityLink : isSecurityPane)) return SECURITY
  if (FILLING.test(tool)) return ALLOW
  const dialog = dialogAnswer(args)
  if (dialog) {
    const isQuestion = !aimed.some((label) => CHOICELESS_DIALOG.test(label))
    const pays = isPaymentAddress(url) || texts.some((label) => isPaymentQuestion(nameIn(label)))
    return dialog.accepts && isQuestion && pays ? PAYMENT : ALLOW
  }
  if (tool === 'browser_key') {
    const submits = typeof args.key === 'string' && /(^|\+)(enter|return|space)$/i.test(args.key)
    return submits && isPaymentAddress(url) ? PAYMENT : ALLOW
  }
  if (tool === 'browser_call' && scriptPays(JSON.stringify(args), url)) return PAYMENT
  const pressed = labels.filter((label) => !CHOICE.test(label) && !isHeadline(withoutRow(label)))
  return pressed.map(withoutRow).some(pressPays) || pressed.some(agreesToPay) ? PAYMENT : ALLOW
}

/** Is filled in or chosen before one pays: `radio "微信支付"`. */
const CHOICE = /^(textbox|searchbox|combobox|spinbutton|option|radio|tab) "/

/** A link with more words than a button has: `link "央行发布移动支付新规"`. */
function isHeadline(label: string): boolean {
  const words = label.match(/\p{Script=Han}|[a-z]+/giu) ?? []
  return label.startsWith('link "') && words.length > 9 && pricesIn(label).length === 0 && !COMMITS.test(label)
}

/** A button may be drawn as a link. Then it has a price, a countdown or one of these words. */
const COMMITS = /\d\s?[:分]\s?\d|确认|立即|提交|同意|一键|完成|\b(now|agree|confirm|place|submit)\b/i

const pressPays = (label: string) => withBareNames(label).some((text) => !isNavigation(text) && namesPayment(text))

/** The row may well say that an order is unpaid. But a bare yes does what is asked beside it: `确定〔支付 ¥9 吗？〕`. */
function agreesToPay(label: string): boolean {
  const [, name = '', question = ''] = /^(.*?)〔([^〔〕]*)〕$/s.exec(nameIn(label)) ?? []
  return isYes(name) && isPaymentQuestion(question)
}

/** The answer to a dialog of the page's own (`confirm "提交订单吗？"`), if the step gives one. */
export function dialogAnswer({ command }: Record<string, unknown>): { id: string; accepts: boolean } | undefined {
  if (!isRecord(command) || command.type !== 'tab_handle_js_dialog') return undefined
  return { id: String(command.dialog_id), accepts: command.action === 'accept' }
}

/** The page goes on in the same way whatever is answered, or is left. */
const CHOICELESS_DIALOG = /^(alert|beforeunload) /

/** An element's label reads `button "Pay"`. */
const nameIn = (label: string) => /^\S* "(.*)"$/s.exec(label)?.[1] ?? label

/** "Pay" and its kin count only as a whole name, which may be that of a part: `generic "Pay（¥9 Pay）"`. */
const withBareNames = (label: string) => [...new Set([label, nameIn(label), ...nameIn(label).split(/[（）]/)])]

const namesPayment = (name: string) => isPaymentText(name) || isPaymentName(name)

const SCRIPTED_PRESS = /\.(click|submit|requestSubmit|dispatchEvent)\(/

/** What a script presses has no label: it is known only by the script's own words, or by its page, as Enter is. */
function scriptPays(script: string, url: string): boolean {
  return SCRIPTED_PRESS.test(script) && (isPaymentText(script) || isPaymentAddress(url))
}

const SCREEN_INPUT = /^computer_(click|type|set_value|key|batch|drag)$/

/** A document's name, with which a window's title begins: "12月付款明细.xlsx - Excel". */
const DOCUMENT_NAME = /^(?:(?! [-–—|·] ).)+\.(?!com\b|cn\b)[a-z]\w{1,7}(?=$| [-–—] )/i

function decideOnScreen({ tool, args, texts }: Step, sight: Sight): StepDecision {
  const { byPoint, window = {} } = sight
  const onlyMoves =
    tool === 'computer_scroll' ||
    (tool === 'computer_browser_pointer' && (args.action === 'scroll' || args.action === 'hover'))
  const place = SCREEN_INPUT.test(tool) ? [window.title?.replace(DOCUMENT_NAME, '') ?? '', window.url ?? ''] : []
  // A point could be anything in the window.
  const around = byPoint && !onlyMoves && window.text ? [window.text] : []
  const seen = [...texts, ...around]
  const pays =
    texts.flatMap(withBareNames).some(namesPayment) ||
    [...seen, seen.join(' ')].some(speaksOfPayment) ||
    (place.some(isPaymentPlace) && mayConfirm(args, sight))
  if (pays) return PAYMENT
  // Together they may name what none does alone: an application and its pane.
  return isSecurityPane([...texts, ...place, ...around].join(' ')) ? SECURITY : ALLOW
}

/** Enter, Space, a line with its end, or digits: a payment's password is sent off with its last one. */
const CONFIRMING_INPUT = /^((.*\+)?(enter|return|space)|\d+)$|\n$/i

const NO_BUTTON = /^(AX)?(TextField|TextArea|SearchField|ComboBox|PopUpButton|CheckBox|Menu\w*)\b/i

/** Whether a step may be what confirms the payment for which its window is there. "付款计划 - Notion" is there for more. */
function mayConfirm(args: Record<string, unknown>, { aimed = [], byPoint = false }: Sight): boolean {
  const steps = Array.isArray(args.steps) ? args.steps.filter(isRecord) : [args]
  const inputs = steps.flatMap(({ key, text, value }) => key ?? text ?? value ?? [])
  if (inputs.some((input) => CONFIRMING_INPUT.test(String(input)))) return true
  const clicks = steps.length > inputs.length
  const clicked = [...aimed, ...steps.flatMap(({ label }) => label ?? [])]
  return clicks && (byPoint || clicked.some((label) => !NO_BUTTON.test(String(label))))
}

const speaksOfPayment = (text: string) => isPaymentText(text) || isPaymentAddress(text)

function decideOnText(text: string): StepDecision {
  if (speaksOfPayment(text)) return PAYMENT
  return isSecurityPane(text) ? SECURITY : ALLOW
}

/** The arguments that name what a step acts on. "text" is none: what is typed says nothing of what the step does. */
const NAMING_KEY = /^(label|target|element|name|title|app|bundle_id|url|pane|link|button)$/i

function namingTexts(value: unknown, key = ''): string[] {
  if (typeof value === 'string') return NAMING_KEY.test(key) ? [value] : []
  if (Array.isArray(value)) return value.flatMap((item) => namingTexts(item, key))
  return isRecord(value) ? Object.entries(value).flatMap(([name, member]) => namingTexts(member, name)) : []
}
