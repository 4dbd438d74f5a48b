/** What no fold may take away can still be too long for the model. Then it reads the beginning, and is told so. */
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { textOf } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'
import { mapTexts } from './browser-results.ts'

type Fits = (messages: ChatMessage[]) => boolean

/** How short a text may get. Of many at once less must do, as after a refusal: a model can read them again, one by one. */
const SHORTEST = 1000
const SHORTEST_AT_NEED = 300
/** How close to the limit the cut has to come. */
const PRECISION = 100

/**
 * Cuts the longest texts until all of it fits, as far as that goes: first those of tool results, then what the user said
 * before the message that is to be answered, which would otherwise keep a thread from ever being answered again.
 */
export function shortened(
  messages: ChatMessage[],
  { userMessageId, isRefused = false }: { userMessageId: string; isRefused?: boolean },
  fits: Fits,
): ChatMessage[] {
  const { resultCut, clipped } = zhCN.history
  const results = messages.filter(({ role }) => role === 'tool').length
  const share = isRefused ? 0 : Math.floor((2 * SHORTEST) / results)
  const shortest = Math.min(SHORTEST, Math.max(SHORTEST_AT_NEED, share))
  const shorter = withTextsCut(messages, ({ role }) => role === 'tool', { shortest, mark: `\n${resultCut}` }, fits)
  if (fits(shorter)) return shorter
  const asked = shorter.findIndex(({ id }) => id === userMessageId)
  const earlier = new Set(shorter.slice(0, Math.max(asked, 0)))
  const isEarlier = (message: ChatMessage) => message.role === 'user' && earlier.has(message)
  return withTextsCut(shorter, isEarlier, { shortest: SHORTEST, mark: clipped }, fits)
}

function withTextsCut(
  messages: ChatMessage[],
  mayCut: (message: ChatMessage) => boolean,
  { shortest, mark }: { shortest: number; mark: string },
  fits: Fits,
): ChatMessage[] {
  const clip = (length: number) => (text: string) => (text.length > length ? head(text, length) + mark : text)
  const cutTo = (length: number) =>
    messages.map((message) => (mayCut(message) ? mapTexts(message, clip(length)) : message))
  let kept = shortest
  let longest = Math.max(...messages.filter(mayCut).map(({ content }) => textOf(content, '').length))
  while (longest - kept > PRECISION) {
    const middle = Math.floor((kept + longest) / 2)
    if (fits(cutTo(middle))) kept = middle
    else longest = middle
  }
  return cutTo(kept)
}
