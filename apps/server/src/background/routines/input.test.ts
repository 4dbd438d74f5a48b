/*
 * Pins down what newSettings accepts, refuses and computes, and what nextRun makes of the two
 * clock changes in New York. The cases for newSettings go through settingsOf, which adds the
 * required fields and a fixed now, so the expected instants hang on neither the machine's clock
 * nor its zone.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { newSettings } from './input.ts'
import { nextRun } from './schedule.ts'

const texts = zhCN.routines
/** A Thursday, 08:00 in Shanghai. */
const now = new Date('2026-01-01T00:00:00Z')
const settingsOf = (fields: object) =>
  newSettings({ name: '喝水', prompt: '提醒', tz: 'Asia/Shanghai', ...fields }, now)

// A time equal to now doesn't count: at 08:00 on Thursday, "0 8 * * 1-5" gives Friday. The longest
// wait, 527,040 minutes, is 366 days. A single time 30 seconds ago still passes, one two minutes
// ago doesn't. An hour that occurs twice gives the earlier instant in New York, the later in
// Berlin.
test.each([
  [{ cron: '0 8 * * 1-5' }, '2026-01-02T00:00'],
  [{ cron: ' 0 8 * FEB SAT-sun ' }, '2026-02-01T00:00'],
  [{ cron: '0/15 9 * * 0,7' }, '2026-01-04T01:00'],
  [{ cron: '*/10 * * * *' }, '2026-01-01T00:10'],
  [{ cron: '0,55 9 * * *' }, '2026-01-01T01:00'],
  [{ cron: '0 8 * * *', tz: ' Europe/London ' }, '2026-01-01T08:00'],
  [{ inMinutes: 527_040 }, '2027-01-02T00:00'],
  [{ at: '2026-01-02 00:30' }, '2026-01-01T16:30'],
  [{ at: '2026-01-01T07:59:30' }, '2025-12-31T23:59:30'],
  [{ at: '2026-03-08T02:30:15.999-0500', tz: 'America/New_York' }, '2026-03-08T07:30:15'],
  [{ at: '2026-11-01T01:30', tz: 'America/New_York' }, '2026-11-01T05:30'],
  [{ at: '2026-10-25T02:30', tz: 'Europe/Berlin' }, '2026-10-25T01:30'],
])('%j first runs at %s UTC', (fields, first) => {
  expect(settingsOf(fields).nextRunAt).toEqual(new Date(`${first}Z`))
})

test('an order holds nothing that the user can’t see', () => {
  const hidden = { name: '喝\u{E0042}水', prompt: '提醒\u{E0043}', cron: '0 8 * * *' }
  expect(settingsOf(hidden)).toMatchObject({ name: '喝水', prompt: '提醒' })
})

// Gaps are measured across midnight too: 23:55 and 00:00 are five minutes apart. The last two
// cases pin the order in which failures are told.
test.each([
  [{ cron: '0 8 ? * *' }, texts.badCron],
  [{ cron: '0 0 8 * * *' }, texts.badCron],
  [{ cron: '@daily' }, texts.badCron],
  [{ cron: '0 8 L * *' }, texts.noLastDay],
  [{ cron: '0 24 * * *' }, texts.badCron],
  [{ cron: '0 8 30 2 *' }, texts.never],
  [{ cron: '0 8 30 2 *', enabled: false }, texts.never],
  [{ cron: '*/9 8 * * *' }, texts.tooOften(10)],
  [{ cron: '0,55 0,23 * * *' }, texts.tooOften(10)],
  [{ at: '2026-02-01T08:00+8' }, texts.badAt],
  [{ at: '2026-02-01T08:00+99:00' }, texts.badAt],
  [{ at: '2026-02-29T08:00' }, texts.noSuchTime],
  [{ at: '2026-02-01T24:00' }, texts.noSuchTime],
  [{ at: '2026-03-08T02:30', tz: 'America/New_York' }, texts.skippedByDst],
  [{ at: '2026-01-01T07:58' }, texts.past],
  [{ at: '2027-01-02T08:01' }, texts.tooFar],
  [{ inMinutes: 0 }, texts.invalid],
  [{ inMinutes: 527_041 }, texts.invalid],
  [{ webhook: false }, texts.invalid],
  [{ webhook: true, colour: 'red' }, texts.invalid],
  [{}, texts.oneWhen],
  [{ cron: '0 8 * * *', inMinutes: 5 }, texts.oneWhen],
  [{ webhook: true, tz: 'Mars/Olympus' }, texts.badTimeZone],
  [{ webhook: true, tz: 'cst' }, texts.badTimeZone],
  [{ name: '  ', cron: 'daily' }, texts.invalid],
  [{ cron: 'daily', at: 'noon', tz: 'nowhere', colour: 'red' }, texts.badCron],
])('%j is refused: %s', (fields, message) => {
  expect(() => settingsOf(fields)).toThrow(expect.objectContaining({ message, code: 'OV-ROUTINE-400' }))
})

// On 8 March 02:30 doesn't exist, so the run comes at 03:00, which is 07:00 UTC. On 1 November
// 01:59 comes at 05:59 and 06:59 UTC; from 06:00 on, the second is passed over.
test.each([
  ['a skipped time runs as the gap ends', '30 2 * * *', '2026-03-08T05:00', '2026-03-08T07:00'],
  ['a repeated time runs once, also after a late pass', '59 1 * * *', '2026-11-01T06:00', '2026-11-02T06:59'],
])('%s', (_, cron, from, next) => {
  expect(nextRun(cron, 'America/New_York', new Date(`${from}Z`))).toEqual(new Date(`${next}Z`))
})
