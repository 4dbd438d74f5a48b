import { type ErrorArea, errorCode } from './errors-catalog.ts'

/** A failure meant for the user: the API answers with its status and shows its message as it stands. */
export class AppError extends Error {
  override readonly name = 'AppError'
  readonly status: number
  readonly code: string

  constructor(message: string, status = 400, area: ErrorArea = status === 401 ? 'AUTH' : 'GEN') {
    super(message)
    this.status = status
    this.code = errorCode(area, status)
  }
}

/** A refusal for the moment: nothing has been done, and the same request may go through later. */
export class NotNowError extends AppError {
  constructor(message: string) {
    super(message, 409)
  }
}

/** What a look-up yields, or `undefined` when it fails with 404. */
export async function unlessNotFound<T>(lookUp: Promise<T>): Promise<T | undefined> {
  try {
    return await lookUp
  } catch (error) {
    if (error instanceof AppError && error.status === 404) return undefined
    throw error
  }
}
