import { APICallError, type LanguageModelV4FinishReason } from '@ai-sdk/provider'
import { modelErrorCategory } from '@assistant/domain/model-errors'
import { modelErrorCode } from '#core/errors-catalog.ts'
import { redactText } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { RunError } from '../agent.ts'

/** Some providers repeat the whole request behind their words. */
const MAX_LENGTH = 1000

/**
 * Only the beginning of the redacted text is kept of a provider's error: its other members hold the request, and maybe
 * the key.
 */
export function modelFailure(error: unknown): RunError {
  if (error instanceof RunError) return error
  const message = head(redactText(describe(error)), MAX_LENGTH)
  const category = modelErrorCategory(message)
  return new RunError(message, modelErrorCode(category), category)
}

/** What a provider has found too many of, when it refused a call for its size. */
export function excessOf(error: unknown): 'tokens' | 'bytes' | undefined {
  const { message } = modelFailure(error)
  // A complaint about "max_tokens" is one about the answer.
  const tooMany = /^4(00|13)\b.*(context|(?<!_|completion )token|too long|input length|过长)|context_length_exceeded/is
  if (tooMany.test(message)) return 'tokens'
  return /^413\b/.test(message) ? 'bytes' : undefined
}

/** Puts in front what the category is read from, since providers leave it out of their words. */
function describe(error: unknown): string {
  if (!isRecord(error)) return String(error)
  const message = [nameOf(error), wordsOf(error)].filter(Boolean).join(': ')
  // An error in the middle of a stream has no status of its own, but often names one as its code.
  const status = Number(error.statusCode ?? error.code)
  if (status >= 400 && status < 600) return `${status} ${message}`
  if (!APICallError.isInstance(error)) return message
  if (error.isRetryable) return `Connection error: ${message}`
  // The library only says that it can't read the answer. The cause quotes it.
  return error.cause ? describe(error.cause) : message
}

/** As in "insufficient_quota", which is what tells an empty account from a rate limit. */
function nameOf({ data, code }: Record<string, unknown>): string | undefined {
  const refusal = isRecord(data) && isRecord(data.error) ? data.error.code : code
  return typeof refusal === 'string' && /^[a-z]+(_[a-z]+)+$/.test(refusal) ? refusal : undefined
}

/** Of an error in a form that the library doesn't know, as from another maker behind the same API, it keeps no words. */
function wordsOf(error: Record<string, unknown>): string {
  const { data, responseBody, message } = error
  const isUnread = data === undefined && typeof responseBody === 'string' && /^\s*{/.test(responseBody)
  if (isUnread) return responseBody
  return typeof message === 'string' ? message : JSON.stringify(error)
}

/** Fails unless the model itself ended its answer: half an answer must never pass for a whole one. */
export function requireWholeAnswer(finish: LanguageModelV4FinishReason | undefined): void {
  if (finish?.unified === 'stop' || finish?.unified === 'tool-calls') return
  if (!finish?.raw) throw new Error('网络连接中断，模型的回答没有收完。')
  if (finish.raw === 'insufficient_system_resource') throw new Error(`模型繁忙，回答没有写完（${finish.raw}）。`)
  // A reason that the library doesn't know is a server's own word for "stop".
  if (finish.unified !== 'other') throw new Error(`模型的回答没有写完（${finish.raw}）。`)
}
