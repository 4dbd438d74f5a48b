export type ParrowinErrorCode =
  | 'disabled'
  /** No transport, or no agent chosen. */
  | 'not_configured'
  | 'invalid_input'
  | 'cancelled'
  /** The transport gave no response. */
  | 'unavailable'
  | 'authentication_required'
  | 'refused'
  | 'http_error'
  | 'invalid_response'

export class ParrowinError extends Error {
  override readonly name = 'ParrowinError'
  readonly code: ParrowinErrorCode
  /** The status of the platform's answer, when there was one. */
  readonly status?: number
  /** The platform's name for the rule that refused the request. */
  readonly rule?: string
  /** A write that the platform may have carried out all the same. */
  readonly outcomeUnknown: boolean

  constructor(
    code: ParrowinErrorCode,
    message: string,
    { status, rule, outcomeUnknown = false }: { status?: number; rule?: string; outcomeUnknown?: boolean } = {},
  ) {
    super(message)
    this.code = code
    this.status = status
    this.rule = rule
    this.outcomeUnknown = outcomeUnknown
  }
}
