/**
 * Providers describe their failures in free text. Sorting that text lets the chat show a fitting error, and lets
 * logs and reports group failures without quoting them.
 */

/** A failure that the user can mend: no model set up, a key missing or refused, a provider out of reach. */
export type ModelIssue = 'missing' | 'key' | 'connection'

export type ModelErrorCategory = 'auth' | 'rate' | 'busy' | 'timeout' | 'network' | 'bad_request' | 'unknown'

export function modelIssue(text: string): ModelIssue | undefined {
  if (/还没有配置模型|未配置模型|no model configured/i.test(text)) return 'missing'
  if (/\b401\b|authentication fails|invalid.*key|api.?key.*invalid|没有可用的 API key/is.test(text)) return 'key'
  if (/connection error|fetch failed|failed to fetch|ECONNREFUSED|ENOTFOUND|network|网络|连不上/i.test(text)) {
    return 'connection'
  }
  return undefined
}

const OUT_OF_CREDIT = [
  /^402\b|payment required|insufficient.(balance|quota|credit)|credit balance|in good standing|余额不足|欠费/i,
  /your account\b.{0,99}\bsuspended|check your account balance/i,
]

/** The account behind the key has run dry. Some providers say so with a 429, as if waiting helped. */
export function isOutOfCredit(text: string): boolean {
  return OUT_OF_CREDIT.some((pattern) => pattern.test(text))
}

/** The first category that fits: a text often names several. */
export function modelErrorCategory(text: string): ModelErrorCategory {
  const issue = modelIssue(text)
  if (issue === 'key' || isOutOfCredit(text) || /\b403\b|unauthorized|forbidden/i.test(text)) return 'auth'
  if (/\b429\b|rate.limit|too many requests|请求太频繁/is.test(text)) return 'rate'
  if (/\b50[0234]\b|overloaded|unavailable|模型繁忙/i.test(text)) return 'busy'
  if (/timeout|timed out|超时|太久/i.test(text)) return 'timeout'
  if (issue === 'connection') return 'network'
  if (/\b(400|413|422)\b|(bad|invalid).request/is.test(text)) return 'bad_request'
  return 'unknown'
}

const PASSING: readonly (string | undefined)[] = ['rate', 'busy', 'timeout', 'network'] satisfies ModelErrorCategory[]

/** Whether the same call may well succeed a little later. */
export function mayPass(category: string | undefined): boolean {
  return PASSING.includes(category)
}
