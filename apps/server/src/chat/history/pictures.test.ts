/*
 * Checks which pictures survive when a history is thinned, by position in the list and by total
 * size. One shared screenshot serves both as a tool result's JSON text and as a user's words, so
 * the same string shows where JSON is read as parts.
 */
import { MessageSchema } from '@ag-ui/core/schemas'
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ContentPart } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'
import { withNewestPhotos, withNewestPictures } from './pictures.ts'

const picture: ContentPart = { type: 'image', source: { type: 'data', value: 'AAAA', mimeType: 'image/png' } }
const screenshot = JSON.stringify([{ type: 'text', content: '桌面' }, picture])
const replaced = `桌面\n${zhCN.history.oldScreenshot}`

// `new` is the last item with pictures, so `photo` and `old` lose theirs. `pasted` comes earlier
// too but stays as it is: JSON is parsed only in tool results.
test('only the last message with pictures keeps them, and the pages can still read the others', () => {
  const messages: ChatMessage[] = [
    { id: 'photo', role: 'user', content: [{ type: 'text', text: '看' }, picture] },
    { id: 'old', role: 'tool', toolCallId: 'a', content: screenshot },
    { id: 'pasted', role: 'user', content: screenshot },
    { id: 'words', role: 'tool', toolCallId: 'b', content: '[{"type":"text","text":"甲"}]' },
    { id: 'new', role: 'tool', toolCallId: 'c', content: screenshot },
    { id: 'answer', role: 'assistant', content: '好' },
  ]
  const [photo, old, ...rest] = withNewestPictures(messages)

  // `parse` throws on a part that doesn't fit the schema, so the placeholder's shape is tested
  // along with its words.
  expect(MessageSchema.parse(photo).content).toEqual([
    { type: 'text', text: '看' },
    { type: 'text', text: zhCN.history.oldScreenshot },
  ])
  expect(old).toEqual({ id: 'old', role: 'tool', toolCallId: 'a', content: replaced })
  expect(rest).toEqual(messages.slice(2))
  // The list passed in must stay unchanged.
  expect(messages[1]?.content).toBe(screenshot)
})

test('the results among events are thinned in the same way', () => {
  const result = { type: 'TOOL_CALL_RESULT', content: screenshot }
  const end = { type: 'RUN_FINISHED' }
  expect(withNewestPictures([result, result, end])).toEqual([{ ...result, content: replaced }, result, end])
})

test('of years of photos a page gets the newest', () => {
  // Three of these make 120 million characters against room for 100 million. Counted from the
  // newest, `c` and `b` leave 20 million, too little for `a`.
  const value = 'A'.repeat(40_000_000)
  const photo = (id: string): ChatMessage => ({
    id,
    role: 'user',
    content: [{ type: 'image', source: { type: 'data', value } }],
  })
  const messages = [photo('a'), photo('b'), photo('c')]
  const [oldest, ...newest] = withNewestPhotos(messages)
  expect(oldest?.content).toEqual([{ type: 'text', text: zhCN.history.oldScreenshot }])
  expect(newest.every((message, index) => message === messages[index + 1])).toBe(true)
})
