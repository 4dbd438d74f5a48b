/*
 * Checks the days told of a saved event, one with hours and one that lasts all day.
 */
import { eventDraftSchema } from '@assistant/domain/calendar'
import { expect, test } from 'vitest'
import { toldEvent } from './told-event.ts'

test.each([
  [
    { start: '2027-02-23T19:00:00+08:00', end: '2027-02-23T21:00:00+08:00', attendees: ['li@example.com'] },
    { start: '2027年2月23日星期二 19:00（农历正月18日）', guests: '参加人会收到邀请' },
  ],
  [
    { allDay: true, start: '2030-04-03', end: '2030-04-05' },
    { start: '2030年4月3日星期三（农历三月1日）', lastDay: '2030-04-04' },
  ],
])('an event that is saved says what days it is on: %j', (times, told) => {
  // Parsing gives the second case its `attendees`, whose length `toldEvent` reads. Its end, 5
  // April, less one day is 4 April.
  const data = eventDraftSchema.parse({ title: '聚餐', timeZone: 'Asia/Shanghai', ...times })
  expect(toldEvent({ kind: 'calendar.create', data })).toEqual(told)
})
