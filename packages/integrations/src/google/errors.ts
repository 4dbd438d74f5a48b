/** A write may have reached Google, and no readable answer came back. Never try it again unasked. */
export class OutcomeUnknownError extends Error {
  override readonly name = 'OutcomeUnknownError'
  readonly code = 'outcome_unknown'

  constructor() {
    super('Google may have completed this action. Check Google before trying again.')
  }
}

/** A definite refusal. */
export class GoogleApiError extends Error {
  override readonly name = 'GoogleApiError'
  readonly status: number

  constructor(status: number, message: string) {
    super(`Google API (${status}): ${message}`)
    this.status = status
  }
}

export class RecurringEventError extends Error {
  override readonly name = 'RecurringEventError'
  readonly status = 422

  constructor() {
    super(
      'Recurring events cannot be changed here yet. Open Google Calendar to choose one occurrence or the whole series.',
    )
  }
}

/** A mail's content is larger or deeper than is read. Its sender decides that, so any stranger can cause it. */
export class MailLimitError extends Error {}

/** Google has answered a read, but with too much, or with something else than JSON. */
export class UnreadableAnswerError extends Error {
  constructor() {
    super('Google returned an invalid or oversized response')
  }
}
