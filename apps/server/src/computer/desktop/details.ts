/**
 * What a page says of an order in mere text. Tickets, hotels and banks name the day, the seats or the payee only there,
 * next to a button that is the same for every order. It is another order once one of these lines has given way to
 * another, as `changedText` finds; lines that only come or go change nothing.
 */
import { pricesIn } from '@assistant/domain/prices'
import { isYes } from '@assistant/domain/yes'
import { parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { withoutRow } from '../policy/steps.ts'
import { type PageSnapshot, pageMembers } from './snapshots.ts'

type Page = Pick<PageSnapshot, 'text' | 'elements' | 'at'>

/** Lines farther from the button are rather of something else. */
const NEAR = 20
const MAX_TEXT = 100

/**
 * The lines around the button with that label, but for what can be clicked, such as a banner. A button in a list has its
 * row instead, but a question is about the page behind it.
 */
export function detailsOnPage(page: Page, label = ''): string[] {
  const name = nameIn(label)
  if (withoutRow(label) !== label && !isYes(name)) return []
  const lines = linesOnPage(page)
  const names = [...page.elements.values()].map(nameIn).toSorted((a, b) => b.length - a.length)
  // Of what one can choose, the chosen is often named once more.
  const text = lines.join('\n')
  const timesIn = (it: string) => text.split(it).length - 1
  const onlyClickable = names.filter((it) => timesIn(it) <= names.filter((other) => other.includes(it)).length)
  const isDetail = (line: string) =>
    !isMadeOf(line, onlyClickable) && !GOES_ON.test(line) && !tellsNow(line, new Date(page.at))

  // Other buttons may stand in its line, and other lines may speak of it.
  const places = lines.flatMap((line, at) => (name && line.includes(name) ? at : []))
  const button = places.findLast((at) => isMadeOf(lines[at] ?? '', names)) ?? places.at(-1) ?? lines.length
  const above = lines
    .slice(0, button + 1)
    .filter(isDetail)
    .slice(-NEAR)
  if (above.some(hasPrice)) return above
  // In a column beside the form, the order comes behind the button, and ends with what it costs.
  const below = lines
    .slice(button + 1)
    .filter(isDetail)
    .slice(0, NEAR)
  return [...above, ...below.slice(0, below.findLastIndex(hasPrice) + 1)]
}

export function linesOnPage({ text }: Pick<Page, 'text'>): string[] {
  return String(pageMembers(parseJson(text)).body ?? '')
    .split('\n')
    .flatMap((line) => head(line.trim(), MAX_TEXT).replace(LONG_NUMBER, endOfNumber) || [])
}

const hasPrice = (line: string) => pricesIn(line).length > 0

/** Whether it says nothing but those names, the longest of which come first. */
const isMadeOf = (line: string, names: string[]) => names.reduce((rest, it) => rest.replace(it, ''), line).trim() === ''

/** The name alone, of `button "确定〔支付 ¥45？〕"`. */
const nameIn = (label: string) => String(parseJson(withoutRow(label).replace(/^\S* /, '')) ?? '')

/** When something will be delivered, or what others have just done. */
const GOES_ON = /预计.*送|前送达|刚[刚才买抢购下拼捐]|\d\s?(?:秒|分钟|小时)前|\b(?:arriving|get it|ago)\b/i

/** As a clock does, or the newest message of a chat. */
function tellsNow(line: string, now: Date): boolean {
  const minutes = now.getHours() * 60 + now.getMinutes()
  const times = [...line.matchAll(/(\d\d?)[:：](\d\d)/g)]
  return times.some(([, hour, minute]) => (1440 + minutes - Number(hour) * 60 - Number(minute)) % 720 < 3)
}

/** Of the numbers of cards and accounts only the end, since the user's card shows these lines. */
const LONG_NUMBER = /\d(?:[ -]?\d){12,}/g
const endOfNumber = (number: string) => `**${number.replace(/\D/g, '').slice(-4)}`
