/**
 * Google Calendar. An event is changed or deleted only in the version that the user has reviewed, recurring events
 * not at all, and the attendees hear of every write.
 */
import {
  type CalendarEntry,
  type CalendarEvent,
  calendarRangeSchema,
  type EventDraft,
  type EventPage,
  type EventQuery,
  eventDraftSchema,
} from '@assistant/domain/calendar'
import { z } from 'zod'
import { GoogleApiError, RecurringEventError } from './errors.ts'
import { changedGuests, eventFromGoogle, eventToGoogle, type GoogleEvent, googleEventSchema } from './event.ts'
import {
  afterWrite,
  CALENDAR,
  checkedResourceId,
  type GoogleRequest,
  hasControlCharacter,
  headerSafe,
} from './request.ts'

const CALENDAR_LIST = `${CALENDAR}/users/me/calendarList`
const NOTIFYING = 'sendUpdates=all'
/**
 * Counted beyond the first page, so a list takes at most 11 requests.
 */
const MAX_FOLLOWED_PAGES = 10
const PAGE_SIZE = 100
/**
 * 31 days of 24 hours, 2,678,400,000 ms. Across a clock change the end is not at midnight.
 */
const DEFAULT_SPAN_MS = 31 * 86_400_000
const MAX_CALENDAR_ID_LENGTH = 1024

const timeZone = z.string().default('UTC')
const calendarListSchema = z.object({
  items: z
    .array(
      z.object({
        id: z.string().min(1),
        summary: z.string().default('(Untitled calendar)'),
        summaryOverride: z.string().optional(),
        timeZone,
        accessRole: z.string(),
      }),
    )
    .default([]),
  nextPageToken: z.string().optional(),
})
/**
 * The default covers a missing zone; an empty one fails.
 */
const calendarZoneSchema = z.object({ timeZone: z.string().min(1).default('UTC') })
/**
 * Items stay unchecked here, since `eventFromGoogle` parses those that are kept. An empty page
 * token is refused, because `truncated` goes by whether there is a token at all.
 */
const eventListSchema = z.object({
  items: z.array(z.unknown()).default([]),
  timeZone,
  nextPageToken: z.string().min(1).optional(),
})
/**
 * Takes `Z` or an offset such as `+08:00`, and refuses a time without either, which would name no
 * definite instant.
 */
const instantSchema = z.iso.datetime({ offset: true })

/**
 * Follows page tokens until an answer has none, and returns everything or throws: a list cut short
 * is never passed off as whole. Calendars that appear on two pages are listed twice.
 */
export async function listCalendars(request: GoogleRequest): Promise<CalendarEntry[]> {
  const calendars: CalendarEntry[] = []
  const followed = new Set<string>()
  const parameters = new URLSearchParams({ maxResults: '250' })
  for (;;) {
    const { items, nextPageToken } = calendarListSchema.parse(await request(`${CALENDAR_LIST}?${parameters}`))
    for (const { id, summary, summaryOverride, timeZone, accessRole } of items) {
      calendars.push({ id, name: summaryOverride ?? summary, timeZone, accessRole })
    }
    if (!nextPageToken) return calendars
    // Checked before the token is followed. A repeated token would go round in a circle, and the
    // cap ends a run of ever new ones.
    if (followed.has(nextPageToken) || followed.size === MAX_FOLLOWED_PAGES) {
      throw new Error('Google calendar list exceeded the pagination limit')
    }
    followed.add(nextPageToken)
    // `set` replaces the token of the page before, so a request carries one at most.
    parameters.set('pageToken', nextPageToken)
  }
}

/** One page of events, with a series as its occurrences. Without bounds: 31 days from this machine's last midnight. */
export async function listEventsPage(request: GoogleRequest, range: EventQuery): Promise<EventPage> {
  const { calendarId = 'primary' } = range
  const url = eventsUrl(calendarId)
  // Has to be checked before the end is derived from it: a time that can't be parsed would make
  // `toISOString` throw a bare RangeError instead of naming the bound.
  const timeMin = checkedBound('timeMin', range.timeMin ?? new Date(new Date().setHours(0, 0, 0, 0)).toISOString())
  const timeMax = checkedBound(
    'timeMax',
    range.timeMax ?? new Date(Date.parse(timeMin) + DEFAULT_SPAN_MS).toISOString(),
  )
  // Google sorts by start time only when series are expanded into occurrences, so `singleEvents`
  // and `orderBy` belong together. The range schema refuses spans of more than 366 days before a
  // request is made.
  const parameters = new URLSearchParams({
    maxResults: String(PAGE_SIZE),
    singleEvents: 'true',
    orderBy: 'startTime',
    ...calendarRangeSchema.parse({ timeMin, timeMax }),
  })

  const { items, timeZone, nextPageToken } = eventListSchema.parse(await request(`${url}?${parameters}`))
  // The zone of the answer is the fallback for events that name none. One event that can't be
  // parsed fails the page. Items beyond the page size are dropped, and `truncated` tells of them
  // even without a token.
  return {
    events: items.slice(0, PAGE_SIZE).map((item) => eventFromGoogle(item, calendarId, timeZone)),
    truncated: nextPageToken !== undefined || items.length > PAGE_SIZE,
  }
}

