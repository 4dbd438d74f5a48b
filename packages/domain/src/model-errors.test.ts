/*
 * Pins how a provider's error text is sorted, by giving each sample to both `modelIssue` and
 * `modelErrorCategory`. The second calls the first, so a changed pattern in one can move the
 * results of both. Many samples fit several patterns, and so fix the order of the checks.
 */
import { expect, test } from 'vitest'
import { modelErrorCategory, modelIssue } from './model-errors.ts'

// Order decides "429 Insufficient Balance": the credit check runs before the one for 429, so it is
// "auth", not "rate". "4010 tokens" stays unknown because `\b401\b` wants a whole number, and the
// line break in "api_key is\ninvalid" needs the pattern's `s` flag.
test.each([
  ['401 Unauthorized', 'key', 'auth'],
  ['Invalid API key provided', 'key', 'auth'],
  ['Your api_key is\ninvalid', 'key', 'auth'],
  ['模型档案「main」没有可用的 API key（env:X_API_KEY）。', 'key', 'auth'],
  ['HTTP 403', undefined, 'auth'],
  ['402 Payment Required', undefined, 'auth'],
  ['429 Insufficient Balance', undefined, 'auth'],
  ['429 insufficient_quota: You exceeded your current quota', undefined, 'auth'],
  ['429 您的账户已欠费，请充值后重试', undefined, 'auth'],
  ['账户余额不足', undefined, 'auth'],
  ['429 Your account org-1<ak-2> is suspended, please recharge.', undefined, 'auth'],
  ['429 Please check your account balance', undefined, 'auth'],
  ['400 Access denied, please make sure your account is in good standing.', undefined, 'auth'],
  ['4010 tokens', undefined, 'unknown'],
  ['429 from an overloaded upstream', undefined, 'rate'],
  ['rate_limit_exceeded', undefined, 'rate'],
  ['503 Service Unavailable', undefined, 'busy'],
  ['501 Not Implemented', undefined, 'unknown'],
  ['connection error after timeout', 'connection', 'timeout'],
  ['fetch failed', 'connection', 'network'],
  ['400 Bad Request', undefined, 'bad_request'],
  ['no model configured (network)', 'missing', 'unknown'],
])('%j has the issue %s and the category %s', (text, issue, category) => {
  expect([modelIssue(text), modelErrorCategory(text)]).toEqual([issue, category])
})
