/** What `pdf.ts` starts: a request on standard input, its answer on standard output. */
import { buffer } from 'node:stream/consumers'
import { deserialize, serialize } from 'node:v8'
import { fillPdf, inspectPdf, PdfError, TooManyPagesError } from '@assistant/integrations/pdf'
import type { PdfAnswer, PdfRequest } from './pdf.ts'

process.stdout.write(serialize(await answer(deserialize(await buffer(process.stdin)))))

async function answer({ bytes, values }: PdfRequest): Promise<PdfAnswer> {
  try {
    // An empty `values` object still counts as a request to fill.
    return { value: await (values ? fillPdf(bytes, values) : inspectPdf(bytes)) }
  } catch (error) {
    // Anything but a refusal ends the process with an error.
    if (!(error instanceof PdfError)) throw error
    // The class of an error doesn't survive serialization, so a flag carries it.
    return { refusal: error.message, tooManyPages: error instanceof TooManyPagesError }
  }
}
