/*
 * Runs a tool on arguments as models tend to write them, and checks which are mended into
 * something the schema takes and which are refused, with the reason given.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { defineTool } from './tool.ts'

const parameters = z.object({
  text: z.string().optional(),
  minutes: z.int().min(1).optional(),
  cron: z.string().min(1).optional(),
  kind: z.enum(['a', 'b']).optional(),
  data: z.record(z.string(), z.unknown()).optional(),
  value: z.union([z.number(), z.boolean()]).optional(),
  to: z.array(z.string()).optional(),
  code: z.union([z.number(), z.string().max(3)]).optional(),
  steps: z
    .array(z.object({ title: z.string().min(1), note: z.string().optional() }))
    .max(4)
    .optional(),
})

/**
 * Answers its own arguments, so a test sees exactly what a tool receives after mending.
 */
const tool = defineTool({ name: 'mcp_do', description: '', parameters, execute: (args) => args })

// Only refused members change: `minutes: 0` breaks the minimum of 1 and is dropped, while `value:
// 0` fits and stays. Steps written as text with a null `note` take two passes, one to read the
// list and one to drop the null.
test.each([
  ['members that were left empty', { minutes: 10, cron: '', kind: '', value: null }, { minutes: 10 }],
  ['a number that was left empty', { minutes: 0, cron: '0 8 * * *', value: 0 }, { cron: '0 8 * * *', value: 0 }],
  [
    'values written as text',
    { minutes: '10', data: '{"a":1}', value: 'true' },
    { minutes: 10, data: { a: 1 }, value: true },
  ],
  ['one member in place of a list', { to: 'ann@example.com' }, { to: ['ann@example.com'] }],
  ['members of a list', { steps: '[{"title":"x"}]' }, { steps: [{ title: 'x' }] }],
  [
    'a list that was written as text, with empty members',
    { steps: '[{"title":"x","note":null}]' },
    { steps: [{ title: 'x' }] },
  ],
  ['lists with empty members', { steps: [{ title: 'x', note: null }, null] }, { steps: [{ title: 'x' }] }],
  ['only what was refused', { minutes: '1', text: '2', code: '3' }, { minutes: 1, text: '2', code: '3' }],
  [
    'nothing that fits',
    { text: '', data: { empty: '', nothing: null } },
    { text: '', data: { empty: '', nothing: null } },
  ],
])('mends %s', async (_, args, expected) => {
  expect(await tool.execute(args)).toEqual(expected)
})

// '1234' fails as a text by its length, not its type, so it isn't read as a number. 'first'
// becomes `['first']`, which fails too, and the refusal of the original stands: at `steps`, not
// `steps[0]`.
test.each([
  ['no number', { minutes: 'soon' }, /minutes$/],
  ['a text that is too long, though it holds a number', { code: '1234' }, /code/],
  ['a text in place of a list, whatever its length', { steps: 'first' }, /^✖ .*\n {2}→ at steps$/],
  ['an empty member that is needed', { steps: [{ title: '' }] }, /steps\[0\]\.title$/],
])('refuses %s with the first reasons', async (_, args, reason) => {
  await expect(tool.execute(args)).rejects.toThrow(reason)
})
