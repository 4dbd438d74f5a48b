/**
 * A thread grows for years, and every answer brings the page all of it. Of what tools read long ago, the page gets the
 * beginnings; whoever wants the whole reads the thread's messages.
 */
import { MAX_JSON_DEPTH, nestsDeeperThan, parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withoutPictures } from '../history/pictures.ts'
import { type ChatMessage, isFromUser } from '../messages/types.ts'

/** Results since so many of the user's messages stay whole. */
const RECENT_MESSAGES = 50
const MAX_TEXT = 2000

/** Messages that stay whole are returned themselves, and the others are the same objects each time. */
export function withOldResultsCut(messages: readonly ChatMessage[]): ChatMessage[] {
  let asked = 0
  const recent = messages.findLastIndex((message) => isFromUser(message) && ++asked === RECENT_MESSAGES)
  return messages.map((message, index) => (index < recent && message.role === 'tool' ? shortened(message) : message))
}

const cuts = new WeakMap<ChatMessage, ChatMessage>()

function shortened(message: ChatMessage): ChatMessage {
  const known = cuts.get(message)
  if (known) return known
  // Half a picture would be a broken one.
  const { content, ...others } = withoutPictures(message)
  const short: ChatMessage = { ...others, content: typeof content === 'string' ? cutText(content) : cutTexts(content) }
  const kept = JSON.stringify(short).length < JSON.stringify(message).length ? short : message
  cuts.set(message, kept)
  return kept
}

/** Of JSON the texts in it are cut, so that a card still finds its ids, titles and addresses. */
function cutText(text: string): string {
  if (text.length <= MAX_TEXT) return text
  // What Chrome answers begins with a line of JSON, which more may follow.
  const end = text.indexOf('\n')
  const line = end < 0 ? undefined : cutJson(text.slice(0, end))
  return cutJson(text) ?? (line === undefined ? cutWords(text) : line + cutWords(text.slice(end)))
}

function cutWords(text: string): string {
  return text.length > MAX_TEXT ? head(text, MAX_TEXT) + zhCN.history.clipped : text
}

function cutJson(text: string): string | undefined {
  const value = /^\s*[[{]/.test(text) ? parseJson(text) : undefined
  return value === undefined || nestsDeeperThan(value, MAX_JSON_DEPTH) ? undefined : JSON.stringify(cutTexts(value))
}

function cutTexts<Value>(value: Value): Value {
  if (typeof value === 'string') return cutText(value) as Value
  if (Array.isArray(value)) return value.map(cutTexts) as Value
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, cutTexts(member)])) as Value
}
