/*
 * Checks that the proposal schema strips unknown fields and refuses bad data with the expected
 * issue.
 */
import { expect, test } from 'vitest'
import { proposalSchema } from './proposals.ts'

/**
 * The length is that of the JSON: 16,000 means 15,992 letters plus the 8 characters around them,
 * exactly the limit.
 */
const argsOfLength = (length: number) => ({ a: 'x'.repeat(length - '{"a":""}'.length) })
const call = { server: 'my-notes_1', tool: 'read', args: argsOfLength(16_000) }
const step = { sessionId: 's', tool: 'computer_click', args: {}, reason: '' }
/**
 * One more than the 60 allowed.
 */
const elements = Object.fromEntries(Array.from({ length: 61 }, (_, index) => [index, 'button']))
/**
 * The end lies before the start, which shows that the draft's own check survives the extension
 * with `eventId`.
 */
const backwards = { eventId: 'e', title: 'Meeting', start: '2030-01-02', end: '2030-01-01', allDay: true }

test('what the user is not shown is dropped', () => {
  expect(proposalSchema.parse({ kind: 'mcp.call', data: { ...call, env: 'x' } }).data).toEqual(call)
})

// Each case breaks a single rule, since the list compared holds exactly one issue.
test.each([
  ['mail.read', {}, { path: ['kind'] }],
  ['mcp.call', { ...call, server: 'my.notes' }, { path: ['data', 'server'] }],
  ['mcp.call', { ...call, server: 's'.repeat(33) }, { path: ['data', 'server'] }],
  ['mcp.call', { ...call, args: argsOfLength(16_001) }, { message: 'MCP arguments are too large' }],
  ['computer.desktop', { ...step, args: argsOfLength(16_001) }, { message: 'Desktop action is too large' }],
  ['computer.desktop', { ...step, seen: { title: '', elements } }, { message: 'Too many elements' }],
  ['calendar.update', backwards, { message: 'End must be after a valid start' }],
])('a bad %s is refused (case %#)', (kind, data, issue) => {
  expect(proposalSchema.safeParse({ kind, data }).error?.issues).toMatchObject([issue])
})