/** Refuses a series and any of its occurrences. */
export async function readSingleEvent(request: GoogleRequest, calendarId: string, id: string): Promise<GoogleEvent> {
  const event = googleEventSchema.parse(await request(eventUrl(calendarId, id)))
  if (event.id !== id) throw new Error('Google returned a different event')
  // An empty `recurrence` array is truthy and counts as a series too.
  if (event.recurrence || event.recurringEventId !== undefined) throw new RecurringEventError()
  return event
}

/** The event as it stands, and the version that a change or deletion has to bring back. */
export async function reviewEvent(
  request: GoogleRequest,
  calendarId: string,
  id: string,
): Promise<{ event: CalendarEvent; version: string }> {
  const event = await readSingleEvent(request, calendarId, id)
  // Taken before the zone is looked up, so an event without an ETag fails without a second
  // request.
  const version = eventVersion(event)
  // The calendar is asked for its zone just when the event's start names none.
  const zone =
    event.start.timeZone ??
    calendarZoneSchema.parse(await request(`${CALENDAR_LIST}/${encodeURIComponent(calendarId)}`)).timeZone
  return { event: eventFromGoogle(event, calendarId, zone), version }
}

/**
 * The draft is parsed before anything is sent. An answer that can't be read is handled in
 * `afterWrite`, because the event may exist by then and a plain error would invite a second try.
 */
export async function createEvent(request: GoogleRequest, given: EventDraft): Promise<CalendarEvent> {
  const draft = eventDraftSchema.parse(given)
  const answer = await request(`${eventsUrl(draft.calendarId)}?${NOTIFYING}`, 'POST', eventToGoogle(draft))
  return afterWrite(() => eventFromGoogle(answer, draft.calendarId, draft.timeZone))
}

/**
 * The calendar comes from the draft, so it must be the one in which the event was reviewed: the
 * read and the write both go there. The read also supplies the guest entries that `changedGuests`
 * keeps.
 */
export async function updateEvent(
  request: GoogleRequest,
  id: string,
  given: EventDraft,
  expectedVersion: string,
): Promise<CalendarEvent> {
  const draft = eventDraftSchema.parse(given)
  const event = await unchangedEvent(request, draft.calendarId, id, expectedVersion)
  // The order matters: `attendees` must come after the spread to replace the bare addresses with
  // the kept entries. When it is `undefined`, JSON leaves it out, and the PATCH doesn't touch the
  // guest list.
  const change = { ...eventToGoogle(draft, { clearUnused: true }), attendees: changedGuests(event, draft.attendees) }
  const url = `${eventUrl(draft.calendarId, id)}?${NOTIFYING}`
  // The version has just been found equal to the event's ETag, so it has passed the header check
  // in `eventVersion`.
  const answer = await request(url, 'PATCH', change, { 'If-Match': expectedVersion })
  return afterWrite(() => eventFromGoogle(answer, draft.calendarId, draft.timeZone))
}

/**
 * Makes the same checks as a change, so a series or an event in another version is refused before
 * the deletion is sent. The answer's content isn't used.
 */
export async function deleteEvent(
  request: GoogleRequest,
  calendarId: string,
  id: string,
  expectedVersion: string,
): Promise<void> {
  await unchangedEvent(request, calendarId, id, expectedVersion)
  await request(`${eventUrl(calendarId, id)}?${NOTIFYING}`, 'DELETE', undefined, { 'If-Match': expectedVersion })
}

/** Fails for an event that has changed. With `If-Match`, Google refuses a write before which it changes later still. */
async function unchangedEvent(request: GoogleRequest, calendarId: string, id: string, expectedVersion: string) {
  const event = await readSingleEvent(request, calendarId, id)
  // Versions are compared as exact strings, quotes included: `"1"` and `1` differ.
  if (eventVersion(event) !== expectedVersion) {
    throw new GoogleApiError(409, 'This event changed since review. Prepare a new action.')
  }
  return event
}

/**
 * A blank ETag is as good as none: without a version, neither the comparison nor `If-Match` could
 * protect a later change. The ETag goes back to Google as a header, hence `headerSafe`.
 */
function eventVersion({ etag }: GoogleEvent): string {
  if (!etag?.trim()) throw new Error('Google event has no ETag; prepare a fresh review')
  return headerSafe(etag, 'event ETag')
}

/**
 * Returns the text as given, not converted to UTC, so the caller's offset goes on to Google.
 */
function checkedBound(name: string, time: string): string {
  if (instantSchema.safeParse(time).success) return time
  throw new Error(`Invalid calendar ${name}: use a date-time with an explicit offset`)
}

function eventUrl(calendarId: string, id: string): string {
  return `${eventsUrl(calendarId)}/${checkedResourceId(id)}`
}

function eventsUrl(calendarId: string): string {
  // Dots survive the encoding, and would lead to another path.
  const noName = ['', '.', '..'].includes(calendarId)
  // The length is that of the ID before encoding, which can make it longer.
  if (
    noName ||
    calendarId.length > MAX_CALENDAR_ID_LENGTH ||
    calendarId.includes(' ') ||
    hasControlCharacter(calendarId)
  ) {
    throw new Error('Invalid Google calendar ID')
  }
  // Encoding keeps the ID within one path segment: `a/b` becomes `a%2Fb`, and the `#` in `team#a`
  // becomes `%23` instead of starting a fragment.
  return `${CALENDAR}/calendars/${encodeURIComponent(calendarId)}/events`
}
