/**
 * What tools have read goes to the model again with each message, and soon outweighs all that was said. So of results
 * that it has worked with, the model is sent less. The thread keeps them whole, and a tool reads them there again.
 */
import { isRecord, parseJson } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ChatMessage } from '../messages/types.ts'
import { findJson, mapTexts } from './browser-results.ts'
import { findPage } from './browser-snapshot.ts'

/** Up to this length a text stays whole. */
const SHORT = 2000
const KEPT = 1000
const UNSEEN = '这张图现在看不到了：对话里没写出来的，重新读它再说。'

const WHOLE = Symbol('whole result')
type Result = ChatMessage & { [WHOLE]?: ChatMessage }

/** A result of an earlier turn: a page without its elements' numbers, and what told of a picture, which is gone. */
export const pastResult = remembered((result) =>
  shortened(result, (text) => pastPage(text) ?? pastAction(text) ?? pastPicture(text) ?? text),
)

/** A result from before a pause: only the beginning. A page still has its address and its tab. */
export const olderResult = remembered((result) => {
  const cut = (text: string) => (text.length > SHORT ? head(text, KEPT) + zhCN.history.olderResult(result.id) : text)
  return shortened(result, (text) => pastPage(text, cut) ?? pastAction(text) ?? pastPicture(text) ?? cut(text))
})

/** What a shortened result was made of. Any other message is returned itself. */
export function wholeResult(message: Result): ChatMessage {
  return message[WHOLE] ?? message
}

/** Changes each message once: a long thread would otherwise be read, and measured, anew in each turn. */
export function remembered<Given extends unknown[]>(change: (message: ChatMessage, ...given: Given) => ChatMessage) {
  const changed = new WeakMap<ChatMessage, ChatMessage>()
  return (message: ChatMessage, ...given: Given): ChatMessage => {
    const known = changed.get(message) ?? change(message, ...given)
    changed.set(message, known)
    return known
  }
}

function shortened(result: ChatMessage, rewrite: (text: string) => string): Result {
  const shorter = mapTexts(result, rewrite)
  return shorter === result ? result : { ...shorter, [WHOLE]: result }
}

/** Nothing for a text that holds no page. */
function pastPage(text: string, rewriteBody = (body: string) => body): string | undefined {
  if (!text.includes('"snapshotId"')) return undefined
  const { value: answer, prefix = '', suffix = '' } = findJson(text)
  const found = findPage(answer)
  if (!found) return undefined
  const { elements, axTargets, snapshotId, documentKey, ...page } = found.page
  if (typeof page.body === 'string') page.body = rewriteBody(page.body)
  return prefix + JSON.stringify(found.page === found.value ? page : { ...found.value, page }) + suffix
}

/** An action on a remote desktop. Nothing for any other text. */
function pastAction(text: string): string | undefined {
  if (!text.includes('"action":"desktop ')) return undefined
  const { value: answer, prefix = '', suffix = '' } = findJson(text)
  if (!isRecord(answer) || !answer.screenshot) return undefined
  const { status, action, warning } = answer
  return prefix + JSON.stringify({ status, action, warning }) + suffix
}

/** A picture file, of which the thread keeps no picture. A model would answer from its name. Nothing for any other text. */
function pastPicture(text: string): string | undefined {
  if (!text.includes('"message":"图片「')) return undefined
  const answer = parseJson(text)
  return isRecord(answer) && answer.format ? JSON.stringify({ ...answer, message: UNSEEN }) : undefined
}
