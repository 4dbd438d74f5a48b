/*
 * Turns bytes into a parsed document or throws a `PdfError`. Size and header are checked before
 * the parser runs, the parser works within a decoding budget, and the result is then checked for
 * encryption, XFA, shape and number of pages. Other failures are sorted into encrypted or
 * malformed.
 */
import { PDFArray, PDFDict, PDFDocument, PDFName, type PDFObject } from '@cantoo/pdf-lib'
import { PdfError, TooManyPagesError } from './error.ts'
import { hasPdfHeader, MAX_PDF_BYTES } from './limits.ts'
import { withDecodingBudget } from './parser-limits.ts'

const MAX_PAGES = 500

const ENCRYPTED = 'Encrypted PDFs are not supported'
const MALFORMED = 'Invalid or malformed PDF'
const PAGE_RANGE = 'PDF must contain between 1 and 500 pages'

/** Opens a document that anybody may have written. Every refusal is a `PdfError`. */
export async function loadPdf(bytes: Uint8Array): Promise<PDFDocument> {
  if (bytes.length > MAX_PDF_BYTES || !hasPdfHeader(bytes)) {
    throw new PdfError('Invalid PDF: expected nonempty PDF bytes up to 10 MiB')
  }
  try {
    // Encryption is ignored here so that `refuseUnsupported` can report it with its own message.
    const document = await withDecodingBudget(() =>
      PDFDocument.load(bytes, { ignoreEncryption: true, throwOnInvalidObject: true, updateMetadata: false }),
    )
    refuseUnsupported(document)
    return document
  } catch (error) {
    if (error instanceof PdfError) throw error
    throw new PdfError(looksEncrypted(bytes, error) ? ENCRYPTED : MALFORMED, { cause: error })
  }
}

function refuseUnsupported(document: PDFDocument): void {
  if (document.isEncrypted) throw new PdfError(ENCRYPTED)
  const form = document.catalog.AcroForm()
  if (form?.has(PDFName.of('XFA'))) throw new PdfError('Unsupported XFA PDF form')
  // Must come before `getPageCount`, and before callers list the fields, since both follow `Kids`.
  if (!isTree([document.catalog.Pages()]) || !isTree(listed(form, 'Fields'))) throw new PdfError(MALFORMED)
  const pages = document.getPageCount()
  if (pages < 1) throw new PdfError(PAGE_RANGE)
  if (pages > MAX_PAGES) throw new TooManyPagesError(PAGE_RANGE)
}

/** Encrypted object streams stop the parser before it reaches the trailer that says why. */
function looksEncrypted(bytes: Uint8Array, error: unknown): boolean {
  return (
    /encrypt/i.test(String(error)) || /\/Encrypt\s*(?:\d+\s+\d+\s+R|<<)/.test(Buffer.from(bytes).toString('latin1'))
  )
}

/** The library follows every path through `Kids`. Forty nodes that each list the next one twice make 2^40 paths. */
function isTree(roots: (PDFObject | undefined)[]): boolean {
  const parents = new Set<PDFObject | undefined>()
  const nodes = [...roots]
  // The loop also reaches nodes pushed on the way.
  for (const node of nodes) {
    const kids = listed(node, 'Kids')
    if (kids.length === 0) continue
    // In the forty nodes, the first pushes the second twice, and its second visit ends the search
    // here. Nodes without kids never get this far, so a page may be listed repeatedly.
    if (parents.has(node)) return false
    parents.add(node)
    for (const kid of kids) nodes.push(kid)
  }
  return true
}

function listed(node: PDFObject | undefined, key: string): (PDFObject | undefined)[] {
  // `lookup` resolves references, so one object reached by two paths is the same entry in
  // `parents`.
  const list = node instanceof PDFDict ? node.lookup(PDFName.of(key)) : undefined
  return list instanceof PDFArray ? list.asArray().map((_, index) => list.lookup(index)) : []
}
