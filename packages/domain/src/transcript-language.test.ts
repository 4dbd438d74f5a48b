/*
 * Checks the verdict on whole transcripts, one text per segment.
 */
import { expect, test } from 'vitest'
import { transcriptNeedsChinese } from './transcript-language.ts'

// The third case joins to 2 ideographs against 16 letters. Digits count as neither, so "123" ties
// at 0.
test.each([
  [['今日東京天気予報です'], true],
  [['안녕'], true],
  [['We talk about ', '模型', ' today'], true],
  [['Привет'], true],
  [['今天我们来聊一聊', 'AI'], false],
  [['123'], false],
])('%j needs Chinese: %s', (texts, needed) => {
  expect(transcriptNeedsChinese({ segments: texts.map((text) => ({ text })) })).toBe(needed)
})
