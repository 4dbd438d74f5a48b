/*
 * Checks the pipeline that turns raw tool definitions into what a chat turn or a task may offer:
 * filter by entry, fit connected servers into the request, check argument names, refuse cut text,
 * shorten results. Most tests build stub tools, pass them through `toolsFor` and look at the
 * surviving names or at what the wrapped `execute` answers. The last table calls `budgetResult`
 * directly with a tiny budget, so that its edges can be counted by hand.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ToolDefinition } from './tool.ts'
import { budgetResult, toolsFor } from './tool-registry.ts'

/**
 * Its empty schema has no `properties`, so the check of argument names lets every call through
 * unless a test sets `parameters`.
 */
const tool = (name: string, result?: unknown): ToolDefinition => ({
  name,
  description: '',
  parameters: {},
  execute: async () => result,
})

test('each entry gets its own tools, in the given order', () => {
  const tools = ['mcp_mail_send', 'ask_user', 'present_choices', 'list_dir', 'send_to_agent', 'cu_click'].map(tool)
  const names = (entry: 'chat' | 'task') => toolsFor(entry, tools).map(({ name }) => name)
  expect(names('chat')).toEqual(['mcp_mail_send', 'present_choices', 'list_dir', 'send_to_agent', 'cu_click'])
  expect(names('task')).toEqual(['mcp_mail_send', 'ask_user', 'list_dir', 'cu_click'])
})

test('servers with more tools than a request may have are left to call_tool', () => {
  // These carry no `server`, so they are grouped as one server under `undefined` and stand or fall
  // together.
  const tools = (count: number) => [tool('call_tool'), ...Array.from({ length: count }, (_, n) => tool(`mcp_s_${n}`))]
  // With `call_tool`, 124 make exactly 125 and fit. One more makes 126, and the whole server goes,
  // leaving 1.
  expect([124, 125].map((count) => toolsFor('chat', tools(count)).length)).toEqual([125, 1])
})

test.each([
  ['an argument', { type: 'object', properties: { a: { type: 'string' } } }, true],
  ['a type that providers refuse', { type: null }, false],
  ['60,000 characters', { type: 'object', description: 'x'.repeat(60_000) }, false],
])('a server’s tool whose schema has %s is offered: %s', (_, parameters, offered) => {
  const tools = [tool('call_tool'), { ...tool('mcp_s_tool'), parameters }]
  expect(toolsFor('chat', tools).map(({ name }) => name)).toEqual(['call_tool', ...(offered ? ['mcp_s_tool'] : [])])
})

test('a server that is too large for a request takes no other one’s tools along', () => {
  const schemaOf = (length: number) => ({ type: 'object', description: 'x'.repeat(length) })
  // Servers are tried from the shortest schemas up. `many` comes first and fails on its count of
  // 126, `other` fits, and `long` fails on size, which takes the small `mcp_long_b` with it. A
  // loop that stopped at the first failure would lose `other` too.
  const tools: ToolDefinition[] = [
    { ...tool('mcp_long_a'), server: 'long', parameters: schemaOf(60_000) },
    { ...tool('mcp_long_b'), server: 'long' },
    ...Array.from({ length: 126 }, (_, n) => ({ ...tool(`mcp_many_${n}`), server: 'many' })),
    { ...tool('mcp_other_a'), server: 'other', parameters: schemaOf(1000) },
  ]
  expect(toolsFor('chat', tools).map(({ name }) => name)).toEqual(['mcp_other_a'])
})

// `constructor` is inherited by every plain object, so a lookup that didn't ask for own keys would
// take it for an entry.
test.each(['launch_rocket', 'constructor'])('%s is no tool of the system', (name) => {
  expect(() => toolsFor('chat', [tool(name)])).toThrow(name)
})

test.each([
  ['list_dir', 40_000],
  ['cu_click', 40_000],
  ['browse_web', 30_000],
  ['read_skill', 200_000],
  ['call_tool', undefined],
  ['mcp_mail_read', undefined],
  ['cu_browser_open', undefined],
])('%s keeps %s characters of a result', async (name, kept) => {
  // Longer than the largest finite budget of 200,000, so a result that comes back whole has no
  // budget at all.
  const long = 'x'.repeat(250_000)
  const result = await toolsFor('chat', [tool(name, long)])[0]?.execute({})
  expect(result).toBe(kept ? `${long.slice(0, kept)}\n[已截断，原长 250000]` : long)
})

test('a list that is cut no longer says that it is whole', async () => {
  // The flag is flipped before the cut and keeps its place as the first key, so it survives
  // however much is dropped after it.
  const listed = { truncated: false, entries: 'x'.repeat(50_000) }
  expect(await toolsFor('task', [tool('list_dir', listed)])[0]?.execute({})).toContain('{"truncated":true,')
})

test('nothing is made of a result that was cut, but it may be looked up', async () => {
  // The marker of a shortened old result sits inside an argument, as when a model copies what it
  // was shown.
  const excerpt = { body: `第一段${zhCN.history.olderResult('m')}` }
  const [mail, search] = toolsFor('chat', [tool('prepare_email'), tool('search_conversations', 'found')])
  await expect(mail?.execute(excerpt)).rejects.toThrow('不是全文')
  expect(await search?.execute(excerpt)).toBe('found')
})

test.each([
  ['prepare_email', { properties: {} }, /没有执行：.*换别的工具，或者先告诉用户/],
  ['read_calendar', { properties: {} }, /没有执行/],
  ['mcp_mail_send', { properties: {} }, undefined],
  ['cu_click', {}, undefined],
])('%s is called with a name that it may not have', async (name, parameters, refusal) => {
  // A server's tool is exempt by its `mcp_` name, and `cu_click` because its schema lists no
  // `properties`. Reading tools such as `read_calendar` are checked like the rest.
  const [called] = toolsFor('chat', [{ ...tool(name, 'done'), parameters }])
  const answer = called?.execute({ sendAt: '明天' })
  await (refusal ? expect(answer).rejects.toThrow(refusal) : expect(answer).resolves.toBe('done'))
})

const picture = { type: 'image', source: { type: 'data', value: 'A'.repeat(50) } }
const text = (content: string) => ({ type: 'text', content })

// `{"a":"12"}` is 10 characters long. The emoji takes two, at places 10 and 11, so the cut falls
// before it rather than through it. The two texts joined by a line break make 11, while the
// picture's data doesn't count.
test.each([
  ['an object that just fits', { a: '12' }, { a: '12' }],
  ['an object one over', { a: '123' }, '{"a":"123"\n[已截断，原长 11]'],
  ['no result', undefined, undefined],
  ['an emoji on the cut', '123456789😀', '123456789\n[已截断，原长 11]'],
  ['parts', [text('12345'), picture, text('67890')], [text('12345\n6789\n[已截断，原长 11]'), picture]],
  ['parts without text', [picture], [text(''), picture]],
])('a budget of 10 and %s', (_, result, expected) => {
  expect(budgetResult(result, 10)).toEqual(expected)
})
