/*
 * Sends hostile documents through the real child process and expects each to end as the same
 * `PdfError`, whichever bound it breaks: time, heap or size of the answer. The first two tests
 * pass tighter bounds to be quick, the third uses the defaults.
 */
import { deflateSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { fillPdf, inspectPdf } from './pdf.ts'

const refusal = { name: 'PdfError', message: 'PDF takes too much time or memory' }

test('a document that the parser would take minutes for is given up', async () => {
  const digits = Buffer.from(`%PDF-1.7\n1 0 obj\n<< >>\nendobj\nx${'1'.repeat(1e6)}`)
  await expect(inspectPdf(digits, { timeoutMs: 2000 })).rejects.toMatchObject(refusal)
})

test('a document that fills the heap costs only its own reader', async () => {
  // Five million empty dictionaries, 20 MB as text, deflate to a small fraction of that, so the
  // input itself looks harmless.
  const content = deflateSync(`9 0 [${'<<>>'.repeat(5e6)}]`).toString('latin1')
  const stream = `<< /Type /ObjStm /N 1 /First 4 /Filter /FlateDecode /Length ${content.length} >>\nstream\n${content}\nendstream`
  const expanding = Buffer.from(`%PDF-1.7\n1 0 obj\n${stream}\nendobj\n`, 'latin1')
  await expect(fillPdf(expanding, {}, { heapMegabytes: 64 })).rejects.toMatchObject(refusal)
})

test('a document whose fields would burden every list of files is refused', async () => {
  // 60 values of 90,000 characters make 5.4 million, above the 4 MB that an inspection may answer.
  const fields = Array.from({ length: 60 }, (_, index) => `<< /FT /Tx /T (${index}) /V (${'x'.repeat(90_000)}) >>`)
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R /AcroForm 4 0 R >>',
    '<< /Type /Pages /Count 1 /Kids [3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R >>',
    `<< /Fields [${fields.map((_, index) => `${index + 5} 0 R`).join(' ')}] >>`,
    ...fields,
  ].map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`)
  const talkative = Buffer.from(`%PDF-1.7\n${objects.join('')}trailer\n<< /Root 1 0 R >>\n`)
  await expect(inspectPdf(talkative)).rejects.toMatchObject(refusal)
})
