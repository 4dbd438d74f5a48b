/*
 * Fixes the border between what counts as a secret and what merely resembles one, and when a quote
 * counts as the user's own words. Each table is a list of examples on one side of a border, so a
 * changed pattern has to satisfy both `isSecret` tables at once.
 */
import { expect, test } from 'vitest'
import { isSecret, verifiedQuote } from './screening.ts'

test.each([
  '用 sk-abcdef 调用',
  'rk_live_abcdef',
  'AKIAABCDEF',
  'eyJhb.abcd.efgh',
  'abcdefABCDEFabcdefABCDEF',
  '型号 ABCDEFGHIJKLMNOPQRS1',
  '12345-67890',
  '手机 138-1234 5678',
  '6222 0212-3456 7890',
  '证件 E12345678',
  '门禁密码是生日',
  'my Secretary',
  'the API_key',
  '令牌 ： x',
  'the PIN',
  '門禁密碼是生日',
  '驗證碼 1',
  '護照在抽屜',
  '手机 １３８１２３４５６７８',
  'pin is 1234',
  'ABCD-1234-EFGH-5678-IJKL',
  '恢复码 4821-tiger-lamp-river-9032',
  'https://files.example/s/weekly-report-2026-Q4',
  '~/keys/a1B2c3D4e5F6g7H8i9J0k1',
  'abcdefghijklmnopqrst1.pem',
])('%s is a secret', (text) => expect(isSecret(text)).toBe(true))

// Near misses: 绕口令, 保护照片 and 密码学 contain 口令, 护照 and 密码 only as parts of other words, and
// "risk-averse" contains "sk-".
test.each([
  'The user is risk-averse',
  '用户 2026-12-26 15:30 出发',
  'internationalization-friendly',
  'a token of thanks',
  'pin it, spinning 1234',
  '周报在 ~/Documents/weekly-report-2026-Q4',
  '模板是 annual_summary_20261226_v2.docx',
  '邮箱 zhang-xiaoming-work-2026@mail.example',
  '女儿喜欢绕口令',
  '保护照片的文件夹',
  '用户在读密码学',
])('%s is none', (text) => expect(isSecret(text)).toBe(false))

// A fence closes only with the same character, at least as many of them, and nothing after it.
// Until then the quote is still inside the block and doesn't count.
test.each([
  ['我住杭州', true],
  ['```\n别的\n```\n我住杭州', true],
  ['~~~js\r\n别的\r\n~~~\r\n我住杭州', true],
  ['```\r\n我住杭州\r\n```', false],
  ['````\n```\n我住杭州', false],
  ['```\n~~~\n我住杭州', false],
  ['```\n``` 还没完\n我住杭州', false],
  ['他说：\n  > 我住杭州', false],
])('in %j the user has said it: %s', (text, verified) => {
  expect(verifiedQuote(text, '我住杭州')).toBe(verified)
})
