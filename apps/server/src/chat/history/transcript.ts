/** A conversation as plain lines, for a model that reads about it rather than takes part in it. */

import { head, tail } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ChatMessage, estimateTokens } from '../messages/types.ts'
import { wholeResult } from './older-results.ts'
import { readContent } from './pictures.ts'

const MAX_WORDS_LENGTH = 2000
const MAX_RESULT_LENGTH = 1000
const MAX_ARGUMENTS_LENGTH = 300
const MAX_PICTURE_MARKS = 3

export function transcript(messages: readonly ChatMessage[]): string {
  return messages.flatMap((message) => linesOf(message, (text) => clip(text, MAX_RESULT_LENGTH))).join('\n')
}

/** A transcript whose results share `length` characters. What a sum or a decision needs may well stand at their end. */
export function readingTranscript(messages: readonly ChatMessage[], length: number): string {
  const share = Math.floor(length / messages.filter(({ role }) => role === 'tool').length)
  const half = Math.floor(Math.max(MAX_RESULT_LENGTH, share) / 2)
  const bothEnds = (text: string) =>
    text.length > 2 * half ? head(text, half) + zhCN.history.clippedMiddle + tail(text, half) : text
  return messages.flatMap((message) => linesOf(message, bothEnds)).join('\n')
}

/** The last whole lines that fit into `budget` tokens, under a mark when any were left out. */
export function newest(text: string, budget: number): string {
  if (estimateTokens(text) <= budget) return text
  const lines = text.split('\n')
  let tokens = 0
  const lastLeftOut = lines.findLastIndex((line) => {
    tokens += estimateTokens(line) + 1
    return tokens > budget
  })
  return `${zhCN.history.clipped}\n${lines.slice(lastLeftOut + 1).join('\n')}`
}

function linesOf(message: ChatMessage, cutResult: (text: string) => string): string[] {
  const { user, assistant, tool, called } = zhCN.history
  switch (message.role) {
    case 'user':
      return [`${user}：${clip(oneLine(message), MAX_WORDS_LENGTH)}`]
    case 'tool':
      return [`${tool}：${cutResult(oneLine(wholeResult(message)))}`]
    case 'assistant': {
      const words = oneLine(message)
      const calls = (message.toolCalls ?? []).map(
        (call) => `${called(call.function.name)} ${clip(call.function.arguments, MAX_ARGUMENTS_LENGTH)}`,
      )
      const bodies = words.trim() ? [clip(words, MAX_WORDS_LENGTH), ...calls] : calls
      return bodies.map((body) => `${assistant}：${body}`)
    }
    default:
      return []
  }
}

/** Without line breaks, a web page in a result can't begin a line in the user's name. */
function oneLine(message: ChatMessage): string {
  const { text, pictures } = readContent(message)
  return (text + zhCN.history.image.repeat(Math.min(pictures, MAX_PICTURE_MARKS))).replace(/\s+/g, ' ')
}

function clip(text: string, length: number): string {
  return text.length > length ? head(text, length) + zhCN.history.clipped : text
}
