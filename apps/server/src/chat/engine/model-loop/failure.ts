import { APICallError, type LanguageModelV4FinishReason } from '@ai-sdk/provider'
import { isOutOfCredit, type ModelErrorCategory, modelErrorCategory } from '@assistant/domain/model-errors'
import { modelErrorCode } from '#core/errors-catalog.ts'
import { redactText } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { RunError } from '../agent.ts'
import type { Excess } from './types.ts'

/** Some providers repeat the whole request behind their words. */
const MAX_LENGTH = 1000

/** What a status says of a failure. Providers' words are no guide beside it: they quote field names and numbers. */
const CATEGORIES = new Map<number | undefined, ModelErrorCategory>([
  [400, 'bad_request'],
  [401, 'auth'],
  [402, 'auth'],
  [403, 'auth'],
  [413, 'bad_request'],
  [415, 'bad_request'],
  [422, 'bad_request'],
  [429, 'rate'],
  [500, 'busy'],
  [502, 'busy'],
  [503, 'busy'],
  [504, 'busy'],
])
const REFUSED_KEY = /api.?key.{0,20}(not valid|invalid|incorrect|expired)|(invalid|incorrect|expired).{0,20}api.?key/is

/**
 * Only the beginning of the redacted text is kept of a provider's error: its other members hold the request, and maybe
 * the key.
 */
export function modelFailure(error: unknown): RunError {
  if (error instanceof RunError) return error
  const status = statusOf(error)
  const words = describe(error)
  const message = head(redactText(status ? `${status} ${words}` : words), MAX_LENGTH)
  const category = categoryOf(message, status)
  return new RunError(message, modelErrorCode(category), category, status)
}

function categoryOf(message: string, status: number | undefined): ModelErrorCategory {
  const category = CATEGORIES.get(status) ?? modelErrorCategory(message)
  // Some providers refuse a key with a 400, and an empty account with a 429 as if waiting helped.
  return isOutOfCredit(message) || (status === 400 && REFUSED_KEY.test(message)) ? 'auth' : category
}

/**
 * Words on the length of what was sent. Not any mention of a context or a token: an "unexpected token" is an error of
 * form, and "max_tokens" is about the answer.
 */
const TOO_LONG = new RegExp(
  [
    /context.{0,3}(length|window|size|limit)/,
    /\b(prompt|inputs?|messages|request(?! (entity|body)))\b(?![.[])[^.:]{0,20}(too (long|large)|length)/,
    /length of (the )?(prompt|input|messages)/,
    /\binputs\b.{0,20}less than \d+ tokens/,
    /(?<!_|completion |output )tokens?\b[^.:]{0,40}(exceed|limit|<=|in the prompt)/,
    /(上下文|请求|输入|内容|文本|prompt|(?<![a-z_]|max |输出 ?)tokens?).{0,12}([过超]长|超[出过限])/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

/** Words on another limit than the model's window, such as one of tokens per minute. */
const OTHER_LIMIT = new RegExp(
  [
    /per.(sec|min|hour|day)|daily|\b[rtq]p[smd]\b|quota|concurren|time.?out|timed out|took too long|again (in|later)/,
    /每[秒天日]|[今当]日|分钟|频|次数|并发|额度|配额|时间|超时|有效期|稍后|参数/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

/**
 * What a provider has found too many of, when it refused a call for that. Few say in plain words that they mind a picture:
 * after any other 400 it is worth one try without them.
 */
export function excessOf(error: unknown): Excess | undefined {
  const { message, status, category } = modelFailure(error)
  // Some say it with 422 or 500, or where the answer should stand, and say much else so.
  const mayRefuseSize = [422, 500, undefined].includes(status) && category !== 'auth' && category !== 'rate'
  const refusesSize = status === 400 || status === 413 || (mayRefuseSize && !OTHER_LIMIT.test(message))
  if ((refusesSize && TOO_LONG.test(message)) || /context_length_exceeded/i.test(message)) return 'tokens'
  if (status === 413) return 'bytes'
  if (status === 400) return 'pictures'
  // A local server fails at a picture for which its model has no eyes.
  const refusesPart = status === 415 || status === 422 || (status === 500 && /not supported/i.test(message))
  return refusesPart && /image|picture|\bvision\b|图片|图像/i.test(message) ? 'pictures' : undefined
}

export function tooLong(): RunError {
  return new RunError(zhCN.models.tooLong, modelErrorCode('bad_request'), 'bad_request')
}

/** An error in the middle of a stream has no status of its own, but often names one as its code. */
function statusOf(error: unknown): number | undefined {
  const status = isRecord(error) ? Number(error.statusCode ?? error.code) : Number.NaN
  return status >= 400 && status < 600 ? status : undefined
}

function describe(error: unknown): string {
  if (!isRecord(error)) return String(error)
  const message = [nameOf(error), wordsOf(error)].filter(Boolean).join(': ')
  if (statusOf(error) || !APICallError.isInstance(error)) return message
  if (error.isRetryable) return `Connection error: ${message}`
  // The library only says that it can't read the answer. The cause quotes it.
  return error.cause ? describe(error.cause) : message
}

/** As in "insufficient_quota", which is what tells an empty account from a rate limit. */
function nameOf({ data, code }: Record<string, unknown>): string | undefined {
  const refusal = isRecord(data) && isRecord(data.error) ? data.error.code : code
  return typeof refusal === 'string' && /^[a-z]+(_[a-z]+)+$/.test(refusal) ? refusal : undefined
}

/** The library keeps no words of an error whose form it doesn't know, as from another maker behind the same API. */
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
