/*
 * Pins what `nativeInput` sends: the last user message comes first, and whatever else Codex hasn't
 * seen follows as one text. The second test fixes how mixed content turns into input items.
 */
import { expect, test } from 'vitest'
import { PICTURE } from '../../../../test/model-turn.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { nativeInput } from './input.ts'

const messages: ChatMessage[] = [
  { id: 'u1', role: 'user', content: 'one' },
  { id: 'a1', role: 'assistant', content: 'two' },
  { id: 'a2', role: 'assistant', content: 'three' },
  { id: 'u2', role: 'user', content: 'now' },
]

// The question u2 is taken out first, which leaves u1, a1, a2. So 'a1' is at index 1 and only
// 'three' follows it, while 'a0' is at -1 and sends no history.
test.each([
  ['nothing', undefined, /^此前的对话记录：\n.*one\n.*two\n.*three$/],
  ['a part', 'a1', /^此前的对话记录：\n.*three$/],
  ['all', 'a2', /^$/],
  ['a message that is gone', 'a0', /^$/],
])('the history for a Codex that has seen %s', (_what, lastMessageId, expected) => {
  const [question, history] = nativeInput({ messages }, lastMessageId)
  expect(question).toEqual({ type: 'text', text: 'now' })
  expect(history?.type === 'text' ? history.text : '').toMatch(expected)
})

test('pictures go as addresses, in their place among the texts', () => {
  const linked = { type: 'image', source: { type: 'url', value: 'https://a.invalid/p.png' } } as const
  const message: ChatMessage = { id: 'u', role: 'user', content: [PICTURE, { type: 'text', text: 'and' }, linked] }
  expect(nativeInput({ messages: [message] }, undefined)).toEqual([
    { type: 'image', url: 'data:image/jpeg;base64,cGl4ZWxz' },
    { type: 'text', text: 'and' },
    { type: 'image', url: 'https://a.invalid/p.png' },
  ])
})
