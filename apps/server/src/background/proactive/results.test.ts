/*
 * Checks when a briefing dates its results.
 */
import { expect, test } from 'vitest'
import { briefing, type QueuedResult } from './results.ts'

test('a result that could only be told hours later says from when it is', () => {
  const createdAt = new Date(2030, 5, 10, 21)
  const row = { taskId: 't', title: '背单词', text: '今晚是最后一次', createdAt, task: null, classmate: null }
  // Hours count from midnight of 10 June, so 21 is the moment of queueing and 32 is 08:00 the next
  // day.
  const tell = (hour: number) => briefing([row as QueuedResult], new Date(2030, 5, 11, hour - 24)).results
  expect(tell(21)).not.toContain('from')
  expect(tell(32)).toContain('2030年6月10日星期一 21:00')
})
