import { expect, test } from 'vitest'
import { briefing } from './briefing.ts'
import type { QueuedResult } from './rows.ts'

test('a result says from when it is, and that it may be out of date when it could only be told hours later', () => {
  const createdAt = new Date(2030, 5, 10, 21)
  const row = { taskId: 't', title: '背单词', text: '今晚是最后一次', createdAt, task: null, classmate: null }
  const tell = (hour: number) =>
    JSON.parse(briefing([row as QueuedResult], new Date(2030, 5, 11, hour - 24)).results).results[0]
  // A turn that is cut off may go on with it the next day.
  expect(tell(21)).toEqual({ from: '2030年6月10日星期一 21:00', task: '背单词', result: '今晚是最后一次' })
  expect(tell(32)).toMatchObject({ from: '2030年6月10日星期一 21:00', note: expect.any(String) })
})
