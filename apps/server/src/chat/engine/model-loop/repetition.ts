import { isRecord, parseJson } from '#core/util/json.ts'
import type { ChatMessage, ToolCall } from '../../messages/types.ts'

const MAX_IN_A_ROW = 10

/** Notices a model that goes in circles. Only errors count: to ask again how far a command has got is no fault. */
export class Repetition {
  #last = ''
  #times = 0

  /** Whether these calls have now met the same errors in ten steps in a row. */
  isEndless(calls: readonly ToolCall[], results: readonly ChatMessage[]): boolean {
    const errors = results.map(({ content }) => content).filter(isError)
    const step = errors.length > 0 ? JSON.stringify([calls.map((call) => call.function), errors]) : ''
    this.#times = step && step === this.#last ? this.#times + 1 : 1
    this.#last = step
    return this.#times === MAX_IN_A_ROW
  }
}

function isError(content: ChatMessage['content']): boolean {
  const result = typeof content === 'string' ? parseJson(content) : undefined
  return isRecord(result) && Boolean(result.error)
}
