/*
 * Pins down how `excessOf` reads a provider's refusal: too many tokens, too many bytes, perhaps a
 * picture, or none of these. Every case pairs real-looking wording with a status, because the same
 * words count differently under a 400, a 413, a 422 or no status at all.
 */
import { APICallError } from '@ai-sdk/provider'
import { expect, test } from 'vitest'
import { excessOf } from './failure.ts'

const refusal = (message: string, statusCode = 400) =>
  new APICallError({ message, statusCode, url: '', requestBodyValues: {}, data: {} })

test.each([
  'Prompt 超长',
  'token数量超过上限',
  '请求内容超出模型最大长度限制',
  '输入内容过长，请缩短后重试',
  'length of prompt_tokens must be less than max_seq_len',
  'Input validation error: `inputs` must have less than 4096 tokens. Given: 5000',
  "This model's maximum context length is 8192 tokens. However, your messages resulted in 9001 tokens.",
  'prompt is too long: 215000 tokens > 200000 maximum',
  'The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).',
  '<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 129024]',
  'Input validation error: `inputs` tokens + `max_new_tokens` must be <= 4096. Given: 5000 `inputs` tokens',
  'Invalid request: Your request exceeded model token limit: 8192',
  'the request exceeds the available context size. try increasing the context size or enable context shift',
])('a refusal for the length of the text: %s', (message) => {
  // The same words with 422, with 500 and as a bare error without a status. Together with the
  // plain 400 that makes four inputs, and each must give "tokens".
  const elsewhere = [refusal(message, 422), refusal(message, 500), new Error(`{"error":{"message":"${message}"}}`)]
  expect([refusal(message), ...elsewhere].map(excessOf)).toEqual(Array(4).fill('tokens'))
})

test.each([
  'Rate limit reached for small in organization o on tokens per min (TPM): Limit 10000, Used 9000. Try again in 12s.',
  'Daily token limit exceeded',
  '您的账户每分钟token用量超过限制',
  '请求频率超过限制，请稍后再试',
  'token已超过有效期',
  'The request took too long to process',
])('a failure at another limit than the length: %s', (message) => {
  // A 400 is left out on purpose: there `excessOf` doesn't look for another limit, so "Daily token
  // limit exceeded" would count as "tokens". The empty slots of `Array(3)` equal `undefined` here.
  expect([refusal(message, 422), refusal(message, 500), new Error(message)].map(excessOf)).toEqual(Array(3))
})

test.each([
  'Unexpected token < in JSON at position 0',
  'Unsupported parameter: temperature is not supported with this model.',
  'max_tokens exceeds the limit 8192',
  'max_tokens 超过上限',
  "'max_tokens' is too large: 99999. This model supports at most 16384 completion tokens.",
  "Invalid schema for function 'look': In context=(), object schema missing properties",
  "Invalid 'messages[3].tool_calls[0].id': string too long. Expected a string with maximum length 40",
  'messages[1]: unknown variant `image_url`, expected `text`',
  'image exceeds 5 MB maximum: 6291456 bytes > 5242880 bytes',
  '内容包含敏感词',
])('a refusal that may be for a picture, and not for the length: %s', (message) => {
  // Without words on length, a 400 falls through to "pictures". In "max_tokens exceeds the limit
  // 8192" the underscore before "tokens" keeps the pattern from matching. A 403 is about access,
  // so nothing is left out for it.
  expect(excessOf(refusal(message))).toBe('pictures')
  expect(excessOf(refusal(message, 403))).toBeUndefined()
})

test.each([
  ['413 Request Entity Too Large', 'bytes'],
  ['http: request body too large', 'bytes'],
  ['Request too large for model `small` on tokens per minute (TPM): Limit 6000, Requested 9000', 'tokens'],
])('a 413 with "%s" is for %s', (message, excess) => {
  // "Request Entity" and "request body" are excluded from the words on length, so these 413s mean
  // bytes. "Request too large" matches, and a 413 isn't checked for a limit per minute, so the
  // third gives "tokens".
  expect(excessOf(refusal(message, 413))).toBe(excess)
})
