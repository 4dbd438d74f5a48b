export const MAX_PDF_BYTES = 10 * 1024 * 1024

const HEADER_WINDOW = 1024

/** Some programs write a few bytes before the header, and readers bear that. */
export function hasPdfHeader(bytes: Uint8Array): boolean {
  return Buffer.from(bytes.subarray(0, HEADER_WINDOW)).includes('%PDF-')
}
