/*
 * Pins down the token estimate at two levels: single messages against exact sums, and a history
 * whose snapshot is measured after encoding.
 */
import { expect, test } from 'vitest'
import type { ContentPart } from '../messages/content.ts'
import { type ChatMessage, estimateTokens } from '../messages/types.ts'
import { BROWSER_CODEC_GUIDANCE, encodeBrowserMessages } from './browser-lossless.ts'
import { messageTokens, providerHistoryTokens } from './measure.ts'

/**
 * The 90,000 characters of picture data must not count as text; a picture costs a flat 1000.
 */
const parts: ContentPart[] = [
  { type: 'text', content: '桌面' },
  { type: 'image', source: { type: 'data', value: 'A'.repeat(90_000) } },
]

// Each message starts at 4: the picture makes 4 + 1000 + 2 for its text, the call 4 + 4 + 2 for
// name and arguments.
test.each<[string, Omit<ChatMessage, 'id'>, number]>([
  ['a picture', { role: 'user', content: parts }, 1006],
  ['a screenshot kept as JSON', { role: 'tool', content: JSON.stringify(parts) }, 1006],
  ['a result that is some other list', { role: 'tool', content: '[1,2,3,4]' }, 7],
  [
    'a call',
    { role: 'assistant', toolCalls: [{ id: 'c', type: 'function', function: { name: 'read', arguments: '{}' } }] },
    10,
  ],
])('%s is measured', (_, message, tokens) => {
  expect(messageTokens({ id: 'm', ...message })).toBe(tokens)
})

test('a snapshot counts at its encoded size, with the guidance', () => {
  const axTargets = Array.from({ length: 500 }, (_, backendNodeId) => ({ backendNodeId, frameGeneration: 1 }))
  const result: ChatMessage = {
    id: 'r',
    role: 'tool',
    content: JSON.stringify({ snapshotId: 's', documentKey: 'd', axTargets }),
  }
  const sent = encodeBrowserMessages([result]).messages.map(messageTokens)
  // The guidance is added once per history, so without it only the encoded message's own size
  // remains.
  expect(sent).toEqual([providerHistoryTokens([result]) - estimateTokens(BROWSER_CODEC_GUIDANCE)])
  expect(providerHistoryTokens([result])).toBeLessThan(messageTokens(result))
})
