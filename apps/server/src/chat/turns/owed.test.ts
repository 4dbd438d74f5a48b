/*
 * Checks when a thread still owes the user an answer after a tool result. Each row puts messages
 * after one plain result; the rows vary who spoke last, what the last step's results hold and
 * whether its words announced a delegation.
 */
import { expect, test } from 'vitest'
import type { ChatMessage, MessageKind } from '../messages/types.ts'
import { owesResult } from './owed.ts'

/**
 * The default `{}` is neither a card nor a receipt, so it settles nothing by itself.
 */
const tool = (result: object = {}): ChatMessage => ({ id: 'r', role: 'tool', content: JSON.stringify(result) })
const said = (role: ChatMessage['role'], kind: MessageKind, content = '好'): ChatMessage => ({
  id: 'm',
  role,
  content,
  metadata: { kind },
})

const calling = (name: string, content?: string): ChatMessage => ({
  id: 'c',
  role: 'assistant',
  content,
  toolCalls: [{ id: 'c', type: 'function', function: { name, arguments: '{}' } }],
  metadata: { kind: 'progress' },
})

// In 'a card, and a later step' the words in between begin a new step, so just the last `{}` is
// looked at and an answer is owed. In the row before it, all three results belong to one step, and
// its card settles them together.
test.each<[string, ChatMessage[], boolean]>([
  ['nothing', [], true],
  ['a reply', [said('assistant', 'reply')], false],
  ['a delivery', [said('assistant', 'delivery')], false],
  ['a blank reply', [said('assistant', 'reply', ' ')], true],
  ['an error', [said('assistant', 'error')], true],
  ['a notice', [said('user', 'system')], true],
  ['the user', [said('user', 'reply')], false],
  ['a connection card', [tool({ status: 'waiting_connection' })], false],
  ['a card whose service has failed', [tool({ status: 'waiting_connection', failed: [{ name: 'a' }] })], true],
  ['a card, and another result of its step', [tool({ status: 'waiting_credentials' }), tool()], false],
  ['a card, and a later step', [tool({ status: 'waiting_connection' }), said('assistant', 'progress'), tool()], true],
  ['a cancelled card', [tool({ status: 'cancelled', card: {} })], false],
  ['choices', [tool({ panel: { id: 'p' } })], false],
  ['choices that were not shown', [tool({ panel: null })], true],
  ['a task, announced in words', [calling('delegate_task', '找好告诉你'), tool({ id: 't' })], false],
  ['a task, without a word', [calling('delegate_task'), tool({ id: 't' })], true],
  ['a task that was refused', [calling('delegate_task', '找好告诉你'), tool({ error: 'no' })], true],
  ['a hand-off, announced in words', [calling('send_to_agent', '交给小账'), tool({ receipt: '已交给小账' })], false],
  ['a hand-off that was refused', [calling('send_to_agent', '交给小账'), tool({ error: 'no' })], true],
  ['a look, announced in words', [calling('look', '我看看'), tool({ id: 't' })], true],
  ['a cancelled tool', [tool({ status: 'cancelled' })], true],
])('a result followed by %s', (_, following, owed) => {
  // The leading result is what makes the empty row owed: without any message, `owesResult` answers
  // false.
  expect(owesResult([tool(), ...following])).toBe(owed)
})
