/**
 * Bounds text and PDF sizes, and knows PDFs by their first five bytes.
 */
export const MAX_TEXT_BYTES = 262_144
export const MAX_PDF_BYTES = 10_485_760

export function isPdf(bytes: Uint8Array): boolean {
  return Buffer.from(bytes.subarray(0, 5)).toString('latin1') === '%PDF-'
}
