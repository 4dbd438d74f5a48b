/*
 * Defines which calendar ranges and event drafts are valid, and the shapes built on them. A
 * draft's start and end are first taken as plain strings, since the format they need depends on
 * `allDay`; the refinement then judges them together. The exported types come from the schemas'
 * output, so an event has its defaults filled in and its texts cleaned.
 */
import { z } from 'zod'
import { cleanText } from './clean-text.ts'

/**
 * In milliseconds; 366 days let a full leap year through.
 */
const MAX_RANGE_MS = 366 * 86_400_000

const date = z.iso.date()
const dateTime = z.iso.datetime({ offset: true })
/**
 * Also takes times to the minute, such as "2030-01-01T09:00+08:00".
 */
const dateTimeOrMinute = z.union([dateTime, z.iso.datetime({ offset: true, precision: z.TimePrecision.Minute })])

export const calendarRangeSchema = z.object({ timeMin: dateTime, timeMax: dateTime }).refine(({ timeMin, timeMax }) => {
  // Instants are compared, not texts, so the two ends may have different offsets.
  const span = Date.parse(timeMax) - Date.parse(timeMin)
  return span > 0 && span <= MAX_RANGE_MS
}, 'Calendar range must end after it starts and span at most 366 days')

export const eventDraftSchema = z
  .object({
    calendarId: z.string().default('primary'),
    title: cleanText.trim().min(1).max(500),
    start: z.string().min(1),
    end: z.string().min(1),
    allDay: z.boolean().default(false),
    timeZone: z.string().default(() => Intl.DateTimeFormat().resolvedOptions().timeZone),
    location: cleanText.max(2000).default(''),
    description: cleanText.max(10_000).default(''),
    attendees: z.array(z.email()).max(50).default([]),
  })
  .superRefine(({ start, end, allDay, timeZone }, context) => {
    // Adding an issue doesn't stop the checks, so one draft can report several at once.
    const fail = (field: string, message: string) => context.addIssue({ code: 'custom', path: [field], message })
    const both = (format: z.ZodType) => format.safeParse(start).success && format.safeParse(end).success

    // Negated on purpose: an unreadable time parses to NaN, which makes every comparison false,
    // and `<=` would let it pass. Equal values fail too, so an event for one day runs from
    // 2030-01-01 to 2030-01-02.
    if (!(Date.parse(end) > Date.parse(start))) fail('end', 'End must be after a valid start')
    if (allDay && !both(date)) fail('start', 'All-day events need valid date-only values')
    if (!allDay && !both(dateTimeOrMinute)) fail('start', 'Timed events need valid date-times with an explicit offset')
    if (!isTimeZone(timeZone)) fail('timeZone', 'Invalid time zone')
  })

export type CalendarRange = z.output<typeof calendarRangeSchema>
export type EventDraft = z.output<typeof eventDraftSchema>

/** `start` and `end` are dates for an all-day event, else date-times with an offset. */
export interface CalendarEvent extends EventDraft {
  id: string
  /** The user was invited, and has said no. */
  declined?: true
}

export interface CalendarEntry {
  id: string
  name: string
  timeZone: string
  accessRole: string
}

/** Without a calendar, the primary one is meant. */
export interface EventQuery extends Partial<CalendarRange> {
  calendarId?: string
}

export interface EventPage {
  events: CalendarEvent[]
  /** The range holds more events than these. */
  truncated: boolean
}

function isTimeZone(name: string): boolean {
  try {
    // Intl also takes a bare offset such as "+08:00", which names no zone.
    return !/^[+-]/.test(new Intl.DateTimeFormat('en', { timeZone: name }).resolvedOptions().timeZone)
  } catch {
    // Intl throws a RangeError for a zone it doesn't know.
    return false
  }
}
