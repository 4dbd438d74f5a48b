/*
 * Pins the exact text that `callResult` makes of a tool's raw answer, row by row, and the length
 * and distinctness of the names from `toolName`.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { toolName } from './names.ts'
import { callResult } from './results.ts'

const text = (words: string) => ({ type: 'text', text: words })
/**
 * With its brackets and quotes this is 30,004 characters long: over the limit of 20,000 for prose,
 * under that of 60,000 for JSON.
 */
const longJson = JSON.stringify(['x'.repeat(30_000)])

test.each([
  ['nothing', {}, zhCN.mcp.empty],
  ['only structure', { content: [text(' ')], structuredContent: { a: 1 } }, '{"a":1}'],
  [
    'a sentence, and the orders beside it',
    { content: [text('Found 2 orders.')], structuredContent: { orders: [{ id: 'A-17' }, { id: 'B-2' }] } },
    'Found 2 orders.\n{"orders":[{"id":"A-17"},{"id":"B-2"}]}',
  ],
  [
    'a structure that only repeats it',
    { content: [text('2 left')], structuredContent: { result: '2 left' } },
    '2 left',
  ],
  ['JSON in both', { content: [text('{"a":1}')], structuredContent: { a: 1, b: 2 } }, '{"a":1}'],
  [
    'odd parts',
    { content: [{ type: 'resource', resource: { text: 'r' } }, { type: 'audio' }, 7] },
    'r\n[audio]\n[unknown]',
  ],
  [
    'a link',
    { content: [{ type: 'resource_link', uri: 'file:///a', name: 'a', title: ' ', description: 'd'.repeat(401) }] },
    `uri: file:///a\nname: a\ndescription: ${'d'.repeat(400)}…`,
  ],
  ['long prose', { content: [text('x'.repeat(30_000))] }, `${'x'.repeat(20_000)}\n\n${zhCN.mcp.truncated(30_000)}`],
  ['long JSON beside prose', { content: [text('Found:'), text(longJson)] }, `Found:\n${longJson}`],
])('the text of a result with %s', (_, result, expected) => {
  expect(callResult(result).text).toBe(expected)
})

test('a tool name fits every provider', () => {
  expect(toolName('a', 'b.c d', new Set())).toBe('mcp_a_b_c_d')
  // Each full name would have 77 characters, and the two differ only in the last. The cut keeps
  // the same first 55 of both, so the digest alone tells them apart: 55 + 1 + 8 = 64.
  const long = ['1', '2'].map((end) => toolName('a', 'x'.repeat(70) + end, new Set()))
  expect(long.map((name) => name.length)).toEqual([64, 64])
  expect(long[0]).not.toBe(long[1])
})
