import { expect, test } from 'vitest'
import { z } from 'zod'
import type { ToolDefinition } from './tool.ts'
import { mindingUnknown } from './unknown-arguments.ts'

const tool = (result?: unknown): ToolDefinition => ({
  name: 'prepare_email',
  description: '',
  parameters: z.strictObject({ threadId: z.string().optional(), subject: z.string().optional() }),
  execute: async (args) => result ?? args,
})
const acting = mindingUnknown(tool(), { tellsAfterwards: false })

test.each([
  ['another spelling', { thread_id: 'a', Subject: 'b' }, { threadId: 'a', subject: 'b' }],
  ['what was left empty', { sendAt: null, cc: [], urgent: false, note: '', headers: {} }, {}],
  ['words about the call', { subject: 'b', reason: '用户要的', timeout_ms: 5000 }, { subject: 'b' }],
  ['what is so anyway', { subject: 'b', enabled: true, status: 'completed' }, { subject: 'b' }],
  ['the whole call', { name: 'prepare_email', arguments: { thread_id: 'a' } }, { threadId: 'a' }],
  ['the whole call as text', { input: '{"subject":"b"}' }, { subject: 'b' }],
  ['an empty list for no arguments', [], {}],
  ['no object', 'b', 'b'],
])('takes %s', async (_, args, meant) => {
  expect(await acting.execute(args)).toEqual(meant)
})

test.each([
  ['a wish', { subject: 'b', sendAt: '2027-01-01' }, /^没有执行：这个工具没有参数 sendAt，只有 threadId、subject。/],
  ['what must not be done', { subject: 'b', sendInvitations: false }, /没有参数 sendInvitations，/],
  ['half of what was wrapped', { subject: 'b', arguments: { threadId: 'a' } }, /没有参数 arguments，/],
  ['a second value for one name', { threadId: 'a', thread_id: 'b' }, /没有参数 thread_id，/],
])('refuses to lose %s', async (_, args, reason) => {
  await expect(acting.execute(args)).rejects.toThrow(reason)
})

test.each([
  [{ file_path: 'a' }, 'a'],
  [{ path: 'a', oldPath: 'b' }, undefined],
  [{ new_path: 'b', old_path: 'a' }, undefined],
])('of %j, the path is %s', async (args, path) => {
  const parameters = { properties: { path: {} }, required: ['path'] }
  const answer = mindingUnknown({ ...tool(), parameters }, { tellsAfterwards: false }).execute(args)
  await (path ? expect(answer).resolves.toEqual({ path }) : expect(answer).rejects.toThrow('没有执行'))
})

test('thousands of names are refused in few words', async () => {
  const args = Object.fromEntries(Array.from({ length: 5000 }, (_, index) => [`name${index}`, 1]))
  const refusal = await acting.execute(args).catch(String)
  expect(refusal).toMatch(/^Error: 没有执行/)
  expect(String(refusal).length).toBeLessThan(1000)
})

test.each([
  [{ timeout: 120_000 }, 120],
  [{ timeout_ms: 500 }, 500],
  [{ timeout: 90, timeoutSeconds: 60 }, 60],
  [{ timeoutSeconds: 60, timeout: 90 }, 60],
])('a command with %j may take %i seconds', async (args, timeoutSeconds) => {
  const parameters = { properties: { timeoutSeconds: {} } }
  expect(await mindingUnknown({ ...tool(), parameters }, { tellsAfterwards: false }).execute(args)).toEqual({
    timeoutSeconds,
  })
})

test.each([
  ['an object', { hits: 1 }, { unused: expect.stringMatching(/参数 query，.*；query 没有起作用。$/), hits: 1 }],
  ['parts', [{ type: 'text', content: 'a' }], [{ type: 'text', content: expect.any(String) }, { content: 'a' }]],
  ['a list', [1], { unused: expect.any(String), result: [1] }],
])('a tool that only reads runs, and %s says what had no effect', async (_, result, noted) => {
  const reading = mindingUnknown(tool(result), { tellsAfterwards: true })
  expect(await reading.execute({ query: 'b' })).toMatchObject(noted)
})
