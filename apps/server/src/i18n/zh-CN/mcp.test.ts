/*
 * Checks that a failed MCP connection gets the right explanation and that outside text stays
 * marked as such. The order of the rules in `connectFailed` is part of what is tested.
 */
import { expect, test } from 'vitest'
import { mcp } from './mcp.ts'

// The first row fits both the key rule and the ENOENT rule, and the key rule wins. Lower-case
// `enoent` misses the case-sensitive second rule and falls to the local default.
test.each([
  ['401 spawn npx ENOENT', true, '密钥不正确'],
  ['Forbidden', false, '密钥不正确'],
  ['spawn npx ENOENT', true, '本机找不到'],
  ['enoent', true, '本机服务没能启动'],
  ['fetch failed', false, '连不上服务'],
])(
  'a connection that failed with "%s" (local: %s) is explained by the first rule that fits',
  (detail, local, words) => {
    expect(mcp.connectFailed(detail, local)).toContain(words)
  },
)

test('an unavailable server is named with its error, when it has one', () => {
  expect(mcp.unavailable('notes', '超时')).toBe('MCP 服务器「notes」现在连不上：超时')
  expect(mcp.unavailable('notes', undefined)).toBe('MCP 服务器「notes」现在连不上。')
})

test("a server's own instructions start on a new line, below the warning that they are outside material", () => {
  expect(mcp.instructions('notes', '先搜索').split('\n')).toEqual(['', expect.stringContaining('外部资料'), '先搜索'])
})
