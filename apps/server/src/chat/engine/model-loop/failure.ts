import { APICallError, type LanguageModelV4FinishReason } from '@ai-sdk/provider'
import { modelErrorCategory } from '@assistant/domain/model-errors'
import { modelErrorCode } from '#core/errors-catalog.ts'
import { redactText } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { RunError } from '../agent.ts'

/** Only the redacted text is kept of a provider's error: its other members hold the request, and maybe the key. */
export function modelFailure(error: unknown): RunError {
  if (error instanceof RunError) return error
  const message = redactText(describe(error))
  const category = modelErrorCategory(message)
  return new RunError(message, modelErrorCode(category), category)
}

/** Puts in front what the category is read from, since providers leave it out of their words. */
function describe(error: unknown): string {
  if (!isRecord(error)) return String(error)
  const message = typeof error.message === 'string' ? error.message : JSON.stringify(error)
  // An error in the middle of a stream has no status of its own, but often names one as its code.
  const status = Number(error.statusCode ?? error.code)
  if (status >= 400 && status < 600) return `${status} ${message}`
  return APICallError.isInstance(error) && error.isRetryable ? `Connection error: ${message}` : message
}

/** Fails unless the model itself ended its answer: half an answer must never pass for a whole one. */
export function requireWholeAnswer(finish: LanguageModelV4FinishReason | undefined): void {
  if (finish?.unified === 'stop' || finish?.unified === 'tool-calls') return
  if (!finish?.raw) throw new Error('网络连接中断，模型的回答没有收完。')
  // A reason that the library doesn't know is a server's own word for "stop", unless it is DeepSeek's for overload.
  if (finish.unified === 'other' && finish.raw !== 'insufficient_system_resource') return
  throw new Error(`模型的回答没有写完（${finish.raw}）。`)
}
