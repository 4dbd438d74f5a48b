/*
 * Wraps one strict mail tool and checks which misnamed arguments are mended, which are dropped and
 * which stop the call. The dividing line is whether dropping an argument would lose something that
 * was asked for.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { ToolDefinition } from './tool.ts'
import { mindingUnknown } from './unknown-arguments.ts'

const mail = mindingUnknown({
  name: 'prepare_email',
  description: '',
  parameters: z.strictObject({ threadId: z.string().optional(), subject: z.string().optional() }),
  // Answers its arguments, so a test sees exactly what got past the wrapper.
  execute: async (args) => args,
} satisfies ToolDefinition)

test.each([
  ['another spelling', { thread_id: 'a', Subject: 'b' }, { threadId: 'a', subject: 'b' }],
  ['what was left empty', { subject: 'b', sendAt: null, cc: [], note: '', headers: {} }, { subject: 'b' }],
  ['remarks on the call', { subject: 'b', reason: '用户要的' }, { subject: 'b' }],
  ['an empty list for no arguments', [], {}],
  ['no object', 'b', 'b'],
])('takes %s', async (_, args, meant) => {
  expect(await mail.execute(args)).toEqual(meant)
})

// `false` isn't empty: it says something, so it can't be dropped like `null` or `[]`. In the last
// row `ThreadId` claims `threadId` first, which leaves `thread_id` without a free name.
test.each([
  ['a wish', { subject: 'b', sendAt: '2027-01-01' }, /^没有执行：这个工具没有参数 sendAt，只有 threadId、subject。/],
  ['what must not be done', { subject: 'b', sendInvitations: false }, /没有参数 sendInvitations，/],
  ['a name that only ends like a known one', { subject: 'b', backup_thread_id: 'a' }, /没有参数 backup_thread_id，/],
  ['a second value for one name', { threadId: 'a', thread_id: 'b' }, /没有参数 thread_id，/],
  ['a second value in two other spellings', { ThreadId: 'a', thread_id: 'b' }, /没有参数 thread_id，/],
])('refuses to lose %s', async (_, args, reason) => {
  await expect(mail.execute(args)).rejects.toThrow(reason)
})

test('thousands of names are refused in few words', async () => {
  const args = Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`name${index}`, 1]))
  const refusal = await mail.execute(args).catch(String)
  expect(refusal).toMatch(/^Error: 没有执行/)
  // The names are cut at 300 characters, and the rest of the message is fixed text and the tool's
  // own names.
  expect(String(refusal).length).toBeLessThan(1000)
})
