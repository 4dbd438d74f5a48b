import { describe, expect, test } from 'vitest'
import {
  maskText,
  redact,
  redactText,
  rememberCredential,
  rememberNamedSecret,
  rememberSecret,
  rememberTyped,
} from './redact.ts'

// Remembered values stay for the life of the test process, so each is one that no other test uses.

describe('redactText', () => {
  test.each([
    ['Authorization: bearer a.b-c/d=', 'Authorization: [redacted]'],
    ['sk-abcdefghijkl xai-abcdefghijkl gsk_abcdefghijkl AIzaabcdefghijkl', '[redacted] '.repeat(4).trim()],
    ['jwt eyJhbGciOiJIUzI1.eyJzdWIiOiIxMjM0.c2ln!', 'jwt [redacted]!'],
    ['task-abcdefghijklmnop sk-short', 'task-abcdefghijklmnop sk-short'],
    [`Bearer \${MCP_TOKEN}`, `Bearer \${MCP_TOKEN}`],
  ])('%j becomes %j', (text, expected) => {
    expect(redactText(text)).toBe(expected)
  })

  test('replaces the longest remembered value whole, pattern characters and all', () => {
    rememberSecret(' zq(a+b.$ ')
    rememberSecret('zq(a+b.$[longer]')
    expect(redactText('zq(a+b.$[longer], zq(a+b.$, zq(a+bx$')).toBe('[redacted], [redacted], zq(a+bx$')
  })

  test('keeps a reference whose name is also a secret', () => {
    rememberSecret('ZQ_REFERENCE')
    expect(redactText(`\${ZQ_REFERENCE} ZQ_REFERENCE`)).toBe(`\${ZQ_REFERENCE} [redacted]`)
  })

  test('never searches for short values', () => {
    rememberSecret('  zq-four  ')
    rememberCredential('default')
    rememberNamedSecret('url', 'token', 'a/b/c')
    expect(redactText('zq-four default a/b/c a%2Fb%2Fc')).toBe('zq-four default a/b/c a%2Fb%2Fc')
  })

  test.each([
    ['env', 'MYTOKENS', 'zq-env-value', 'zq-env-value', '[redacted]'],
    ['header', 'MYTOKENS', 'zq-header-value', 'zq-header-value', 'zq-header-value'],
    [
      'header',
      'Authorization',
      'Basic zq-basic-value',
      'Basic zq-basic-value, zq-basic-value',
      '[redacted], [redacted]',
    ],
    ['url', 'ak', 'zq/url+value', '?ak=zq%2Furl%2Bvalue', '?ak=[redacted]'],
    ['env', 'MYSQL_PASS', 'zq-pass-value', 'zq-pass-value', '[redacted]'],
    ['env', 'SEARCH_KEYWORDS', '京都的咖啡馆和书店', '京都的咖啡馆和书店', '京都的咖啡馆和书店'],
    ['env', 'SEARCH_KEYWORDS', 'summer zqsale', 'summer zqsale', 'summer zqsale'],
  ])('a value of the %s %s', (kind, name, value, text, expected) => {
    rememberNamedSecret(kind, name, value)
    expect(redactText(text)).toBe(expected)
  })
})

test.each([
  ['maps.env.GITHUB_PAT', 'zq-pat-value', true],
  ['mail.env.授权码', 'zqabcdefghijklmn', true],
  ['maps.env.API_KEY', '/home/zq/api', true],
  ['keys.env.NOTES_DIR', '/home/zq/notes', false],
  ['mail.env.SMTP_USER', 'zq@example.com', false],
  ['mail.env.SMTP_USER', 'zqsan1988', false],
  ['notes.env.TIME_ZONE', 'Asia/Shanghai', false],
  ['notes.env.MODEL', 'gpt-4o-mini', false],
  ['notes.env.NOTES_PATH', './zq-notes/2026', false],
  ['notes.env.AUTHOR', 'DeepSeek-V3', false],
  ['jira.env.JIRA_PROJECT_KEY', 'ZQNOTES-2026', false],
  ['db.env.DATABASE', 'localhost:5432/zq', false],
  ['git.env.GIT_AUTHOR_NAME', 'Zhang Zqsan', false],
  ['weather.env.CITY', 'New Zqork', false],
  ['cloud.env.PROJECT', 'sturdy-zq-412309', false],
  ['db.env.DATABASE', 'postgres://root:dragon@localhost/db', true],
  ['db.env.DATABASE', 'Server=zq;Uid=sa;Pwd=dragon', true],
  ['chain.env.WALLET', 'zebra able about above', true],
  ['mail.env.SMTP_PASS', 'zqab-cdef-ghij-klmn', true],
  ['mail.env.MAIL_PW', 'zq-dragon-42', true],
  ['home.variables.访问令牌', 'zq-horse-42', true],
  ['keys.env.ACCOUNT', '7c9e6679-7425-40de-944b-e07fc1f90ae7', true],
])('what was typed as %s is kept out of the log: %j %s', (field, value, isHidden) => {
  rememberTyped(field, value)
  expect(redactText(value)).toBe(isHidden ? '[redacted]' : value)
})

test('a phone number that is a password stays readable, though not in a log', () => {
  rememberSecret('13800138000')
  rememberSecret('zq-13800138000')
  const text = '13800138000, zq-13800138000'
  expect([maskText(text), redactText(text)]).toEqual(['13800138000, [redacted]', '[redacted], [redacted]'])
})

test.each([
  ['xai-methods-2026.pdf', true],
  ['<div class="sk-folding-cube">', true],
  ['sk-9f8e7d6c5b4a3928', false],
  ['每次请求都带上 Bearer token。', true],
  ['Send a Bearer Token.', true],
  ['Authorization: Bearer YOUR_API_KEY', true],
  ['Authorization: Bearer hunter', false],
  ['"Bearer hunter"', false],
  ['auth=Bearer hunter', false],
  ['Bearer a1b2c3', false],
])('of %j a reader gets all: %s, a log never', (text, whole) => {
  expect([maskText(text) === text, redactText(text)]).toEqual([whole, expect.stringContaining('[redacted]')])
})

describe('redact', () => {
  test('hides secret fields and texts at any depth', () => {
    expect(
      redact({ apiKey: 1, keyName: 'a', list: [{ token: 'x' }, 'Bearer x'], map: new Map([[1, 'Bearer x']]) }),
    ).toEqual({
      apiKey: '[redacted]',
      keyName: 'a',
      list: [{ token: '[redacted]' }, '[redacted]'],
      map: "Map(1) { 1 => '[redacted]' }",
    })
  })

  test('copies an error with its stack, code and cause redacted', () => {
    const error = Object.assign(new TypeError('Bearer abc123', { cause: new Error('Bearer abc123') }), { code: 7 })
    expect(redact(error)).toMatchObject({
      name: 'TypeError',
      message: '[redacted]',
      stack: expect.stringMatching(/^TypeError: \[redacted\]\n/),
      code: 7,
      cause: { message: '[redacted]' },
    })
  })

  test('survives cycles, failing getters and big integers', () => {
    const value = {
      password: 'hunter2',
      big: 1n,
      get self() {
        return value
      },
      get broken() {
        throw new Error('no')
      },
    }
    expect(redact(value)).toEqual({ password: '[redacted]', big: '1n', self: '[circular]', broken: '[unreadable]' })
  })
})
