/**
 * What a page says of an order in mere text. Tickets, hotels and banks name the day, the seats or the payee only there,
 * next to a button that is the same for every order. `replacedLine` tells whether it has become another.
 */
import { isYes } from '@assistant/domain/yes'
import { parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { withoutRow } from '../policy/steps.ts'
import { type PageSnapshot, pageMembers } from './snapshots.ts'

/** How many lines above the button are rather of the order than of something else, and how many below it. */
export const NEAR = 20
const MAX_TEXT = 100

/**
 * Up to `most` lines below the button with that label, and then those above it, but for what can be clicked, such as a
 * banner. A button in a list has its row instead, but a question is about the page behind it.
 */
export function detailsOnPage(
  { text, elements, at }: Pick<PageSnapshot, 'text' | 'elements' | 'at'>,
  label = '',
  most = Number.POSITIVE_INFINITY,
): string[] {
  const name = nameIn(label)
  if (withoutRow(label) !== label && !isYes(name)) return []
  const names = [...elements.values()].map(nameIn).toSorted((a, b) => b.length - a.length)
  const isClickable = (line: string) => names.reduce((rest, it) => rest.replace(it, ''), line).trim() === ''
  const isDetail = (line: string) => !isClickable(line) && !GOES_ON.test(line) && !tellsNow(line, new Date(at))

  const lines = String(pageMembers(parseJson(text)).body ?? '')
    .split('\n')
    .flatMap((line) => head(line.trim(), MAX_TEXT).replace(LONG_NUMBER, endOfNumber) || [])
  const places = lines.flatMap((line, at) => (name && line.includes(name) ? at : []))
  // Other buttons may stand in its line, and other lines may speak of it.
  const button = places.findLast((at) => isClickable(lines[at] ?? '')) ?? places.at(-1) ?? lines.length
  const above = lines.slice(0, button + 1).filter(isDetail)
  const below = lines.slice(button + 1).filter(isDetail)
  return [...below.slice(0, most), ...above.slice(-most)]
}

/** The name alone, of `button "确定〔支付 ¥45？〕"`. */
const nameIn = (label: string) => String(parseJson(withoutRow(label).replace(/^\S* /, '')) ?? '')

/** When something will be delivered, or what others have just done. */
const GOES_ON = /预计.*送|前送达|刚刚|\d\s?(?:秒|分钟|小时)前|\b(?:arriving|get it|ago)\b/i

/** As a clock does, or the newest message of a chat. */
function tellsNow(line: string, now: Date): boolean {
  const minutes = now.getHours() * 60 + now.getMinutes()
  const times = [...line.matchAll(/(\d\d?)[:：](\d\d)/g)]
  return times.some(([, hour, minute]) => (1440 + minutes - Number(hour) * 60 - Number(minute)) % 720 < 3)
}

/** Of the numbers of cards and accounts only the end, since the user's card shows these lines. */
const LONG_NUMBER = /\d(?:[ -]?\d){12,}/g
const endOfNumber = (number: string) => `**${number.replace(/\D/g, '').slice(-4)}`
