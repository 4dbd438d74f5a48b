/** The system's only caller of Gmail and Google Calendar. A client is cheap: make one for each operation. */
import type { EventDraft, EventQuery } from '@assistant/domain/calendar'
import type { EmailDraft } from '@assistant/domain/mail'
import * as calendar from './google/calendar.ts'
import type { Attachment } from './google/mime.ts'
import * as reading from './google/read-mail.ts'
import { type GoogleClientOptions, type GoogleRequest, requester } from './google/request.ts'
import { sendEmail } from './google/send-mail.ts'

export {
  GoogleApiError,
  MailLimitError,
  OutcomeUnknownError,
  RecurringEventError,
  UnreadableAnswerError,
} from './google/errors.ts'
export { GMAIL, MAX_ATTACHMENT_BYTES, MAX_ATTACHMENT_NAME_BYTES, MAX_TOTAL_ATTACHMENT_BYTES } from './google/request.ts'

/**
 * A read that fails may be repeated. A write is sent once: `OutcomeUnknownError` says that it may have happened, and
 * any other failure that it has not. Failures of `getAccessToken` pass through as they are.
 */
export class GoogleClient {
  readonly #request: GoogleRequest

  constructor(options: GoogleClientOptions) {
    this.#request = requester(options)
  }

  listMail(query = 'in:inbox') {
    return reading.listMail(this.#request, query)
  }

  getThread(threadId: string) {
    return reading.getThread(this.#request, threadId)
  }

  getAttachment(messageId: string, attachmentId: string) {
    return reading.getAttachment(this.#request, messageId, attachmentId)
  }

  sendEmail(draft: EmailDraft, attachments: readonly Attachment[]) {
    return sendEmail(this.#request, draft, attachments)
  }

  listCalendars() {
    return calendar.listCalendars(this.#request)
  }

  listEventsPage(range: EventQuery = {}) {
    return calendar.listEventsPage(this.#request, range)
  }

  async listEvents(range: EventQuery = {}) {
    return (await this.listEventsPage(range)).events
  }

  /** Fails for an event that can't be changed here. */
  async validateSingleEvent(calendarId: string, eventId: string) {
    await calendar.readSingleEvent(this.#request, calendarId, eventId)
  }

  reviewEvent(calendarId: string, eventId: string) {
    return calendar.reviewEvent(this.#request, calendarId, eventId)
  }

  createEvent(draft: EventDraft) {
    return calendar.createEvent(this.#request, draft)
  }

  updateEvent(eventId: string, draft: EventDraft, expectedVersion: string) {
    return calendar.updateEvent(this.#request, eventId, draft, expectedVersion)
  }

  deleteEvent(calendarId: string, eventId: string, expectedVersion: string) {
    return calendar.deleteEvent(this.#request, calendarId, eventId, expectedVersion)
  }
}
