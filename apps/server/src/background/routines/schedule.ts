/** When a routine runs. Whatever can't be scheduled is a `RoutineRefusedError`. */
import { Cron, CronPattern } from 'croner'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { RoutineRefusedError } from './types.ts'

const MIN_GAP_MINUTES = 10
export const ONCE_MAX_MINUTES = 366 * 24 * 60

const MINUTE_MS = 60_000
const texts = zhCN.routines

export function isTimeZone(name: string): boolean {
  // The platform reads it as Chicago, and our users mean China.
  if (name.toUpperCase() === 'CST') return false
  try {
    Intl.DateTimeFormat('en', { timeZone: name })
    return true
  } catch {
    return false
  }
}

// Repeating.

const NUMBER = /^(?:\*|\d+)$/
const NAME = /^(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec|sun|mon|tue|wed|thu|fri|sat)$/i
const FIRST_FIELD_WITH_NAMES = 3
/** The parser's own dialect refuses "0/15". */
const CRON_DIALECT = { sloppyRanges: true }

/** Five plain fields. The parser would also take seconds, nicknames, "?", "L", "W" and "#". */
export function isPlainCron(cron: string): boolean {
  const fields = cron.trim().split(/\s+/)
  const isPlain = (field: string, index: number) =>
    field.split(/[,/-]/).every((piece) => NUMBER.test(piece) || (index >= FIRST_FIELD_WITH_NAMES && NAME.test(piece)))
  return fields.length === 5 && fields.every(isPlain)
}

/** The first occurrence after `from`. A time that the clocks skip runs as the gap ends; one that they repeat, once. */
export function nextRun(cron: string, tz: string, from: Date): Date {
  if (!isPlainCron(cron)) throw new RoutineRefusedError(texts.badCron)
  const schedule = orRefuse(texts.badCron, () => new Cron(cron, { ...CRON_DIALECT, timezone: tz }))
  return orRefuse(texts.never, () => schedule.nextRun(from))
}

/** The latest time at or before `at`, if the schedule can be read. */
export function latestRun(cron: string, tz: string, at: Date): Date | undefined {
  const justAfter = new Date(at.getTime() + 1)
  return new Cron(cron, { ...CRON_DIALECT, timezone: tz }).previousRuns(1, justAfter)[0]
}

/** The first run of a schedule whose runs keep their distance. */
export function checkSchedule(cron: string, tz: string, from: Date): Date {
  const first = nextRun(cron, tz, from)
  const { minutes, inNeighbouringHours } = timesOfDay(cron, tz)
  if (inNeighbouringHours) minutes.push(Math.min(...minutes) + 60)
  if (minutes.some((value, index) => (minutes[index + 1] ?? Number.POSITIVE_INFINITY) - value < MIN_GAP_MINUTES)) {
    throw new RoutineRefusedError(texts.tooOften(MIN_GAP_MINUTES))
  }
  return first
}

/** Whether it runs so often for hours on end, not just twice in one hour. */
export function isOftenerThanHourly(cron: string, tz: string): boolean {
  const { minutes, inNeighbouringHours } = timesOfDay(cron, tz)
  return inNeighbouringHours && minutes.length > 1
}

function timesOfDay(cron: string, tz: string) {
  const { minute, hour } = new CronPattern(cron, tz, CRON_DIALECT)
  return {
    minutes: minute.flatMap((allowed, value) => (allowed ? [value] : [])),
    inNeighbouringHours: hour.some((allowed, value) => allowed && hour[(value + 1) % 24]),
  }
}

function orRefuse<T>(refusal: string, attempt: () => T | null): T {
  try {
    const result = attempt()
    if (result !== null) return result
  } catch {
    // The parser's own words mean nothing to the user.
  }
  throw new RoutineRefusedError(refusal)
}

// Once.

/** Captures the date, the time to the minute, the seconds and the offset. */
export const TIME_PATTERN = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)(:\d\d)?(?:\.\d+)?(Z|[+-]\d\d:?\d\d)?$/

/** The instant of a single run. An `at` without an offset is the wall time in `tz`. */
export function onceAt({ at = '', inMinutes }: { at?: string; inMinutes?: number }, tz: string, now: Date): Date {
  const runAt = new Date(inMinutes === undefined ? instantOf(at, tz) : now.getTime() + inMinutes * MINUTE_MS)
  if (Number.isNaN(runAt.getTime())) throw new RoutineRefusedError(texts.badAt)
  refuseIfPast(runAt, now)
  if (runAt.getTime() > now.getTime() + ONCE_MAX_MINUTES * MINUTE_MS) throw new RoutineRefusedError(texts.tooFar)
  return runAt
}

/** Up to a minute ago still counts, and is due at once. */
export function refuseIfPast(runAt: Date, now: Date): void {
  if (runAt.getTime() < now.getTime() - MINUTE_MS) throw new RoutineRefusedError(texts.past)
}

function instantOf(at: string, tz: string): number {
  const [, date, time, seconds = ':00', offset] = TIME_PATTERN.exec(at) ?? []
  if (!date) throw new RoutineRefusedError(texts.badAt)
  const written = `${date}T${time}${seconds}`
  const wall = Date.parse(`${written}Z`)
  // 30 February and 24:00 parse, as a time of another day.
  if (Number.isNaN(wall) || !new Date(wall).toISOString().startsWith(written)) {
    throw new RoutineRefusedError(texts.noSuchTime)
  }
  if (offset) return Date.parse(written + offset.replace(/(\d\d):?(\d\d)/, '$1:$2'))

  const instant = wall - offsetAt(wall - offsetAt(wall, tz), tz)
  if (instant + offsetAt(instant, tz) !== wall) throw new RoutineRefusedError(texts.skippedByDst)
  return instant
}

/** How far the zone's clocks are ahead of UTC at a whole second, in milliseconds. */
function offsetAt(instant: number, timeZone: string): number {
  const parts = Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
    second: 'numeric',
  }).formatToParts(instant)
  const part = (name: Intl.DateTimeFormatPartTypes) => Number(parts.find(({ type }) => type === name)?.value)
  const shown = new Date(0)
  shown.setUTCFullYear(part('year'), part('month') - 1, part('day'))
  return shown.setUTCHours(part('hour'), part('minute'), part('second')) - instant
}
