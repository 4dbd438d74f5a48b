/*
 * Pins the limits of both calendar schemas: how long a range may be, and which combinations of
 * start, end, day form and zone an event may have. Events are compared by their full list of
 * messages, so order and number count too.
 */
import { expect, test } from 'vitest'
import { calendarRangeSchema, eventDraftSchema } from './calendar.ts'

const ORDER = 'End must be after a valid start'
const ALL_DAY = 'All-day events need valid date-only values'
const TIMED = 'Timed events need valid date-times with an explicit offset'
const ZONE = 'Invalid time zone'

// 2028 has 366 days, so its whole length just fits and one millisecond more doesn't. 08:00+08:00
// is the very instant of the start, an empty range.
test.each([
  ['2029-01-01T00:00:00Z', true],
  ['2029-01-01T00:00:00.001Z', false],
  ['2028-01-01T08:00:00+08:00', false],
  ['2028-02-01T00:00:00', false],
])('a range from the start of a leap year to %s is valid: %s', (timeMax, valid) => {
  expect(calendarRangeSchema.safeParse({ timeMin: '2028-01-01T00:00:00Z', timeMax }).success).toBe(valid)
})

// 09:00+08:00 is 01:00Z, hence the equal end in the sixth row fails.
test.each([
  [{ start: '2030-01-01T09:00+08:00', end: '2030-01-01T02:00:00.5Z', timeZone: 'Asia/Shanghai' }, []],
  [{ start: '2030-01-01', end: '2030-01-02', allDay: true }, []],
  [{ start: '2030-01-01', end: '2030-01-02T00:00:00Z', allDay: true }, [ALL_DAY]],
  [{ start: '2030-02-30', end: '2030-03-09', allDay: true }, [ALL_DAY]],
  [{ start: '2030-01-01T09:00:00', end: '2030-01-01T10:00:00' }, [TIMED]],
  [{ start: '2030-01-01T09:00+08:00', end: '2030-01-01T01:00Z' }, [ORDER]],
  [{ start: '2030-01-01', end: '2030-01-02', allDay: true, timeZone: '+08:00' }, [ZONE]],
  [{ title: ' ', start: 'soon', end: 'later', timeZone: 'Mars/Base' }, [expect.any(String), ORDER, TIMED, ZONE]],
])('the event %j has the issues %j', (event, messages) => {
  const issues = eventDraftSchema.safeParse({ title: 'Meeting', ...event }).error?.issues ?? []
  expect(issues.map(({ message }) => message)).toEqual(messages)
})
