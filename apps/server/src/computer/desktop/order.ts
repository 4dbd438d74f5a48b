/**
 * What a step sends off besides what its label says: what the fields hold, which boxes are ticked, and the sums that
 * the page shows. People approve an order, while the same button stands for many. What else the page says is in details.ts.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { timesOfDay } from '@assistant/domain/booked'
import { totalsIn, withoutTallies } from '@assistant/domain/prices'
import type { ProposalData } from '@assistant/domain/proposals'
import { isRecord, parseJson } from '#core/util/json.ts'
import { withoutRow } from '../policy/steps.ts'
import { termsOf } from './approved-label.ts'
import { type PageSnapshot, pageMembers, type WindowSnapshot } from './snapshots.ts'

/** First what the form holds, then the sums, each as they stand on the page. */
export type Order = NonNullable<NonNullable<ProposalData<'computer.desktop'>['seen']>['order']>
type Part = Order[number]

/** `label`: that of the button. One that quotes its row stands in a list of orders, where the sums of others come and go. */
export function orderOnPage(page: Pick<PageSnapshot, 'text'>, label = ''): Order {
  const { body } = pageMembers(parseJson(page.text))
  const told = typeof body === 'string' && withoutRow(label) === label ? body.replace(STRUCK, ' ') : ''
  return [...formOnPage(page), ...totalsIn(told).map((sum) => partOf(sum))].slice(0, MAX_PARTS)
}

/** Whether that order says what is paid. Else only the prices near its button do, though they may be of something else. */
export function saysSum(order: Order, page: Pick<PageSnapshot, 'text'>): boolean {
  const amounts = controlsOn(page).filter(({ name }) => AMOUNT_FIELD.test(String(name)))
  const totals = totalsIn(String(pageMembers(parseJson(page.text)).body ?? '')).map((sum) => partOf(sum))
  return [...amounts.flatMap(heldBy), ...totals].some((sum) => order.includes(sum))
}

function formOnPage(page: Pick<PageSnapshot, 'text'>): Order {
  return controlsOn(page).flatMap(heldBy)
}

function controlsOn({ text }: Pick<PageSnapshot, 'text'>): Record<string, unknown>[] {
  const { elements } = pageMembers(parseJson(text))
  return Array.isArray(elements) ? elements.filter(isRecord) : []
}

export function orderInWindow({ elements }: Pick<WindowSnapshot, 'elements'>): Order {
  const controls = [...elements.values()].map((label) => WINDOW_CONTROL.exec(label)?.groups ?? {})
  return controls
    .flatMap(({ box, name, value }) =>
      heldBy(box ? { name, checked: !/^(0|false|off)?$/i.test(value ?? '') } : { name, value }),
    )
    .slice(0, MAX_PARTS)
}

/** The first part of an approved order that no longer stands in its place, and what is new. That alone is no change. */
export function changeOf(approved: Order, now: Order): { gone: Part; come: Part[] } | undefined {
  const present = now.map(textOf)
  let next = 0
  const gone = approved.find((part) => {
    next = present.indexOf(textOf(part), next) + 1
    return next === 0
  })
  const known = new Set(approved.map(textOf))
  return gone === undefined ? undefined : { gone, come: now.filter((part) => !known.has(textOf(part))) }
}

/** More than a page lists of fields. */
const MAX_PARTS = 1000
const MAX_TEXT = 100

/** "二等座 余 23 张", and "快车 3 分钟" until it comes. */
const LEFT_OR_AWAY = /(?<=(?:[余剩售]|库存|现货)[\s:：]{0,2})\d+|(?<!\d)\d+(?=\s?(?:分钟|mins?\b|left\b|人[在已正]))/gi

const AMOUNT_FIELD = /金额|\bamount\b/i

