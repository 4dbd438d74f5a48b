/**
 * Keeps a few hostile kilobytes from filling the memory while they are parsed. The PDF library has no setting for
 * that, so loading this module replaces two of its methods. The tests with such documents tell when an update of the
 * library has moved them.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { decodePDFRawStream, PDFContext, PDFXRefStreamParser } from '@cantoo/pdf-lib'
import { PdfError } from './error.ts'

const MAX_DECODED_BYTES = 100 * 1024 * 1024
const EXPANDS = 'PDF content expands beyond the supported size'

const budgets = new AsyncLocalStorage<{ bytesLeft: number }>()

/** Gives `parse` a budget of its own for what the stream decoders produce, and fails when that is spent. */
export async function withDecodingBudget<T>(parse: () => Promise<T>): Promise<T> {
  const budget = { bytesLeft: MAX_DECODED_BYTES }
  // The parser swallows or rewords what a decoder throws: only the budget knows.
  return budgets.run(budget, parse).finally(() => {
    if (budget.bytesLeft < 0) throw new PdfError(EXPANDS)
  })
}

interface Decoder {
  buffer: Uint8Array
  /** Every decoder makes room for its output through this. */
  ensureBuffer(this: Decoder, bytes: number): Uint8Array
}

// The decoders' base class isn't exported, so it is reached through an instance.
const someDecoder = decodePDFRawStream(PDFContext.create().stream('', { Filter: 'ASCIIHexDecode' }))
const decoderBase: Decoder = Object.getPrototypeOf(Object.getPrototypeOf(someDecoder))
const { ensureBuffer } = decoderBase

decoderBase.ensureBuffer = function (bytes) {
  const before = this.buffer.length
  const buffer = ensureBuffer.call(this, bytes)
  const budget = budgets.getStore()
  if (!budget) return buffer
  budget.bytesLeft -= buffer.length - before
  if (budget.bytesLeft < 0) throw new PdfError(EXPANDS)
  return buffer
}

// The parser builds as many cross-reference entries as a document claims to have, a billion if it says so, and then
// uses none of them: it finds the objects by reading the file from end to end.
Object.assign(PDFXRefStreamParser.prototype, { parseEntries: () => [] })
