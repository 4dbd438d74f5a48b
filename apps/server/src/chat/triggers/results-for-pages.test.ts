/*
 * Checks which tool results are shortened for the page, and that shortened ones still serve its
 * cards. `thread` puts results before a chosen number of user messages, which decides whether they
 * count as old.
 */
import { browserWebsitePage } from '@assistant/domain/browser-website'
import { expect, test } from 'vitest'
import { parsePartList } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'
import { withOldResultsCut } from './results-for-pages.ts'

const long = '长'.repeat(5000)
const page = { url: 'https://a.example/', title: '甲' }
/**
 * A line of JSON with more text after it: the whole doesn't parse, so the first line is cut as
 * JSON and the rest as words.
 */
const chrome = `${JSON.stringify({ url: page.url, websitePage: page, body: long })}\n${long}`
const picture = { type: 'image', source: { type: 'data', value: 'A'.repeat(90_000), mimeType: 'image/png' } }
const screenshot = JSON.stringify([
  { type: 'text', content: JSON.stringify({ artifactId: 'a1', text: long }) },
  picture,
])

function result(id: string, content: string): ChatMessage {
  return { id, role: 'tool', toolCallId: id, content }
}

function thread(results: ChatMessage[], messagesSince: number): ChatMessage[] {
  const said = Array.from(
    { length: messagesSince },
    (_, n): ChatMessage => ({ id: `u${n}`, role: 'user', content: long }),
  )
  return [...results, ...said]
}

test('what tools read long ago is cut, and cards still find what they need', () => {
  // Too deep to be walked through recursively, so it is cut as words.
  const nested = `${'['.repeat(20_000)}${']'.repeat(20_000)}`
  const results = [result('words', long), result('page', chrome), result('shot', screenshot), result('deep', nested)]
  const messages = thread(results, 50)
  const [words, read, shot, deep, ...said] = withOldResultsCut(messages)
  // 2000 characters and the clipping notice.
  expect(words?.content).toHaveLength(2007)
  expect(browserWebsitePage(read?.content)).toMatchObject(page)
  expect(JSON.parse(String(shot?.content).split('\n')[0] ?? '')).toMatchObject({ artifactId: 'a1' })
  expect(parsePartList(String(shot?.content))).toBeUndefined()
  for (const cut of [read, shot, deep]) expect(String(cut?.content).length).toBeLessThan(5000)
  // The user's own messages are as long, but only results are cut.
  expect(said).toEqual(messages.slice(4))
  // The same object again, which lets the event stream reuse its encoded bytes.
  expect(withOldResultsCut(messages)[0]).toBe(words)
})

test('recent results stay whole', () => {
  // One message short of 50, so the search finds no boundary and gives -1, which no index is
  // below.
  const messages = thread([result('words', long)], 49)
  expect(withOldResultsCut(messages)).toEqual(messages)
})
