/*
 * Pins down what `turnHistory` takes from a page: each case gives the stored messages, the
 * incoming ones and the ids expected afterwards, in order.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../messages/types.ts'
import { turnHistory } from './run-turn.ts'

const user = (id: string): ChatMessage => ({ id, role: 'user', content: id })
const result = (id: string, toolCallId: string): ChatMessage => ({ id, role: 'tool', toolCallId, content: id })
const calling = (id: string, callId: string): ChatMessage => ({
  id,
  role: 'assistant',
  toolCalls: [{ id: callId, type: 'function', function: { name: 'open_workspace', arguments: '{}' } }],
})

// In the second case `r` lands between `a` and `u`, not at the end, as a result belongs beside its
// call. In the last, `r1` has closed the first call `c`, so the open one is that of `a2`, and `r2`
// goes there.
test.each<[string, ChatMessage[], ChatMessage[], string]>([
  ['new user messages, once', [user('u1')], [user('u1'), calling('a2', 'c'), user('u2'), user('u2')], 'u1 u2'],
  ['the result of an open call, beside it', [calling('a', 'c'), user('u')], [result('r', 'c')], 'a r u'],
  ['no second result', [calling('a', 'c')], [result('r1', 'c'), result('r2', 'c')], 'a r1'],
  ['no result of an unknown call', [calling('a', 'c')], [calling('a2', 'x'), result('r', 'x')], 'a'],
  [
    'the result of a call whose id was used before',
    [calling('a1', 'c'), result('r1', 'c'), calling('a2', 'c')],
    [result('r2', 'c')],
    'a1 r1 a2 r2',
  ],
])('takes from the page %s', (_, stored, incoming, ids) => {
  expect(turnHistory(stored, incoming).map(({ id }) => id)).toEqual(ids.split(' '))
})
