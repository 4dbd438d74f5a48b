/** A document or a value that was refused. The message is for the user. */
export class PdfError extends Error {
  override readonly name = 'PdfError'
  readonly status = 422
}

export class TooManyPagesError extends PdfError {}

/** Runs `work`. The PDF library's own failures speak of its internals, so they become `message`. */
export async function failingAs<T>(message: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof PdfError ? error : new PdfError(message, { cause: error })
  }
}
