/** Between Google's event resource and the system's event record. */
import type { CalendarEvent, EventDraft } from '@assistant/domain/calendar'
import { inTimeZone } from '@assistant/domain/date-time'
import { z } from 'zod'

const timeSchema = z.object({ date: z.string(), dateTime: z.string(), timeZone: z.string() }).partial()
/** Google hides the addresses of some guests, and hands all their other members back as it got them. */
const guestSchema = z.looseObject({ email: z.string(), self: z.boolean(), responseStatus: z.string() }).partial()

export const googleEventSchema = z.object({
  id: z.string().min(1),
  etag: z.string().optional(),
  recurrence: z.array(z.string()).optional(),
  recurringEventId: z.string().optional(),
  summary: z.string().default('(Untitled event)'),
  start: timeSchema,
  end: timeSchema,
  location: z.string().default(''),
  description: z.string().default(''),
  attendees: z.array(guestSchema).default([]),
})

export type GoogleEvent = z.output<typeof googleEventSchema>

/** What programs that send invitations write: nobody's clock shows it. */
const PLACELESS = /^(UTC|GMT|Etc\/.*)$/

export function eventFromGoogle(resource: unknown, calendarId: string, defaultZone: string): CalendarEvent {
  const { id, summary, start, end, location, description, attendees } = googleEventSchema.parse(resource)
  const allDay = start.date !== undefined
  const timeOf = ({ date, dateTime, timeZone = start.timeZone }: GoogleEvent['start']) => {
    const time = allDay ? date : dateTime
    if (!time || Number.isNaN(Date.parse(time))) throw new Error('Invalid Google event time range')
    return allDay || !timeZone || PLACELESS.test(timeZone) ? time : onItsOwnClock(time, timeZone)
  }
  return {
    id,
    calendarId,
    title: summary,
    start: timeOf(start),
    end: timeOf(end),
    allDay,
    timeZone: start.timeZone ?? defaultZone,
    location,
    description,
    attendees: attendees.flatMap(({ email }) => email ?? []),
    ...(attendees.some(({ self, responseStatus }) => self && responseStatus === 'declined') && { declined: true }),
  }
}

/** Google lists all times in the calendar's zone, also beside the name of the event's own. */
function onItsOwnClock(dateTime: string, timeZone: string): string {
  try {
    return inTimeZone(dateTime, timeZone)
  } catch {
    // One event from a calendar with zones of its own mustn't take the others along.
    return dateTime
  }
}

/** A change is merged into the event, so there the form of time that isn't used has to be cleared. */
export function eventToGoogle(draft: EventDraft, { clearUnused = false } = {}): object {
  const unused = clearUnused ? null : undefined
  const time = (value: string) =>
    draft.allDay
      ? { date: value, dateTime: unused }
      : { dateTime: withSeconds(value), timeZone: draft.timeZone, date: unused }
  return {
    summary: draft.title,
    start: time(draft.start),
    end: time(draft.end),
    location: draft.location,
    description: draft.description,
    attendees: draft.attendees.map((email) => ({ email })),
  }
}

/**
 * Google replaces the whole list, answers included: those who stay keep their entries, and a list that hasn't changed
 * isn't sent.
 */
export function changedGuests({ attendees }: GoogleEvent, wanted: readonly string[]): object[] | undefined {
  const addresses = new Set(wanted.map((email) => email.toLowerCase()))
  const staying = attendees.filter(({ email }) => !email || addresses.has(email.toLowerCase()))
  const invited = new Set(staying.map(({ email }) => email?.toLowerCase()))
  const added = [...addresses].filter((email) => !invited.has(email)).map((email) => ({ email }))
  return staying.length === attendees.length && added.length === 0 ? undefined : [...staying, ...added]
}

/** A draft may end at the minute. Google takes RFC 3339, which may not. */
function withSeconds(dateTime: string): string {
  return dateTime.replace(/T\d\d:\d\d(?=[Z+-])/, '$&:00')
}
