/** Reads and fills PDF forms in a process of its own, since a document can ask for endless work and memory. */
import { join } from 'node:path'
import { deserialize, serialize } from 'node:v8'
import type { PdfDescription, PdfValues } from '@assistant/integrations/pdf'
import { PdfError, TooManyPagesError } from '@assistant/integrations/pdf/error'
import { OutOfBoundsError, type ProcessBounds, runBounded } from '../util/bounded-process.ts'

/** To fill in the `values`, or without them to describe the document. */
export interface PdfRequest {
  bytes: Uint8Array
  values?: PdfValues
}

export type PdfAnswer<Value = PdfDescription | Uint8Array> =
  { value: Value } | { refusal: string; tooManyPages: boolean }

const PROGRAM = join(import.meta.dirname, 'pdf-program.ts')
/** Twice the memory that 500 pages with 20,000 fields take. */
const BOUNDS = { heapMegabytes: 512 }
/** A few kilobytes can unpack to megabytes of fields, and whoever lists the files is sent them all, each time. */
const INSPECTION_BOUNDS = { ...BOUNDS, answerMegabytes: 4 }

export function inspectPdf(bytes: Uint8Array, bounds: ProcessBounds = INSPECTION_BOUNDS): Promise<PdfDescription> {
  return ask<PdfDescription>({ bytes }, bounds)
}

export function fillPdf(bytes: Uint8Array, values: PdfValues, bounds: ProcessBounds = BOUNDS): Promise<Uint8Array> {
  return ask<Uint8Array>({ bytes, values }, bounds)
}

async function ask<Value>(request: PdfRequest, bounds: ProcessBounds): Promise<Value> {
  const printed = await runBounded(PROGRAM, [], serialize(request), bounds).catch((cause) => {
    throw cause instanceof OutOfBoundsError ? new PdfError('PDF takes too much time or memory', { cause }) : cause
  })
  const answer: PdfAnswer<Value> = deserialize(printed)
  if ('value' in answer) return answer.value
  throw new (answer.tooManyPages ? TooManyPagesError : PdfError)(answer.refusal)
}
