/*
 * Feeds `threadNameFrom` a system notice followed by one user message, so that each row checks the
 * cleaned, cut name and that the notice is passed over, even when blank user words leave null.
 */
import { expect, test } from 'vitest'
import type { ChatMessage } from '../messages/types.ts'
import { threadNameFrom } from './name.ts'

test.each<[ChatMessage['content'], string | null]>([
  [' 周六\n\n去  游泳 ', '周六 去 游泳'],
  ['😀'.repeat(20), '😀'.repeat(20)],
  ['😀'.repeat(25), `${'😀'.repeat(20)}…`],
  ['a\0b\ud800', 'a\ufffdb\ufffd'],
  [
    [
      { type: 'image', source: { type: 'url', value: 'x' } },
      { type: 'text', text: '看' },
    ],
    '看',
  ],
  [' ', null],
])('names a thread after %j, not after a notice', (content, name) => {
  const notice: ChatMessage = { id: 'n', role: 'user', content: '提示', metadata: { kind: 'system' } }
  expect(threadNameFrom([notice, { id: 'u', role: 'user', content }])).toBe(name)
})
