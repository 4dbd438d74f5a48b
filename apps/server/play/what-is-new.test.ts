/*
 * Makes three calls with one shared set of seen lines, so each expectation depends on the calls
 * before it and their order matters.
 */
import { expect, test } from 'vitest'
import type { ProviderRequest } from '../test/provider.ts'
import { whatIsNew } from './what-is-new.ts'

const calls = { id: 'c', function: { name: 'look', arguments: '{}' } }
const tools = [{ function: { name: 'look', description: '看一眼', parameters: {} } }]

test('one changed sentence doesn’t bring the whole prompt again, and a result that says the same as before is shown', () => {
  const seen = new Set<string>()
  const call = (...messages: ProviderRequest['body']['messages']) =>
    whatIsNew({ model: 'm', tools, messages }, seen).split('\n')
  const user = { role: 'user', content: '看看' } as const
  const look = { role: 'assistant', content: null, tool_calls: [calls] } as const
  const result = { role: 'tool', content: '没有变化', tool_call_id: 'c' } as const

  expect(call({ role: 'system', content: '你是同学。\n现在 9:00。' }, user)).toEqual([
    '--- tool look',
    '看一眼',
    '{}',
    '--- system',
    '你是同学。',
    '现在 9:00。',
    '--- user',
    '看看',
  ])
  const system = { role: 'system', content: '你是同学。\n现在 9:01。' } as const
  const first = [system, user, { ...look, tool_calls: [...look.tool_calls] }, result]
  // The tool and the user's words are left out, as all their lines were seen. Of the system prompt
  // only the line with the new time is left.
  expect(call(...first)).toEqual(['--- system', '现在 9:01。', '--- assistant', 'look {}', '--- tool', '没有变化'])
  // The last answer is now at index 4, so only the result at index 5 is shown whole. The equal one
  // at index 3 is hidden.
  expect(call(...first, { ...look, tool_calls: [...look.tool_calls] }, result)).toEqual(['--- tool', '没有变化'])
})
