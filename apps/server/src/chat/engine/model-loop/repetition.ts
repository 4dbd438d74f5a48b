import { isRecord, parseJson } from '#core/util/json.ts'
import type { ChatMessage, ToolCall } from '../../messages/types.ts'
import { parseArguments } from '../arguments.ts'

const MAX_FAILURES = 10

/** Notices a model that goes in circles. Only errors count: to ask again how far a command has got is no fault. */
export class Repetition {
  /** How often each step has failed since something last went well. */
  readonly #failures = new Map<string, number>()

  /** Whether these calls have now met the same errors ten times, with nothing but failures between. */
  isEndless(calls: readonly ToolCall[], results: readonly ChatMessage[]): boolean {
    const errors = results.map(({ content }) => content).filter(isError)
    if (errors.length === 0) {
      this.#failures.clear()
      return false
    }
    const step = JSON.stringify([calls.map(whatIsAsked), errors])
    const times = (this.#failures.get(step) ?? 0) + 1
    this.#failures.set(step, times)
    return times === MAX_FAILURES
  }
}

/** Each command is given an id of its own, and arguments that are no JSON can be broken in ever new ways. */
function whatIsAsked({ function: { name, arguments: text } }: ToolCall): unknown[] {
  const args = parseArguments(text)
  return [name, isRecord(args) ? { ...args, operationId: undefined } : args]
}

function isError(content: ChatMessage['content']): boolean {
  const result = typeof content === 'string' ? parseJson(content) : undefined
  return isRecord(result) && Boolean(result.error)
}
