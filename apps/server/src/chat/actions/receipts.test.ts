/*
 * Turns action records into receipts, alone and in place of the tool results that name them. The
 * cases cover cutting long text, passing on an MCP call's content parts, marking a repeated order
 * and leaving unrelated messages as they are. Two base records are shared, and each test spreads
 * its own status and result over them.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../messages/types.ts'
import { approvalReceipt, resolveApprovalReceipts } from './receipts.ts'
import type { ActionRecord } from './types.ts'

/**
 * The literal types let these spreads fit ActionRecord. Succeeded is also the status that content
 * parts and the note on a repetition both require.
 */
const common = {
  id: 'action',
  title: '',
  summary: { what: '', where: '', why: '' },
  status: 'succeeded',
  hash: '',
  createdAt: '',
  expiresAt: '',
} as const
const call: ActionRecord = { ...common, kind: 'mcp.call', data: { server: 'notes', tool: 'read', args: {} } }

test('a long command and result are cut, never through an emoji', () => {
  // The emoji takes two UTF-16 units, the 3000th and 3001st, so a plain cut at 3000 would keep
  // half of it. The receipt ends at 2999 instead, and the result likewise at 7999.
  const data = { command: `${'c'.repeat(2999)}😀`, cwd: '/', reason: '' }
  const result = `${'r'.repeat(7999)}😀`
  expect(
    approvalReceipt({ ...common, kind: 'computer.command', data, status: 'failed', result, error: 'exit 1' }),
  ).toEqual({
    actionId: 'action',
    kind: 'computer.command',
    status: 'failed',
    command: 'c'.repeat(2999),
    result: 'r'.repeat(7999),
    error: 'exit 1',
    verification: '操作回执，不代表用户的整个任务已完成或产物已验证。',
  })
})

test("an MCP call's content parts are its receipt; any other list is a result", () => {
  const parts = [
    { type: 'text', content: 'a chart' },
    { type: 'image', source: { type: 'data', value: 'A'.repeat(9000), mimeType: 'image/png' } },
  ]
  // The picture's 9000 characters exceed the limit for results, yet parts come back whole, since
  // cut data would be no picture.
  expect(approvalReceipt({ ...call, result: JSON.stringify(parts) })).toEqual(parts)
  expect(approvalReceipt({ ...call, result: '[1,2]' })).toMatchObject({ actionId: 'action', result: '[1,2]' })
})

test('of two equal orders, the second is told not to have been placed', () => {
  const results = ['one', 'two'].map((id): ChatMessage => ({ id, role: 'tool', content: '{"actionId":"action"}' }))
  const receipts = (action: ActionRecord) =>
    resolveApprovalReceipts(results, [action]).map(({ content }) => JSON.parse(String(content)))
  const note = expect.stringContaining('只做了一次')

  const [first, second] = receipts({ ...call, result: '已下单' })
  expect(first).toMatchObject({ status: 'succeeded', result: '已下单' })
  expect(second).toEqual({ ...first, note })
  const [text, remark] = ['已下单', note].map((content) => ({ type: 'text', content }))
  // A list of parts has no field for the note, so it follows as one more text part.
  expect(receipts({ ...call, result: JSON.stringify([text]) })).toEqual([[text], [text, remark]])
  expect(receipts({ ...call, status: 'denied' })[1]).not.toHaveProperty('note')
})

test('only tool results that name one of the actions get a receipt', () => {
  const waiting = '{"status":"waiting_approval","actionId":"action"}'
  // One has the wrong role, one names an unknown action, and one lacks its closing brace and can't
  // be parsed.
  const others: ChatMessage[] = [
    { id: 'quoted', role: 'user', content: waiting },
    { id: 'foreign', role: 'tool', content: '{"actionId":"other"}' },
    { id: 'cut', role: 'tool', content: waiting.slice(0, -1) },
  ]
  const result: ChatMessage = { id: 'result', role: 'tool', toolCallId: 'call', content: waiting }
  const [receipt, ...rest] = resolveApprovalReceipts([result, ...others], [{ ...call, status: 'denied' }])

  expect(receipt).toMatchObject({ id: 'result', toolCallId: 'call', metadata: { kind: 'approval' } })
  expect(JSON.parse(String(receipt?.content))).toMatchObject({ actionId: 'action', status: 'denied' })
  expect(rest).toEqual(others)
  // The receipt goes into a new message, so the caller's history keeps the waiting answer.
  expect(result.content).toBe(waiting)
})
