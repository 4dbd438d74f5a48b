/*
 * Checks the conversion of instants to a zone's local date and time, and the rewriting of a
 * date-time with that zone's offset.
 */
import { expect, test } from 'vitest'
import { inTimeZone, localDateTime } from './date-time.ts'

// Covers a change of day in both directions, a text that is no time, and years outside 1 to 9999.
test.each([
  ['2026-12-21T16:30:00Z', 'Asia/Shanghai', '2026-12-22', '00:30'],
  ['2026-07-01T03:05:00Z', 'America/Los_Angeles', '2026-06-30', '20:05'],
  ['2026-13-45T99:99', 'UTC', '2026-13-45', '99:99'],
  ['0000-06-01T00:00:00Z', 'UTC', '0000-06-01', '00:00'],
  ['-000001-06-01T00:00:00Z', 'UTC', '-000001-06-01', '00:00'],
  ['9999-12-31T20:00:00Z', 'Asia/Shanghai', '+010000-01-01', '04:00'],
])('%s in %s', (iso, zone, date, time) => {
  expect(localDateTime(iso, zone)).toEqual({ date, time })
})

// Includes an offset with a half hour, and UTC, which still gets a written "+00:00".
test.each([
  ['2026-12-29T17:00:00+08:00', 'Europe/Berlin', '2026-12-29T10:00:00+01:00'],
  ['2026-07-01T03:05:09Z', 'America/St_Johns', '2026-07-01T00:35:09-02:30'],
  ['2026-07-01T01:00+01:00', 'UTC', '2026-07-01T00:00:00+00:00'],
])('%s as %s writes it', (dateTime, zone, written) => {
  expect(inTimeZone(dateTime, zone)).toBe(written)
})
