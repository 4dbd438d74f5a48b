/*
 * Runs one stored turn through `sentMessages` and checks what the user gets of it. A delivery is
 * prepared at the call but goes out only at that call's result, so the order of the messages
 * matters.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../../../messages/types.ts'
import { sentMessages } from './send-message.ts'

const send = (id: string, message: string) => ({
  id,
  type: 'function' as const,
  function: { name: 'send_message', arguments: JSON.stringify({ message }) },
})
const sendAsText = (id: string, message: string) => {
  const call = send(id, message)
  // A second `stringify` turns the arguments into a JSON string, so that parsing once gives text
  // and not an object.
  return { ...call, function: { ...call.function, arguments: JSON.stringify(call.function.arguments) } }
}
const result = (id: string, content = ''): ChatMessage => ({
  id: `${id}-result`,
  role: 'tool',
  toolCallId: id,
  content,
})

test('a result turn says only what it sent, and leaves earlier turns alone', () => {
  const returned = { taskIds: ['task'], title: '比价', at: '2026-01-01T00:00:00.000Z' }
  const { messages, sent } = sentMessages(
    [
      { id: 'old', role: 'assistant', content: '早先的话', toolCalls: [send('earlier', '早先')] },
      result('earlier'),
      { id: 'calls', role: 'assistant', toolCalls: [send('a', ' 降价了 '), send('blank', ' '), send('cut', '没发出')] },
      result('a'),
      // Written as text within text, which the tool reads all the same.
      { id: 'twice', role: 'assistant', toolCalls: [sendAsText('b', '有货了')] },
      result('b'),
      { id: 'more', role: 'assistant', toolCalls: [send('refused', '没发出')] },
      result('refused', '{"error":"太长"}'),
      result('blank'),
      { id: 'musing', role: 'assistant', content: '自言自语' },
    ],
    new Set(['old', 'earlier-result']),
    returned,
  )

  // `cut` has no result, `refused` has one with an error, and `blank` is empty once trimmed: none
  // of them gets a `:sent` message.
  expect(messages.map(({ id }) => id).join(' ')).toBe(
    'old earlier-result calls a-result a:sent twice b-result b:sent more refused-result blank-result musing',
  )
  const delivery = { kind: 'delivery', metadata: { taskIds: ['task'], returned } }
  expect(sent).toMatchObject([
    { content: '降价了', ...delivery },
    { content: '有货了', ...delivery },
  ])
  expect(messages[0]?.content).toBe('早先的话')
  // Without tool calls the emptied message becomes a `system` one; its words stay in `unsent`.
  expect(messages.at(-1)).toMatchObject({ content: '', kind: 'system', metadata: { unsent: '自言自语' } })
})
