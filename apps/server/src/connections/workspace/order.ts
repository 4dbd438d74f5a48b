import type { CalendarEvent } from '@assistant/domain/calendar'
import type { MailMessage } from '@assistant/domain/mail'

export function newestFirst(mails: readonly MailMessage[]): MailMessage[] {
  return mails.toSorted((a, b) => compareTexts(b.date, a.date))
}

export function oldestFirst(mails: readonly MailMessage[]): MailMessage[] {
  return mails.toSorted((a, b) => compareTexts(a.date, b.date))
}

export function earliestFirst(events: readonly CalendarEvent[]): CalendarEvent[] {
  return events.toSorted((a, b) => startOf(a) - startOf(b))
}

/** Times come with any offset. A whole day begins at this computer's midnight, before all else on that day. */
function startOf({ start, allDay }: CalendarEvent): number {
  return Date.parse(allDay ? `${start}T00:00` : start)
}

function compareTexts(a: string, b: string): number {
  return Number(a > b) - Number(a < b)
}
