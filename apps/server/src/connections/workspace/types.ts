import type { CalendarEntry, CalendarEvent, EventPage, EventQuery } from '@assistant/domain/calendar'
import type { MailMessage } from '@assistant/domain/mail'
import type { GoogleProposal, Proposal } from '@assistant/domain/proposals'
import type { GoogleConnection, PreparedProposal } from '#chat/actions/service.ts'
import type { Kind } from '#core/db/store.ts'

/** The record kinds: all there is in sample mode, and copies of what Google holds in live mode. */
export const MAIL: Kind<StoredMail> = 'mail'
export const EVENTS: Kind<CalendarEvent> = 'events'
/** Whether the sample workspace counts as connected, under the id "google". */
export const SAMPLE_CONNECTION: Kind<{ id: string; enabled: boolean; connectionId?: string }> = 'settings'

/** A mail record. A copy from Google says over which connection it was read, and has no text. */
interface StoredMail extends MailMessage {
  connectionId?: string
}

/** Whose operation it is, and for which connection it was meant. It fails rather than reach another account. */
export interface Bound {
  owner: string
  connectionId: string
}

export interface Account extends GoogleConnection {
  /** What the account may be used for, as the connections page shows it. */
  capabilities: string[]
}

/** Where mail and events come from and writes go: Google, or the sample records. Its lists are in no fixed order. */
export interface Source {
  /** `undefined` while no account is connected. */
  account(owner: string): Promise<Account | undefined>
  calendars(bound: Bound): Promise<CalendarEntry[]>
  /** Earliest first. */
  eventsPage(bound: Bound, range: EventQuery): Promise<EventPage>
  thread(bound: Bound, threadId: string): Promise<MailMessage[]>
  /** The best match first. An empty query means the inbox. */
  searchMail(bound: Bound, query: string): Promise<MailMessage[]>
  /** What the workspace page lists. */
  shownMail(bound: Bound, query?: string): Promise<MailMessage[]>
  shownEvents(bound: Bound): Promise<CalendarEvent[]>
  prepare(bound: Bound, proposal: Proposal): Promise<PreparedProposal>
  /** Yields the action's result text. */
  execute(bound: Bound, proposal: GoogleProposal, targetVersion?: string): Promise<string>
}
