/** The sample workspace: everything is read from the owner's records and written to them, and nothing leaves. */
import { randomUUID } from 'node:crypto'
import type { CalendarEntry, CalendarEvent, EventPage, EventQuery } from '@assistant/domain/calendar'
import { localDateTime } from '@assistant/domain/date-time'
import { type EmailDraft, isSent, type MailMessage } from '@assistant/domain/mail'
import type { GoogleProposal, Proposal } from '@assistant/domain/proposals'
import type { Store } from '#core/db/store.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { earliestFirst, newestFirst } from './order.ts'
import { SAMPLE_USER } from './sample-data.ts'
import { type Account, type Bound, EVENTS, MAIL, SAMPLE_CONNECTION, type Source } from './types.ts'

type SampleStore = Pick<Store, 'get' | 'list' | 'put' | 'remove'>

export const SAMPLE_CAPABILITIES = ['Gmail', 'Calendar']
const texts = zhCN.server

/**
 * Mail and events are plain records of the owner. The reading methods load the whole list and
 * filter it in memory; execute is the one method that writes.
 */
export class SampleSource implements Source {
  readonly #store: SampleStore

  constructor(store: SampleStore) {
    this.#store = store
  }

  /** Connected until the user switches it off. */
  async account(owner: string): Promise<Account | undefined> {
    // Without a record the account counts as connected, under the id "sample-google". Only an
    // explicit false disconnects it.
    const switched = await this.#store.get(owner, SAMPLE_CONNECTION, 'google')
    if (switched?.enabled === false) return undefined
    return {
      id: switched?.connectionId ?? 'sample-google',
      account: SAMPLE_USER.email,
      capabilities: SAMPLE_CAPABILITIES,
    }
  }

  async calendars(): Promise<CalendarEntry[]> {
    return [{ id: 'primary', name: 'Personal', timeZone: localTimeZone(), accessRole: 'owner' }]
  }

  /**
   * Without a calendarId only the primary calendar is searched. All matches fit on one page, so
   * nothing is ever cut off.
   */
  async eventsPage(bound: Bound, { calendarId = 'primary', ...range }: EventQuery): Promise<EventPage> {
    const events = await this.shownEvents(bound)
    const within = events.filter((event) => event.calendarId === calendarId && overlaps(event, range))
    return { events: earliestFirst(within), truncated: false }
  }

  async thread(bound: Bound, threadId: string): Promise<MailMessage[]> {
    return (await this.shownMail(bound)).filter((mail) => mail.threadId === threadId)
  }

  /** Received mail that holds every word. */
  async searchMail(bound: Bound, query: string): Promise<MailMessage[]> {
    // An empty query becomes one empty word, which every text includes, so it finds all received
    // mail. " FORM  permission " becomes two words, which may stand in any order and in different
    // fields.
    const words = query.trim().split(/\s+/)
    const found = (await this.shownMail(bound)).filter(
      (mail) =>
        !isSent(mail) && words.every((word) => mentions([mail.sender, mail.from, mail.subject, mail.body], word)),
    )
    return newestFirst(found)
  }

  /** Any mail that holds the query as one phrase. */
  async shownMail({ owner }: Bound, query = ''): Promise<MailMessage[]> {
    // The empty default matches everything; thread and searchMail rely on that to get the full
    // list. Sent mail is included.
    const mails = await this.#store.list(owner, MAIL)
    return mails.filter(({ sender, subject, body }) => mentions([sender, subject, body], query))
  }

  shownEvents({ owner }: Bound): Promise<CalendarEvent[]> {
    return this.#store.list(owner, EVENTS)
  }

  /**
   * The proposal goes back as it came: there is no outside event whose version would have to be
   * noted.
   */
  async prepare(_bound: Bound, input: Proposal) {
    return { input }
  }

  async execute({ owner }: Bound, { kind, data }: GoogleProposal): Promise<string> {
    if (kind === 'email.send') return texts.savedLocalMail((await this.#store.put(owner, MAIL, sentMail(data))).id)
    if (kind === 'calendar.delete') {
      await this.#store.remove(owner, EVENTS, data.eventId)
      return texts.removedLocalEvent
    }
    // data is spread after the random id, so an update keeps its own eventId and a creation, which
    // has none, gets the new one.
    const { eventId: id, ...draft } = { eventId: randomUUID(), ...data }
    await this.#store.put(owner, EVENTS, { ...draft, id })
    return texts.savedLocalEvent(id)
  }
}

/**
 * Ignores case. The fields are joined by spaces, so a phrase may run from the end of one field
 * into the next.
 */
function mentions(fields: string[], text: string): boolean {
  return fields.join(' ').toLowerCase().includes(text.toLowerCase())
}

/** Both the event and the range end before their last bound. An all-day event's days are those of its own zone. */
function overlaps({ start, end, allDay, timeZone }: CalendarEvent, { timeMin, timeMax }: EventQuery): boolean {
  // Date.parse reads a bare date as midnight UTC. For an all-day event the instant is first turned
  // into its date in the event's zone, so that both sides compare as days.
  const comparable = (instant: number) =>
    allDay ? Date.parse(localDateTime(new Date(instant).toISOString(), timeZone).date) : instant
  // For the day 2026-12-21 in Shanghai, a timeMax of 2026-12-20T16:00:00Z is midnight there. One
  // millisecond less falls on the 20th, so the event is left out; a second later it is in. A
  // timeMin of 2026-12-21T16:00:00Z gives the 22nd, which the end does not exceed.
  return (
    (!timeMax || Date.parse(start) <= comparable(Date.parse(timeMax) - 1)) &&
    (!timeMin || Date.parse(end) > comparable(Date.parse(timeMin)))
  )
}

function sentMail({ threadId, to, subject, body, attachmentIds }: EmailDraft): MailMessage {
  // A mail that answers no thread starts one under its own id.
  const id = randomUUID()
  return {
    id,
    threadId: threadId ?? id,
    sender: 'You',
    from: SAMPLE_USER.email,
    to,
    subject,
    body,
    date: new Date().toISOString(),
    unread: false,
    label: 'Sent · local',
    attachments: attachmentIds,
  }
}