/** An old price, as the page's reader marks it. */
const STRUCK = /（已划掉：[^（）]*）/g
/** In a window's list the value stands behind the label: `AXTextField "金额" = "50"`. */
const WINDOW_CONTROL =
  /^AX(?:(?<box>CheckBox|RadioButton)|TextField|TextArea|ComboBox|PopUpButton)\b[^"=]*(?:"(?<name>[^"]*)")?[^=]*= *"(?<value>.*)"$/s

/** What is typed anew for the same order isn't what the user asked for, nor what the page itself writes into a locked field. */
const PASSING = /验证码|校验码|动态码|密码|口令|captcha|password|passcode|one-time|\b(otp|pin)\b/i
const PAGES_OWN = /流水|序号|序列号|凭证号|交易号|余额|可用|剩余|serial|trace|reference|balance/i
const SEARCH =
  /^(请?输入)?(站内|全站)?(搜索|搜一搜|search\b)(?!.*(人|户|账|卡|站|城市|地址|目的|银行|payee|recipient|contact))/i
const CLOCK = /\d:\d\d:(?!00)\d\d/
const SECRET_FIELD = /卡号|安全码|有效期|证件号|身份证|card.?(no|num)|\b(cvv|cvc|cvn)2?\b|security code|expir/i
/** A card, an account or an identity card. */
const SECRET_NUMBER = /^\d{13,19}X?$/i

function heldBy({ role, name, type, value, checked, disabled, readonly }: Record<string, unknown>): Part[] {
  // Of an account, some tell what it holds.
  const label = withoutTallies(String(name ?? ''))
  if (checked !== undefined) {
    // The selected tab may be a day, but also one of several pictures that follow each other.
    const isChoice = !/^(tab|button|option)$/.test(String(role)) || termsIn(label).length > 0
    return checked === true && !disabled && label && isChoice ? [partOf(withoutTicking(label))] : []
  }
  // A masked password is only dots.
  if (typeof value !== 'string' || !/[^\s•●*]/.test(value)) return []
  const field = withoutRow(label)
  // A list to choose from may well be searched.
  const isSearch = role === 'searchbox' || (type === 'search' && role !== 'combobox') || SEARCH.test(field)
  const isPagesOwn = (disabled || readonly) && PAGES_OWN.test(field)
  if (isSearch || isPagesOwn || role === 'slider' || PASSING.test(field) || CLOCK.test(value)) return []
  return [partOf(role === 'combobox' ? withoutTallies(value) : value, SECRET_FIELD.test(field))]
}

/** What a text says that one books or pays. */
function termsIn(text: string): string[] {
  const found = [...new Set(termsOf(text).flat())]
  return found.filter((term) => !found.some((it) => it !== term && it.includes(term)))
}

/** Countdowns tick, and so may the figures of the row by which a box in a list is known, but for what they book or pay. */
function withoutTicking(label: string): string {
  const times = timesOfDay(label)
  const steady = label
    .replace(/\d+(\s?[:：]\s?\d\d){1,2}/g, (clock) => (times.includes(clock) ? clock : ''))
    .replace(LEFT_OR_AWAY, '')
  return steady.replace(/〔([^〔〕]*)〕/g, (_, row: string) => {
    const terms = termsIn(row)
    const words = terms.reduce((rest, term) => rest.replace(term, ' '), row).replace(/\d+/g, '')
    return `〔${[words.trim(), ...terms].join('，')}〕`
  })
}

/** Pages rewrite 1234 as "1,234.00", and 62220000 as "6222 0000". Only words keep their blanks. */
function partOf(text: string, isSecret = false): Part {
  const plain = text
    .trim()
    .replace(/(?<=\d),(?=\d{3}(?!\d))|(?<=\d)\.00(?!\d)/g, '')
    .replace(/\s+/g, ' ')
    .replace(/(?<![a-z]) | (?![a-z])/gi, '')
  return isSecret || SECRET_NUMBER.test(plain) || plain.length > MAX_TEXT ? { digest: digestOf(plain) } : plain
}

/** All the numbers of cards could be tried on a plain hash. After a restart an approved step has lost its page anyway. */
const KEY = randomBytes(32)
const digestOf = (text: string) => createHmac('sha256', KEY).update(text).digest('hex')

const textOf = (part: Part) => (typeof part === 'string' ? part : part.digest)
