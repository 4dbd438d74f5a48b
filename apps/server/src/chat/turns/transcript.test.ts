import { EventType } from '@ag-ui/core'
import { expect, test } from 'vitest'
import { text, toolCall } from '../../../test/threads.ts'
import type { ChatEvent } from '../engine/agent.ts'
import { Transcript } from './transcript.ts'

function fold(events: ChatEvent[], transcript = new Transcript([])) {
  for (const event of events) transcript.add(event)
  return transcript.messages
}

test('parallel calls share the message of their text, and a late result stays beside them', () => {
  const messages = fold([
    ...text('查一下', 'm'),
    { type: EventType.TOOL_CALL_START, toolCallId: 'a', toolCallName: 'one', parentMessageId: 'm' },
    { type: EventType.TOOL_CALL_START, toolCallId: 'b', toolCallName: 'two', parentMessageId: 'm' },
    { type: EventType.TOOL_CALL_ARGS, toolCallId: 'a', delta: '{"n"' },
    { type: EventType.TOOL_CALL_ARGS, toolCallId: 'b', delta: '{}' },
    { type: EventType.TOOL_CALL_ARGS, toolCallId: 'a', delta: ':1}' },
    { type: EventType.TOOL_CALL_RESULT, toolCallId: 'b', messageId: 'rb', content: 'B' },
    ...text('还在等'),
    { type: EventType.TOOL_CALL_RESULT, toolCallId: 'a', messageId: 'ra', content: 'A' },
  ])
  expect(messages.map(({ content }) => content)).toEqual(['查一下', 'B', 'A', '还在等'])
  expect(messages[0]?.toolCalls?.map((call) => call.function.arguments)).toEqual(['{"n":1}', '{}'])
})

test('a call id that an earlier turn used too leaves that turn alone', () => {
  const earlier = fold(toolCall('call_0', { args: { old: true }, result: 'old' }))
  const messages = fold(toolCall('call_0', { result: 'new' }), new Transcript(earlier))
  expect(messages.slice(0, 2)).toEqual(earlier)
  expect(messages.slice(2)).toMatchObject([{ toolCalls: [{ function: { arguments: '{}' } }] }, { content: '"new"' }])
})

test('follows the chunks and the snapshot of a remote agent', () => {
  const messages = fold([
    ...text('replaced'),
    { type: EventType.MESSAGES_SNAPSHOT, messages: [{ id: 'm', role: 'assistant', content: 'a' }] },
    { type: EventType.TEXT_MESSAGE_CHUNK, messageId: 'm', delta: 'b' },
    { type: EventType.TEXT_MESSAGE_CHUNK, delta: 'c' },
    { type: EventType.TOOL_CALL_CHUNK, toolCallId: 'c', toolCallName: 'look', parentMessageId: 'm', delta: '{' },
    { type: EventType.TOOL_CALL_CHUNK, delta: '}' },
  ])
  expect(messages).toMatchObject([{ content: 'abc', toolCalls: [{ function: { name: 'look', arguments: '{}' } }] }])
})
